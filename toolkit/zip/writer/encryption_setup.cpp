/*
 * Decides how an item, or the archive's directory, is encrypted and readies the key, header and
 * stream for it. setEncryptMethod settles the algorithm and either fetches a password for
 * traditional encryption or has a strong method found in the cache or made from the listener's
 * answer. The results collect in ZipCreateItemData, from which the two stream makers at the end
 * take cipher, header and password, so the setup has to run before them. A central method, once
 * there, overrides the options and the cache for the items that follow. Where the data have no
 * item, the work is for the directory.
 */
#include "archive/session/session.h"
#include "codecs/zip_cipher/encrypt_stream.h"
#include "crypto/strong_encryption/crypto_method.h"
#include "foundation/values/byte_order.h"
#include "zip/crypto/transform_stream_with_hash.h"
#include "zip/writer/zip_create_archive.h"

namespace {

constexpr unsigned int cipherBufferSize = 0x10000;
constexpr unsigned int ivSize = 16;
// These two masks split the lower 16 bits of the flags: the low byte tells which secrets are
// wanted, the high byte goes to the method unchanged.
constexpr unsigned int secretKinds = 0xFF;
constexpr unsigned int methodFlags = 0xFF00;

bool hasCertificate(ZuCertificateStore* store)
{
    // A store without a certificate counts like no store at all, so callers may pass null or an
    // empty one.
    return store && store->getIterator(0)->next();
}

} // namespace

// What the listener gave to encrypt with.
struct ZipCreateArchive::Secret {
    SimpleSecureBuffer password;
    // Stays null if the caller of askForSecret wanted no store.
    ZuPtr<ZuCertificateStore> recipients;
};

// Returns an empty Secret if there is no context, no listener or no secret given, so callers test
// the contents. Cancelling is different: it throws and ends the operation.
ZipCreateArchive::Secret ZipCreateArchive::askForSecret(ArchiveContext* context, unsigned int wanted, bool storeToo,
                                                        ZipCreateItemData& data)
{
    constexpr unsigned int forDirectoryEncryption =
        ZuPasswordListener::forEncryption | ZuPasswordListener::forDirectory;

    Secret secret;
    ZuPtr<ZuPasswordListener> const listener = context ? context->getPasswordListener() : ZuPtr<ZuPasswordListener>();
    if (!listener)
        return secret;
    ZuStat stat;
    // The listener is shown what the secret is for: the item with its full name, or else the
    // archive itself.
    if (data.item)
        data.item->getStat(stat, ZuStatMode::fullName, nullptr);
    else
        getStat(&stat);
    unsigned int const answer =
        listener->onNeedPassword(this, stat, data.item ? +ZuPasswordListener::forEncryption : forDirectoryEncryption,
                                 wanted, 0, secret.password, storeToo ? &secret.recipients : nullptr);
    if (answer == ZuPasswordListener::cancelled)
        throw ZuException(ZuStatus::cancelled);
    // Whatever a listener filled in without answering "given" is dropped here.
    return answer == ZuPasswordListener::given ? std::move(secret) : Secret();
}

bool ZipCreateArchive::encryptsNewItems(ZuItemOptions& options) const
{
    // With a central method every new item is encrypted, even if its options ask for none.
    return centralMethod_ || options.getEncryptMethod(nullptr, nullptr) != ZU_ENCRYPT_NONE;
}

