/*
 * Holds a cipher's key together with its algorithm, and sets, derives, wraps and unwraps it.
 * setKeyData and derive replace both, and need a provider first because it makes the algorithm.
 * Unwrapping ends in setKeyData once everything has been checked. Most misuse is answered by a
 * ZuException.
 */
#include "crypto/provider/crypto_key.h"

#include "crypto/hash/crypto_hash.h"
#include "crypto/platform/cipher_state.h"

#include <algorithm>

namespace {

constexpr unsigned int oldRc2 = 0x6602;
// What key wrap adds.
constexpr unsigned int wrapOverhead = 8;

bool isAes(ZuCryptoAlg const* algorithm)
{
    // Works because the three ids follow each other: 0x660E, 0x660F and 0x6610. A null algorithm
    // is no AES, so callers need no test of their own.
    return algorithm && algorithm->id() >= ZU_ENCRYPT_AES_128 && algorithm->id() <= ZU_ENCRYPT_AES_256;
}

unsigned int blockSize(ZuCryptoAlg const& algorithm)
{
    switch (algorithm.id()) {
    case ZU_ENCRYPT_DES:
    case ZU_ENCRYPT_3DES_168:
    case ZU_ENCRYPT_3DES_112:
    case oldRc2:
    case ZU_ENCRYPT_RC2:
    case ZU_ENCRYPT_CAST5:
        return 8;
    case ZU_ENCRYPT_AES_128:
    case ZU_ENCRYPT_AES_192:
    case ZU_ENCRYPT_AES_256:
        return 16;
    case ZU_ENCRYPT_RC4:
        // RC4 is a stream cipher. getIV takes a block size of 1 as the sign that there is no IV.
        return 1;
    }
    throw ZuException(ZuStatus::emptyObject);
}

// The digest of the value, filled up to a block whose bytes are changed by the pattern.
SimpleSecureBuffer digestOfPattern(CryptoHash const& hash, std::span<unsigned char const> value, unsigned char pattern)
{
    // The value must not be longer than the block; SHA-512's 64 bytes just fit. With SHA-1 the
    // bytes from 20 on are the pattern itself.
    SimpleSecureBuffer block;
    block.allocate(64, true);
    std::ranges::copy(value, block.bytes());
    std::for_each_n(block.bytes(), block.size(), [&](unsigned char& byte) { byte ^= pattern; });
    SimpleSecureBuffer digest;
    // A second hash of the same kind, because the first one has already given its value.
    ZuPtr<CryptoHash> const second = CryptoHash::create(hash.getProvider(), hash.getAlgorithm());
    second->calculate(block, block.size());
    second->getHashValue(digest);
    return digest;
}

void deriveFromDigest(CryptoHash& hash, unsigned int id, std::span<unsigned char> key)
{
    SimpleSecureBuffer value;
    hash.getHashValue(value);
    // A digest that is long enough serves as the key directly, except for AES-128, which takes the
    // longer way even with SHA-1's 20 bytes for its 16.
    if (value.size() >= key.size() && id != ZU_ENCRYPT_AES_128) {
        std::copy_n(value.bytes(), key.size(), key.data());
        return;
    }
    SimpleSecureBuffer const digests[] = {digestOfPattern(hash, value.span(), 0x36),
                                          digestOfPattern(hash, value.span(), 0x5C)};
    std::size_t const length = digests[0].size();
    // The two digests are used one after the other. For AES-256 with SHA-1, bytes 0 to 19 come
    // from the first and 20 to 31 are the first 12 of the second. With MD5's 16 bytes, a key of 32
    // uses up both exactly.
    for (std::size_t i = 0; i < key.size(); ++i)
        key[i] = digests[i / length % 2].bytes()[i % length];
}

} // namespace

unsigned int CryptoKey::keySize(ZuCryptoAlg const& algorithm)
{
    // DES keys carry a parity bit in each byte, so 56 bits take 8 bytes and not 7. Both forms of
    // triple DES are stored as three such keys, even where the third repeats the first.
    switch (algorithm.id()) {
    case ZU_ENCRYPT_DES:
        return 8;
    case ZU_ENCRYPT_3DES_168:
    case ZU_ENCRYPT_3DES_112:
        return 24;
    }
    return algorithm.length() / 8;
}

void CryptoKey::setKeyData(bool, unsigned int id, unsigned char const* data, unsigned int size, unsigned int bits, int)
{
    if (!provider_)
        throw ZuException(ZuStatus::emptyObject);
    // The bits pick the length where an id has several, as with RC2 and RC4.
    algorithm_ = provider_->createAlgorithm(id, bits);
    data_.assign(data, size);
}

