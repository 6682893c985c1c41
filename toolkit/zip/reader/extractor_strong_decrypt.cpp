/*
 * Opens strongly encrypted data, either an entry's or, without an item, the directory's, and
 * returns a stream that decrypts them. The search for the key first reads the decryption header,
 * then tries keys that opened earlier entries, then cached passwords, and at last a certificate or
 * the password listener. Candidates are loaded from the same saved header and must pass the same
 * test, which keeps the method, the entry's method and the decryptor of the one that fits. Keys
 * and passwords that worked go into objects shared through the context, so later entries can be
 * opened without asking again.
 */
#include "archive/session/session.h"
#include "crypto/encrypted_data/password_cache.h"
#include "crypto/strong_encryption/crypto_method.h"
#include "foundation/values/byte_order.h"
#include "zip/crypto/object_vector.h"
#include "zip/reader/zip_extract_archive.h"

namespace {

constexpr unsigned int bufferSize = 0x10000;
constexpr unsigned int secretKinds = 0xFF;
// Flags with both bits mean that either secret opens the data, so a missing certificate can still
// be replaced by a password.
constexpr unsigned int eitherSecret = ZuEncryptFlag::password | ZuEncryptFlag::certificates;

unsigned int readNumber(ZuStream* data, unsigned int size)
{
    ZuBuffer const bytes = readExactly(data, size, ZuStatus::damagedDecryptionHeader);
    // Callers pass 2 or 4. Any size but 2 is loaded as four bytes, so a smaller one would read
    // past the buffer.
    return size == 2 ? loadLittleEndian<std::uint16_t>(bytes.bytes()) : loadLittleEndian<std::uint32_t>(bytes.bytes());
}

// Finds the key of one entry's data, or of the directory's. All candidates are tried on the same header.
class KeySearch {
public:
    KeySearch(ZipExtractArchive* archive, Session* session, ArchiveContext* context, ZuStream* data,
              ZipArchiveItem* item)
        : archive_(archive), session_(session), context_(context), data_(data), item_(item),
          passwords_(sharedObject<PasswordCache>(context, ContextObject::passwordCache)),
          unlocked_(sharedObject<ObjectVector>(context, ContextObject::decryptMethods))
    {
        // The header must be read before a method can be loaded from it. The algorithm and key
        // length found here are what test compares candidates with.
        readHeader();
        method_ = loadMethod();
        ZuPtr<ZuCryptoAlg> const algorithm = method_->getAlgorithm();
        algorithm_ = algorithm->id();
        keyBits_ = algorithm->length();
        flags_ = method_->getFlags();
    }

    // Throws when no key is found.
    void run()
    {
        if (tryUnlockedMethods() || tryCachedPasswords())
            return;
        tryHeaderMethod();
    }

    // Until run has succeeded, this is merely the method loaded from the header, and there is no
    // decryptor yet.
    ZuCryptoMethod* getMethod() const { return method_; }
    ZuDataTransform* getDecryptor() const { return decryptor_; }
    ZuHash* getAuthenticationHash() const
    {
        // The cast also gives null for a missing entry method, so the call works before a key is
        // found.
        auto* const keyed = dynamic_cast<CryptoMethod*>(static_cast<ZuCryptoMethod*>(entryMethod_));
        return keyed ? keyed->getAuthenticationHash() : nullptr;
    }

private:
    bool allows(unsigned int kind) const { return flags_ & kind; }

    void readHeader()
    {
        if (unsigned int const size = readNumber(data_, 2)) {
            iv_ = readExactly(data_, size, ZuStatus::damagedDecryptionHeader);
        } else {
            if (!item_)
                throw ZuException(ZuStatus::invalidArgument);
            // Without a stored vector, it is built from the checksum and the size, four and eight
            // bytes in little endian. Checksum 0x11223344 and size 5 give 44 33 22 11 05 00 00 00
            // 00 00 00 00. The directory has no item to take them from, hence the exception above.
            iv_.allocate(12);
            storeLittleEndian<std::uint64_t>(storeLittleEndian(iv_.bytes(), item_->getCheckSum()), item_->getSize());
        }
        unsigned int const size = readNumber(data_, 4);
        if (size == 0)
            throw ZuException(ZuStatus::damagedDecryptionHeader);
        header_ = readExactly(data_, size, ZuStatus::damagedDecryptionHeader);
    }

