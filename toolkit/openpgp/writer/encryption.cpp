// The data are encrypted with a random session key. Each recipient and the passphrase get a packet of their own that
// holds this key, encrypted for them, and all stand in front of the data. Nobody who was chosen may be left out: it
// would show only when he can't read the message, and that may be the only copy.

#include "crypto/encrypted_data/transform_stream.h"
#include "openpgp/keys/key_lookup.h"
#include "openpgp/keys/key_material.h"
#include "openpgp/keys/string_to_key.h"
#include "openpgp/packets/algorithm_ids.h"
#include "openpgp/packets/cfb_transform.h"
#include "openpgp/packets/packet_header.h"
#include "openpgp/writer/message_writer.h"

#include <Brimcore/crypto/certificate_store.h>
#include <Brimcore/crypto/crypto_method.h>

#include <algorithm>
#include <set>

namespace {

struct Secret {
    SimpleSecureBuffer passphrase;
    ZuPtr<ZuCertificateStore> recipients;
};

Secret askForSecret(ZuArchiveContext* context, CreateArchive& archive, unsigned int wanted)
{
    ZuPtr<ZuPasswordListener> const listener = context ? context->getPasswordListener() : nullptr;
    if (!listener)
        throw ZuException(ZuStatus::missingObject);
    ZuStat stat(nullptr, 0);
    archive.getStat(&stat);
    Secret secret;
    unsigned int const answer = listener->onNeedPassword(&archive, stat, ZuPasswordListener::forEncryption, wanted, 0,
                                                         secret.passphrase, &secret.recipients);
    throwIfCancelled(answer);
    if (answer != ZuPasswordListener::given)
        throw ZuException(ZuStatus::missingObject);
    return secret;
}

ZuString textOf(ZuCertificate& certificate, unsigned int kind)
{
    ZuString text;
    certificate.getText(text, kind);
    return text;
}

} // namespace

ZuPtr<CryptoKey> PGPCreateArchive::setupEncryption(ZuArchiveContext* context)
{
    constexpr unsigned int anySecret = ZuEncryptFlag::password | ZuEncryptFlag::certificates;

    unsigned int flags = 0;
    auto const cipher = static_cast<unsigned short>(archiveOptions_->getEncryptMethod(nullptr, &flags));
    if (cipher == ZU_ENCRYPT_NONE)
        return {};
    // Nobody should type anything for a cipher that OpenPGP doesn't have.
    zuCALG2PGPCrypt(cipher);
    if (!(flags & anySecret))
        throw ZuException(ZuStatus::invalidArgument);
    Secret const secret = askForSecret(context, *this, cipher << 16 | (flags & anySecret));
    ZuPtr<CryptoKey> const sessionKey = createKey(context, cipher);
    if (wrapKey(sessionKey, secret.recipients) + wrapSymKey(context, sessionKey, secret.passphrase) == 0)
        throw ZuException(ZuStatus::missingObject);
    return sessionKey;
}

ZuPtr<CryptoKey> PGPCreateArchive::createKey(ZuArchiveContext* context, unsigned short cipher)
{
    ZuPtr<CryptoProvider> const provider = zuGetProvider(context);
    SimpleSecureBuffer random;
    random.allocate(zuGetKeyLen(cipher));
    provider->getRandom(random.bytes(), random.size());
    return provider->createKey(cipher, random.bytes(), random.size(), 0, 1);
}

bool PGPCreateArchive::writeKeyFor(PGPCert& recipient, SimpleSecureBuffer const& block)
{
    if (!recipient.isEncryptionKey() || !isInUse(recipient))
        return false;
    ZuBuffer packet;
    try {
        recipient.exportKeyPGP(session_, block, packet);
    } catch (ZuException const& failure) {
        if (failure.getStatus() == ZuStatus::outOfMemory)
            throw;
        return false;
    }
    writeInside(packet.span());
    return true;
}