void CryptoKey::derive(unsigned int id, ZuHash* hash, unsigned int bits)
{
    if (!provider_)
        throw ZuException(ZuStatus::emptyObject);
    algorithm_ = provider_->createAlgorithm(id, bits);
    SimpleSecureBuffer key;
    key.allocate(keySize(*algorithm_));
    // With two keys for triple DES, the first one serves as the third, too.
    bool const twoKeys = id == ZU_ENCRYPT_3DES_112;
    // The shorter span also decides how the key is derived: SHA-1's 20 bytes cover 16 directly,
    // whereas for 24 the digests of the patterns would be needed.
    std::span<unsigned char> const derived(key.bytes(), twoKeys ? 16 : key.size());
    // Without a hash, or with one of a foreign class, the key is random.
    if (auto* const digest = interfaceOf<CryptoHash>(hash))
        deriveFromDigest(*digest, id, derived);
    else
        provider_->getRandom(derived.data(), derived.size());
    if (twoKeys)
        std::copy_n(key.bytes(), 8, key.bytes() + 16);
    data_ = std::move(key);
}

ZuPtr<ZuCryptoAlg> CryptoKey::switchAlgorithm(ZuCryptoAlg* algorithm)
{
    if (!algorithm)
        throw ZuException(ZuStatus::invalidArgument);
    if (!algorithm_ || !provider_)
        throw ZuException(ZuStatus::emptyObject);
    unsigned int const from = algorithm_->id();
    unsigned int const to = algorithm->id();
    // Only the two ids of RC2 may be exchanged for each other, as the key bytes stay the same. The
    // lengths must agree and be above 40 bits: 128 to 128 passes, 40 to 40 throws. The caller gets
    // the former algorithm back.
    bool const otherRc2 = (from == oldRc2 && to == ZU_ENCRYPT_RC2) || (from == ZU_ENCRYPT_RC2 && to == oldRc2);
    if (!otherRc2 || algorithm->length() != algorithm_->length() || algorithm->length() <= 40)
        throw ZuException(ZuStatus::invalidArgument);
    return std::exchange(algorithm_, ZuPtr<ZuCryptoAlg>(algorithm));
}

unsigned int CryptoKey::getBlockSize() const
{
    // An algorithm must be set. wrap and unwrap make sure of it with isAes before they ask the
    // wrapping key.
    return blockSize(*algorithm_);
}

void CryptoKey::getIV(ZuBuffer& iv) const
{
    if (!algorithm_)
        throw ZuException(ZuStatus::emptyObject);
    if (blockSize(*algorithm_) == 1)
        iv.release();
    else
        iv = iv_;
}

ZuBuffer CryptoKey::fitIV(void const* iv, unsigned int size) const
{
    if (!iv || size == 0)
        throw ZuException(ZuStatus::invalidArgument);
    if (!algorithm_)
        throw ZuException(ZuStatus::emptyObject);
    ZuBuffer block;
    block.allocate(blockSize(*algorithm_), true);
    // A short IV is filled up with zeros, a long one cut off: for AES, 8 bytes are followed by 8
    // zeros, and of 32 the first 16 count.
    std::copy_n(static_cast<unsigned char const*>(iv), std::min(size, block.size()), block.bytes());
    return block;
}

void CryptoKey::wrap(ZuBuffer& out, unsigned char const* iv, unsigned int ivSize, CryptoKey* wrappingKey) const
{
    if (!isAes(algorithm_) || !wrappingKey || !isAes(wrappingKey->algorithm_))
        throw ZuException(ZuStatus::cipherFailed);
    // The IV belongs to the wrapping key's cipher and must have its block size, 16 for AES; unlike
    // in fitIV, nothing is filled up or cut.
    if (!iv || ivSize != wrappingKey->getBlockSize())
        throw ZuException(ZuStatus::invalidArgument);
    if (!fitsCipher() || !wrappingKey->fitsCipher())
        throw ZuException(ZuStatus::cipherFailed);
    // A 32-byte key takes 40 bytes wrapped. On failure the buffer is emptied before the exception,
    // so the caller never sees a partial result.
    out.allocate(data_.size() + wrapOverhead);
    if (!wrapKey(wrappingKey->getKey(), iv, getKey(), out.bytes())) {
        out.release();
        throw ZuException(ZuStatus::keyNotWrapped);
    }
}

void CryptoKey::unwrap(ZuBuffer const& wrapped, unsigned char const* iv, unsigned int ivSize, ZuCryptoAlg* algorithm,
                       CryptoKey* wrappingKey)
{
    if (!algorithm)
        throw ZuException(ZuStatus::missingObject);
    if (!wrappingKey || !isAes(wrappingKey->algorithm_))
        throw ZuException(ZuStatus::cipherFailed);
    if (!iv || ivSize != wrappingKey->getBlockSize())
        throw ZuException(ZuStatus::invalidArgument);
    if (!wrappingKey->fitsCipher())
        throw ZuException(ZuStatus::cipherFailed);
    // The key is unwrapped into a buffer of its own, so a failure leaves this object's old key and
    // algorithm in place.
    SimpleSecureBuffer key;
    key.allocate(keySize(*algorithm));
    // The size is compared first because the room was measured by the algorithm and not by the
    // input: AES-256 needs exactly 40 wrapped bytes.
    if (wrapped.size() != key.size() + wrapOverhead ||
        !unwrapKey(wrappingKey->getKey(), iv, wrapped.span(), key.bytes()))
        throw ZuException(ZuStatus::keyNotUnwrapped);
    setKeyData(true, algorithm->id(), key.bytes(), key.size(), algorithm->length(), 0);
}