void ZipCreateArchive::setEncryptMethod(ZuItemOptions* options, ZipCreateItemData& data)
{
    constexpr unsigned int traditionalHeader = 12, traditionalRequest = 0x10001;

    unsigned int keyBits = 0, flags = 0;
    unsigned int algorithm = 0;
    // The values of the central method mainly lead to the right branch below;
    // setupStrongEncryption then takes the method itself and ignores them.
    if (centralMethod_) {
        ZuPtr<ZuCryptoAlg> const used = centralMethod_->getAlgorithm();
        algorithm = used->id();
        keyBits = used->length();
        flags = centralMethod_->getFlags() & 0xFFFF;
    } else {
        algorithm = options->getEncryptMethod(&keyBits, &flags);
    }
    // This comes before the early return, so that an unencrypted item doesn't inherit header,
    // overhead or cipher from the one before. The password survives it.
    data.releaseEncryption();
    if (algorithm == ZU_ENCRYPT_NONE) {
        data.item->setEncryptMethod(ZU_ENCRYPT_NONE, 0, 0);
        return;
    }
    // The first item asks for the password, the others find it.
    auto const lock = lockShared();
    if (algorithm == ZU_ENCRYPT_TRADITIONAL) {
        if (data.password.size() == 0)
            data.password = askForSecret(data.context, traditionalRequest, false, data).password;
        // Without a password the item is marked as unencrypted and gets no overhead, so that flag,
        // size and header agree.
        data.traditionalEncryption = data.password.size() != 0;
        data.encryptionOverhead = data.traditionalEncryption ? traditionalHeader : 0;
        data.item->setEncryptMethod(data.traditionalEncryption ? ZU_ENCRYPT_TRADITIONAL : ZU_ENCRYPT_NONE, 0, 0);
    } else {
        setupStrongEncryption(data.context, static_cast<ZU_ENCRYPT_METHOD>(algorithm), keyBits, flags,
                              options->getRecipientList(), data);
    }
}

// Items with the same demands share a method, so that the listener is asked once. What a listener answered holds for
// whoever asks again; recipients that the caller named must be the same ones.
ZuPtr<CryptoMethodCache> ZipCreateArchive::findEncryption(unsigned int algorithm, unsigned int keyBits,
                                                          unsigned int flags, ZuCertificateStore* recipients,
                                                          bool asksListener)
{
    auto const objects = encryptMethodCache_->getObjects();
    // Entries are appended, so going backwards finds the newest match first.
    for (auto object = objects.rbegin(); object != objects.rend(); ++object) {
        auto* const entry = dynamic_cast<CryptoMethodCache*>(static_cast<ZuObject*>(*object));
        // Recipients are compared by pointer, not by content: an equal list in another store
        // object doesn't match.
        if (!entry || (entry->getRecipients() != recipients && !(asksListener && entry->isAnswered())))
            continue;
        ZuPtr<ZuCryptoAlg> const used = entry->getMethod()->getAlgorithm();
        // A method is initialised with the kinds of secret that were obtained, which may be fewer
        // than requested. If password and certificates were requested and only a password came,
        // the next item with the same request still matches through the requested flags.
        bool const sameFlags =
            (entry->getMethod()->getFlags() & 0xFFFF) == flags || entry->getRequestedFlags() == flags;
        if (used->id() == algorithm && used->length() == keyBits && sameFlags)
            return entry;
    }
    return {};
}

