/*
 * Declares the object that searches an LDAP directory for certificates. It holds at most one
 * connection, which lasts until close, the next open or the destructor, and searches run on it
 * with a default base that can be set at any time.
 */
#pragma once

#include <Brimcore/archive/session.h>
#include <Brimcore/crypto/certificate_directory.h>

#include <ldap.h>

#include <vector>

class CertificateLdap : public ZuCounted<ZuCertificateLdap> {
public:
    static ZuPtr<CertificateLdap> create(ZuSession* session);

    explicit CertificateLdap(ZuSession* session) : session_(session) {}

    void* getInterface(unsigned int id) override { return partOf<ZuCertificateLdap, CertificateLdap>(this, id); }

    bool open(wchar_t const* host, unsigned int port, wchar_t const* user, wchar_t const* password,
              unsigned int reserved, unsigned int flags) override;
    void close() override;
    wchar_t const* getDefaultBase() override { return defaultBase_; }
    void setDefaultBase(wchar_t const* base) override { defaultBase_ = base; }
    ZuPtr<ZuObjectIterator<ZuPtr<ZuCertificate>>> search(wchar_t const* base, unsigned int scope, unsigned int kind,
                                                         void* value, unsigned int selectFlags) override;
    unsigned int getError() override { return error_; }

protected:
    ~CertificateLdap() override { close(); }

private:
    bool succeeded(int result);
    std::vector<ZuPtr<ZuCertificate>> certificatesOf(LDAPMessage* entry) const;

    ZuPtr<ZuSession> const session_;
    /* Null while nothing is open; search refuses to work then. */
    LDAP* connection_ = nullptr;
    /* Overwritten by close as well, so it has to be read before the connection is closed. */
    int error_ = 0;
    ZuString defaultBase_;
};
