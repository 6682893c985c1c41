/*
 * Makes, wraps and checks the keys of single entries below a central method that has its key
 * already. adjustKey gives each entry a method whose key is either hashed from the IV and the
 * shared random data or, with authentication, wrapped with the central key. A writer goes on with
 * createEncryptor, which sends fresh verification data through the cipher ahead of the entry's
 * data. A reader goes on with createDecryptor and isValid, which has to see the decryptor before
 * the entry's data do.
 */
#include "crypto/hash/crypto_hmac.h"
#include "crypto/strong_encryption/crypto_method.h"
#include "foundation/values/record_fields.h"

#include <zlib.h>

namespace {

using namespace ZuEncryptFlag;

constexpr unsigned int randomSize = 128;
constexpr unsigned int checksumSize = 4;
constexpr unsigned int oldRc2 = 0x6602;

std::uint32_t checksumOf(std::span<unsigned char const> bytes)
{
    return crc32_z(0, bytes.data(), bytes.size());
}

} // namespace

ZuPtr<ZuCryptoMethod> CryptoMethod::adjustKey(void const* iv, unsigned int ivSize)
{
    // Passing this on keeps entries from nesting: the method an entry refers to has no reference_
    // itself.
    if (reference_)
        return reference_->adjustKey(iv, ivSize);
    if (flags_ == 0 || !key_)
        throw ZuException(ZuStatus::emptyObject);
    ZuPtr<CryptoMethod> const entry = makeObject<CryptoMethod>(session_);
    if (!allows(authenticated)) {
        // Has to come before derive: decrypting the random data may change algorithm_, and derive
        // asks this method for its algorithm.
        SimpleSecureBuffer const data = randomData(iv, ivSize);
        ZuPtr<ZuHash> const hash = provider_->createHash(ZU_HASH_SHA1);
        // Writer and reader must hash the IV first and the random data second, or they get
        // different keys.
        hash->calculate(iv, ivSize);
        hash->calculate(data.bytes(), data.size());
        entry->derive(hash, this);
        entry->verification_ = verification_;
        return entry;
    }

    auto const* const wrappingIv = static_cast<unsigned char const*>(iv);
    // Every entry that is written gets a key of its own.
    if (writing_ || encryptedRandomData_.size() == 0)
        entry->wrap(encryptedRandomData_, wrappingIv, ivSize, key_, this);
    else
        entry->unwrap(encryptedRandomData_, wrappingIv, ivSize, key_, this);
    // When there are no verification data yet, the hash can't start; createEncryptor calls initMAC
    // once it has made them.
    if (verification_.size()) {
        entry->verification_ = verification_;
        entry->initMAC(iv, ivSize);
    }
    return entry;
}

// The random data are encrypted with the IV of the first entry. Each further entry finds them as its readers will,
// decrypted with its own.
SimpleSecureBuffer CryptoMethod::randomData(void const* iv, unsigned int ivSize)
{
    if (encryptedRandomData_.size())
        return decryptRandomData(iv, ivSize);
    SimpleSecureBuffer data;
    provider_->getRandom(data.allocate(randomSize), randomSize);
    // This runs on the central method, which has no reference_, so createEncryptor returns before
    // it would add verification data.
    ZuPtr<ZuDataTransform> const encryptor = createEncryptor(iv, ivSize);
    unsigned int const block = encryptor->outputBlockSize();
    ZuBuffer encrypted;
    // Leaves room for padding: with blocks of 16, the 128 bytes fill 8 blocks, and a ninth makes
    // 144.
    encrypted.allocate(randomSize + (block > 1 ? block : 0), true);
    encryptor->transform(data, data.size(), encrypted, encrypted.size(), true);
    // Set only after the transform has succeeded; after a throw the next call starts with new
    // random data.
    encryptedRandomData_ = std::move(encrypted);
    return data;
}

SimpleSecureBuffer CryptoMethod::decryptRandomData(void const* iv, unsigned int ivSize)
{
    auto const decrypt = [&] {
        ZuPtr<ZuDataTransform> const decryptor = createDecryptor(iv, ivSize);
        unsigned int const block = decryptor->inputBlockSize();
        SimpleSecureBuffer room;
        // Rounds up to whole blocks: 130 bytes with blocks of 16 get (130 + 15) / 16 * 16 = 144.
        room.allocate((encryptedRandomData_.size() + block - 1) / block * block);
        unsigned int const size =
            decryptor->transform(encryptedRandomData_, encryptedRandomData_.size(), room, room.size(), true);
        SimpleSecureBuffer data;
        data.assign(size ? room.bytes() : nullptr, size);
        return data;
    };
    ZuCryptoAlg const& algorithm = *key_->getAlgorithm();
    if (algorithm.id() != oldRc2 || algorithm.length() <= 40)
        return decrypt();

    // Old archives were written under either of RC2's numbers.
    try {
        return decrypt();
    } catch (ZuException const& e) {
        if (e.getStatus() != ZuStatus::transformFailed)
            throw;
        ZuPtr<ZuCryptoAlg> const other = provider_->createAlgorithm(ZU_ENCRYPT_RC2, algorithm.length());
        ZuPtr<ZuCryptoAlg> const before = key_->switchAlgorithm(other);
        try {
            SimpleSecureBuffer data = decrypt();
            // The number that worked replaces the old one wherever it was used, so that later
            // entries don't have to fail first.
            for (ZuPtr<ZuCryptoAlg>* const used : {&randomDataAlgorithm_, &algorithm_}) {
                if (*used && (*used)->id() == oldRc2)
                    *used = other;
            }
            return data;
        } catch (ZuException const&) {
            key_->switchAlgorithm(before);
        }
        // The inner handler has ended here, so this throws the first failure again and not that of
        // the second try.
        throw;
    }
}