unsigned int PGPCreateArchive::wrapKey(CryptoKey* sessionKey, ZuCertificateStore* recipients)
{
    if (!recipients)
        return 0;
    SimpleSecureBuffer block;
    PGPCert::Key::perpKeyMaterial(sessionKey, block);
    ZuPtr<ZuObjectIterator<ZuPtr<ZuCertificate>>> const certificates = recipients->getIterator(0);
    if (!certificates)
        throw ZuException(ZuStatus::missingObject);
    // People have old keys, and some to sign with, beside the one that is written for, and each key has a certificate
    // for each name of its owner. X.509 certificates can't be written for. Their owner is reached by a key with his
    // address.
    std::set<unsigned long long> keyIds;
    std::set<std::wstring> reached, missed;
    while (ZuPtr<ZuCertificate> const certificate = certificates->next()) {
        auto* const recipient = interfaceOf<PGPCert>(+certificate);
        ZuString const name = textOf(*certificate, ZuCertificateInfo::subject);
        ZuString const address = textOf(*certificate, ZuCertificateInfo::email).toLower();
        if (recipient && (keyIds.contains(recipient->getKeyId()) || writeKeyFor(*recipient, block))) {
            keyIds.insert(recipient->getKeyId());
            reached.emplace(name.view());
            if (!address.empty())
                reached.emplace(address.view());
        } else {
            missed.emplace(recipient || address.empty() ? name.view() : address.view());
        }
    }
    // Whoever was chosen and can't read it may be the user himself, who would lose what he saves.
    if (!std::ranges::includes(reached, missed))
        throw ZuException(ZuStatus::missingObject);
    return static_cast<unsigned int>(keyIds.size());
}

unsigned int PGPCreateArchive::wrapSymKey(ZuArchiveContext* context, CryptoKey* sessionKey,
                                          SimpleSecureBuffer const& passphrase)
{
    constexpr unsigned char version = 4, iteratedAndSalted = 3, sha512 = 10, codedCount = 0xA8;
    constexpr unsigned int saltSize = 8;

    if (passphrase.size() == 0)
        return 0;
    ZuPtr<CryptoProvider> const provider = zuGetProvider(context);
    unsigned char const cipher = zuCALG2PGPCrypt(static_cast<unsigned short>(sessionKey->getAlgorithm()->id()));

    // How the passphrase becomes a key.
    std::vector<unsigned char> body = {version, cipher, iteratedAndSalted, sha512};
    body.resize(body.size() + saltSize);
    provider->getRandom(&body[body.size() - saltSize], saltSize);
    body.push_back(codedCount);
    SimpleSecureBuffer text;
    text.allocate(passphrase.size() + 1, true);
    std::ranges::copy(passphrase.span(), text.bytes());
    unsigned int consumed = 0;
    ZuPtr<CryptoKey> const passphraseKey = zuGetPGPPassKey(context, body.data(), static_cast<unsigned int>(body.size()),
                                                           reinterpret_cast<char*>(text.bytes()), consumed, false);

    SimpleSecureBuffer plain;
    plain.allocate(1 + static_cast<unsigned int>(sessionKey->getKey().size()));
    plain.bytes()[0] = cipher;
    std::ranges::copy(sessionKey->getKey(), plain.bytes() + 1);
    std::size_t const encrypted = body.size();
    body.resize(encrypted + plain.size());
    PgpCfbTransform::create(true, passphraseKey)
        ->transform(plain.bytes(), plain.size(), &body[encrypted], plain.size(), true);

    unsigned char header[6];
    unsigned int const headerSize = zuMakePGPPacketHeader(header, sizeof header, static_cast<unsigned int>(body.size()),
                                                          PgpTag::passphraseSessionKey, true);
    writeInside({header, headerSize});
    writeInside(body);
    return 1;
}

void PGPCreateArchive::encryptedStreamBegin(ZuArchiveContext* context, CryptoKey* sessionKey)
{
    constexpr unsigned char version = 1;
    constexpr unsigned int bufferSize = 16384;
    constexpr unsigned int repeated = 2;

    enterPacket(PgpTag::protectedData);
    writeInside({&version, 1});
    enterLayer(TransformStream::create(PgpCfbTransform::create(true, sessionKey), &innermost(), bufferSize));
    integrity_ = HashStream::create(session_, &innermost(), ZU_HASH_SHA1);
    enterLayer(integrity_);
    // Random bytes as many as a block has, and the last two once more: with a wrong key they differ.
    std::vector<unsigned char> prefix(sessionKey->getIVSize() + repeated);
    std::span<unsigned char> const block = std::span(prefix).first(sessionKey->getIVSize());
    zuGetProvider(context)->getRandom(block.data(), static_cast<unsigned int>(block.size()));
    std::ranges::copy(block.last(repeated), prefix.end() - repeated);
    writeInside(prefix);
}

// The code covers its own header, too.
void PGPCreateArchive::encryptedStreamEnd()
{
    constexpr unsigned char header[] = {0xC0 | PgpTag::integrityCode, 20};

    writeInside(header);
    ZuBuffer code;
    integrity_->getHash(ZU_HASH_SHA1)->getHashValue(code);
    writeInside(code.span());
}