    ZuPtr<ZuCryptoMethod> loadMethod()
    {
        // A method that took a wrong key isn't used again, so the header's bytes are kept to load
        // another.
        ZuPtr<ZuCryptoMethod> const method = session_->createMethod();
        method->load(header_, header_.size(), 0);
        return method;
    }

    // Sessions make only methods of this class.
    static CryptoMethod& asOwn(ZuCryptoMethod& method) { return dynamic_cast<CryptoMethod&>(method); }

    // What the method answers says little: where a certificate would do as well, it may miss one and have the key.
    void deriveKey(CryptoMethod& method, SimpleSecureBuffer& password)
    {
        // Deriving may take long. The listener hears of the progress, with a null item for the
        // directory, and can break off through the exception.
        method.setDerivationProgress([this](unsigned long long done, unsigned long long total) {
            throwIfCancelled(context_->notifyProgress(archive_, item_, ZU_PROGRESS_HASH, nullptr, done, total));
        });
        method.deriveKey(password, password.size());
        // The method may outlive this search.
        method.setDerivationProgress({});
    }

    // On success the decryptor stands behind the look-ahead.
    bool test(ZuCryptoMethod* candidate)
    {
        ZuPtr<ZuCryptoAlg> const algorithm = candidate->getAlgorithm();
        // RC2 is known by two numbers.
        bool const sameCipher = algorithm->id() == algorithm_ || (algorithm_ == 0x6602 && algorithm->id() == 0x6702);
        if (!sameCipher || algorithm->length() != keyBits_)
            return false;
        // The results stay in locals until the check has passed, so a candidate that fails leaves
        // the fields as they were.
        ZuPtr<ZuCryptoMethod> entryMethod;
        ZuPtr<ZuDataTransform> decryptor;
        try {
            // The vector goes into the entry's own method, while the candidate remains what
            // unlocked_ can keep for other entries.
            entryMethod = candidate->adjustKey(iv_, iv_.size());
            decryptor = entryMethod->createDecryptor(iv_, iv_.size());
            // Must come before the check, which is given these bytes.
            readAhead(decryptor);
            if (!candidate->isValid(decryptor, lookAhead_.size(), lookAhead_.bytes()))
                return false;
        } catch (ZuException const& failure) {
            // No other key helps when the data end here.
            if (failure.getStatus() == ZuStatus::damagedDecryptionHeader)
                throw;
            return false;
        }
        method_ = candidate;
        entryMethod_ = entryMethod;
        decryptor_ = decryptor;
        // The stream that authenticates the data begins behind these bytes.
        if (ZuHash* const hash = getAuthenticationHash(); hash && lookAhead_.size() != 0)
            hash->calculate(lookAhead_, lookAhead_.size());
        return true;
    }

    void readAhead(ZuDataTransform* decryptor)
    {
        // The block is read from the stream once and serves all later candidates. With blocks of
        // 16 bytes, the stream stays 16 bytes on however many keys are tried. A cipher that holds
        // nothing back leaves the buffer empty.
        if (!(decryptor->capabilities() & ZuDataTransform::holdsBlock) || lookAhead_.size() != 0)
            return;
        lookAhead_ = readExactly(data_, decryptor->inputBlockSize(), ZuStatus::damagedDecryptionHeader);
    }

    // Keys that opened other entries. To find them again takes a private key, or many thousand rounds of a hash.
    bool tryUnlockedMethods()
    {
        ZuPtr<ZuCryptoMethod> method;
        auto const objects = unlocked_->getObjects();
        // Goes backwards, so the key added last is tried first.
        for (auto object = objects.rbegin(); object != objects.rend(); ++object) {
            if (!method)
                method = loadMethod();
            auto* const unlocked = dynamic_cast<CryptoMethod*>(static_cast<ZuObject*>(*object));
            // A method that took no key can serve for the next object; one that failed the test
            // holds a wrong key and is dropped below.
            if (!unlocked || !asOwn(*method).shareKey(*unlocked))
                continue;
            if (test(method))
                return true;
            method = nullptr;
        }
        return false;
    }