void CryptoMethod::derive(ZuHash* hash, CryptoMethod* reference)
{
    ZuPtr<ZuCryptoAlg> const algorithm = reference->getAlgorithm();
    key_ = provider_->createKey(algorithm->id(), hash, algorithm->length(), true);
    reference_ = reference;
}

void CryptoMethod::wrap(ZuBuffer& out, unsigned char const* iv, unsigned int ivSize, CryptoKey* wrappingKey,
                        CryptoMethod* reference)
{
    // Without a hash the key isn't derived from anything; it has to exist before it can be
    // wrapped. out belongs to the central method, so each written entry replaces the wrapped key
    // of the one before: save an entry's record before the next adjustKey.
    derive(nullptr, reference);
    key_->wrap(out, iv, ivSize, wrappingKey);
}

void CryptoMethod::unwrap(ZuBuffer const& wrapped, unsigned char const* iv, unsigned int ivSize, CryptoKey* wrappingKey,
                          CryptoMethod* reference)
{
    // Unwrapped into a new object, so that a failure leaves key_ and reference_ untouched.
    ZuPtr<CryptoKey> const key = makeObject<CryptoKey>(provider_);
    key->unwrap(wrapped, iv, ivSize, reference->getAlgorithm(), wrappingKey);
    key_ = key;
    reference_ = reference;
}

ZuPtr<ZuDataTransform> CryptoMethod::createEncryptor(void const* iv, unsigned int ivSize)
{
    if (!key_)
        throw ZuException(ZuStatus::emptyObject);
    ZuPtr<ZuDataTransform> const encryptor = provider_->createTransform(true, key_, iv, ivSize, iv, ivSize);
    if (!reference_)
        return encryptor;

    // The entry's data continue the same run of the cipher.
    unsigned char plain[randomSize];
    // 124 random bytes and 4 of checksum make up the 128.
    constexpr unsigned int checked = randomSize - checksumSize;
    provider_->getRandom(plain, checked);
    FieldWriter(plain + checked).put(checksumOf({plain, checked}));
    verification_.allocate(randomSize, true);
    encryptor->transform(plain, randomSize, verification_, verification_.size(), false);
    // Only now, since the hash covers the encrypted verification data.
    initMAC(iv, ivSize);
    return encryptor;
}

ZuPtr<ZuDataTransform> CryptoMethod::createDecryptor(void const* iv, unsigned int ivSize)
{
    if (!key_)
        throw ZuException(ZuStatus::emptyObject);
    return provider_->createTransform(false, key_, iv, ivSize, iv, ivSize);
}

bool CryptoMethod::isValid(ZuDataTransform* decryptor, unsigned int extraSize, unsigned char const* extra) const
{
    if (!decryptor)
        throw ZuException(ZuStatus::invalidArgument);
    unsigned int const size = verification_.size();
    if (size <= checksumSize)
        throw ZuException(ZuStatus::emptyObject);
    // Data that begin inside a block can't be those of any key.
    if (size % decryptor->inputBlockSize() != 0)
        return false;
    ZuBuffer plain;
    plain.allocate(size);
    try {
        // Not the final call, so a decryptor may hold back its last block and give 112 of 128
        // bytes. The extra bytes, which follow in the entry, then push out the missing 16.
        unsigned int written = decryptor->transform(verification_.bytes(), size, plain, size, false);
        if (written < size && extra && extraSize)
            written += decryptor->transform(extra, extraSize, plain.bytes() + written, size - written, false);
        if (written < size)
            return false;
    } catch (ZuException const& e) {
        if (e.getStatus() != ZuStatus::transformFailed)
            throw;
        // A transform that fails here means a wrong key, which is an answer and not an error.
        return false;
    }
    FieldReader checksum(plain.bytes() + size - checksumSize, checksumSize, ZuStatus::invalidArgument);
    return checksumOf(plain.span().first(size - checksumSize)) == checksum.take<std::uint32_t>();
}

void CryptoMethod::initMAC(void const* iv, unsigned int ivSize)
{
    CryptoMethod const* root = this;
    while (root->reference_)
        root = root->reference_;
    if (!root->authenticationDigest_ || !key_)
        return;
    if (!key_->fitsCipher())
        throw ZuException(ZuStatus::cipherFailed);
    // The key of the HMAC is the SHA-512 of the IV and the entry's key, in this order.
    ZuPtr<ZuHash> const hash = provider_->createHash(ZU_HASH_SHA512);
    hash->calculate(iv, ivSize);
    hash->calculate(key_->getKeyData(), key_->getKey().size());
    SimpleSecureBuffer key;
    hash->getHashValue(key);

    ZuPtr<ZuHash> const authentication = CryptoHMAC::create(root->authenticationDigest_, key, key.size());
    // Digest first, cipher second, then the verification data: the order is part of the result,
    // and whoever takes the hash adds the entry's encrypted data behind them.
    for (unsigned int const algorithm : {root->authenticationDigest_->id(), getAlgorithm()->id()}) {
        unsigned int size = 0;
        unsigned char const* const identifier = zuGet_HMAC_DER_OID(algorithm, size);
        if (!identifier)
            throw ZuException(ZuStatus::unknownAlgorithm);
        authentication->calculate(identifier, size);
    }
    authentication->calculate(verification_.bytes(), verification_.size());
    authenticationHash_ = authentication;
}
