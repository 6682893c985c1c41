// Sends an HTTP request and reads the reply up to its body. That can take several attempts, each over a connection of
// its own, because servers lead to other addresses, FTP ones among them, or ask for a password first. A password only
// goes to the server that it was given for. A caller may ask for the end of a document that was cut short; the server
// may answer with another part or with everything, so what it says of offset and lengths has to fit together, and the
// caller learns where the body begins.

#include "zip/fetch/ftp.h"
#include "zip/fetch/http.h"

#include <Brimcore/foundation/buffer.h>

#include <algorithm>
#include <charconv>
#include <cstdarg>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <locale.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <openssl/evp.h>
#include <optional>
#include <sys/socket.h>

// Runs a request as an Exchange, which holds what lasts from one attempt to the next: the URL
// asked now and whether a password is wanted. Each attempt connects, sends the request and reads
// status and headers into a fresh Reply. From that it opens the body, fails, or prepares the next
// attempt with a new URL or a password. The caller's URL gets the granted offset and length even
// when a redirect led elsewhere. fetchAuthMethod may be null; otherwise it's asked to fill a login
// into the URL and answers 0 when it did.
int (*fetchAuthMethod)(fetch_url*) = nullptr;

namespace {

// Redirects and demands for a password both count, so servers that point at each other can't keep
// a request going forever. Flag A allows a single attempt.
constexpr int mostAttempts = 5;
// No reply has nearly as many.
constexpr int mostHeaders = 1000;

using Length = std::optional<std::uint64_t>;

// Where lengths have 32 bits, larger ones count as unknown.
std::uint32_t shortLength(Length length)
{
    // A missing length and one of 5 GiB both come out as fetchUnknownSize.
    return static_cast<std::uint32_t>(std::min<std::uint64_t>(length.value_or(fetchUnknownSize), fetchUnknownSize));
}

long long shown(Length length)
{
    return length ? static_cast<long long>(*length) : -1;
}

// Filled in by one attempt and then dropped, so headers of a redirect can't mix with those of the
// document. The status must be set before the headers are read, because takeLocation depends on
// it.
struct Reply {
    int status = 0;
    Length contentLength;
    // The server may send a part of the document: where it begins, how long it is, and the size of the whole.
    std::uint64_t offset = 0;
    Length rangeLength;
    Length size;
    std::uint32_t modified = 0;
    bool chunked = false;
    FetchUrl location;
};

// Holds pointers to what the caller owns, all of which must outlive the Exchange. A null proxy
// means a direct connection, and a null body means that none is sent.
struct Request {
    char const* method;
    fetch_url const* proxy;
    char const* header;
    std::uint32_t bodySize;
    void const* body;
    bool verbose;
    FetchLimit const* limit = nullptr;
};

std::string_view trimmed(std::string_view line)
{
    // If the line holds nothing but blanks, find_last_not_of gives npos, and adding 1 wraps to 0.
    // All is then removed, which is how readHeaders recognizes the empty line.
    line.remove_suffix(line.size() - std::min(line.size(), line.find_last_not_of(" \t\r\n") + 1));
    return line;
}

// Takes the digits off the front of text. Without any, or with a number that exceeds 64 bits, the
// result is empty and text stays as it was. What follows the digits is for the caller to check.
Length takeNumber(std::string_view& text)
{
    std::uint64_t number = 0;
    auto const [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc{})
        return {};
    text.remove_prefix(end - text.data());
    return number;
}

bool takeCharacter(std::string_view& text, char character)
{
    if (!text.starts_with(character))
        return false;
    text.remove_prefix(1);
    return true;
}

// The value of the header, when the line is one of that name.
std::optional<std::string_view> headerValue(std::string_view line, std::string_view name)
{
    // The size is compared first, so that neither the look at the colon nor strncasecmp goes
    // beyond the line.
    if (line.size() <= name.size() || line[name.size()] != ':' || ::strncasecmp(line.data(), name.data(), name.size()))
        return {};
    line.remove_prefix(name.size() + 1);
    line.remove_prefix(std::min(line.size(), line.find_first_not_of(" \t")));
    return line;
}

void takeContentLength(std::string_view value, Reply& reply)
{
    Length const length = takeNumber(value);
    // Anything behind the digits makes the header count for nothing: "12, 12" leaves the length
    // unknown rather than 12.
    if (!length || !value.empty())
        return;
    reply.contentLength = length;
    if (fetchDebug)
        std::fprintf(stderr, "content length: [%lld]\n", shown(length));
}

// "bytes first-last/size", or "bytes */size" where nothing of it can be sent.
void takeContentRange(std::string_view value, Reply& reply)
{
    constexpr std::string_view unit = "bytes ";
    if (value.size() < unit.size() || ::strncasecmp(value.data(), unit.data(), unit.size()) != 0)
        return;
    value.remove_prefix(unit.size());
    if (takeCharacter(value, '*')) {
        Length const size = takeCharacter(value, '/') ? takeNumber(value) : Length();
        if (!size || !value.empty())
            return;
        // No part begins anywhere here, so the offset is marked as unknown. For a 416 that is
        // accepted, openReply puts the caller's offset in its place.
        reply.offset = fetchUnknownSize;
        reply.rangeLength = 0;
        reply.size = size;
        if (fetchDebug)
            std::fprintf(stderr, "content range: [*/%lld]\n", shown(size));
        return;
    }
    // Each step needs the one before it, so a fault anywhere leaves size empty, and a single test
    // covers all three numbers.
    Length const first = takeNumber(value);
    Length const last = first && takeCharacter(value, '-') ? takeNumber(value) : Length();
    Length const size = last && takeCharacter(value, '/') ? takeNumber(value) : Length();
    // As last must be below size, it can't be the largest 64-bit number, so the + 1 for the length
    // doesn't wrap.
    if (!size || !value.empty() || *first > *last || *last >= *size)
        return;
    reply.offset = *first;
    // "bytes 500-999/1000" gives offset 500, length 500 and size 1000, since last is itself part
    // of the range.
    reply.rangeLength = *last - *first + 1;
    reply.size = size;
    if (fetchDebug)
        std::fprintf(stderr, "content range: [%lld-%lld/%lld]\n", shown(first), shown(last), shown(size));
}

void takeDate(std::string_view value, Reply& reply)
{
    // Names of days and months in English, whatever the host speaks.
    static locale_t const english = ::newlocale(LC_ALL_MASK, "C", nullptr);
    // strptime needs a terminated string, which a view into the line isn't.
    std::string const text(value);
    std::tm time{};
    // uselocale changes the locale of this thread alone, so other threads aren't disturbed. The
    // old one is put back right after the parsing.
    locale_t const before = ::uselocale(english);
    bool const isDate = ::strptime(text.c_str(), "%a, %d %b %Y %H:%M:%S GMT", &time);
    ::uselocale(before);
    if (!isDate)
        return;
    // The header's time is GMT; timegm reads it as such, where mktime would apply the host's time
    // zone.
    reply.modified = static_cast<std::uint32_t>(::timegm(&time));
    if (fetchDebug)
        std::fprintf(stderr, "last modified: [%04d-%02d-%02d %02d:%02d:%02d]\n", time.tm_year + 1900, time.tm_mon + 1,
                     time.tm_mday, time.tm_hour, time.tm_min, time.tm_sec);
}

bool isSameServer(fetch_url const& a, fetch_url const& b)
{
    // Port 0 stands for the scheme's default, so a URL that leaves out the port equals one that
    // spells the default out.
    auto const port = [](fetch_url const& url) { return url.port ? url.port : _fetch_default_port(url.scheme); };
    return isSameText(a.scheme, b.scheme) && isSameText(a.host, b.host) && port(a) == port(b);
}

// False when the value is no URL.
bool takeLocation(std::string_view value, fetch_url const& from, bool verbose, Reply& reply)
{
    // The Location of other replies is passed over. That includes interim replies, whose status is
    // left at 0.
    if (reply.status < 301 || (reply.status > 303 && reply.status != 307))
        return true;
    std::string const text(value);
    if (verbose)
        _fetch_info("%d redirect to %s", reply.status, text.c_str());
    // A value that begins with a slash is a path on the same server and keeps its login. Anything
    // else has to be a full URL.
    reply.location.reset(value.starts_with('/')
                             ? fetchMakeURL(from.scheme, from.host, from.port, text.c_str(), from.user, from.password)
                             : fetchParseURL(text.c_str()));
    if (!reply.location) {
        if (fetchDebug)
            std::fputs("failed to parse new URL\n", stderr);
        return false;
    }
    fetch_url& to = *reply.location;
    // A password is for the server that it was given for.
    if (!*to.user && !*to.password && isSameServer(from, to)) {
        std::memcpy(to.user, from.user, sizeof to.user);
        std::memcpy(to.password, from.password, sizeof to.password);
    }
    // The new URL asks for the same part, so a download that is being resumed stays so across a
    // redirect.
    to.offset = from.offset;
    to.length = from.length;
    return true;
}

// Headers with other names are skipped. The answer is false for a redirect whose target can't be
// parsed, which ends the attempt.
bool takeHeader(std::string_view line, fetch_url const& url, bool verbose, Reply& reply)
{
    if (auto const length = headerValue(line, "Content-Length"))
        takeContentLength(*length, reply);
    else if (auto const range = headerValue(line, "Content-Range"))
        takeContentRange(*range, reply);
    else if (auto const date = headerValue(line, "Last-Modified"))
        takeDate(*date, reply);
    else if (auto const coding = headerValue(line, "Transfer-Encoding"))
        reply.chunked = isSameText(std::string(*coding).c_str(), "chunked");
    else if (auto const location = headerValue(line, "Location"))
        return takeLocation(*location, url, verbose, reply);
    return true;
}

// True means that the empty line was reached, so the next byte of the connection belongs to the
// body or to another reply.
bool readHeaders(fetch_conn* connection, fetch_url const& url, bool verbose, Reply& reply)
{
    for (int i = 0; i < mostHeaders; ++i) {
        if (_fetch_getln(connection) != 0)
            return false;
        // The server is gone, which isn't the empty line that ends the headers.
        if (connection->lineLength == 0)
            break;
        // The view points into the connection's line, which the next _fetch_getln replaces.
        // Whatever a header's value is needed for later has to be copied.
        std::string_view const line = trimmed({connection->line, connection->lineLength});
        if (line.empty())
            return true;
        if (!takeHeader(line, url, verbose, reply))
            return false;
    }
    // Reached when the connection ends among the headers or when there are too many of them.
    _fetch_seterr(_http_errlist, fetchProtocolError);
    return false;
}

// 0 when the server doesn't speak HTTP.
int readStatus(fetch_conn* connection)
{
    if (_fetch_getln(connection) != 0)
        return 0;
    std::string_view line(connection->line, connection->lineLength);
    // Servers are also let through that leave out the version.
    for (std::string_view const start : {"HTTP/1.1 ", "HTTP/1.0 ", "HTTP "}) {
        if (!line.starts_with(start))
            continue;
        line.remove_prefix(start.size());
        int status = 0;
        // "HTTP/1.1 206 Partial Content" gives 206. The end pointer shows that three characters
        // were used up, and the test for > 0 turns away "-12", as well as "000", which would look
        // like the 0 for failure.
        if (line.size() >= 3 && std::from_chars(line.data(), line.data() + 3, status).ptr == line.data() + 3 &&
            status > 0)
            return connection->replyCode = status;
    }
    errno = EPROTO;
    _fetch_syserr();
    return 0;
}

// Answers false when a server that wants a password can't be given one.
bool sendAuthorization(fetch_conn* connection, fetch_url& url, bool mayUseSetting)
{
    constexpr char const* name = "Authorization";
    // A login in the URL goes before the setting, and the setting before the callback, which may
    // have to ask somebody.
    if (*url.user || *url.password)
        return _http_basic_auth(connection, name, url.user, url.password) == 0;
    // The setting's password is meant for the server that the caller named, so after a redirect to
    // another one mayUseSetting is false.
    if (std::string const setting = fetchSetting("HTTP_AUTH"); mayUseSetting && !setting.empty())
        return _http_authorize(connection, name, setting.c_str()) == 0;
    // The callback's login stays in the URL, so a later attempt at the same URL would send it
    // unasked.
    if (fetchAuthMethod && fetchAuthMethod(&url) == 0)
        return _http_basic_auth(connection, name, url.user, url.password) == 0;
    _fetch_seterr(_http_errlist, 401);
    return false;
}

bool sendProxyAuthorization(fetch_conn* connection, fetch_url const& proxy)
{
    constexpr char const* name = "Proxy-Authorization";
    if (*proxy.user || *proxy.password)
        return _http_basic_auth(connection, name, proxy.user, proxy.password) == 0;
    std::string const setting = fetchSetting("HTTP_PROXY_AUTH");
    // Having no password for the proxy isn't a failure here, unlike in sendAuthorization: the
    // request goes out without one.
    return setting.empty() || _http_authorize(connection, name, setting.c_str()) == 0;
}

std::string hostText(fetch_url const& url)
{
    std::string host = url.host;
    // A default port is left out, as in "host", while another gives "host:8080". Exchange::run has
    // replaced port 0 before this.
    if (url.port != _fetch_default_port(url.scheme))
        host += ':' + std::to_string(url.port);
    return host;
}

bool sendRequest(fetch_conn* connection, Request const& request, fetch_url& url, bool authorize, bool mayUseSetting)
{
    std::string const host = hostText(url);
    // Each step below is tied to sent, so nothing more is written after the first failure.
    auto const send = [&](auto... line) { return _http_cmd(connection, line...) == 0; };
    if (request.verbose)
        _fetch_info("requesting %s://%s%s", url.scheme, host.c_str(), url.document);
    bool sent = request.proxy ? send("%s %s://%s%s HTTP/1.1", request.method, url.scheme, host.c_str(), url.document)
                              : send("%s %s HTTP/1.1", request.method, url.document);
    sent = sent && send("Host: %s", host.c_str());
    sent = sent && (!request.proxy || sendProxyAuthorization(connection, *request.proxy));
    sent = sent && (!authorize || sendAuthorization(connection, url, mayUseSetting));
    // "auto" names the requested document itself as the referer.
    if (std::string const referer = fetchSetting("HTTP_REFERER"); sent && !referer.empty())
        sent = isSameText(referer.c_str(), "auto") ? send("Referer: %s://%s%s", url.scheme, host.c_str(), url.document)
                                                   : send("Referer: %s", referer.c_str());
    std::string const agent = fetchSetting("HTTP_USER_AGENT");
    sent = sent &&
           (agent.empty() ? send("User-Agent: %s fetch/2.0", "libZuFetch") : send("User-Agent: %s", agent.c_str()));
    // The range is left open at its end: offset 500 sends "bytes=500-", everything from byte 500
    // on. Without an offset there is no Range header, and the whole document is asked for.
    if (url.offset != 0)
        sent = sent && send("Range: bytes=%lld-", static_cast<long long>(url.offset));
    // The server closes after its reply, which also marks the end of a body that comes without a
    // length.
    sent = sent && send("Connection: %s", "close");
    // The empty line ends the headers; without it the server would go on waiting for more.
    if (!request.body)
        return sent && _fetch_putln(connection, "", 0) == 0;
    // The order is that of the protocol: the last headers, the empty line, then the body as it is,
    // without a line end. Content-Length tells the server where it stops.
    return sent && (!request.header || _fetch_putln(connection, request.header, std::strlen(request.header)) == 0) &&
           send("Content-Length: %u", request.bodySize) && _fetch_putln(connection, "", 0) == 0 &&
           _fetch_write(connection, static_cast<char const*>(request.body), request.bodySize) >= 0;
}

void setOption(fetch_conn* connection, int option, int value)
{
    ::setsockopt(connection->socket, IPPROTO_TCP, option, &value, sizeof value);
}

FetchConnection connectFor(Request const& request, fetch_url const& url)
{
    // Requests for https skip the proxy and connect to the server itself.
    bool const throughProxy = request.proxy && !isSameText(url.scheme, "https");
    // FTP without a proxy can't be asked by HTTP. Exchange::run has already passed on GET and
    // HEAD, so other methods, such as POST, end here.
    if (!throughProxy && isSameText(url.scheme, "ftp")) {
        _fetch_seterr(_url_errlist, fetchInvalidScheme);
        return nullptr;
    }
    fetch_url const& server = throughProxy ? *request.proxy : url;
    FetchConnection connection(connectWithin(request.limit, server.host, server.port, AF_INET, request.verbose));
    // The scheme of the machine that is really connected decides about TLS: with a proxy that's
    // the proxy's, not the URL's.
    if (connection && isSameText(server.scheme, "https") && _fetch_ssl(connection.get(), request.verbose) != 0) {
        errno = EACCES;
        _fetch_syserr();
        return nullptr;
    }
    return connection;
}

// What a reply means for the request.
enum class Next { body, headersOnly, failed, otherAttempt };

// Sorts by status alone, before any header is read. A 401 is worth another attempt only if no
// authorization was tried, as otherwise a refused password would be sent again and again.
Next judgeStatus(int status, bool authorized, bool verbose)
{
    if (status == 200 || status == 206)
        return Next::body;
    if ((status >= 301 && status <= 303) || status == 416 || (status == 401 && !authorized))
        return Next::headersOnly;
    _fetch_seterr(_http_errlist, status);
    // The error is recorded either way. Verbose requests still read the headers, and attempt()
    // fails after that; 401 and 407 fail at once.
    return verbose && status != 401 && status != 407 ? Next::headersOnly : Next::failed;
}

// The lengths that the reply tells in several places must fit together.
bool checkLengths(Reply& reply, fetch_url const& url)
{
    if (fetchDebug)
        std::fprintf(stderr, "offset %lld, length %lld, size %lld, clength %lld\n",
                     static_cast<long long>(reply.offset), shown(reply.rangeLength), shown(reply.size),
                     shown(reply.contentLength));
    // Content-Length counts the bytes that are sent, so for a part it must equal the length of the
    // range, not the size of the document.
    bool fits = !reply.contentLength || !reply.rangeLength || reply.contentLength == reply.rangeLength;
    if (!reply.contentLength)
        reply.contentLength = reply.rangeLength;
    if (reply.contentLength) {
        // A part at offset 500 with 500 bytes ends at 1000, which must be the stated size. If none
        // was stated, the end becomes the size, so a plain reply of 1000 bytes gives 1000.
        std::uint64_t const end = reply.offset + *reply.contentLength;
        fits = fits && (!reply.size || *reply.size == end);
        reply.size = end;
    }
    // A part may begin before the wanted offset, as the caller learns where it does. If it began
    // later, the bytes between would be missing without notice.
    fits = fits && (url.offset == 0 || reply.offset <= url.offset);
    if (!fits)
        _fetch_seterr(_http_errlist, fetchProtocolError);
    return fits;
}

// Everything was there already. What the server sends with this is only a text about it.
bool isComplete(Reply const& reply, fetch_url const& url)
{
    return reply.status == 416 && reply.size == url.offset && url.length == 0;
}

FILE* openReply(FetchConnection connection, Reply& reply, fetch_url& url, fetch_url_stat* stat)
{
    // Turns the 416 into an empty part at the caller's offset. The sum in checkLengths then
    // matches the size, and the stream is at its end from the start, so the server's text is never
    // read as data.
    if (reply.status == 416) {
        reply.chunked = false;
        reply.offset = url.offset;
        reply.contentLength = reply.rangeLength = 0;
    }
    if (!checkLengths(reply, url))
        return nullptr;
    // HTTP tells one date, which fills both times.
    if (stat)
        *stat = {shortLength(reply.size), reply.modified, reply.modified};
    // The caller needs these to know where in its file the bytes belong: after asking from 500 on,
    // it may get 0 and the whole document.
    url.offset = shortLength(reply.offset);
    url.length = shortLength(reply.contentLength);
    return openHttpBody(std::move(connection), {reply.chunked, reply.contentLength});
}

// Serves one request and is used once. It keeps references to the request and the caller's URL,
// which must both outlive run().
class Exchange {
public:
    Exchange(Request const& request, fetch_url& url, fetch_url_stat* stat, char const* flags)
        : request_(request), url_(url), current_(&url), stat_(stat), flags_(flags)
    {
    }

