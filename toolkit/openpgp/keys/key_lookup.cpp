/*
 * Finds the key store and the crypto provider that belong to an archive context. A store among the
 * context's objects is taken first; otherwise one is opened through the session and put into the
 * context, where the next call finds it.
 */
#include "openpgp/keys/key_lookup.h"

#include "archive/archive_context.h"
#include "archive/session/session.h"
#include "crypto/stores/base_certificate_store.h"
#include "openpgp/keys/pgp_certificate.h"

#include <Brimcore/crypto/certificate_functions.h>

ZuPtr<ZuCertificateStore> zuGetStore(ZuArchiveContext* context, bool own)
{
    // The number of the session's store, and all the places that it can draw on.
    constexpr unsigned int ownKeys = 0xF0001;
    constexpr unsigned int addressBook = 0xF0002;

    if (!context)
        throw ZuException(ZuStatus::missingObject);
    wchar_t const* const name = own ? ContextObject::ownCertificates : ContextObject::addressBook;
    ZuPtr<ZuObject> const kept = context->getObject(name);
    // An object under this name that isn't a BaseCertStore doesn't count; the store opened below
    // takes its place in the context.
    if (auto* const store = interfaceOf<BaseCertStore>(+kept))
        return store;
    ZuPtr<ZuCertificateStore> const opened =
        zuCreateCertificateStore(context->getSession(), own ? ownKeys : addressBook, nullptr);
    ZuPtr<BaseCertStore> const store = interfaceOf<BaseCertStore>(+opened);
    context->setObject(name, store);
    return store;
}

ZuPtr<CryptoProvider> zuGetProvider(ZuArchiveContext* context)
{
    if (!context)
        throw ZuException(ZuStatus::missingObject);
    ZuPtr<ZuSession> const session = context->getSession();
    // The session is the provider itself, so one of another class can't serve here.
    auto* const own = interfaceOf<Session>(+session);
    if (!own)
        throw ZuException(ZuStatus::cipherFailed);
    return own;
}

unsigned int zuGetCertificateType(ZuCertificate* certificate)
{
    return certificate ? certificate->getType() : 0;
}

bool isInUse(ZuCertificate& key)
{
    // One of these faults is enough to rule a key out. Others that check reports make no
    // difference here.
    constexpr unsigned int faults = ZuCertificateFault::outsideValidity | PgpTrustFlag::revoked |
                                    PgpTrustFlag::badSignature | PgpTrustFlag::unbound;
    return !(key.check(0, nullptr) & faults);
}
