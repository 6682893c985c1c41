#include "openpgp/packets/cfb_transform.h"

#include "crypto/provider/openssl_binding.h"

ZuPtr<PgpCfbTransform> PgpCfbTransform::create(bool encrypt, CryptoKey* key, std::span<unsigned char const> iv)
{
    if (!key)
        throw ZuException(ZuStatus::missingObject);
    auto const* const algorithm = dynamic_cast<CryptoAlgorithm const*>(key->getAlgorithm());
    EVP_CIPHER const* const cipher = algorithm ? boundAlgorithm(algorithm->row()).cfb : nullptr;
    if (!cipher)
        throw ZuException(ZuStatus::unknownAlgorithm);
    if (!key->fitsCipher())
        throw ZuException(ZuStatus::cipherNotStarted);
    auto state = CipherState::make(encrypt, cipher, key->getKey(), iv);
    if (!state)
        throw ZuException(ZuStatus::cipherNotStarted);
    return makeObject<PgpCfbTransform>(std::move(*state));
}

unsigned int PgpCfbTransform::transform(void const* in, unsigned int inSize, void* out, unsigned int outSize, bool)
{
    if (inSize == 0)
        return 0;
    if (!in || !out)
        throw ZuException(ZuStatus::missingObject);
    if (outSize < inSize)
        throw ZuException(ZuStatus::invalidArgument);
    auto const written =
        state_.update({static_cast<unsigned char const*>(in), inSize}, static_cast<unsigned char*>(out));
    if (!written)
        throw ZuException(ZuStatus::transformFailed);
    return static_cast<unsigned int>(*written);
}
