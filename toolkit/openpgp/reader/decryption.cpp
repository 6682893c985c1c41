// A message is encrypted with a session key of its own. Packets in front of the data hold that key, encrypted for each
// recipient and each passphrase, and the first that opens gives it. But a wrong passphrase gives some key, too, now and
// then. The data begin with bytes that repeat themselves, and only there it shows. So the packets behind that key wait,
// and are tried when it was the wrong one.

#include "openpgp/reader/packet_walk.h"

#include "crypto/encrypted_data/transform_stream.h"
#include "foundation/streams/buffer_window_stream.h"
#include "openpgp/keys/key_lookup.h"
#include "openpgp/keys/key_material.h"
#include "openpgp/keys/string_to_key.h"
#include "openpgp/packets/algorithm_ids.h"
#include "openpgp/packets/cfb_transform.h"
#include "openpgp/packets/packet_header.h"

#include <algorithm>
#include <array>

namespace {

ZuPtr<CryptoKey> sessionKeyOf(ZuArchiveContext* context, ZuArchiveRootFolder* reader)
{
    return PgpWalkObject::find<CryptoKey>(context, reader, PgpWalkObject::sessionKey);
}

ZuPtr<SessionKeySearch> searchOf(ZuArchiveContext* context, ZuArchiveRootFolder* reader)
{
    auto search = PgpWalkObject::find<SessionKeySearch>(context, reader, PgpWalkObject::keySearch);
    if (!search) {
        search = makeObject<SessionKeySearch>();
        context->setArchiveObject(reader, PgpWalkObject::keySearch, search);
    }
    return search;
}

void keepSpareKey(SessionKeySearch& search, unsigned int tag, ZuBuffer packet)
{
    // The longest keys fit, and more recipients than anybody has.
    constexpr std::size_t longest = 8192, most = 1000;
    if (packet.size() <= longest && search.spares.size() < most)
        search.spares.push({tag, std::move(packet)});
}

} // namespace

void PGPExtractArchive::unwrapKey(ZuArchiveContext* context, ZuStream* body, unsigned int length)
{
    // That is a version, a key id, an algorithm, and the length of a number.
    constexpr unsigned int shortest = 12;

    if (!context || !body)
        throw ZuException(ZuStatus::missingObject);
    if (length < shortest)
        throw ZuException(ZuStatus::invalidArgument);
    ZuBuffer packet = readExactly(body, length, ZuStatus::invalidArgument);
    ZuPtr<SessionKeySearch> const search = searchOf(context, this);
    if (sessionKeyOf(context, this))
        return keepSpareKey(*search, PgpTag::publicKeySessionKey, std::move(packet));
    ZuPtr<ZuCertificateStore> const store = zuGetStore(context, true);
    if (!store)
        return;
    if (ZuPtr<CryptoKey> const key = unwrapKeyPGP(store, packet.bytes(), length, *search))
        context->setArchiveObject(this, PgpWalkObject::sessionKey, key);
}