    FILE* run()
    {
        int const attempts = hasFlag(flags_, 'A') ? 1 : mostAttempts;
        int status = 0;
        for (int i = 0; i < attempts; ++i) {
            // Done for each attempt, since a redirect may bring a URL without a port. If it's
            // still 0 afterwards, the scheme isn't known.
            if (current_->port == 0)
                current_->port = _fetch_default_port(current_->scheme);
            if (current_->port == 0) {
                _fetch_seterr(_url_errlist, fetchInvalidScheme);
                return nullptr;
            }
            bool const isRead = std::strcmp(request_.method, "GET") == 0;
            // A redirect can lead to FTP as well. Without a proxy the FTP code takes over for
            // good, and its result is the answer.
            if (!request_.proxy && std::strcmp(current_->scheme, "ftp") == 0 &&
                (isRead || std::strcmp(request_.method, "HEAD") == 0)) {
                // A URL from a redirect hasn't been through the caller's hands, so its login is
                // completed here.
                if (current_ != &url_)
                    completeFtpLogin(*current_, false);
                return _ftp_request(current_, isRead ? "RETR" : "STAT", stat_, nullptr, flags_);
            }
            FILE* stream = nullptr;
            // Both success and failure end the loop; the caller can tell them apart by the stream,
            // which is null after a failure.
            if (attempt(stream, status) != Next::otherAttempt)
                return stream;
        }
        // The attempts are used up, and the last status, such as a 302 or a 401, becomes the
        // error.
        _fetch_seterr(_http_errlist, status);
        return nullptr;
    }

private:
    Next attempt(FILE*& stream, int& status)
    {
        // Closed when this attempt returns, unless openReply takes it over for the body.
        FetchConnection connection = connectFor(request_, *current_);
        if (!connection)
            return Next::failed;
        bool const hasLogin = *current_->user || *current_->password;
        // A login in the URL is sent at once, without waiting for a 401.
        bool const authorize = wanted_ || hasLogin;
        // Holds the lines of the request back so that they don't leave in a packet each. The
        // option must be taken off again after the request, which sends what is left.
        setOption(connection.get(), TCP_CORK, 1);
        if (!sendRequest(connection.get(), request_, *current_, authorize, isSameServer(url_, *current_)))
            return Next::failed;
        setOption(connection.get(), TCP_CORK, 0);
        setOption(connection.get(), TCP_NODELAY, 1);

        Reply reply;
        reply.status = status = readFinalStatus(connection.get());
        // The order counts: the status decides whether the headers are worth reading, and a
        // failure there has already recorded its error.
        if (status == 0 || judgeStatus(status, authorize, request_.verbose) == Next::failed ||
            !readHeaders(connection.get(), *current_, request_.verbose, reply))
            return Next::failed;
        if (status == 401) {
            if (request_.verbose)
                _fetch_info("server requires authorization");
            // The same URL is asked again, this time with authorization. judgeStatus fails a
            // second 401, so this happens at most once for each URL.
            wanted_ = true;
            return Next::otherAttempt;
        }
        if (status == 200 || status == 206 || isComplete(reply, *current_)) {
            // Gets the caller's URL, not the current one, because that is where the caller looks
            // for offset and length. The stream may still be null if the lengths don't fit.
            stream = openReply(std::move(connection), reply, url_, stat_);
            return Next::body;
        }
        if (status >= 300 && status < 400)
            return follow(reply);
        // Verbose requests have read the headers of a failure, for the trace.
        _fetch_seterr(_http_errlist, status);
        if (status != 416)
            std::fputs("error", stderr);
        return Next::failed;
    }

