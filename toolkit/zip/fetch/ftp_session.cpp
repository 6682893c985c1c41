#include "zip/fetch/ftp.h"

#include <algorithm>
#include <charconv>
#include <cstdarg>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <optional>
#include <pwd.h>
#include <unistd.h>
#include <utility>

void (*_ftp_print_cmd)(char const*) = nullptr;
void (*_ftp_print_resp)(char const*) = nullptr;

namespace {

// No server has nearly as much to say.
constexpr int mostReplyLines = 10000;

struct Session {
    FetchConnection connection;
    FetchUrl url;
    // Where the server stands: empty in the folder of the login, nothing when it isn't known.
    std::optional<std::string> folder;
};

// Never destroyed, since streams may still be closed when the process ends.
Session& cachedSession()
{
    static Session& session = *new Session;
    return session;
}

bool isDigit(char c)
{
    return c >= '0' && c <= '9';
}

// 0 when the line doesn't begin with a code.
int replyCode(std::string_view line)
{
    int code = 0;
    if (line.size() < 3 || !std::all_of(line.begin(), line.begin() + 3, isDigit))
        return 0;
    std::from_chars(line.data(), line.data() + 3, code);
    return code;
}

bool isLastLine(std::string_view line)
{
    return replyCode(line) != 0 && (line.size() == 3 || line[3] == ' ');
}

bool readReplyLine(fetch_conn* connection)
{
    if (_fetch_getln(connection) != 0)
        return false;
    while (connection->lineLength > 0 && std::strchr(" \t\r\n", connection->line[connection->lineLength - 1]))
        connection->line[--connection->lineLength] = 0;
    return true;
}

std::string_view lineOf(fetch_conn const* connection)
{
    return {connection->line, connection->lineLength};
}

// An anonymous login tells the server's operator whom to ask.
std::string anonymousPassword()
{
    std::string name = "anonymous";
    passwd entry, *found = nullptr;
    char buffer[4096];
    if (::getpwuid_r(::geteuid(), &entry, buffer, sizeof buffer, &found) == 0 && found)
        name = found->pw_name;
    char host[256] = "";
    ::gethostname(host, sizeof host - 1);
    return (name.substr(0, 255) + '@' + host).substr(0, 511);
}

template <std::size_t Size>
void fillIn(char (&field)[Size], std::string const& setting, std::string const& otherwise)
{
    if (!*field)
        std::snprintf(field, Size, "%s", (setting.empty() ? otherwise : setting).c_str());
}

int sendUser(fetch_conn* connection, fetch_url const& url, fetch_url const* proxy)
{
    if (!proxy)
        return _ftp_cmd(connection, "USER %s", url.user);
    if (url.port == _fetch_default_port(url.scheme))
        return _ftp_cmd(connection, "USER %s@%s", url.user, url.host);
    return _ftp_cmd(connection, "USER %s@%s@%d", url.user, url.host, url.port);
}

FetchConnection logIn(fetch_url const& url, fetch_url const* proxy, char const* flags)
{
    fetch_url const& server = proxy ? *proxy : url;
    FetchConnection connection(_fetch_connect(server.host, server.port, AF_INET, hasFlag(flags, 'v')));
    if (!connection)
        return nullptr;
    int reply = _ftp_chkerr(connection.get());
    if (reply == 220)
        reply = sendUser(connection.get(), url, proxy);
    if (reply == 331)
        reply = _ftp_cmd(connection.get(), "PASS %s", url.password);
    if (reply == 230)
        reply = _ftp_cmd(connection.get(), "TYPE I");
    if (reply == 200)
        return connection;
    setFtpError(reply);
    return nullptr;
}

FetchUrl copyOf(fetch_url const& url)
{
    return FetchUrl(fetchMakeURL(url.scheme, url.host, url.port, url.document, url.user, url.password));
}

// Whether the server still answers. Nobody who watches the commands has asked for this one.
bool isAlive(fetch_conn* connection)
{
    auto* const printCommand = std::exchange(_ftp_print_cmd, nullptr);
    auto* const printReply = std::exchange(_ftp_print_resp, nullptr);
    int const reply = _ftp_cmd(connection, "NOOP");
    _ftp_print_cmd = printCommand;
    _ftp_print_resp = printReply;
    return reply == 200 || reply == 500;
}

bool canReuse(Session const& session, fetch_url const& url)
{
    // A transfer that is still going on needs the connection for itself.
    if (!session.connection || !session.url || session.connection->references > 1)
        return false;
    fetch_url const& known = *session.url;
    bool const isSame = isSameText(known.host, url.host) && known.port == url.port &&
                        std::strcmp(known.user, url.user) == 0 && std::strcmp(known.password, url.password) == 0;
    // Any other document counts from the folder of the login, to which there is no way back.
    return isSame && (*url.document == '/' || session.folder == "") && isAlive(session.connection.get());
}

void keep(FetchConnection const& connection, FetchUrl url)
{
    Session& session = cachedSession();
    if (session.connection && session.connection->references == 1)
        _ftp_cmd(session.connection.get(), "QUIT");
    session = {FetchConnection(_fetch_ref(connection.get())), std::move(url), ""};
}

FetchConnection openSession(fetch_url const& url, fetch_url const* proxy, char const* flags)
{
    FetchUrl server = copyOf(url);
    if (!server)
        return nullptr;
    completeFtpLogin(*server, true);
    Session& session = cachedSession();
    if (canReuse(session, *server))
        return FetchConnection(_fetch_ref(session.connection.get()));
    FetchConnection connection = logIn(*server, proxy, flags);
    if (connection)
        keep(connection, std::move(server));
    return connection;
}

void reportNoSession(fetch_url const& url)
{
    if (!_ftp_print_resp)
        return;
    bool const unknown = fetchLastErrCode == fetchErrorResolver;
    _ftp_print_resp(
        ((unknown ? "*** Unable to lookup " : "*** Unable to connect to ") + std::string(url.host)).c_str());
}

void makeFolders(fetch_conn* connection, std::string const& document)
{
    for (std::size_t slash = document.find('/', 1); slash != document.npos; slash = document.find('/', slash + 1))
        _ftp_cmd(connection, "MKD %.*s", static_cast<int>(slash), document.c_str());
}

// Only an upload may make the folders that are missing.
bool enterFolder(fetch_conn* connection, std::string const& document, bool uploads)
{
    std::optional<std::string>& current = cachedSession().folder;
    std::size_t const slash = document.rfind('/');
    std::string const folder = slash == document.npos ? "" : slash == 0 ? "/" : document.substr(0, slash);
    if (current == folder)
        return true;
    current.reset();
    int reply = _ftp_cmd(connection, "CWD %s", folder.c_str());
    if (reply != 250 && reply > 0 && uploads) {
        makeFolders(connection, document);
        reply = _ftp_cmd(connection, "CWD %s", folder.c_str());
    }
    if (reply != 250) {
        setFtpError(reply);
        return false;
    }
    current = folder;
    return true;
}

// The value behind the code of the last reply.
std::string_view replyValue(fetch_conn const* connection)
{
    std::string_view value = lineOf(connection).substr(3);
    value.remove_prefix(std::min(value.size(), value.find_first_not_of(" \t")));
    return value;
}

bool takeSize(std::string_view value, fetch_url_stat& stat)
{
    if (value.empty() || !std::ranges::all_of(value, isDigit))
        return false;
    std::uint64_t size = 0;
    bool const fits = std::from_chars(value.data(), value.data() + value.size(), size).ec == std::errc{};
    stat.size = fits && size > 0 && size < fetchUnknownSize ? static_cast<std::uint32_t>(size) : fetchUnknownSize;
    if (fetchDebug)
        std::fprintf(stderr, "size: [%lld]\n", static_cast<long long>(size));
    return true;
}

bool takeDate(std::string_view value, fetch_url_stat& stat)
{
    std::string digits(value.begin(), std::ranges::find_if_not(value, isDigit));
    // Servers that counted the years from 1900 wrote 19100 for 2000.
    if (digits.size() == 15)
        digits.replace(0, 3, "20");
    std::tm time{};
    if (digits.size() != 14 || std::sscanf(digits.c_str(), "%04d%02d%02d%02d%02d%02d", &time.tm_year, &time.tm_mon,
                                           &time.tm_mday, &time.tm_hour, &time.tm_min, &time.tm_sec) != 6)
        return false;
    time.tm_year -= 1900;
    --time.tm_mon;
    std::time_t const seconds = ::timegm(&time);
    stat.atime = stat.mtime = static_cast<std::uint32_t>(seconds == -1 ? std::time(nullptr) : seconds);
    if (fetchDebug)
        std::fprintf(stderr, "last modified: [%04d-%02d-%02d %02d:%02d:%02d]\n", time.tm_year + 1900, time.tm_mon + 1,
                     time.tm_mday, time.tm_hour, time.tm_min, time.tm_sec);
    return true;
}

bool askStat(fetch_conn* connection, char const* file, fetch_url_stat& stat)
{
    constexpr struct {
        char const* command;
        bool (*take)(std::string_view, fetch_url_stat&);
    } questions[] = {{"SIZE", takeSize}, {"MDTM", takeDate}};
    stat = {fetchUnknownSize, 0, 0};
    for (auto const& [command, take] : questions) {
        int const reply = _ftp_cmd(connection, "%s %s", command, file);
        if (reply != 213) {
            setFtpError(reply);
            return false;
        }
        if (!take(replyValue(connection), stat)) {
            _fetch_seterr(_ftp_errlist, fetchProtocolError);
            return false;
        }
    }
    return true;
}

FILE* request(fetch_url& url, std::string_view operation, fetch_url_stat* stat, fetch_url const* proxy,
              char const* flags)
{
    if (url.port == 0)
        url.port = _fetch_default_port(url.scheme);
    FetchConnection connection = openSession(url, proxy, flags);
    if (!connection) {
        reportNoSession(url);
        return nullptr;
    }
    std::string const document = url.document;
    if (!enterFolder(connection.get(), document, operation == "STOR" || operation == "APPE"))
        return nullptr;
    std::string const file = document.substr(document.rfind('/') + 1);
    bool const onlyStat = operation == "STAT";
    fetch_url_stat unwanted;
    if (!stat && onlyStat)
        stat = &unwanted;
    if (stat && !askStat(connection.get(), file.c_str(), *stat)) {
        // Many servers know neither of the commands, and a new file has no size yet.
        if (fetchLastErrCode != fetchErrorProtocol && fetchLastErrCode != fetchErrorUnavailable)
            return nullptr;
        // Folders have no size, so it is enough that one can be entered.
        if (onlyStat && fetchLastErrCode == fetchErrorUnavailable &&
            !enterFolder(connection.get(), document + '/', false))
            return nullptr;
    }
    if (onlyStat)
        return ftpStatusMarker();
    return openFtpTransfer(std::move(connection), operation.data(), file.c_str(), url.offset, flags);
}

} // namespace

