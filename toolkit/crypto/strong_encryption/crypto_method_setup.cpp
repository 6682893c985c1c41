/*
 * Prepares the key that encrypts or opens an archive's data, by password, by certificates or by
 * both. A new method starts in init(), which settles flags that exclude each other;
 * setRecipientInfo() may then hand over a certificate store, and deriveKey() makes or finds the
 * key. The ways still lacking are kept in pending_, from which status() tells the caller what to
 * bring. When writing, the key is wrapped for the store's certificates into recipients_; when
 * reading, findKey() looks there for one that the store can open.
 */
#include "crypto/platform/openssl_objects.h"
#include "crypto/provider/openssl_binding.h"
#include "crypto/strong_encryption/crypto_method.h"

#include <openssl/core_names.h>
#include <openssl/evp.h>
#include <openssl/params.h>

#include <algorithm>

namespace {

using namespace ZuEncryptFlag;

constexpr unsigned int openedBy = password | certificates;
constexpr unsigned int unknownFlags = 0xBE00;

constexpr unsigned int saltSize = 32;
constexpr unsigned short defaultExponent = 4;
// Added to the stored exponent before the shift: the default 4 gives 2^14, or 16384 rounds.
constexpr unsigned int exponentBase = 10;

// How certificates are asked to encrypt the key and to recognise themselves.
constexpr unsigned int oaepPadding = 0x40;
constexpr unsigned int simpleBlob = 0x10000;

bool isAes(unsigned int id)
{
    return id >= ZU_ENCRYPT_AES_128 && id <= ZU_ENCRYPT_AES_256 + 1;
}

bool isBaseCertificate(ZuCertificate* certificate)
{
    return certificate->getInterface(zuInterfaceNumber<BaseCert>);
}

// PBKDF2 with its rounds in our hands: an archive may ask for so many that they take seconds, and the library's own
// function heeds nobody until it is done.
bool derivePbkdf2(std::span<unsigned char const> password, std::span<unsigned char const> salt, std::uint64_t rounds,
                  char const* digest, std::span<unsigned char> key, DerivationProgress const& progress)
{
    // Fewer rounds than this report nothing: 16384 stay silent, while 2^20 report 15 times for
    // each block.
    constexpr std::uint64_t roundsPerReport = 1 << 16;
    static EVP_MAC* const hmac = EVP_MAC_fetch(_zuGetInitOpenSSL().context(), "HMAC", nullptr);
    OpenSslPtr<EVP_MAC_CTX, EVP_MAC_CTX_free> const context(EVP_MAC_CTX_new(hmac));
    OSSL_PARAM const parameters[] = {
        OSSL_PARAM_construct_utf8_string(OSSL_MAC_PARAM_DIGEST, const_cast<char*>(digest), 0),
        OSSL_PARAM_construct_end(),
    };
    if (!context || EVP_MAC_init(context.get(), password.data(), password.size(), parameters) != 1)
        return false;

    SimpleSecureBuffer value;
    value.allocate(EVP_MAX_MD_SIZE);
    std::size_t size = 0;
    auto const finish = [&] { return EVP_MAC_final(context.get(), value.bytes(), &size, value.size()) == 1; };
    auto const add = [&](void const* data, std::size_t count) {
        return EVP_MAC_update(context.get(), static_cast<unsigned char const*>(data), count) == 1;
    };
    // Without a key OpenSSL begins anew with the one that it has.
    auto const restart = [&] { return EVP_MAC_init(context.get(), nullptr, 0, nullptr) == 1; };
    // Each block yields one digest of key. With SHA-256, a 32-byte key takes one block and a
    // 48-byte key two, the second cut to 16 bytes. One byte counts the blocks, so 255 are the
    // most.
    for (unsigned char block = 1; !key.empty(); ++block) {
        unsigned char const number[] = {0, 0, 0, block};
        if ((block > 1 && !restart()) || !add(salt.data(), salt.size()) || !add(number, sizeof number) || !finish())
            return false;
        std::span<unsigned char> const part = key.first(std::min(size, key.size()));
        std::copy_n(value.bytes(), part.size(), part.data());
        // The HMAC above was the first round, so this starts at 1. Each round hashes the whole
        // digest of the one before, even when part is shorter, and folds it into the key by XOR.
        for (std::uint64_t round = 1; round < rounds; ++round) {
            if (!restart() || !add(value.bytes(), size) || !finish())
                return false;
            for (std::size_t i = 0; i < part.size(); ++i)
                part[i] ^= value.bytes()[i];
            if (round % roundsPerReport == 0 && progress)
                progress(round, rounds);
        }
        key = key.subspan(part.size());
    }
    return true;
}

} // namespace