    // 0 when none comes. A server may tell first that it goes on, also without having been asked.
    int readFinalStatus(fetch_conn* connection) const
    {
        constexpr int mostReplies = 10, goesOn = 100, hints = 103;

        for (int i = 0; i < mostReplies; ++i) {
            int const status = readStatus(connection);
            if (status != goesOn && status != hints)
                return status;
            // Headers of an interim reply are read to get past them and then dropped, so they
            // can't be taken for those of the final one.
            Reply interim;
            if (!readHeaders(connection, *current_, request_.verbose, interim))
                return 0;
        }
        _fetch_seterr(_http_errlist, fetchProtocolError);
        return 0;
    }

    Next follow(Reply& reply)
    {
        if (!reply.location) {
            if (fetchDebug)
                std::fputs("redirect with no new location\n", stderr);
            _fetch_seterr(_http_errlist, reply.status);
            return Next::failed;
        }
        // After an earlier redirect current_ points into the old target_, which is freed here, so
        // it has to be set anew before anybody uses it.
        target_ = std::move(reply.location);
        current_ = target_.get();
        // The new server hasn't asked for a password yet, so it gets none unless its URL holds
        // one.
        wanted_ = false;
        return Next::otherAttempt;
    }

    Request const& request_;
    fetch_url& url_;
    // The URL that is asked now: the caller's or, after a redirect, target_.
    fetch_url* current_;
    // Owns the URL of the latest redirect; empty as long as the caller's own is asked.
    FetchUrl target_;
    fetch_url_stat* stat_;
    char const* flags_;
    // The server has asked for a password.
    bool wanted_ = false;
};

} // namespace

