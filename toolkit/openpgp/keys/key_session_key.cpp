/*
 * Wraps session keys for an OpenPGP key and unwraps them, as OpenPGP packets when openPgpForm is
 * set and otherwise as RSA key blobs. On the way out perpKeyMaterial lays out the block, and
 * encryptBlock encrypts it and puts a packet header in front. On the way in importKey expects the
 * packet's body without that header, checks recipient and algorithm, has the numbers decrypted and
 * lets keyOfBlock check the result. The key's state is guarded by mutex_, which exportKey,
 * exportKeyPGP and importKey take; the member helpers that use that state run under their lock.
 */
#include "crypto/certificates/key_blob.h"
#include "foundation/values/byte_order.h"
#include "openpgp/keys/elgamal.h"
#include "openpgp/keys/key_material.h"
#include "openpgp/packets/algorithm_ids.h"
#include "openpgp/packets/big_numbers.h"
#include "openpgp/packets/packet_header.h"

#include <Brimcore/archive/session.h>

#include <algorithm>

namespace {

// The cipher's number in front of a session key, and the sum behind it.
constexpr unsigned int cipherSize = 1;
constexpr unsigned int sumSize = 2;

// The body of a session key's packet: version, the recipient's key id, and the algorithm, then the numbers.
constexpr unsigned char packetVersion = 3;
// One byte of version and eight of key id come first, so the algorithm is at 9 and the numbers
// start at 10.
constexpr unsigned int algorithmOffset = 9;
constexpr unsigned int numbersOffset = 10;

// The session must also be a crypto provider. The reference holds no count, so it is good only
// while the session lives.
CryptoProvider& providerOf(ZuSession* session)
{
    auto* const provider = interfaceOf<CryptoProvider>(session);
    if (!provider)
        throw ZuException(ZuStatus::invalidArgument);
    return *provider;
}

// Undoes perpKeyMaterial. A block decrypted with the wrong key, or damaged, is refused when its
// sum or its key length doesn't fit.
ZuPtr<CryptoKey> keyOfBlock(SimpleSecureBuffer const& block, CryptoProvider& provider)
{
    std::span<unsigned char const> const data = block.span();
    // At least one byte of key must remain, or the subtraction below would give an empty key or
    // wrap around.
    if (data.size() <= cipherSize + sumSize)
        throw ZuException(ZuStatus::keyNotUnwrapped);
    // A block of 35 bytes holds 1 of cipher number, 32 of key and 2 of sum.
    auto const key = data.subspan(cipherSize, data.size() - cipherSize - sumSize);
    auto const sum = data.last(sumSize);
    // The sum covers the key alone, not the cipher's number in front.
    if (sumOf(key) != loadBigEndian(sum))
        throw ZuException(ZuStatus::keyNotUnwrapped);
    unsigned int keyLength = 0;
    // The cipher's number sets keyLength, and the block must hold exactly that many bytes of key.
    unsigned short const cipher = zuPGPCrypt2CALG(data[0], keyLength);
    if (key.size() != keyLength)
        throw ZuException(ZuStatus::keyNotUnwrapped);
    return provider.createKey(cipher, key.data(), keyLength, 0, 1);
}

// The bytes of an RSA number. Some writers keep zeros at its front, and count the bits without them.
std::span<unsigned char const> rsaNumber(std::span<unsigned char const> number)
{
    if (number.size() < bigNumberHeader)
        throw ZuException(ZuStatus::invalidArgument);
    auto const bits = loadBigEndian<std::uint16_t>(number.data());
    number = number.subspan(bigNumberHeader);
    // Rounds up to whole bytes: 2041 bits take 256 bytes, 2040 bits take 255.
    std::size_t const size = (bits + 7) / 8;
    if (size <= number.size()) {
        // The exact length is tried first, which also drops bytes behind the number. If a number
        // of 2040 bits is stored in 256 bytes with a zero in front, its first 255 bytes count too
        // few bits, and only the whole span fits.
        for (auto const value : {number.first(size), number}) {
            if (zuCalcMPI(value.data(), static_cast<unsigned short>(value.size()), false) == bits)
                return value;
        }
    }
    throw ZuException(ZuStatus::invalidArgument);
}

} // namespace

