// Certificates of other people, from an LDAP directory. The session's createObject makes the client, with the number of
// ZuCertificateLdap.

#pragma once

#include <Brimcore/crypto/certificate_store.h>

namespace ZuLdapFlag {

// Most servers refuse the older protocol, which is the default.
inline constexpr unsigned int version3 = 0x1;
inline constexpr unsigned int saslBind = 0x2;

} // namespace ZuLdapFlag

namespace ZuLdapSearch {

inline constexpr unsigned int everything = 0;
// The value is an LDAP filter.
inline constexpr unsigned int filter = 1;
// These two are taken literally.
inline constexpr unsigned int commonName = 2;
inline constexpr unsigned int email = 3;

} // namespace ZuLdapSearch

class BRIMCORE_API ZuCertificateLdap : public ZuObject {
public:
    // Without a host: this machine. Of several, separated by spaces, the first that answers; "host:port" names another
    // port. False when no server can be reached, or it refuses the login.
    virtual bool open(wchar_t const* host, unsigned int port, wchar_t const* user, wchar_t const* password,
                      unsigned int reserved, unsigned int flags) = 0;
    virtual void close() = 0;
    virtual wchar_t const* getDefaultBase() = 0;
    virtual void setDefaultBase(wchar_t const* base) = 0;
    // The best certificate of every entry; empty when there is none, or the search failed. Scope 0 is the base itself,
    // 1 one level, 2 everything below. selectFlags say which certificate is the best.
    virtual ZuPtr<ZuObjectIterator<ZuPtr<ZuCertificate>>>
    search(wchar_t const* base, unsigned int scope, unsigned int kind, void* value, unsigned int selectFlags) = 0;
    // What the directory answered last; 0 is success.
    virtual unsigned int getError() = 0;

protected:
    virtual ~ZuCertificateLdap() = default;
};
