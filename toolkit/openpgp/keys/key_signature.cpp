/*
 * Signs digests with an OpenPGP key and verifies such signatures, translating between OpenPGP's
 * numbers and the forms that OpenSSL uses. An RSA signature is one number, padded to the key's
 * length for OpenSSL; a DSA signature is the pair r and s, which OpenSSL wants as DER. Both
 * signHash and verifyHash hold mutex_ while they use the key, and only signing has to unlock it.
 */
#include "crypto/platform/rsa_operations.h"
#include "foundation/values/byte_order.h"
#include "openpgp/keys/key_material.h"
#include "openpgp/packets/algorithm_ids.h"
#include "openpgp/packets/big_numbers.h"
#include "openpgp/packets/packet_header.h"

#include <openssl/dsa.h>

namespace {

using DsaSignature = OpenSslPtr<DSA_SIG, DSA_SIG_free>;

// OpenPGP's DSA keys have shorter numbers.
constexpr std::size_t longestDsaNumber = 127;

ZuBuffer digestOf(ZuHash* hash)
{
    ZuBuffer digest;
    hash->getHashValue(digest);
    // Signatures with other hashes have no number in OpenPGP.
    zuCALG2NID(static_cast<unsigned short>(hash->getAlgorithmID()));
    return digest;
}

void appendDsaNumbers(std::vector<unsigned char>& out, ZuBuffer const& der)
{
    // d2i_DSA_SIG moves the pointer it is given, so it gets a copy.
    unsigned char const* data = der.bytes();
    DsaSignature const signature(d2i_DSA_SIG(nullptr, &data, der.size()));
    if (!signature)
        throw ZuException(ZuStatus::cipherFailed);
    BIGNUM const *r = nullptr, *s = nullptr;
    // r and s still belong to signature and must not be freed here.
    DSA_SIG_get0(signature.get(), &r, &s);
    for (BIGNUM const* const number : {r, s})
        appendNumber(out, number);
}

ZuBuffer derOfDsaNumbers(std::span<unsigned char const> numbers)
{
    auto const r = takeBigNumber(numbers);
    auto const s = r ? takeBigNumber(numbers) : std::nullopt;
    // A missing r leaves s empty too, so testing s covers both before their sizes are read.
    if (!s || r->size() > longestDsaNumber || s->size() > longestDsaNumber)
        throw ZuException(ZuStatus::cipherFailed);
    BigNumber first = bigNumberOf(*r), second = bigNumberOf(*s);
    DsaSignature const signature(DSA_SIG_new());
    // DSA_SIG_set0 takes the numbers over only when it succeeds. Until then first and second own
    // them and free them if this throws.
    if (!signature || !DSA_SIG_set0(signature.get(), first.get(), second.get()))
        throw ZuException(ZuStatus::outOfMemory);
    // The signature owns them now.
    static_cast<void>(first.release());
    static_cast<void>(second.release());
    ZuBuffer der;
    // The call without a buffer only measures. The second one writes and moves its pointer, which
    // is why end is a variable of its own.
    int const size = i2d_DSA_SIG(signature.get(), nullptr);
    if (size <= 0)
        throw ZuException(ZuStatus::cipherFailed);
    auto* end = static_cast<unsigned char*>(der.allocate(size));
    i2d_DSA_SIG(signature.get(), &end);
    return der;
}

// An RSA signature as long as the key; empty when the number isn't what its header says, or is too long.
ZuBuffer rsaSignature(std::span<unsigned char const> number, unsigned int keySize)
{
    // verifyHash has already refused anything that isn't longer than the header.
    auto const value = number.subspan(bigNumberHeader);
    bool const isExact = zuCalcMPI(value.data(), static_cast<unsigned short>(value.size()), false) ==
                         loadBigEndian<std::uint16_t>(number.data());
    // A signature of 255 bytes for a key of 256 gets its lost zero back; OpenSSL refuses other
    // lengths.
    return isExact ? paddedNumber(value, keySize) : ZuBuffer();
}

} // namespace

bool PGPCert::Key::signHash(ZuSession* session, ZuHash* hash, ZuBuffer& signature, unsigned int, wchar_t const* keyName)
{
    if (!session || !hash)
        throw ZuException(ZuStatus::missingObject);
    std::lock_guard const lock(mutex_);
    requireKey();
    ZuBuffer const digest = digestOf(hash);
    // Checked before unlocking, so a key that can't sign doesn't make anybody type a passphrase.
    if (!(public_.kind->usage & PgpKeyUsage::signs))
        throw ZuException(ZuStatus::invalidArgument);
    if (!cachePrivateKey(session, keyName))
        throw ZuException(ZuStatus::cipherFailed);
    ZuBuffer const signedDigest = signDigest(openSslKey(), hash->getAlgorithmID(), digest.span());
    if (signedDigest.size() == 0)
        return false;
    std::vector<unsigned char> numbers;
    if (isRsa())
        appendBigNumber(numbers, signedDigest.span());
    else
        appendDsaNumbers(numbers, signedDigest);
    // The result is the bare numbers with their headers, in the form that verifyHash takes, with
    // no packet around them.
    signature.assign(numbers.data(), static_cast<unsigned int>(numbers.size()));
    return true;
}

bool PGPCert::Key::verifyHash(ZuSession*, ZuHash* hash, unsigned char const* signature, unsigned int size,
                              unsigned int) const
{
    if (!hash || !signature)
        throw ZuException(ZuStatus::missingObject);
    if (size <= bigNumberHeader)
        throw ZuException(ZuStatus::invalidArgument);
    std::lock_guard const lock(mutex_);
    requireKey();
    ZuBuffer const digest = digestOf(hash);
    if (algorithm() == PgpKeyAlgorithm::elgamal)
        throw ZuException(ZuStatus::invalidArgument);
    EVP_PKEY* const key = openSslKey();
    ZuBuffer const value =
        isRsa() ? rsaSignature({signature, size}, keyBlockSize(key)) : derOfDsaNumbers({signature, size});
    // An RSA number that doesn't fit its header counts as a failed verification and gives false,
    // while malformed DSA numbers have thrown by now.
    return value.size() != 0 && verifyDigest(key, hash->getAlgorithmID(), digest.span(), value.span());
}