// Lays out the block that gets encrypted: cipher number, key, sum. A key of 16 bytes makes a block
// of 19.
void PGPCert::Key::perpKeyMaterial(CryptoKey* sessionKey, SimpleSecureBuffer& block)
{
    if (!sessionKey || sessionKey->getKey().empty())
        throw ZuException(ZuStatus::missingObject);
    if (!sessionKey->getAlgorithm())
        throw ZuException(ZuStatus::cipherFailed);
    auto const cipher = static_cast<unsigned short>(sessionKey->getAlgorithm()->id());
    unsigned int const keyLength = zuGetKeyLen(cipher);
    // The key object may hold more bytes than the cipher uses; the surplus is cut off below, but
    // too few bytes can't be made up for.
    if (sessionKey->getKey().size() < keyLength)
        throw ZuException(ZuStatus::cipherFailed);
    auto const key = sessionKey->getKey().first(keyLength);
    block.allocate(cipherSize + keyLength + sumSize, true);
    unsigned char* out = block.bytes();
    *out++ = zuCALG2PGPCrypt(cipher);
    out = std::ranges::copy(key, out).out;
    storeBigEndian(out, static_cast<std::uint16_t>(sumOf(key)));
}

// Callers hold mutex_. The block is encrypted as it stands, so it must already have
// perpKeyMaterial's layout.
ZuBuffer PGPCert::Key::encryptBlock(SimpleSecureBuffer const& block) const
{
    requireKey();
    // This fills all nine bytes with the version; the id then overwrites bytes 1 to 8 and leaves
    // it in byte 0 alone.
    std::vector<unsigned char> body(algorithmOffset, packetVersion);
    std::ranges::copy(id_, body.begin() + 1);
    if (isRsa()) {
        EVP_PKEY* const key = openSslKey();
        ZuBuffer const encrypted = encryptForKey(key, block.span());
        if (encrypted.size() == 0 || encrypted.size() != keyBlockSize(key))
            throw ZuException(ZuStatus::keyNotWrapped);
        body.push_back(PgpKeyAlgorithm::rsa);
        appendBigNumber(body, encrypted.span());
    } else if (algorithm() == PgpKeyAlgorithm::elgamal) {
        // OpenPGP stores an Elgamal key as prime, generator and public value, in this order.
        ElgamalKey const key{bigNumberOf(public_.numbers[0]), bigNumberOf(public_.numbers[1]),
                             bigNumberOf(public_.numbers[2])};
        ElgamalBlock const encrypted = encryptForElgamal(key, block.span());
        body.push_back(PgpKeyAlgorithm::elgamal);
        appendNumber(body, encrypted.a.get());
        appendNumber(body, encrypted.b.get());
    } else {
        throw ZuException(ZuStatus::keyNotWrapped);
    }
    // Old format with two bytes for the length, also where one would do.
    unsigned char header[3] = {0x80 | PgpTag::publicKeySessionKey << 2 | 1};
    // The length counts the body without these three bytes. With an RSA key of 2048 bits it is
    // usually 10 + 2 + 256 = 268, stored as 01 0C.
    storeBigEndian(header + 1, static_cast<std::uint16_t>(body.size()));
    ZuBuffer packet;
    packet.allocate(static_cast<unsigned int>(sizeof header + body.size()));
    // The inner copy runs first, and its end is where the body goes.
    std::ranges::copy(body, std::ranges::copy(header, packet.bytes()).out);
    return packet;
}

// Takes a finished block, so the same session key can be encrypted for several recipients without
// being laid out again.
void PGPCert::Key::exportKeyPGP(ZuSession* session, SimpleSecureBuffer const& block, ZuBuffer& out) const
{
    if (!session)
        throw ZuException(ZuStatus::missingObject);
    if (block.size() == 0)
        throw ZuException(ZuStatus::invalidArgument);
    std::lock_guard const lock(mutex_);
    out = encryptBlock(block);
}

void PGPCert::Key::exportKey(ZuSession* session, CryptoKey* sessionKey, ZuBuffer& out, unsigned int flags) const
{
    if (!session || !sessionKey)
        throw ZuException(ZuStatus::missingObject);
    // Called for its check only: a session that is no provider throws here, before the key is
    // touched.
    providerOf(session);
    std::lock_guard const lock(mutex_);
    requireKey();
    if (flags & openPgpForm) {
        SimpleSecureBuffer block;
        perpKeyMaterial(sessionKey, block);
        out = encryptBlock(block);
    } else if (isRsa()) {
        // The blob form exists for RSA only; the flag chooses between OAEP and version 1.5
        // padding.
        out = makeKeyBlob(openSslKey(), *sessionKey, flags & oaepPadding ? RsaPadding::oaep : RsaPadding::v15);
    } else {
        throw ZuException(ZuStatus::keyNotWrapped);
    }
}

// cachePrivateKey answers false when there is no private key or no passphrase was given, which
// becomes keyNotUnwrapped here. A wrong passphrase throws cipherFailed from inside it instead.
void PGPCert::Key::requireUnlocked(ZuSession* session, wchar_t const* keyName)
{
    if (!cachePrivateKey(session, keyName))
        throw ZuException(ZuStatus::keyNotUnwrapped);
}

