/*
 * Signs, verifies, and wraps or unwraps keys with the certificate's key pair. Signing and
 * unwrapping first unlock the private key, while verifying and wrapping need only the public key
 * in the certificate. Signatures pass through the base class's byte order conversion, and wrapped
 * keys through the key blob functions.
 */
#include "crypto/certificates/key_blob.h"
#include "crypto/certificates/keychain_certificate.h"
#include "crypto/provider/openssl_binding.h"

namespace {

constexpr unsigned int oaepPadding = 0x40;
constexpr unsigned int otherForm = 0x20000;

// Archives hold all signatures in the order of RSA's, whatever the key is.
constexpr int signatureForm = EVP_PKEY_RSA;

} // namespace

bool X509CertApple::signHash(ZuSession*, ZuHash* hash, ZuBuffer& signature, unsigned int)
{
    // Called for its exception when the object is empty.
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
    // When signing yields nothing, the conversion leaves the caller's buffer alone and the answer
    // is false.
    return signedDigest.size() != 0;
}

bool X509CertApple::verifyHash(ZuSession*, ZuHash* hash, unsigned char const* signature, unsigned int size,
                               unsigned int)
{
    ExpectedErrors const errors;
    // The key still belongs to the certificate and must not be freed here.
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
    ExpectedErrors const errors;
    EVP_PKEY* const publicKey = X509_get0_pubkey(&certificate());
    // Blobs are made with version 1.5 padding only, so a request for OAEP is refused rather than
    // answered with the other kind.
    if (keyBlockSize(publicKey) == 0 || (flags & oaepPadding))
        throw ZuException(ZuStatus::keyNotWrapped);
    blob = makeKeyBlob(publicKey, *key, RsaPadding::v15);
}

ZuPtr<CryptoKey> X509CertApple::importKey(ZuSession* session, unsigned char const* blob, unsigned int size,
                                          unsigned int flags)
{
    // The size is tested before the first byte is read.
    if (!session || !blob || size == 0 || (flags & otherForm) || blob[0] != keyBlobType)
        throw ZuException(ZuStatus::invalidArgument);
    // With the OAEP flag the key isn't even unlocked, and the call ends as if there were none.
    EvpKeyPtr const privateKey = key_ && !(flags & oaepPadding) ? key_->unlock() : EvpKeyPtr();
    if (!privateKey)
        throw ZuException(ZuStatus::keyNotUnwrapped);
    auto* const provider = interfaceOf<CryptoProvider>(session);
    if (!provider)
        throw ZuException(ZuStatus::missingObject);
    return openKeyBlob(privateKey.get(), {blob, size}, RsaPadding::v15, *provider);
}

void X509CertApple::clearPrivateKey()
{
    // The key object stays, so hasPrivateKey is still true; later use has to unlock it again.
    if (key_)
        key_->lock();
}