ZuPtr<CryptoMethodCache> ZipCreateArchive::makeEncryption(ArchiveContext* context, unsigned int algorithm,
                                                          unsigned int keyBits, unsigned int flags,
                                                          ZuCertificateStore* recipients, ZipCreateItemData& data)
{
    constexpr unsigned int recipientsOfKey = 1;

    // Algorithm 0x1234 with flags 0x0103 asks for 0x12340003; the 0x0100 isn't the listener's
    // concern and goes to init below.
    Secret secret = askForSecret(context, algorithm << 16 | (flags & secretKinds), true, data);
    bool const isAnswered = secret.password.size() != 0 || hasCertificate(secret.recipients);
    // Who declines to give a password doesn't ask for clear text.
    if (!isAnswered)
        secret.recipients = recipients;
    // The kinds follow from what is at hand, not from the request. With neither, the caller gets a
    // null pointer and the item stays unencrypted.
    unsigned int const kinds = (hasCertificate(secret.recipients) ? ZuEncryptFlag::certificates : 0) |
                               (secret.password.size() != 0 ? ZuEncryptFlag::password : 0);
    if (kinds == 0)
        return {};

    ZuPtr<ZuCryptoMethod> const method = interfaceOf<Session>(static_cast<ZuSession*>(session_))->createMethod();
    method->init((flags & methodFlags) | kinds, algorithm, keyBits);
    if (method->status(nullptr) == ZuStatus::certificateNeeded)
        method->setRecipientInfo(recipientsOfKey, secret.recipients);
    // The method's status decides whether the password is used; otherwise the key is derived with
    // null and length 0.
    bool const byPassword = method->status(nullptr) == ZuStatus::passwordNeeded;
    if (method->deriveKey(byPassword ? secret.password.bytes() : nullptr, byPassword ? secret.password.size() : 0) != 0)
        throw ZuException(ZuStatus::cipherFailed);
    // Recipients, requested flags and the answered mark are what findEncryption later compares.
    return makeObject<CryptoMethodCache>(method, secret.recipients, flags, isAnswered);
}

void ZipCreateArchive::takeCentralMethod(ZuObject* encryption)
{
    centralMethod_ = interfaceOf<ZuCryptoMethod>(encryption);
    // A store without certificates leaves the archive's certificate store as it was.
    if (auto* const recipients = interfaceOf<ZuCertificateStore>(encryption); hasCertificate(recipients))
        setCertificateStore(ZipExtraField::recipients, recipients);
}

ZuPtr<CryptoMethodCache> ZipCreateArchive::chooseEncryption(ArchiveContext* context, unsigned int algorithm,
                                                            unsigned int keyBits, unsigned int flags,
                                                            ZuCertificateStore* recipients, ZipCreateItemData& data)
{
    // Recipients that the flags don't call for must not hinder a match in the cache.
    if (!(flags & ZuEncryptFlag::certificates))
        recipients = nullptr;
    bool const asksListener = context && context->getPasswordListener();
    if (ZuPtr<CryptoMethodCache> known = findEncryption(algorithm, keyBits, flags, recipients, asksListener))
        return known;
    ZuPtr<CryptoMethodCache> made = makeEncryption(context, algorithm, keyBits, flags, recipients, data);
    // A method made for the directory isn't cached: it becomes the central method instead.
    if (made && data.item)
        encryptMethodCache_->push_back(made);
    return made;
}

// Returns false if no method could be had, with the item marked as unencrypted. Otherwise the data
// hold a fresh key and header.
bool ZipCreateArchive::setupStrongEncryption(ArchiveContext* context, ZU_ENCRYPT_METHOD algorithm, unsigned int keyBits,
                                             unsigned int flags, ZuCertificateStore* recipients,
                                             ZipCreateItemData& data)
{
    if (!encryptMethodCache_)
        encryptMethodCache_ = sharedObject<ObjectVector>(context, ContextObject::encryptMethods);
    ZuPtr<ZuCryptoMethod> method = centralMethod_;
    if (!method) {
        ZuPtr<CryptoMethodCache> const chosen = chooseEncryption(context, algorithm, keyBits, flags, recipients, data);
        if (chosen)
            method = chosen->getMethod();
        if (chosen && !data.item) {
            takeCentralMethod(chosen);
            // The next archive with the same context takes this key, too.
            if (context)
                context->setObject(ContextObject::centralMethod, chosen);
        }
    }
    if (!method) {
        if (data.item)
            data.item->setEncryptMethod(ZU_ENCRYPT_NONE, 0, 0);
        return false;
    }
    if (data.item)
        markEncrypted(*method, *data.item);
    setupEntryKey(*method, data);
    return true;
}