    bool tryCachedPasswords()
    {
        if (!allows(ZuEncryptFlag::password))
            return false;
        // Every password costs a new method and a full derivation, which is why the unlocked
        // methods are tried before.
        for (unsigned int i = 0; i < passwords_->getItemCount(); ++i) {
            SimpleSecureBuffer password = passwords_->getItem(i);
            ZuPtr<ZuCryptoMethod> const method = loadMethod();
            deriveKey(asOwn(*method), password);
            if (!test(method))
                continue;
            // A key that is quick to derive isn't kept, as the cached password yields it again at
            // little cost.
            if (asOwn(*method).isDerivedSlowly())
                unlocked_->push_back(method);
            return true;
        }
        return false;
    }

    void tryHeaderMethod()
    {
        ZuPtr<ZuCryptoMethod> method = method_;
        // There is no limit here: the loop ends with a key that fits or with an exception. unlock
        // raises attempt through its reference, so it counts questions asked, not turns.
        for (unsigned int attempt = 0;; method = loadMethod()) {
            bool const asked = unlock(*method, attempt);
            if (test(method)) {
                // An empty password_ means that no password was typed, as with a certificate. Such
                // a method is kept in any case, since the password cache can't bring its key back.
                if (password_.size() != 0)
                    passwords_->addItem(password_);
                if (password_.size() == 0 || asOwn(*method).isDerivedSlowly())
                    unlocked_->push_back(method);
                return;
            }
            // No password was asked for, so another turn would meet the same header with the same
            // means.
            if (!asked && attempt == 0)
                throw ZuException(ZuStatus::certificateNeeded);
        }
    }

    // Gives the method the key it still needs; answers whether the listener was asked for it.
    bool unlock(ZuCryptoMethod& method, unsigned int& attempt)
    {
        unsigned int const status = method.status(nullptr);
        unsigned int const kinds = flags_ & secretKinds;
        // A method that lacks neither a certificate nor a password gets nothing here and goes
        // straight to the test.
        if (status == ZuStatus::certificateNeeded) {
            if (!allows(ZuEncryptFlag::certificates) && kinds != eitherSecret)
                throw ZuException(ZuStatus::wrongKindOfKey);
            if (allows(ZuEncryptFlag::certificates) && unlockByCertificate(method))
                return false;
            // Where only certificates are allowed, a password can't help. With both kinds the
            // listener is asked next.
            if (kinds != eitherSecret)
                throw ZuException(ZuStatus::certificateNeeded);
            // Takes back the store that findPrivateKey may have set, before a password is derived
            // into the same method.
            method.setRecipientInfo(0, nullptr);
        } else if (status != ZuStatus::passwordNeeded) {
            return false;
        }
        // The listener gets the count before it is raised, so its first question carries 0.
        askForPassword(attempt++);
        deriveKey(asOwn(method), password_);
        return true;
    }

    bool unlockByCertificate(ZuCryptoMethod& method)
    {
        std::string const recipients = asOwn(method).getRecipientIdentity();
        // A failed search is remembered under the identity of the recipients. Further entries for
        // the same recipients skip it, and go on to the password if one is allowed.
        if (context_->isKeyRefused(recipients))
            return false;
        bool const unlocked = findPrivateKey(method);
        if (!unlocked)
            context_->refuseKey(recipients);
        return unlocked;
    }

    // Any library exception, also one from opening the store, counts as no key found, so that a
    // password can still be tried.
    bool findPrivateKey(ZuCryptoMethod& method)
    try {
        constexpr unsigned int ownCertificates = 0xF0001;

        ZuPtr<ZuObject> const known = context_->getObject(ContextObject::ownCertificates);
        ZuPtr<ZuCertificateStore> store = interfaceOf<ZuCertificateStore>(static_cast<ZuObject*>(known));
        if (!store) {
            store = session_->createStore(ownCertificates, nullptr);
            // The store is opened once and left in the context, where the search for the next
            // entry finds it.
            context_->setObject(ContextObject::ownCertificates, store);
        }
        method.setRecipientInfo(0, store);
        // With no password passed, the key has to come from the store set above; 0 means that it
        // did.
        return method.deriveKey(nullptr, 0) == 0;
    } catch (ZuException const&) {
        return false;
    }