int _ftp_chkerr(fetch_conn* connection)
{
    connection->replyCode = -1;
    if (!readReplyLine(connection))
        return -1;
    if (replyCode(lineOf(connection)) != 0 && lineOf(connection).substr(3).starts_with('-')) {
        for (int i = 0; i < mostReplyLines && !isLastLine(lineOf(connection)); ++i) {
            if (!readReplyLine(connection))
                return -1;
        }
    }
    if (_ftp_print_resp)
        _ftp_print_resp(connection->line);
    if (!isLastLine(lineOf(connection))) {
        _fetch_seterr(_ftp_errlist, fetchProtocolError);
        return -1;
    }
    return connection->replyCode = replyCode(lineOf(connection));
}

int _ftp_cmd(fetch_conn* connection, char const* format, ...)
{
    char* command = nullptr;
    std::va_list arguments;
    va_start(arguments, format);
    int const length = ::vasprintf(&command, format, arguments);
    va_end(arguments);
    if (length < 0) {
        errno = ENOMEM;
        _fetch_syserr();
        return -1;
    }
    bool const isPassword = std::string_view(command).starts_with("PASS ");
    int const sent = _fetch_putln(connection, command, length);
    if (_ftp_print_cmd)
        _ftp_print_cmd(isPassword ? "PASS ***" : command);
    ::explicit_bzero(command, length);
    std::free(command);
    return sent == 0 ? _ftp_chkerr(connection) : -1;
}