void ZipCreateArchive::markEncrypted(ZuCryptoMethod& method, ZipArchiveItem& item)
{
    constexpr unsigned int fieldForm = 2;

    // An item may already carry such a field; removing it first avoids a second one.
    item.delExtraField(ZipExtraField::strongEncryption);
    ZuBuffer field;
    // sizeMax gives only the room to reserve. The field gets the size that save returns.
    unsigned int const capacity = method.sizeMax(fieldForm);
    unsigned int const size = method.save(field.allocate(capacity), capacity, fieldForm);
    item.addExtraField(ZipExtraField::strongEncryption, field.bytes(), size);
    item.setEncryptMethod(static_cast<ZU_ENCRYPT_METHOD>(method.getAlgorithm()->id()), 0, 0);
    item.setVersion(method.versionToExtract());
}

// Each item has an IV, and with it a key, of its own.
void ZipCreateArchive::setupEntryKey(ZuCryptoMethod& method, ZipCreateItemData& data)
{
    // The header is the IV's length in 2 bytes, the 16 bytes of IV, the record's length in 4 bytes
    // and the record. A record of 100 bytes thus makes a header of 122.
    constexpr unsigned int headerForm = 3, prefixSize = 2 + ivSize + 4;

    std::array<unsigned char, ivSize> iv;
    interfaceOf<Session>(static_cast<ZuSession*>(session_))->getRandom(iv.data(), iv.size());
    // The record below must be saved from this adjusted method, not from the shared one, as it has
    // to fit the key that the cipher uses.
    data.cryptoMethod = method.adjustKey(iv.data(), iv.size());
    data.cipher = data.cryptoMethod->createEncryptor(iv.data(), iv.size());

    ZuBuffer record;
    unsigned int const capacity = data.cryptoMethod->sizeMax(headerForm);
    unsigned int const size = data.cryptoMethod->save(record.allocate(capacity), capacity, headerForm);
    data.encryptionHeader.allocate(prefixSize + size);
    unsigned char* to = storeLittleEndian<std::uint16_t>(data.encryptionHeader.bytes(), iv.size());
    to = std::ranges::copy(iv, to).out;
    to = storeLittleEndian<std::uint32_t>(to, size);
    std::copy_n(record.bytes(), size, to);
    data.encryptionOverhead = data.encryptionHeader.size();
    auto* const keyed = dynamic_cast<CryptoMethod*>(static_cast<ZuCryptoMethod*>(data.cryptoMethod));
    if (keyed && keyed->getAuthenticationHash()) {
        data.authenticated = true;
        // The authentication code follows the data and isn't part of the header: 122 bytes of
        // header and a code of 10 make an overhead of 132.
        data.encryptionOverhead += zuGetSizeHMAC(keyed->getAuthenticationHash());
    }
}

ZuPtr<ZuStream> ZipCreateArchive::getStrongEncryptStream(ZuStream* output, ZipCreateItemData& data)
{
    // The header goes straight to the output, ahead of the encrypting stream, because a reader
    // needs it before decrypting.
    if (output->write(data.encryptionHeader, data.encryptionHeader.size()) != data.encryptionHeader.size())
        throw ZuException(ZuStatus::shortWrite);
    if (!data.authenticated)
        return TransformStream::create(data.cipher, output, cipherBufferSize, TransformStream::Empty::padding);
    // This cast needs no check: authenticated is set only after the same cast succeeded and gave a
    // hash.
    auto* const keyed = dynamic_cast<CryptoMethod*>(static_cast<ZuCryptoMethod*>(data.cryptoMethod));
    return TransformStreamWithHash::create(true, keyed->getAuthenticationHash(), session_, data.cipher, output,
                                           cipherBufferSize);
}

ZuPtr<ZuStream> ZipCreateArchive::encryptTraditionally(ZuStream* output, ZipCreateItemData& data)
{
    // Needs the password that setEncryptMethod obtained. No header is written here, unlike with
    // strong encryption.
    return ZelmorEncryptStream::create(output, data.password, data.password.size(), data.item, cipherBufferSize);
}
