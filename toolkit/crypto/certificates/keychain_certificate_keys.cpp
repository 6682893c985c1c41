#include "crypto/certificates/keychain_certificate.h"
#include "crypto/platform/rsa_operations.h"
#include "crypto/provider/crypto_key.h"
#include "foundation/values/record_fields.h"

#include <algorithm>

namespace {

// A key for somebody: the kind of block and its version, the key's algorithm and RSA's, then the encrypted key with
// its least significant byte first.
constexpr std::uint8_t keyBlock = 1;
constexpr std::uint8_t keyBlockVersion = 2;
constexpr std::uint32_t rsaKeyExchange = 0xA400;
constexpr unsigned int headerSize = 12;

constexpr unsigned int oaepPadding = 0x40;
constexpr unsigned int otherForm = 0x20000;

// Of formatSignatureData: archives hold all signatures in the order of RSA's.
constexpr int signatureForm = EVP_PKEY_RSA;

} // namespace

bool X509CertApple::signHash(ZuSession*, ZuHash* hash, ZuBuffer& signature, unsigned int)
{
    certificate();
    if (!hash)
        throw ZuException(ZuStatus::missingObject);
    EvpKeyPtr const key = key_ ? key_->unlock() : EvpKeyPtr();
    if (!key)
        return false;
    ZuBuffer digest;
    hash->getHashValue(digest);
    ZuBuffer signedDigest = signDigest(key.get(), hash->getAlgorithmID(), digest.span());
    formatSignatureData(signature, signedDigest, signatureForm);
    return signedDigest.size() != 0;
}

bool X509CertApple::verifyHash(ZuSession*, ZuHash* hash, unsigned char const* signature, unsigned int size,
                               unsigned int)
{
    EVP_PKEY* const key = X509_get0_pubkey(&certificate());
    if (!hash)
        throw ZuException(ZuStatus::missingObject);
    if (!signature || size == 0)
        return false;
    ZuBuffer digest;
    hash->getHashValue(digest);
    ZuBuffer signedDigest;
    unformatSignatureData(signedDigest, signature, size, signatureForm);
    return verifyDigest(key, hash->getAlgorithmID(), digest.span(), signedDigest.span());
}

void X509CertApple::exportKey(ZuSession* session, CryptoKey* key, ZuBuffer& blob, unsigned int flags)
{
    if (!session || !key || (flags & otherForm))
        throw ZuException(ZuStatus::invalidArgument);
    EVP_PKEY* const publicKey = X509_get0_pubkey(&certificate());
    unsigned int const size = keyBlockSize(publicKey);
    if (size == 0 || (flags & oaepPadding))
        throw ZuException(ZuStatus::keyNotWrapped);
    if (!key->getAlgorithm())
        throw ZuException(ZuStatus::missingObject);
    ZuBuffer encrypted = encryptForKey(publicKey, key->getKey());
    if (encrypted.size() != size)
        throw ZuException(ZuStatus::keyNotWrapped);
    zuInPlaceReverse(encrypted.bytes(), size);

    FieldWriter writer(blob.allocate(headerSize + size));
    writer.put(keyBlock);
    writer.put(keyBlockVersion);
    writer.put<std::uint16_t>(0);
    writer.put<std::uint32_t>(key->getAlgorithm()->id());
    writer.put(rsaKeyExchange);
    writer.put(encrypted.span());
}

ZuPtr<CryptoKey> X509CertApple::importKey(ZuSession* session, unsigned char const* blob, unsigned int size,
                                          unsigned int flags)
{
    if (!session || !blob || size == 0 || (flags & otherForm) || blob[0] != keyBlock)
        throw ZuException(ZuStatus::invalidArgument);
    EvpKeyPtr const privateKey = key_ && !(flags & oaepPadding) ? key_->unlock() : EvpKeyPtr();
    if (!privateKey || size != headerSize + keyBlockSize(privateKey.get()))
        throw ZuException(ZuStatus::keyNotUnwrapped);
    FieldReader reader(blob, size, ZuStatus::keyNotUnwrapped);
    reader.take(4);
    auto const algorithm = reader.take<std::uint32_t>();
    reader.take(4);
    ZuBuffer encrypted;
    encrypted.assign(blob + headerSize, size - headerSize);
    zuInPlaceReverse(encrypted.bytes(), encrypted.size());
    SimpleSecureBuffer const secret = decryptWithKey(privateKey.get(), encrypted.span());
    if (secret.size() == 0)
        throw ZuException(ZuStatus::keyNotUnwrapped);

    auto* const provider = interfaceOf<CryptoProvider>(session);
    if (!provider)
        throw ZuException(ZuStatus::missingObject);
    ZuPtr<CryptoKey> const key = provider->createKey(algorithm, secret.bytes(), secret.size(), secret.size() * 8, 0);
    // The decrypted bytes may be meant for another cipher, or for none.
    if (!key->fitsCipher())
        throw ZuException(ZuStatus::keyNotUnwrapped);
    return key;
}

void X509CertApple::clearPrivateKey()
{
    if (key_)
        key_->lock();
}