void completeFtpLogin(fetch_url& url, bool mayUseSettings)
{
    auto const setting = [&](char const* name) { return mayUseSettings ? fetchSetting(name) : ""; };
    if (!*url.user)
        _fetch_netrc_auth(&url);
    fillIn(url.user, setting("FTP_LOGIN"), "anonymous");
    fillIn(url.password, setting("FTP_PASSWORD"), anonymousPassword());
}

FILE* ftpStatusMarker()
{
    static char marker;
    return reinterpret_cast<FILE*>(&marker);
}

FILE* _ftp_request(fetch_url* url, char const* operation, fetch_url_stat* stat, fetch_url* proxy, char const* flags)
{
    FetchUrl const ownedProxy(proxy);
    return fetchGuarded([&] { return request(*url, operation, stat, hasFlag(flags, 'd') ? nullptr : proxy, flags); },
                        nullptr);
}

fetch_url* _ftp_get_proxy(char const* flags)
{
    return fetchGuarded([&] { return fetchProxy(flags, "ftp", "FTP_PROXY", "ftp_proxy"); }, nullptr);
}

FILE* fetchXGetFTP(fetch_url* url, fetch_url_stat* stat, char const* flags)
{
    return _ftp_request(url, "RETR", stat, _ftp_get_proxy(flags), flags);
}

FILE* fetchGetFTP(fetch_url* url, char const* flags)
{
    return fetchXGetFTP(url, nullptr, flags);
}

FILE* fetchPutFTP(fetch_url* url, char const* flags)
{
    return _ftp_request(url, hasFlag(flags, 'a') ? "APPE" : "STOR", nullptr, _ftp_get_proxy(flags), flags);
}

int fetchStatFTP(fetch_url* url, fetch_url_stat* stat, char const* flags)
{
    return _ftp_request(url, "STAT", stat, _ftp_get_proxy(flags), flags) ? 0 : -1;
}

void* fetchListFTP(fetch_url*, char const*)
{
    _fetch_info("fetchListFTP(): not implemented");
    return nullptr;
}
