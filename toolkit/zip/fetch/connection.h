// What HTTP and FTP share: TCP connections with lines and time limits, ports, passwords from .netrc, and the errors
// that fetchLastErrCode tells. Failures answer null or -1, and no exception leaves these functions.

#pragma once

#include <Brimcore/zip/url_fetch.h>

#include <sys/socket.h>
#include <sys/uio.h>

#include <cerrno>
#include <chrono>
#include <cstddef>
#include <functional>
#include <memory>
#include <new>
#include <optional>
#include <string>
#include <string_view>

// What a whole exchange may take, however many reads and writes it has: a peer that sends a byte now and then would be
// in time for each of them.
struct FetchLimit {
    std::chrono::steady_clock::time_point end;
    // Asked several times a second while the peer lets us wait; false ends the exchange. It must not throw.
    std::function<bool()> goesOn;
};

struct fetch_conn {
    int socket;
    // The limit of the exchange that the connection belongs to; null when each call only has its own time.
    FetchLimit const* limit;
    // The last line that was read, with its line feed and a zero behind it.
    char* line;
    std::uint32_t lineCapacity;
    std::uint32_t lineLength;
    // The code of the last reply.
    int replyCode;
    int references;
};

// One reply or failure. A table ends with a row that stands for all other codes.
struct fetch_error {
    int code;
    FetchError category;
    char const* text;
};

inline constexpr int fetchAnyCode = -1;
inline constexpr int fetchProtocolError = 999;
inline constexpr int fetchInvalidScheme = 2;

extern fetch_error const _url_errlist[];
extern fetch_error const _netdb_errlist[];
extern fetch_error const _http_errlist[];
extern fetch_error const _ftp_errlist[];

BRIMCORE_FUNCTION void _fetch_seterr(fetch_error const* table, int code);
// Sets the last error from errno.
BRIMCORE_FUNCTION void _fetch_syserr();
BRIMCORE_FUNCTION void _fetch_info(char const* format, ...) __attribute__((format(printf, 1, 2)));

BRIMCORE_FUNCTION int _fetch_default_port(char const* scheme);
BRIMCORE_FUNCTION int _fetch_default_proxy_port(char const* scheme);

BRIMCORE_FUNCTION fetch_conn* _fetch_connect(char const* host, int port, int family, int verbose);
// The limit must outlive the connection. It can't hurry the look-up of the host's name, which ends by the system's own
// settings.
fetch_conn* connectWithin(FetchLimit const* limit, char const* host, int port, int family, bool verbose);
BRIMCORE_FUNCTION int _fetch_bind(int socket, int family, char const* address);
BRIMCORE_FUNCTION fetch_conn* _fetch_reopen(int socket);
BRIMCORE_FUNCTION fetch_conn* _fetch_ref(fetch_conn* connection);
BRIMCORE_FUNCTION int _fetch_close(fetch_conn* connection);

// Reads until size bytes are there or the peer has closed.
BRIMCORE_FUNCTION std::ptrdiff_t _fetch_read(fetch_conn* connection, char* buffer, std::size_t size);
BRIMCORE_FUNCTION int _fetch_getln(fetch_conn* connection);
// Both write everything or fail.
BRIMCORE_FUNCTION std::ptrdiff_t _fetch_write(fetch_conn* connection, char const* data, std::size_t size);
BRIMCORE_FUNCTION std::ptrdiff_t _fetch_writev(fetch_conn* connection, iovec* vector, int count);
BRIMCORE_FUNCTION int _fetch_putln(fetch_conn* connection, char const* text, std::size_t length);
// There is no TLS.
BRIMCORE_FUNCTION int _fetch_ssl(fetch_conn* connection, int verbose);

// Fills in the user and password that the user keeps for the host.
BRIMCORE_FUNCTION int _fetch_netrc_auth(fetch_url* url);

struct fetch_list_entry {
    char name[1024];
    fetch_url_stat stat;
};
BRIMCORE_FUNCTION int _fetch_add_entry(fetch_list_entry** list, int* capacity, int* count, char const* name,
                                       fetch_url_stat const* stat);

struct ReleaseConnection {
    void operator()(fetch_conn* connection) const { _fetch_close(connection); }
};
using FetchConnection = std::unique_ptr<fetch_conn, ReleaseConnection>;

struct FreeUrl {
    void operator()(fetch_url* url) const { fetchFreeURL(url); }
};
using FetchUrl = std::unique_ptr<fetch_url, FreeUrl>;

// When a single call has to be done: in the time that fetchTimeout allows, and before the exchange must end.
class FetchDeadline {
public:
    explicit FetchDeadline(FetchLimit const* limit);
    // Waits until the socket can do what events says; false with errno set when the time is up, or somebody wants to
    // end the wait. Without any limit it waits for ever.
    bool wait(int socket, short events) const;
    // The same for calls that wait by themselves when there is no limit.
    bool allows(int socket, short events) const { return !end_ || wait(socket, events); }

private:
    FetchLimit const* limit_;
    std::optional<std::chrono::steady_clock::time_point> end_;
};

// False with errno set.
bool connectSocket(int socket, sockaddr const* address, socklen_t size, FetchDeadline const& deadline);

// What runs out of memory fails as everything else does here.
template <class Action>
auto fetchGuarded(Action action, decltype(action()) failure) noexcept
{
    try {
        return action();
    } catch (std::bad_alloc const&) {
        errno = ENOMEM;
        _fetch_syserr();
        return failure;
    }
}

inline bool hasFlag(char const* flags, char letter)
{
    return flags && std::string_view(flags).find(letter) != std::string_view::npos;
}

// A setting from the environment; empty when there is none.
std::string fetchSetting(char const* name);

// The proxy that the environment names for a scheme, first in capital letters and then in small ones.
fetch_url* fetchProxy(char const* flags, char const* scheme, char const* capitalName, char const* smallName);

bool isSameText(char const* a, char const* b);