// An empty result means that the data is meant for another key, so a caller can go on to the next
// one. Broken data and failed decryption throw.
ZuPtr<CryptoKey> PGPCert::Key::importKey(ZuSession* session, unsigned char const* data, unsigned int size,
                                         unsigned int flags, wchar_t const* keyName)
{
    if (!session || !data)
        throw ZuException(ZuStatus::missingObject);
    if (size == 0)
        throw ZuException(ZuStatus::invalidArgument);
    CryptoProvider& provider = providerOf(session);
    std::span<unsigned char const> const body(data, size);
    std::lock_guard const lock(mutex_);
    requireKey();
    if (!(flags & openPgpForm))
        return importBlob(session, body, flags & oaepPadding ? RsaPadding::oaep : RsaPadding::v15, keyName);

    // The ten fixed bytes must be followed by at least two more, so 12 is the smallest size that
    // passes.
    if (body.size() <= numbersOffset + 1)
        throw ZuException(ZuStatus::invalidArgument);
    // The sender may hide whom the message is for.
    auto const recipient = body.subspan(1, id_.size());
    bool const isHidden = std::ranges::all_of(recipient, [](unsigned char byte) { return byte == 0; });
    // Decided before anything is decrypted, so nobody is asked for a passphrase for somebody
    // else's packet.
    if (!isHidden && !std::ranges::equal(recipient, id_))
        return {};
    unsigned char const usedAlgorithm = body[algorithmOffset];
    auto const numbers = body.subspan(numbersOffset);
    if (algorithm() == PgpKeyAlgorithm::dsa)
        throw ZuException(ZuStatus::keyNotUnwrapped);
    if (algorithm() == PgpKeyAlgorithm::elgamal) {
        // With a hidden recipient this may well be another key's packet, so a different algorithm
        // is no error.
        if (usedAlgorithm != PgpKeyAlgorithm::elgamal)
            return {};
        return keyOfBlock(decryptWithElgamal(session, numbers, keyName), provider);
    }
    if (usedAlgorithm != PgpKeyAlgorithm::rsa && usedAlgorithm != PgpKeyAlgorithm::rsaEncrypt)
        return {};
    return keyOfBlock(decryptWithRsa(session, numbers, keyName), provider);
}

ZuPtr<CryptoKey> PGPCert::Key::importBlob(ZuSession* session, std::span<unsigned char const> blob, RsaPadding padding,
                                          wchar_t const* keyName)
{
    constexpr std::size_t versionOffset = 1, exchangeOffset = 9;
    constexpr unsigned char version = 2, exchange = 0xA4;
    if (!isRsa())
        throw ZuException(ZuStatus::keyNotUnwrapped);
    // The blob must have its header and one block as long as the key; bytes behind that are
    // ignored.
    std::size_t const size = keyBlobHeader + keyBlockSize(openSslKey());
    if (blob.size() < size || blob[0] != keyBlobType || blob[versionOffset] != version ||
        blob[exchangeOffset] != exchange)
        throw ZuException(ZuStatus::invalidArgument);
    requireUnlocked(session, keyName);
    // Unlocking may put a new OpenSSL key in key_, so the pointer is fetched again here and not
    // kept from above.
    return openKeyBlob(openSslKey(), blob.first(size), padding, providerOf(session));
}

SimpleSecureBuffer PGPCert::Key::decryptWithRsa(ZuSession* session, std::span<unsigned char const> number,
                                                wchar_t const* keyName)
{
    // The number may have lost zeros at its front, while RSA works on a block as long as the key:
    // 255 bytes become 256. It is checked before unlocking, so a bad number never leads to a
    // question for the passphrase.
    ZuBuffer const encrypted = paddedNumber(rsaNumber(number), keyBlockSize(openSslKey()));
    if (encrypted.size() == 0)
        throw ZuException(ZuStatus::invalidArgument);
    requireUnlocked(session, keyName);
    return decryptWithKey(openSslKey(), encrypted.span());
}

SimpleSecureBuffer PGPCert::Key::decryptWithElgamal(ZuSession* session, std::span<unsigned char const> numbers,
                                                    wchar_t const* keyName)
{
    BigNumber const prime = bigNumberOf(public_.numbers[0]);
    auto const longest = static_cast<std::size_t>(BN_num_bytes(prime.get()));
    auto const a = takeBigNumber(numbers);
    // takeBigNumber moves numbers on, so the second call reads what follows a. Without a there is
    // no b either, which lets the next check look at b alone before it uses both.
    auto const b = a ? takeBigNumber(numbers) : std::nullopt;
    if (!b || a->size() > longest || b->size() > longest)
        throw ZuException(ZuStatus::invalidArgument);
    requireUnlocked(session, keyName);
    // The leading colons pick the free function; without them the name would find this method. An
    // Elgamal key's secret is in exponent_, not in the OpenSSL key.
    return ::decryptWithElgamal(prime.get(), exponent_.get(), {bigNumberOf(*a), bigNumberOf(*b)});
}
