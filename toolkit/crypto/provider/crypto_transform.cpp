/*
 * Runs data through an OpenSSL cipher, piece by piece. The constructor only keeps the key and a
 * given IV; the first call of transform checks the key and makes the cipher state, and later calls
 * continue with that state. So a change to the key after the first call has no effect on which
 * algorithm or IV is used. The final call also writes what the cipher has held back.
 */
#include "crypto/provider/crypto_transform.h"

CryptoCrypt::CryptoCrypt(bool encrypt, CryptoKey* key, void const* iv, unsigned int ivSize)
    : encrypt_(encrypt), key_(key)
{
    if (iv)
        iv_ = key->fitIV(iv, ivSize);
}

void CryptoCrypt::start()
{
    ZuCryptoAlg* const algorithm = key_->getAlgorithm();
    if (!algorithm)
        throw ZuException(ZuStatus::missingObject);
    // Also refuses ciphers that have no block size here.
    if (key_->getBlockSize() == 1)
        iv_.release();
    else if (iv_.size() == 0)
        key_->getIV(iv_);
    if (!algorithm->data())
        throw ZuException(ZuStatus::unknownAlgorithm);
    if (!key_->fitsCipher())
        throw ZuException(ZuStatus::cipherNotStarted);
    std::span<unsigned char const> key = key_->getKey();
    // Two-key triple DES reads two DES keys of 8 bytes each, so just the first 16 bytes are passed
    // on.
    if (algorithm->id() == ZU_ENCRYPT_3DES_112)
        key = key.first(16);
    state_ = CipherState::make(encrypt_, static_cast<EVP_CIPHER const*>(algorithm->data()), key, iv_.span());
    if (!state_)
        throw ZuException(ZuStatus::cipherNotStarted);
}

unsigned int CryptoCrypt::transform(void const* in, unsigned int inSize, void* out, unsigned int outSize, bool final)
{
    if (!in || !out)
        throw ZuException(ZuStatus::missingObject);
    if (outSize < inSize || in == out)
        throw ZuException(ZuStatus::invalidArgument);
    if (!state_)
        start();

    // Asked before update, so that too small a buffer fails before the cipher state moves on.
    std::size_t const due = state_->due(inSize);
    if (due > outSize)
        throw ZuException(ZuStatus::transformFailed);
    unsigned int const block = inputBlockSize();
    // Finishing can add up to one block. If 16 bytes are due for an input of 20 and blocks have
    // 16, an output of 20 leaves only 4 and is refused, while 32 is enough.
    if (final && block > 1 && outSize - due < block)
        throw ZuException(ZuStatus::cipherFailed);

    auto* const to = static_cast<unsigned char*>(out);
    auto const written = state_->update({static_cast<unsigned char const*>(in), inSize}, to);
    if (!written)
        throw ZuException(ZuStatus::transformFailed);
    if (!final)
        return *written;
    auto const last = state_->finish(to + *written);
    if (!last)
        throw ZuException(ZuStatus::transformFailed);
    return *written + *last;
}