FILE* _http_request(fetch_url* url, char const* method, fetch_url_stat* stat, fetch_url* proxy, char const* flags,
                    char const* header, std::uint32_t bodySize, void const* body)
{
    // Taken over before anything else, so the record is freed on each way out, also when flag d
    // leaves the proxy unused.
    FetchUrl const ownedProxy(proxy);
    return fetchGuarded(
        [&] {
            Request const request{
                method, hasFlag(flags, 'd') ? nullptr : proxy, header, bodySize, body, hasFlag(flags, 'v')};
            return Exchange(request, *url, stat, flags).run();
        },
        nullptr);
}

FILE* postWithin(FetchLimit const& limit, fetch_url& url, char const* header, std::span<unsigned char const> body)
{
    return fetchGuarded(
        [&] {
            // Lives until run() has returned, as the request merely points to it.
            FetchUrl const proxy(_http_get_proxy(nullptr));
            Request const request{"POST",      proxy.get(), header, static_cast<std::uint32_t>(body.size()),
                                  body.data(), false,       &limit};
            return Exchange(request, url, nullptr, nullptr).run();
        },
        nullptr);
}

fetch_url* _http_get_proxy(char const* flags)
{
    return fetchGuarded([&] { return fetchProxy(flags, "http", "HTTP_PROXY", "http_proxy"); }, nullptr);
}