    void askForPassword(unsigned int attempt)
    {
        constexpr unsigned int forDirectoryDecryption =
            ZuPasswordListener::forDecryption | ZuPasswordListener::forDirectory;

        if (!allows(ZuEncryptFlag::password))
            throw ZuException(ZuStatus::wrongKindOfKey);
        ZuPtr<ZuPasswordListener> const listener = context_->getPasswordListener();
        if (!listener)
            throw ZuException(ZuStatus::noPasswordListener);
        ZuStat stat;
        // The listener is shown the entry by its full name, or the archive itself when the
        // directory is to be opened.
        if (item_)
            item_->getStat(stat, ZuStatMode::fullName, nullptr);
        else
            archive_->getStat(&stat);
        // The password that failed is dropped, and the listener starts with an empty buffer.
        password_.release();
        // The algorithm's number takes the high half and the kinds of secret the low byte: 0x6610
        // becomes 0x66100000 with the kind bits added.
        unsigned int const answer = listener->onNeedPassword(
            archive_, stat, item_ ? +ZuPasswordListener::forDecryption : forDirectoryDecryption,
            algorithm_ << 16 | (flags_ & secretKinds), attempt, password_, nullptr);
        if (answer == ZuPasswordListener::given)
            return;
        if (answer == ZuPasswordListener::cancelled)
            throw ZuException(ZuStatus::cancelled);
        // Declining the first question means that no password was given; declining a later one,
        // after wrong passwords, names the secret that is still needed.
        if (attempt == 0)
            throw ZuException(ZuStatus::noPasswordGiven);
        throw ZuException((flags_ & secretKinds) == eitherSecret ? ZuStatus::passwordOrCertificateNeeded
                                                                 : ZuStatus::passwordNeeded);
    }

    // These plain pointers are borrowed for the time of the search. Only item_ may be null, which
    // stands for the directory.
    ZipExtractArchive* archive_;
    Session* session_;
    ArchiveContext* context_;
    ZuStream* data_;
    ZipArchiveItem* item_;
    ZuPtr<PasswordCache> passwords_;
    ZuPtr<ObjectVector> unlocked_;

    ZuBuffer iv_;
    ZuBuffer header_;
    // The first block of the data, which a cipher needs to show what it holds back.
    ZuBuffer lookAhead_;
    unsigned int algorithm_ = 0;
    unsigned int keyBits_ = 0;
    unsigned int flags_ = 0;

    SimpleSecureBuffer password_;
    // Holds the header's method at first, then the candidate that passed the test; entryMethod_ is
    // what that one made for this vector.
    ZuPtr<ZuCryptoMethod> method_;
    ZuPtr<ZuCryptoMethod> entryMethod_;
    ZuPtr<ZuDataTransform> decryptor_;
};

} // namespace

ZuPtr<ZuStream> ZipExtractArchive::getStrongDecryptStream(ArchiveContext* context, ZuStream* data, ZipArchiveItem* item)
{
    if (!data)
        throw ZuException(ZuStatus::invalidArgument);
    if (!context)
        throw ZuException(ZuStatus::noPasswordListener);
    auto* const session = interfaceOf<Session>(static_cast<ZuSession*>(session_));
    if (!session)
        throw ZuException(ZuStatus::emptyObject);
    KeySearch search(this, session, context, data, item);
    search.run();
    // The directory's method is kept in the archive beyond this search.
    if (!item)
        centralMethod_ = search.getMethod();
    // The hash must be this very object, since test has already fed it the look-ahead. The
    // decryptor is handed on for the same reason: the stream data already stands behind those
    // bytes.
    if (ZuHash* const hash = search.getAuthenticationHash())
        return TransformStreamWithHash::create(false, hash, session_, search.getDecryptor(), data, bufferSize);
    return TransformStream::create(search.getDecryptor(), data, bufferSize);
}