CryptoMethod::CryptoMethod(ZuSession* session)
    : session_(session), provider_(interfaceOf<CryptoProvider>(static_cast<ZuCryptoProvider*>(zuGetDefaultProvider())))
{
}

void CryptoMethod::init(unsigned int flags, unsigned int algorithm, unsigned int bits)
{
    init(flags, provider_->createAlgorithm(algorithm, bits));
}

// Once algorithm_ is set, later calls return without looking at their flags.
void CryptoMethod::init(unsigned int flags, ZuCryptoAlg* algorithm)
{
    if (!algorithm)
        throw ZuException(ZuStatus::missingObject);
    if (algorithm_)
        return;
    unsigned int const mode = flags & 0xFF;
    if ((flags & unknownFlags) || mode == 0 || (mode & ~openedBy))
        throw ZuException(ZuStatus::invalidArgument);

    if (!(flags & certificates))
        flags &= ~(tripleDes | simplePadding);
    if (algorithm->flags() & AlgorithmFlag::beforeAes)
        flags &= ~tripleDes;
    // This must precede the next step. With authenticated and tripleDes both asked for and an
    // algorithm other than AES, authenticated goes first and tripleDes can survive; the other way
    // round both would be lost.
    if (!isAes(algorithm->id()))
        flags &= ~authenticated;
    if (flags & authenticated)
        flags &= ~tripleDes;

    if (flags & tripleDes)
        randomDataAlgorithm_ = provider_->createAlgorithm(ZU_ENCRYPT_3DES_168, 0);
    if (flags & authenticated) {
        authenticationDigest_ = provider_->createAlgorithm(ZU_HASH_SHA256, 0);
        derivationDigest_ = dynamic_cast<CryptoAlgorithm*>(authenticationDigest_.operator->());
        iterationExponent_ = defaultExponent;
        provider_->getRandom(salt_.allocate(saltSize), saltSize);
    }
    // Set after everything above that may throw, since an empty algorithm_ is what marks the
    // method as not initialised: after a failure init() can be called again.
    algorithm_ = algorithm;
    flags_ = flags;
    pending_ = flags & openedBy;
    writing_ = true;
}

unsigned int CryptoMethod::status(unsigned int* flags) const
{
    if (!algorithm_)
        return ZuStatus::emptyObject;
    if (flags)
        *flags = flags_;
    if (pending_ & certificates)
        return ZuStatus::certificateNeeded;
    return pending_ & password ? ZuStatus::passwordNeeded : 0;
}

ZuPtr<ZuCryptoAlg> CryptoMethod::getAlgorithm() const
{
    return reference_ ? reference_->getAlgorithm() : algorithm_;
}

unsigned int CryptoMethod::getFlags() const
{
    return reference_ ? reference_->getFlags() : flags_ & 0xFFFF;
}

unsigned int CryptoMethod::versionToExtract() const
{
    if (reference_)
        return reference_->versionToExtract();
    if (!algorithm_)
        throw ZuException(ZuStatus::emptyObject);
    // The highest demand wins: an algorithm of version 51 gives 51 by itself, 61 with
    // simplePadding and 65 with authenticated.
    return std::max({algorithm_->version(), 50U, allows(simplePadding) ? 61U : 0, allows(authenticated) ? 65U : 0});
}

void CryptoMethod::setVerificationInfo(void const* data, unsigned int size)
{
    if (data && size)
        verification_.assign(data, size);
}

