#include "openpgp/reader/packet_walk.h"

#include "openpgp/keys/key_lookup.h"
#include "openpgp/keys/key_material.h"
#include "openpgp/keys/string_to_key.h"
#include "openpgp/packets/algorithm_ids.h"
#include "openpgp/packets/cfb_transform.h"
#include "zip/crypto/transform_stream.h"

#include <algorithm>
#include <array>

namespace {

ZuPtr<CryptoKey> sessionKeyOf(ZuArchiveContext* context, ZuArchiveRootFolder* reader)
{
    return PgpWalkObject::find<CryptoKey>(context, reader, PgpWalkObject::sessionKey);
}

} // namespace

void PGPExtractArchive::unwrapKey(ZuArchiveContext* context, ZuStream* body, unsigned int length)
{
    // Version, key id, algorithm, and the length of a number.
    constexpr unsigned int shortest = 12;

    if (!context || !body)
        throw ZuException(ZuStatus::missingObject);
    if (length < shortest)
        throw ZuException(ZuStatus::invalidArgument);
    ZuBuffer const packet = readExactly(body, length, ZuStatus::invalidArgument);
    if (sessionKeyOf(context, this))
        return;
    ZuPtr<ZuCertificateStore> const store = zuGetStore(context, true);
    if (!store)
        return;
    if (ZuPtr<CryptoKey> const key = unwrapKeyPGP(store, packet.bytes(), length))
        context->setArchiveObject(this, PgpWalkObject::sessionKey, key);
}

ZuPtr<CryptoKey> PGPExtractArchive::unwrapKeyPGP(ZuCertificateStore* store, unsigned char const* packet,
                                                 unsigned int length)
{
    if (!store || !packet)
        throw ZuException(ZuStatus::invalidArgument);
    constexpr unsigned int openPgp = 2;
    ZuPtr<ZuObjectIterator<ZuPtr<ZuCertificate>>> const certificates = store->getIterator(0);
    if (!certificates)
        throw ZuException(ZuStatus::missingObject);
    while (ZuPtr<ZuCertificate> const certificate = certificates->next()) {
        if (zuGetCertificateType(certificate) != openPgp)
            continue;
        try {
            if (ZuPtr<CryptoKey> const key =
                    certificate->importKey(session_, packet, length, PGPCert::Key::openPgpForm))
                return key;
        } catch (ZuException const& failure) {
            // The message may be for another key as well, whose passphrase is known.
            if (failure.getStatus() == ZuStatus::outOfMemory)
                throw;
        }
    }
    return {};
}

namespace {

// What comes before an encrypted session key: version, cipher, and how the passphrase becomes a key.
unsigned int headerLength(std::span<unsigned char const> packet)
{
    enum : unsigned char { salted = 1, iterated = 3 };
    unsigned int const length = packet[2] == salted ? 12 : packet[2] == iterated ? 13 : 4;
    if (packet.size() < length)
        throw ZuException(ZuStatus::invalidArgument);
    return length;
}

// Empty after a wrong passphrase: then the first byte rarely is a cipher, with a key of just that length behind it.
ZuPtr<CryptoKey> decryptSessionKey(CryptoProvider& provider, CryptoKey* passphraseKey,
                                   std::span<unsigned char const> encrypted)
{
    SimpleSecureBuffer plain;
    unsigned int const size = encrypted.size();
    plain.allocate(size);
    PgpCfbTransform::create(false, passphraseKey)->transform(encrypted.data(), size, plain, size, true);
    try {
        unsigned int keyLength = 0;
        unsigned short const cipher = zuPGPCrypt2CALG(plain.bytes()[0], keyLength);
        if (keyLength == size - 1)
            return provider.createKey(cipher, plain.bytes() + 1, keyLength, 0, 1);
    } catch (ZuException const& failure) {
        if (failure.getStatus() != ZuStatus::unknownAlgorithm)
            throw;
    }
    return {};
}

SimpleSecureBuffer askForPassphrase(ZuPasswordListener& listener, ZuArchiveRootFolder* reader, ZuArchiveItem* item)
{
    constexpr unsigned int decryptMessage = 1;

    ZuStat stat(nullptr, 0);
    if (item) {
        stat.setUsageMask(0xFFFF);
        item->getStat(stat, 0, nullptr);
    }
    SimpleSecureBuffer answer;
    if (listener.onNeedPassword(reader, stat, decryptMessage, 0, 0, answer, nullptr) == ZuPasswordListener::cancelled)
        throw ZuException(ZuStatus::cancelled);
    SimpleSecureBuffer passphrase;
    passphrase.allocate(answer.size() + 1, true);
    std::ranges::copy(answer.span(), passphrase.bytes());
    return passphrase;
}

} // namespace