int _http_cmd(fetch_conn* connection, char const* format, ...)
{
    char* line = nullptr;
    std::va_list arguments;
    va_start(arguments, format);
    int const length = ::vasprintf(&line, format, arguments);
    va_end(arguments);
    // After a failure the pointer that vasprintf leaves behind is undefined, so it must not be
    // freed.
    if (length < 0) {
        errno = ENOMEM;
        _fetch_syserr();
        return -1;
    }
    int const result = _fetch_putln(connection, line, length);
    // The line may hold a password.
    ::explicit_bzero(line, length);
    std::free(line);
    return result;
}

// Sends "user:password" in Base64. The server splits it at the first colon, so a user name can't
// contain one, but a password can.
int _http_basic_auth(fetch_conn* connection, char const* name, char const* user, char const* password)
{
    return fetchGuarded(
        [&] {
            if (fetchDebug)
                std::fprintf(stderr, "usr: [%s]\n", user);
            std::size_t const userSize = std::strlen(user);
            SimpleSecureBuffer login, text;
            // Room for the user, the colon, the password and the final zero. The colon then
            // overwrites the zero that the first strcpy wrote.
            login.allocate(userSize + 1 + std::strlen(password) + 1);
            std::strcpy(reinterpret_cast<char*>(login.bytes()), user);
            login.bytes()[userSize] = ':';
            std::strcpy(reinterpret_cast<char*>(login.bytes()) + userSize + 1, password);
            // Base64 makes 4 characters of each 3 bytes begun, and a zero follows. For "ann" and
            // "secret" login has 11 bytes, so this gives 13 / 3 * 4 + 1 = 17; the 10 bytes without
            // their zero fill it exactly.
            text.allocate((login.size() + 2) / 3 * 4 + 1);
            ::EVP_EncodeBlock(text.bytes(), login.bytes(), login.size() - 1);
            return _http_cmd(connection, "%s: Basic %s", name, reinterpret_cast<char const*>(text.bytes()));
        },
        -1);
}

