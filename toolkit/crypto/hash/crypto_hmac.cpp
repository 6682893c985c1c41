/*
 * Computes an HMAC with OpenSSL over data that arrives in pieces. create makes the object and
 * gives it its key through init, without which the context can't take data. The first call that
 * reads or replaces the value finishes the computation; length_ then stays above 0 and later data
 * is ignored until reset, which keeps the key, or init, which replaces it.
 */
#include "crypto/hash/crypto_hmac.h"

#include "crypto/provider/openssl_binding.h"

#include <openssl/core_names.h>
#include <openssl/params.h>

#include <algorithm>

ZuPtr<CryptoHMAC> CryptoHMAC::create(ZuCryptoAlg* algorithm, void const* key, unsigned int keySize)
{
    // Only the toolkit's own algorithm class has the row that names the digest for OpenSSL; a null
    // algorithm fails the cast as well.
    auto* const own = dynamic_cast<CryptoAlgorithm*>(algorithm);
    if (!own)
        throw ZuException(ZuStatus::invalidArgument);
    ZuPtr<CryptoHMAC> const hash = makeObject<CryptoHMAC>(own);
    hash->init(key, keySize);
    return hash;
}

CryptoHMAC::CryptoHMAC(CryptoAlgorithm* algorithm) : algorithm_(algorithm)
{
    // Fetched once for the whole process and never freed, as each new context needs it.
    static EVP_MAC* const hmac = EVP_MAC_fetch(_zuGetInitOpenSSL().context(), "HMAC", nullptr);
    context_.reset(EVP_MAC_CTX_new(hmac));
    if (!context_)
        throw ZuException(ZuStatus::outOfMemory);
}

void CryptoHMAC::init(void const* key, unsigned int keySize)
{
    if (!algorithm_->row().isHash())
        throw ZuException(ZuStatus::emptyObject);
    if (!key)
        throw ZuException(ZuStatus::missingObject);
    // The length is in bits: a 256-bit digest asks for a key of at least 32 bytes.
    if (keySize < algorithm_->length() / 8)
        throw ZuException(ZuStatus::invalidArgument);
    length_ = 0;
    OSSL_PARAM const parameters[] = {
        OSSL_PARAM_construct_utf8_string(OSSL_MAC_PARAM_DIGEST, const_cast<char*>(algorithm_->row().object), 0),
        OSSL_PARAM_construct_end(),
    };
    if (!EVP_MAC_init(context_.get(), static_cast<unsigned char const*>(key), keySize, parameters))
        throw ZuException(ZuStatus::cipherFailed);
}

void CryptoHMAC::calculate(void const* data, unsigned int size)
{
    if (size == 0)
        return;
    if (!data)
        throw ZuException(ZuStatus::missingObject);
    if (length_ == 0 && !EVP_MAC_update(context_.get(), static_cast<unsigned char const*>(data), size))
        throw ZuException(ZuStatus::cipherFailed);
}

void CryptoHMAC::finish()
{
    if (length_ == 0 && !EVP_MAC_final(context_.get(), value_.data(), &length_, value_.size()))
        throw ZuException(ZuStatus::cipherFailed);
}

void CryptoHMAC::getHashValue(ZuBuffer& value)
{
    finish();
    value.assign(value_.data(), length_);
}

void CryptoHMAC::setHashValue(void const* value, unsigned int size)
{
    if (!value)
        throw ZuException(ZuStatus::missingObject);
    finish();
    if (size != length_)
        throw ZuException(ZuStatus::invalidArgument);
    std::copy_n(static_cast<unsigned char const*>(value), size, value_.data());
}

void CryptoHMAC::reset()
{
    length_ = 0;
    // Without a key OpenSSL begins anew with the one that it has.
    if (!EVP_MAC_init(context_.get(), nullptr, 0, nullptr))
        throw ZuException(ZuStatus::cipherFailed);
}
