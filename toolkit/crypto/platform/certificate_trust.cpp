#include "crypto/platform/certificate_trust.h"

#include "crypto/provider/openssl_binding.h"

#include <Brimcore/foundation/exception.h>

namespace {

// The certificates belong to others.
void freeStack(STACK_OF(X509) * stack)
{
    sk_X509_free(stack);
}

void freeChain(STACK_OF(X509) * chain)
{
    sk_X509_pop_free(chain, X509_free);
}

} // namespace

CertificateTrust evaluateTrust(X509* certificate, std::vector<X509Ptr> const& further, std::time_t time)
{
    OSSL_LIB_CTX* const library = _zuGetInitOpenSSL().context();
    ExpectedErrors const errors;
    OpenSslPtr<X509_STORE, X509_STORE_free> const authorities(X509_STORE_new());
    OpenSslPtr<STACK_OF(X509), freeStack> const helpers(sk_X509_new_null());
    OpenSslPtr<X509_STORE_CTX, X509_STORE_CTX_free> const context(X509_STORE_CTX_new_ex(library, nullptr));
    if (!authorities || !helpers || !context)
        throw ZuException(ZuStatus::outOfMemory);
    X509_STORE_set_default_paths_ex(authorities.get(), library, nullptr);
    for (X509Ptr const& helper : further) {
        if (!sk_X509_push(helpers.get(), helper.get()))
            throw ZuException(ZuStatus::outOfMemory);
    }
    if (!X509_STORE_CTX_init(context.get(), authorities.get(), certificate, helpers.get()))
        throw ZuException(ZuStatus::outOfMemory);
    X509_STORE_CTX_set_time(context.get(), 0, time);

    CertificateTrust result;
    result.trusted = X509_verify_cert(context.get()) == 1;
    OpenSslPtr<STACK_OF(X509), freeChain> const chain(X509_STORE_CTX_get1_chain(context.get()));
    for (int i = 0; chain && i < sk_X509_num(chain.get()); ++i)
        result.chain.push_back(shareCertificate(sk_X509_value(chain.get(), i)));
    return result;
}
