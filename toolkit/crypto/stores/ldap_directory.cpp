/*
 * Finds certificates in an LDAP directory. open turns the host list into addresses, prepares the
 * connection and logs in; search then sends a filter and picks at most one certificate from each
 * entry that comes back. All of this shares one connection, so open has to come before search, and
 * a new open ends the earlier connection. The result codes of the library calls are kept for
 * getError, a later one replacing the one before.
 */
#include "crypto/stores/ldap_directory.h"

#include "crypto/stores/base_certificate_store.h"
#include "foundation/files/broken_pipe.h"

#include <Brimcore/crypto/certificate_functions.h>
#include <Brimcore/foundation/text_conversion.h>
#include <Brimcore/foundation/text_functions.h>

#include <algorithm>
#include <memory>
#include <sstream>

namespace {

constexpr unsigned int knownFlags = 0x7;
constexpr unsigned int defaultPort = 389;
// Counted in bytes after escaping: a common name of 400 asterisks makes 1200 bytes plus 5 for the
// frame and is refused.
constexpr std::size_t longestFilter = 1024;

std::string utf8(wchar_t const* text)
{
    return text ? nativeFromWide(text) : std::string();
}

// Nothing where the text is empty.
char const* orNone(std::string const& text)
{
    // The pointer leads into the caller's string, which must outlive the library call that gets
    // it.
    return text.empty() ? nullptr : text.c_str();
}

// The first host that answers is taken. Each may name a port of its own.
std::string addressesOf(wchar_t const* hosts, unsigned int port)
{
    // Names are separated by white space. If there are only blanks, the result is empty, and open
    // passes null to the library, which then uses its own default.
    std::istringstream names(hosts ? utf8(hosts) : "127.0.0.1");
    std::string addresses;
    for (std::string name; names >> name;) {
        // More than one colon without a bracket means a bare IPv6 address. It needs brackets so
        // that a port can be told from the address.
        if (std::ranges::count(name, ':') > 1 && name.front() != '[')
            name = '[' + name + ']';
        // Without a bracket rfind gives npos, and adding 1 wraps to 0, so the search covers the
        // whole name. With port 0, "::1" becomes "[::1]:389", while "host:636" keeps its own port.
        std::size_t const colon = name.find(':', name.rfind(']') + 1);
        if (colon == name.npos)
            name += ':' + std::to_string(port ? port : defaultPort);
        addresses += (addresses.empty() ? "ldap://" : " ldap://") + name;
    }
    return addresses;
}

// A value may hold what means something in a filter.
std::string escaped(std::string_view value)
{
    constexpr char digits[] = "0123456789abcdef";
    std::string text;
    for (char const c : value) {
        // Each of these characters becomes a backslash and two hex digits: "(" is 0x28, so "a(b"
        // turns into "a\28b". Other bytes, including those of longer UTF-8 characters, stay as
        // they are.
        if (std::string_view("*()\\").find(c) == std::string_view::npos) {
            text += c;
            continue;
        }
        text += '\\';
        text += digits[c >> 4 & 15];
        text += digits[c & 15];
    }
    return text;
}

std::string filterFor(unsigned int kind, void const* value)
{
    // An empty filter reaches the library as null, which makes it match every object.
    if (kind == ZuLdapSearch::everything)
        return {};
    if (!value)
        throw ZuException(ZuStatus::invalidArgument);
    std::string const text = utf8(static_cast<wchar_t const*>(value));
    // A complete filter goes in unchanged, because its parentheses and asterisks are meant as
    // such. Any kind that is left over counts as an e-mail address, so search must turn away
    // unknown kinds beforehand.
    std::string const filter = kind == ZuLdapSearch::filter       ? text
                               : kind == ZuLdapSearch::commonName ? "(cn=" + escaped(text) + ')'
                                                                  : "(mail=" + escaped(text) + ')';
    // A filter cut short could find somebody else.
    if (filter.size() > longestFilter)
        throw ZuException(ZuStatus::invalidArgument);
    return filter;
}

template <auto Free>
struct LdapDeleter {
    void operator()(auto* object) const { Free(object); }
};

void freeWalk(BerElement* walk)
{
    // The 0 leaves the buffer alone, since it belongs to the message that is being walked.
    ber_free(walk, 0);
}

// Whoever takes the connection and stays silent would keep the host waiting for ever.
int logIn(LDAP* connection, char const* name, berval* credentials)
{
    timeval limit = {60, 0};
    int request = 0;
    // This only sends the request. The answer is awaited separately, so that the limit of 60
    // seconds can apply to it.
    int result = ldap_sasl_bind(connection, name, LDAP_SASL_SIMPLE, credentials, nullptr, nullptr, &request);
    if (result != LDAP_SUCCESS)
        return result;
    LDAPMessage* answer = nullptr;
    int const kind = ldap_result(connection, request, LDAP_MSG_ALL, &limit, &answer);
    if (kind == 0)
        return LDAP_TIMEOUT;
    // Here there is no answer to parse, so the reason has to come from the connection.
    if (kind < 0) {
        ldap_get_option(connection, LDAP_OPT_RESULT_CODE, &result);
        return result;
    }
    // The last argument frees the answer. The return value tells whether it could be read, and
    // result what the server decided; a failure of either kind reaches the caller.
    int const parsed = ldap_parse_result(connection, answer, &result, nullptr, nullptr, nullptr, nullptr, 1);
    return parsed == LDAP_SUCCESS ? result : parsed;
}

} // namespace