void PGPExtractArchive::unwrapSymKey(ZuArchiveContext* context, ZuStream* body, unsigned int length)
{
    constexpr unsigned int shortest = 4;
    constexpr unsigned char knownVersion = 4;

    if (!context || !body)
        throw ZuException(ZuStatus::missingObject);
    if (length < shortest)
        throw ZuException(ZuStatus::invalidArgument);
    ZuBuffer const packet = readExactly(body, length, ZuStatus::invalidArgument);
    // Other versions go with encrypted data that can't be read here: nobody should type a passphrase for them.
    if (packet.bytes()[0] != knownVersion || sessionKeyOf(context, this))
        return;
    unsigned int const header = headerLength(packet.span());
    ZuPtr<ZuPasswordListener> const listener = context->getPasswordListener();
    if (!listener)
        return;
    SimpleSecureBuffer passphrase = askForPassphrase(*listener, this, item_);
    unsigned int consumed = 0;
    ZuPtr<CryptoKey> key =
        zuGetPGPPassKey(context, packet.bytes(), header, reinterpret_cast<char*>(passphrase.bytes()), consumed, false);
    if (length > header)
        key = decryptSessionKey(*zuGetProvider(context), key, packet.span().subspan(header));
    if (key)
        context->setArchiveObject(this, PgpWalkObject::sessionKey, key);
}

namespace {

// Random bytes as many as a block has, and the last two once more: with a wrong key they differ. Block ciphers have
// blocks of 8 or 16 bytes.
constexpr unsigned int repeated = 2;
using Prefix = std::array<unsigned char, 16 + repeated>;

bool repeatsItself(Prefix const& prefix, unsigned int blockSize)
{
    return std::equal(&prefix[blockSize - repeated], &prefix[blockSize], &prefix[blockSize]);
}

void readPrefixBytes(ZuStream* stream, Prefix& prefix, unsigned int blockSize)
{
    if (blockSize < repeated || blockSize + repeated > prefix.size() ||
        readFully(stream, prefix.data(), blockSize + repeated) < blockSize + repeated)
        throw ZuException(ZuStatus::invalidArgument);
}

} // namespace

ZuPtr<ZuStream> PGPExtractArchive::getEncrypted(ZuArchiveContext* context, ZuStream* body, unsigned int& blockSize,
                                                bool resync)
{
    constexpr unsigned int bufferSize = 16384;

    if (!context || !body)
        throw ZuException(ZuStatus::missingObject);
    ZuPtr<CryptoKey> const key = sessionKeyOf(context, this);
    if (!key)
        throw ZuException(PgpStatus::notDecrypted);
    cipher_ = static_cast<ZU_ENCRYPT_METHOD>(key->getAlgorithm()->id());
    blockSize = key->getIVSize();
    std::span<unsigned char const> iv;
    Prefix encrypted;
    if (resync) {
        // RFC 4880, 13.9: behind the prefix the cipher starts anew from what it last gave.
        readPrefixBytes(body, encrypted, blockSize);
        Prefix plain{};
        PgpCfbTransform::create(false, key)
            ->transform(encrypted.data(), blockSize + repeated, plain.data(), plain.size(), true);
        if (!repeatsItself(plain, blockSize))
            throw ZuException(PgpStatus::notDecrypted);
        iv = std::span(encrypted).subspan(repeated, blockSize);
    }
    return TransformStream::create(PgpCfbTransform::create(false, key, iv), body, bufferSize);
}

bool PGPExtractArchive::readPrefix(ZuStream* stream, unsigned int blockSize)
{
    if (!stream)
        throw ZuException(ZuStatus::missingObject);
    Prefix prefix;
    readPrefixBytes(stream, prefix, blockSize);
    return repeatsItself(prefix, blockSize);
}