int _http_authorize(fetch_conn* connection, char const* name, char const* setting)
{
    return fetchGuarded(
        [&] {
            constexpr std::string_view scheme = "basic:";
            std::string_view rest = setting;
            if (::strncasecmp(setting, scheme.data(), scheme.size()) != 0)
                return 0;
            rest.remove_prefix(scheme.size());
            std::size_t const realmEnd = rest.find(':');
            std::size_t const userEnd = realmEnd == rest.npos ? rest.npos : rest.find(':', realmEnd + 1);
            // A setting with too few parts sends no header and counts as success.
            if (userEnd == rest.npos)
                return 0;
            // In "basic:site:ann:secret" the rest is "site:ann:secret" with colons at 4 and 8, so
            // the user is "ann". The realm isn't compared with anything.
            std::string const user(rest.substr(realmEnd + 1, userEnd - realmEnd - 1));
            // The password reaches to the end of the setting, whose final zero ends it too, so it
            // may hold further colons.
            return _http_basic_auth(connection, name, user.c_str(), rest.data() + userEnd + 1);
        },
        -1);
}

FILE* fetchXGetHTTP(fetch_url* url, fetch_url_stat* stat, char const* flags, char const* header, std::uint32_t bodySize,
                    void const* body)
{
    // A body makes the request a POST. The proxy's record passes to _http_request, which frees it.
    return _http_request(url, bodySize ? "POST" : "GET", stat, _http_get_proxy(flags), flags, header, bodySize, body);
}

FILE* fetchGetHTTP(fetch_url* url, fetch_url_stat* stat, char const* flags, char const* header, std::uint32_t bodySize,
                   void const* body)
{
    return fetchXGetHTTP(url, stat, flags, header, bodySize, body);
}

int fetchStatHTTP(fetch_url* url, fetch_url_stat* stat, char const* flags)
{
    FILE* const stream = _http_request(url, "HEAD", stat, _http_get_proxy(flags), flags, nullptr, 0, nullptr);
    // When the request ended at an FTP server, success may come as a marker instead of a real
    // stream, and that must not be closed.
    if (stream && stream != ftpStatusMarker())
        std::fclose(stream);
    return stream ? 0 : -1;
}

FILE* fetchPutHTTP(fetch_url*, char const*)
{
    _fetch_info("fetchPutHTTP(): not implemented");
    return nullptr;
}

void* fetchListHTTP(fetch_url*, char const*)
{
    _fetch_info("fetchListHTTP(): not implemented");
    return nullptr;
}