bool CryptoMethod::shareKey(CryptoMethod const& unlocked)
{
    // Wrapping a key anew gives other bytes, so equal ones hold the same key.
    auto const isSame = [](ZuBuffer const& a, ZuBuffer const& b) { return std::ranges::equal(a.span(), b.span()); };
    // Methods without certificates have no recipients. Two empty lists are equal, so without the
    // first test they would pass as having the same key.
    bool const sameRecipients = !recipients_.empty() && std::ranges::equal(recipients_, unlocked.recipients_, isSame);
    bool const sameDerivation =
        isDerivedSlowly() && isSame(salt_, unlocked.salt_) && iterationExponent_ == unlocked.iterationExponent_ &&
        derivationDigest_ && unlocked.derivationDigest_ && derivationDigest_->id() == unlocked.derivationDigest_->id();
    if (!unlocked.key_ || !(sameRecipients || sameDerivation) || algorithm_->id() != unlocked.algorithm_->id() ||
        algorithm_->length() != unlocked.algorithm_->length())
        return false;
    key_ = unlocked.key_;
    pending_ = 0;
    return true;
}

void CryptoMethod::setRecipientInfo(unsigned int role, ZuCertificateStore* store)
{
    if (role == 4) {
        reportStore_ = store;
        return;
    }
    // Roles 0 to 3 set the recipients, with or without the bit 0x8000, so 0x8001 counts as 1.
    // Others are ignored without an error.
    if ((role & ~0x8000U) > 3)
        return;
    if (!allows(certificates))
        throw ZuException(ZuStatus::invalidArgument);
    recipientStore_ = store;
    pending_ = store ? pending_ & ~certificates : pending_ | certificates;
}

// The algorithm of the key that a password yields or certificates wrap. Needs init() first.
ZuCryptoAlg& CryptoMethod::centralKeyAlgorithm() const
{
    return randomDataAlgorithm_ ? *randomDataAlgorithm_ : *algorithm_;
}

unsigned int CryptoMethod::deriveKey(void const* secret, unsigned int size)
try {
    unsigned int const mode = flags_ & 0xFF;
    bool const hasPassword = secret && size;
    if (mode == password && !hasPassword)
        throw ZuException(ZuStatus::invalidArgument);
    if (!algorithm_)
        throw ZuException(ZuStatus::emptyObject);

    if (allows(certificates)) {
        if (!recipientStore_ && mode == certificates)
            return status(nullptr);
        if (recipientStore_ && !writing_) {
            // Either way opens the data, so a key from a certificate makes the password
            // unnecessary. If none fits, a method that also allows a password goes on to that.
            if (ZuPtr<CryptoKey> const key = recipients_.empty() ? ZuPtr<CryptoKey>() : findKey()) {
                key_ = key;
                pending_ &= ~password;
                return 0;
            }
            if (mode == certificates)
                return ZuStatus::certificateNeeded;
        }
    }
    if (pending_ & password) {
        if (!hasPassword)
            return status(nullptr);
        key_ = keyFromPassword(secret, size);
        pending_ &= ~password;
    }
    // This must follow the password: when both ways are allowed, the key wrapped here is the one
    // derived from it. Recipients that exist already are kept, so a second call wraps nothing
    // again.
    if (writing_ && recipientStore_ && recipients_.empty())
        encryptForRecipients();
    return status(nullptr);
} catch (std::bad_alloc const&) {
    throw ZuException(ZuStatus::outOfMemory);
}

ZuPtr<CryptoKey> CryptoMethod::keyFromPassword(void const* secret, unsigned int size) const
{
    ZuCryptoAlg const& algorithm = centralKeyAlgorithm();
    if (!allows(authenticated)) {
        ZuPtr<ZuHash> const hash = provider_->createHash(ZU_HASH_SHA1);
        hash->calculate(secret, size);
        return provider_->createKey(algorithm.id(), hash, algorithm.length(), false);
    }
    // init() fills all three when writing. An exponent of 0 counts as unset, though the shift
    // alone would make 1024 rounds of it.
    if (salt_.size() == 0 || !derivationDigest_ || iterationExponent_ == 0)
        throw ZuException(ZuStatus::emptyObject);
    SimpleSecureBuffer key;
    key.allocate(algorithm.length() / 8);
    if (!derivePbkdf2({static_cast<unsigned char const*>(secret), size}, salt_.span(),
                      1ULL << (iterationExponent_ + exponentBase), derivationDigest_->row().object,
                      {key.bytes(), key.size()}, derivationProgress_))
        throw ZuException(ZuStatus::cipherFailed);
    return provider_->createKey(algorithm.id(), key.bytes(), key.size(), algorithm.length(), 0);
}

