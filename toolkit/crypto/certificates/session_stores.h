// What certificates need of the session that they belong to.

#pragma once

#include <Brimcore/archive/session.h>
#include <Brimcore/crypto/certificate_store.h>

class SessionStores {
public:
    virtual ZuPtr<ZuCertificateStore> createStore(unsigned int request, wchar_t const* name) = 0;
    virtual ZuPtr<ZuCertificateStore> createMemStore(ZuCertificateStore* store, unsigned int flags) = 0;
    // Asked for the passphrases of private keys; may be empty.
    virtual ZuPtr<ZuPasswordListener> getKeyPasswordListener() = 0;

protected:
    ~SessionStores() = default;
};
