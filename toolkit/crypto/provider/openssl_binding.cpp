/*
 * Fetches the digests and ciphers of the algorithm table from OpenSSL and keeps them until the
 * process ends. The first call of boundAlgorithm makes the library context, loads its providers
 * and binds each row; later calls only look up the result.
 */
#include "crypto/provider/openssl_binding.h"

#include "crypto/provider/algorithm_table.h"

#include <Brimcore/foundation/exception.h>

#include <openssl/evp.h>
#include <openssl/provider.h>

#include <array>

InitOpenSSL::InitOpenSSL() : context_(OSSL_LIB_CTX_new())
{
    if (!context_)
        throw ZuException(ZuStatus::outOfMemory);
    ExpectedErrors const errors;
    // Once a provider is loaded explicitly, OpenSSL no longer falls back on the default one by
    // itself, so it has to be loaded here too.
    OSSL_PROVIDER_load(context_, "default");
    // Where it isn't installed, the old ciphers can't be used.
    OSSL_PROVIDER_load(context_, "legacy");
}

InitOpenSSL& _zuGetInitOpenSSL()
{
    static InitOpenSSL& instance = *new InitOpenSSL;
    return instance;
}

namespace {

BoundAlgorithm bind(ZuAlg const& row)
{
    OSSL_LIB_CTX* const context = _zuGetInitOpenSSL().context();
    if (row.isHash())
        return {EVP_MD_fetch(context, row.object, nullptr), nullptr};
    // A cipher that no loaded provider offers is null here and doesn't stop the other rows;
    // CryptoCrypt::start refuses it when it is used.
    return {EVP_CIPHER_fetch(context, row.object, nullptr),
            row.cfb ? EVP_CIPHER_fetch(context, row.cfb, nullptr) : nullptr};
}

} // namespace

BoundAlgorithm const& boundAlgorithm(ZuAlg const& row)
{
    static auto const bound = [] {
        ExpectedErrors const errors;
        std::array<BoundAlgorithm, std::size(g_algs)> objects;
        for (std::size_t i = 0; i < objects.size(); ++i)
            objects[i] = bind(g_algs[i]);
        return objects;
    }();
    // The array runs parallel to g_algs, so the row must be an element of that table.
    return bound[&row - g_algs];
}