// A key that somebody's certificate opens: the first one that works.
ZuPtr<CryptoKey> CryptoMethod::findKey() const
{
    std::vector<ZuCertificateStore::ZuSelect> criteria;
    // Each recipient holds the SHA-1 hash of a public key, then the wrapped key: of 276 bytes, the
    // first 20 are compared and importKey() gets the other 256. The criteria point into
    // recipients_, which must not change during the search.
    for (ZuBuffer const& recipient : recipients_)
        criteria.push_back({ZuCertificateInfo::publicKeySha1, recipientHashSize_, recipient.bytes()});
    constexpr unsigned int filter =
        ZuStoreFilter::anyCriterion | ZuStoreFilter::rsaOnly | ZuStoreFilter::withPrivateKey | oaepPadding;
    auto const candidates = recipientStore_->select(criteria.size(), criteria.data(), filter);
    unsigned int const padding = allows(simplePadding) ? 0 : oaepPadding;
    while (ZuPtr<ZuCertificate> const candidate = candidates ? candidates->next() : ZuPtr<ZuCertificate>()) {
        if (!isBaseCertificate(candidate))
            continue;
        ZuBuffer hash;
        for (ZuBuffer const& recipient : recipients_) {
            // Whatever is wrong with one certificate, the next may open the data.
            try {
                candidate->getBlob(hash, ZuCertificateInfo::publicKeySha1);
                if (!std::ranges::equal(hash.span(), recipient.span().first(recipientHashSize_)))
                    continue;
                return candidate->importKey(session_, recipient.bytes() + recipientHashSize_,
                                            recipient.size() - recipientHashSize_, padding);
            } catch (std::exception const&) {
            } catch (ZuException const&) {
            }
        }
    }
    return {};
}

void CryptoMethod::encryptForRecipients()
{
    ZuCryptoAlg const& algorithm = centralKeyAlgorithm();
    bool const orPassword = allows(password);
    // With certificates alone no secret feeds the key, so it is made here. Where a password is
    // allowed too, the key must come from that.
    if (!key_ && !orPassword)
        key_ = provider_->createKey(algorithm.id(), nullptr, algorithm.length(), false);
    if (!key_)
        return;
    saveKey(key_);
    if (!recipients_.empty()) {
        pending_ &= ~certificates;
        return;
    }
    // No certificate could be used. This drops the store and makes certificates pending again, so
    // that status() asks for them. It must run before the flag is cleared below, since
    // setRecipientInfo() throws when certificates aren't allowed.
    setRecipientInfo(1, nullptr);
    // With a password the method falls back to that alone: pending_ loses certificates, and as the
    // password was already used, deriveKey() answers 0.
    if (orPassword) {
        flags_ &= ~certificates;
        pending_ &= password;
    }
}

void CryptoMethod::saveKey(CryptoKey* key)
{
    unsigned int const flags = simpleBlob | (allows(simplePadding) ? 0 : oaepPadding);
    // Collected apart, so that recipients_ stays as it was when an export throws.
    std::vector<ZuBuffer> recipients;
    auto const members = recipientStore_->getIterator(0);
    while (ZuPtr<ZuCertificate> const certificate = members->next()) {
        if (!isBaseCertificate(certificate))
            continue;
        ZuBuffer hash;
        ZuBuffer wrapped;
        try {
            certificate->exportKey(session_, key, wrapped, flags);
            if (!certificate->getBlob(hash, ZuCertificateInfo::publicKeySha1))
                throw ZuException(ZuStatus::emptyObject);
        } catch (ZuException const&) {
            // With a store for reports, a certificate that fails is put there and the others go
            // on; without one, the first failure ends the whole call.
            if (!reportStore_)
                throw;
            reportStore_->add(certificate, 2, nullptr);
            continue;
        }
        ZuBuffer recipient;
        recipient.allocate(hash.size() + wrapped.size());
        // The inner copy writes the hash and returns its end, where the wrapped key follows: the
        // layout that findKey() takes apart.
        std::ranges::copy(wrapped.span(), std::ranges::copy(hash.span(), recipient.bytes()).out);
        recipients.push_back(std::move(recipient));
        recipientHashSize_ = hash.size();
    }
    if (!recipients.empty())
        recipients_ = std::move(recipients);
}
