#include "zip/fetch/connection.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <netdb.h>
#include <strings.h>

namespace {

constexpr int malformed = 1;
constexpr int invalidPort = 3;
constexpr int portLimit = 65536;

// Whether a text could begin a new line in what is sent to the server.
bool hasControlCharacters(std::string_view text)
{
    return std::ranges::any_of(text, [](unsigned char c) { return c < 0x20 || c == 0x7F; });
}

template <std::size_t Size>
void copyTo(char (&field)[Size], std::string_view text)
{
    field[text.copy(field, Size - 1)] = 0;
}

// The part of text up to the first of these characters, which stays.
std::string_view takeUntil(std::string_view& text, char const* ends)
{
    std::string_view const part = text.substr(0, text.find_first_of(ends));
    text.remove_prefix(part.size());
    return part;
}

FetchUrl newRecord()
{
    FetchUrl url(static_cast<fetch_url*>(std::calloc(1, sizeof(fetch_url))));
    if (!url)
        _fetch_syserr();
    return url;
}

// The finished record, or null when there is no memory for the document.
fetch_url* withDocument(FetchUrl url, std::string_view document)
{
    if (document.empty())
        document = "/";
    url->document = ::strndup(document.data(), document.size());
    if (url->document)
        return url.release();
    _fetch_syserr();
    return nullptr;
}

fetch_url* refuse(int code)
{
    _fetch_seterr(_url_errlist, code);
    return nullptr;
}

// Takes what stands between the scheme and the document; false for a port that is none.
bool parseServer(std::string_view& rest, fetch_url& url)
{
    std::string_view const server = rest.substr(0, rest.find('/'));
    if (std::size_t const at = server.find('@'); at != server.npos) {
        std::string_view login = server.substr(0, at);
        copyTo(url.user, takeUntil(login, ":"));
        copyTo(url.password, login.substr(std::min<std::size_t>(login.size(), 1)));
        rest.remove_prefix(at + 1);
    }
    copyTo(url.host, takeUntil(rest, "/:"));
    if (!rest.starts_with(':'))
        return true;
    rest.remove_prefix(1);
    for (char const digit : takeUntil(rest, "/")) {
        if (digit < '0' || digit > '9')
            return false;
        url.port = url.port * 10 + (digit - '0');
        if (url.port >= portLimit)
            return false;
    }
    return true;
}

int knownPort(char const* scheme)
{
    return isSameText(scheme, "ftp") ? 21 : isSameText(scheme, "http") ? 80 : 0;
}

} // namespace

bool isSameText(char const* a, char const* b)
{
    return ::strcasecmp(a, b) == 0;
}

fetch_url* fetchParseURL(char const* text)
{
    std::string_view rest = text ? text : "";
    if (!text || hasControlCharacters(rest))
        return refuse(malformed);
    std::string_view scheme;
    // A colon further behind belongs to the document.
    if (std::size_t const slash = rest.find('/'); slash != rest.npos && slash > 0 && rest[slash - 1] == ':') {
        scheme = rest.substr(0, slash - 1);
        rest.remove_prefix(rest.substr(slash).starts_with("//") ? slash + 2 : slash);
    }
    FetchUrl url = newRecord();
    if (!url)
        return nullptr;
    copyTo(url->scheme, scheme);
    bool const isPath = rest.empty() || rest.front() == '/' || rest.front() == '.' ||
                        (scheme.empty() && rest.find_first_of("/:") == rest.npos);
    if (!isPath && !parseServer(rest, *url))
        return refuse(invalidPort);
    if (fetchDebug)
        _fetch_info("scheme:   [%s]\nuser:     [%s]\nhost:     [%s]\nport:     [%d]\ndocument: [%s]", url->scheme,
                    url->user, url->host, url->port, rest.empty() ? "/" : rest.data());
    return withDocument(std::move(url), rest);
}

fetch_url* fetchMakeURL(char const* scheme, char const* host, int port, char const* document, char const* user,
                        char const* password)
{
    auto const given = [](char const* text) { return std::string_view(text ? text : ""); };
    if (!scheme || (!host && !document))
        return refuse(malformed);
    for (char const* const text : {scheme, host, document, user, password}) {
        if (hasControlCharacters(given(text)))
            return refuse(malformed);
    }
    if (port < 0 || port >= portLimit)
        return refuse(invalidPort);
    FetchUrl url = newRecord();
    if (!url)
        return nullptr;
    copyTo(url->scheme, scheme);
    copyTo(url->host, given(host));
    copyTo(url->user, given(user));
    copyTo(url->password, given(password));
    url->port = port;
    return withDocument(std::move(url), given(document));
}

void fetchFreeURL(fetch_url* url)
{
    if (!url)
        return;
    std::free(url->document);
    ::explicit_bzero(url, sizeof *url);
    std::free(url);
}

int _fetch_default_port(char const* scheme)
{
    // The caller's thread may be one of many.
    servent entry, *found = nullptr;
    char buffer[1024];
    if (::getservbyname_r(scheme, "tcp", &entry, buffer, sizeof buffer, &found) == 0 && found)
        return ntohs(static_cast<std::uint16_t>(found->s_port));
    return knownPort(scheme);
}

int _fetch_default_proxy_port(char const* scheme)
{
    return knownPort(scheme);
}

std::string fetchSetting(char const* name)
{
    char const* const value = std::getenv(name);
    return value ? value : "";
}

fetch_url* fetchProxy(char const* flags, char const* scheme, char const* capitalName, char const* smallName)
{
    if (hasFlag(flags, 'd'))
        return nullptr;
    // An empty setting switches the proxy off.
    char const* const name = std::getenv(capitalName) ? capitalName : smallName;
    std::string const setting = fetchSetting(name);
    if (setting.empty())
        return nullptr;
    FetchUrl proxy(fetchParseURL(setting.c_str()));
    if (!proxy)
        return nullptr;
    if (!*proxy->scheme)
        copyTo(proxy->scheme, scheme);
    if (proxy->port == 0)
        proxy->port = _fetch_default_proxy_port(proxy->scheme);
    return isSameText(proxy->scheme, scheme) ? proxy.release() : nullptr;
}