ZuPtr<CryptoKey> PGPExtractArchive::unwrapKeyPGP(ZuCertificateStore* store, unsigned char const* packet,
                                                 unsigned int length, SessionKeySearch& search)
{
    // Enough for a hundred hidden recipients and three keys of one's own: whom a packet is for shows only when it
    // opens.
    constexpr unsigned int mostFailures = 300;

    if (!store || !packet)
        throw ZuException(ZuStatus::invalidArgument);
    ZuPtr<ZuObjectIterator<ZuPtr<ZuCertificate>>> const certificates = store->getIterator(0);
    if (!certificates)
        throw ZuException(ZuStatus::missingObject);
    SecretKeys tried;
    while (ZuPtr<ZuCertificate> const certificate = certificates->next()) {
        auto* const recipient = interfaceOf<PGPCert>(+certificate);
        if (!recipient || !recipient->hasPrivateKey() || search.locked.contains(recipient->getKeyPacket()) ||
            !tried.insert(recipient->getKeyPacket()).second)
            continue;
        if (search.failures == mostFailures)
            return {};
        try {
            if (ZuPtr<CryptoKey> const key = recipient->importKey(session_, packet, length, PGPCert::Key::openPgpForm))
                return key;
        } catch (ZuException const& failure) {
            // The message may be for another key as well, whose passphrase is known.
            if (failure.getStatus() == ZuStatus::outOfMemory)
                throw;
            ++search.failures;
            // Numbers of the wrong length are refused before anybody is asked to unlock the key.
            if (failure.getStatus() != ZuStatus::invalidArgument && !recipient->isUnlocked())
                search.locked.insert(recipient->getKeyPacket());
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

// Answers nothing after a wrong passphrase: then the first byte rarely is a cipher, with a key of just that length
// behind it.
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
        if (keyLength != size - 1)
            return {};
        ZuPtr<CryptoKey> const key = provider.createKey(cipher, plain.bytes() + 1, keyLength, 0, 1);
        // Some ciphers have a number in OpenPGP, but OpenSSL lacks them.
        PgpCfbTransform::create(false, key);
        return key;
    } catch (ZuException const& failure) {
        if (failure.getStatus() != ZuStatus::unknownAlgorithm)
            throw;
    }
    return {};
}

SimpleSecureBuffer askForPassphrase(ZuPasswordListener& listener, ZuArchiveRootFolder* reader, ZuArchiveItem* item)
{
    ZuStat stat(nullptr, 0);
    if (item) {
        stat.setUsageMask(0xFFFF);
        item->getStat(stat, 0, nullptr);
    }
    SimpleSecureBuffer answer;
    if (listener.onNeedPassword(reader, stat, ZuPasswordListener::forDecryption, 0, 0, answer, nullptr) ==
        ZuPasswordListener::cancelled)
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
    // Nobody gives a message more passphrases, and nobody likes to be asked in vain.
    constexpr unsigned int mostQuestions = 10;

    if (!context || !body)
        throw ZuException(ZuStatus::missingObject);
    if (length < shortest)
        throw ZuException(ZuStatus::invalidArgument);
    ZuBuffer packet = readExactly(body, length, ZuStatus::invalidArgument);
    // Other versions go with encrypted data that can't be read here: nobody should type a passphrase for them.
    if (packet.bytes()[0] != knownVersion)
        return;
    ZuPtr<SessionKeySearch> const search = searchOf(context, this);
    if (sessionKeyOf(context, this))
        return keepSpareKey(*search, PgpTag::passphraseSessionKey, std::move(packet));
    unsigned int const header = headerLength(packet.span());
    ZuPtr<ZuPasswordListener> const listener = context->getPasswordListener();
    if (!listener || search->questions == mostQuestions)
        return;
    ++search->questions;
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

// Goes back to where the data begin. encrypted keeps their prefix.
bool opensData(CryptoKey* key, BufferWindowStream& data, Prefix& encrypted)
{
    ZuPtr<PgpCfbTransform> const cipher = PgpCfbTransform::create(false, key);
    unsigned int const blockSize = key->getIVSize();
    readPrefixBytes(&data, encrypted, blockSize);
    data.seek(-static_cast<long long>(blockSize + repeated), ZU_SEEK_CURRENT, zuCurrentSegment);
    Prefix plain{};
    cipher->transform(encrypted.data(), blockSize + repeated, plain.data(), plain.size(), true);
    return repeatsItself(plain, blockSize);
}

} // namespace

ZuPtr<CryptoKey> PGPExtractArchive::nextSessionKey(ZuArchiveContext* context)
{
    context->setArchiveObject(this, PgpWalkObject::sessionKey, nullptr);
    ZuPtr<SessionKeySearch> const search = searchOf(context, this);
    while (!search->spares.empty() && !sessionKeyOf(context, this)) {
        auto [tag, packet] = std::move(search->spares.front());
        search->spares.pop();
        ZuPtr<ZuStream> const body = zuCreateMemoryStream(packet.bytes(), packet.size());
        if (tag == PgpTag::publicKeySessionKey)
            unwrapKey(context, body, packet.size());
        else
            unwrapSymKey(context, body, packet.size());
    }
    return sessionKeyOf(context, this);
}

ZuPtr<ZuStream> PGPExtractArchive::getEncrypted(ZuArchiveContext* context, ZuStream* body, unsigned int& blockSize,
                                                bool resync)
{
    constexpr unsigned int bufferSize = 16384;

    if (!context || !body)
        throw ZuException(ZuStatus::missingObject);
    Prefix encrypted;
    ZuPtr<BufferWindowStream> const data = BufferWindowStream::create(body, encrypted.size());
    ZuPtr<CryptoKey> key = sessionKeyOf(context, this);
    // With a wrong passphrase, one key in 256 looks right until now.
    while (key && !opensData(key, *data, encrypted))
        key = nextSessionKey(context);
    if (!key)
        throw ZuException(PgpStatus::notDecrypted);
    cipher_ = static_cast<ZU_ENCRYPT_METHOD>(key->getAlgorithm()->id());
    blockSize = key->getIVSize();
    std::span<unsigned char const> iv;
    if (resync) {
        // RFC 4880, 13.9: behind the prefix the cipher starts anew from what it last gave.
        data->seek(blockSize + repeated, ZU_SEEK_CURRENT, zuCurrentSegment);
        iv = std::span(encrypted).subspan(repeated, blockSize);
    }
    return TransformStream::create(PgpCfbTransform::create(false, key, iv), data, bufferSize);
}

bool PGPExtractArchive::readPrefix(ZuStream* stream, unsigned int blockSize)
{
    if (!stream)
        throw ZuException(ZuStatus::missingObject);
    Prefix prefix;
    readPrefixBytes(stream, prefix, blockSize);
    return repeatsItself(prefix, blockSize);
}
