/*
 * Runs an OpenSSL digest over data that arrives in pieces. Data goes in through calculate, and the
 * first getHashValue or setHashValue ends the computation and keeps the result in value_. From
 * then on length_ is above 0, which makes later calculate calls ignore their data until reset
 * starts again.
 */
#include "crypto/hash/crypto_hash.h"

#include <Brimcore/foundation/text_functions.h>

#include <algorithm>

ZuPtr<CryptoHash> CryptoHash::create(CryptoProvider* provider, ZuCryptoAlg* algorithm)
{
    if (!provider || !algorithm || (algorithm->id() & 0xE000) != 0x8000)
        throw ZuException(ZuStatus::emptyObject);
    if (!algorithm->data())
        throw ZuException(ZuStatus::unknownAlgorithm);
    return makeObject<CryptoHash>(provider, algorithm);
}

CryptoHash::CryptoHash(CryptoProvider* provider, ZuCryptoAlg* algorithm)
    : provider_(provider), algorithm_(algorithm), context_(EVP_MD_CTX_new())
{
    if (!context_)
        throw ZuException(ZuStatus::outOfMemory);
    start();
}

// Digests of passwords are keys.
CryptoHash::~CryptoHash()
{
    zuCleanseMemory(value_.data(), value_.size());
}

void CryptoHash::start()
{
    if (!EVP_DigestInit_ex2(context_.get(), static_cast<EVP_MD const*>(algorithm_->data()), nullptr))
        throw ZuException(ZuStatus::cipherNotStarted);
    length_ = 0;
    used_ = false;
}

void CryptoHash::calculate(void const* data, unsigned int size)
{
    if (size == 0)
        return;
    if (!data)
        throw ZuException(ZuStatus::missingObject);
    if (length_ == 0 && !EVP_DigestUpdate(context_.get(), data, size))
        throw ZuException(ZuStatus::cipherFailed);
    used_ = true;
}

void CryptoHash::finish()
{
    if (length_ == 0 && !EVP_DigestFinal_ex(context_.get(), value_.data(), &length_))
        throw ZuException(ZuStatus::cipherFailed);
}

void CryptoHash::getHashValue(ZuBuffer& value)
{
    finish();
    value.assign(value_.data(), length_);
}

void CryptoHash::setHashValue(void const* value, unsigned int size)
{
    // Ends the computation first because only that sets length_, against which the size is
    // checked; a SHA-256 digest takes exactly 32 bytes.
    finish();
    if (!value || size != length_)
        throw ZuException(ZuStatus::invalidArgument);
    std::copy_n(static_cast<unsigned char const*>(value), size, value_.data());
    used_ = true;
}

void CryptoHash::reset()
{
    // A digest that has had no data and given no value is still as start left it, so beginning
    // anew is skipped.
    if (used_ || length_)
        start();
}