ZuPtr<CertificateLdap> CertificateLdap::create(ZuSession* session)
{
    if (!session)
        throw ZuException(ZuStatus::invalidArgument);
    return makeObject<CertificateLdap>(session);
}

bool CertificateLdap::succeeded(int result)
{
    error_ = result;
    return result == LDAP_SUCCESS;
}

bool CertificateLdap::open(wchar_t const* host, unsigned int port, wchar_t const* user, wchar_t const* password,
                           unsigned int, unsigned int flags)
{
    // Comes before the checks, so even a call with unknown flags ends the earlier connection.
    close();
    if (flags & ~knownFlags)
        throw ZuException(ZuStatus::invalidArgument);
    std::string const addresses = addressesOf(host, port);
    if (!succeeded(ldap_initialize(&connection_, orNone(addresses))))
        return false;
    // The library writes to its socket as to a pipe. Servers and firewalls drop connections that were idle for long.
    BrokenPipeAsError const guard(true);
    int const version = LDAP_VERSION3;
    if ((flags & (ZuLdapFlag::version3 | ZuLdapFlag::saslBind)) &&
        !succeeded(ldap_set_option(connection_, LDAP_OPT_PROTOCOL_VERSION, &version)))
        return false;
    std::string const name = utf8(user);
    std::string secret = utf8(password);
    // Points into secret, which must stay unchanged until the login is over.
    berval credentials = {secret.size(), secret.data()};
    bool const bound = succeeded(logIn(connection_, orNone(name), &credentials));
    // Overwrites this copy of the password before its memory is released, whether or not the login
    // worked.
    zuCleanseMemory(secret.data(), secret.size());
    return bound;
}

void CertificateLdap::close()
{
    if (!connection_)
        return;
    BrokenPipeAsError const guard(true);
    // The member is null before the connection is freed, so a second close, such as the one in the
    // destructor, does nothing.
    error_ = ldap_unbind_ext_s(std::exchange(connection_, nullptr), nullptr, nullptr);
}

ZuPtr<ZuObjectIterator<ZuPtr<ZuCertificate>>> CertificateLdap::search(wchar_t const* base, unsigned int scope,
                                                                      unsigned int kind, void* value,
                                                                      unsigned int selectFlags)
{
    if (!connection_)
        throw ZuException(ZuStatus::emptyObject);
    // An unknown kind gives no result rather than an exception, unlike a missing connection or
    // value.
    if (kind > ZuLdapSearch::email)
        return {};
    std::string const filter = filterFor(kind, value);
    // Only a null base falls back on the default one. An empty text is passed on as null and
    // leaves the choice to the library.
    std::string const start = utf8(base ? base : defaultBase_.str());
    // Directories offer certificates under either name. The arrays are writable because the
    // library takes its attribute names as plain char pointers.
    char certificate[] = "userCertificate";
    char binary[] = "userCertificate;binary";
    char* attributes[] = {certificate, binary, nullptr};
    LDAPMessage* answer = nullptr;
    BrokenPipeAsError const guard(true);
    int const result = ldap_search_ext_s(connection_, orNone(start), scope, orNone(filter), attributes, 0, nullptr,
                                         nullptr, nullptr, LDAP_NO_LIMIT, &answer);
    // Owned before the result is looked at, since a failed search can bring an answer that has to
    // be freed, too.
    std::unique_ptr<LDAPMessage, LdapDeleter<ldap_msgfree>> const owner(answer);
    // What came before the server's limit counts.
    if (!succeeded(result) && result != LDAP_SIZELIMIT_EXCEEDED)
        return {};

    auto const found = makeObject<ObjectIterator<ZuPtr<ZuCertificate>>>();
    bool any = false;
    for (LDAPMessage* entry = ldap_first_entry(connection_, answer); entry;
         entry = ldap_next_entry(connection_, entry)) {
        std::vector<ZuPtr<ZuCertificate>> candidates = certificatesOf(entry);
        if (ZuPtr<ZuCertificate> const best = BaseCertStore::selectBestCert(candidates, selectFlags)) {
            found->push_back(best);
            any = true;
        }
    }
    // Callers get null, not an empty iterator, when no entry had a suitable certificate.
    return any ? found : nullptr;
}

std::vector<ZuPtr<ZuCertificate>> CertificateLdap::certificatesOf(LDAPMessage* entry) const
{
    std::vector<ZuPtr<ZuCertificate>> certificates;
    BerElement* walk = nullptr;
    using Name = std::unique_ptr<char, LdapDeleter<ldap_memfree>>;
    Name attribute(ldap_first_attribute(connection_, entry, &walk));
    // The first call above allocates the walk, so it can be taken over only now.
    std::unique_ptr<BerElement, LdapDeleter<freeWalk>> const walkOwner(walk);
    for (; attribute; attribute.reset(ldap_next_attribute(connection_, entry, walk))) {
        // The values are binary and may contain zero bytes, hence the call that gives lengths.
        std::unique_ptr<berval*, LdapDeleter<ldap_value_free_len>> const values(
            ldap_get_values_len(connection_, entry, attribute.get()));
        for (berval** value = values.get(); value && *value; ++value) {
            ZuPtr<ZuCertificateStore> const store = zuCreateCertificate(
                session_, reinterpret_cast<unsigned char const*>((*value)->bv_val), (*value)->bv_len, nullptr, 0);
            // Only the first certificate of a value counts, and a value without one is passed
            // over.
            if (ZuPtr<ZuCertificate> const certificate = store->getIterator(0)->next())
                certificates.push_back(certificate);
        }
    }
    return certificates;
}
