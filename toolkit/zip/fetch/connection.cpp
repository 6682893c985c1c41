#include "zip/fetch/connection.h"

#include "foundation/files/descriptor.h"

#include <algorithm>
#include <chrono>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <netdb.h>
#include <poll.h>
#include <sys/socket.h>

int fetchTimeout = 0;
int fetchRestartCalls = 1;
int fetchDebug = 0;

namespace {

// No line of a header or reply is nearly as long. A peer that never ends its line would take all memory.
constexpr std::uint32_t longestLine = 1 << 20;
constexpr std::uint32_t firstLineCapacity = 1024;

bool isInterrupted()
{
    return errno == EINTR && fetchRestartCalls;
}

struct FreeAddresses {
    void operator()(addrinfo* list) const { ::freeaddrinfo(list); }
};
using Addresses = std::unique_ptr<addrinfo, FreeAddresses>;

Addresses resolve(char const* host, char const* port, int family)
{
    addrinfo hints{};
    hints.ai_family = family;
    hints.ai_socktype = SOCK_STREAM;
    addrinfo* list = nullptr;
    if (int const result = ::getaddrinfo(host, port, &hints, &list)) {
        _fetch_seterr(_netdb_errlist, result);
        return nullptr;
    }
    return Addresses(list);
}

Descriptor openSocket(addrinfo const& address)
{
    return Descriptor(::socket(address.ai_family, address.ai_socktype | SOCK_CLOEXEC, address.ai_protocol));
}

std::ptrdiff_t readSome(fetch_conn* connection, char* buffer, std::size_t size, FetchDeadline const& deadline)
{
    for (;;) {
        if (!deadline.allows(connection->socket, POLLIN))
            break;
        std::ptrdiff_t const count = ::recv(connection->socket, buffer, size, 0);
        if (count >= 0)
            return count;
        if (!isInterrupted())
            break;
    }
    _fetch_syserr();
    return -1;
}

bool growLine(fetch_conn* connection)
{
    std::uint32_t const capacity = connection->line ? connection->lineCapacity * 2 + 1 : firstLineCapacity;
    auto* const line = capacity <= longestLine ? static_cast<char*>(std::realloc(connection->line, capacity)) : nullptr;
    if (!line) {
        errno = ENOMEM;
        _fetch_syserr();
        return false;
    }
    connection->line = line;
    connection->lineCapacity = capacity;
    return true;
}

bool holdsSecret(std::string_view line)
{
    return std::ranges::any_of(
        std::initializer_list<std::string_view>{"PASS ", "Authorization:", "Proxy-Authorization:"},
        [&](std::string_view start) { return line.starts_with(start); });
}

} // namespace

// The system gives a silent host minutes, which may be more than the caller wants to wait.
bool connectSocket(int socket, sockaddr const* address, socklen_t size, FetchDeadline const& deadline)
{
    int const flags = ::fcntl(socket, F_GETFL);
    ::fcntl(socket, F_SETFL, flags | O_NONBLOCK);
    if (::connect(socket, address, size) != 0) {
        if (errno != EINPROGRESS || !deadline.wait(socket, POLLOUT))
            return false;
        int error = 0;
        socklen_t errorSize = sizeof error;
        ::getsockopt(socket, SOL_SOCKET, SO_ERROR, &error, &errorSize);
        if (error) {
            errno = error;
            return false;
        }
    }
    return ::fcntl(socket, F_SETFL, flags) == 0;
}

FetchDeadline::FetchDeadline(FetchLimit const* limit) : limit_(limit)
{
    if (limit)
        end_ = limit->end;
    if (fetchTimeout <= 0)
        return;
    auto const own = std::chrono::steady_clock::now() + std::chrono::seconds(fetchTimeout);
    end_ = std::min(own, end_.value_or(own));
}

bool FetchDeadline::wait(int socket, short events) const
{
    using std::chrono::milliseconds;
    constexpr milliseconds untilAsked(200);

    // A peer that has sent something already keeps nobody waiting.
    for (milliseconds patience(0);; patience = untilAsked) {
        milliseconds pause(INT_MAX);
        if (end_)
            pause = std::min(pause, std::chrono::ceil<milliseconds>(*end_ - std::chrono::steady_clock::now()));
        if (pause <= milliseconds(0))
            break;
        if (limit_)
            pause = std::min(pause, patience);
        pollfd waiting{socket, events, 0};
        int const ready = ::poll(&waiting, 1, static_cast<int>(pause.count()));
        if (ready > 0)
            return true;
        if (ready < 0 && !isInterrupted())
            return false;
        if (limit_ && !limit_->goesOn()) {
            errno = ECANCELED;
            return false;
        }
    }
    errno = ETIMEDOUT;
    return false;
}

int _fetch_bind(int socket, int family, char const* address)
{
    Addresses const addresses = resolve(address, nullptr, family);
    for (addrinfo const* own = addresses.get(); own; own = own->ai_next) {
        if (::bind(socket, own->ai_addr, own->ai_addrlen) == 0)
            return 0;
    }
    return -1;
}

fetch_conn* _fetch_connect(char const* host, int port, int family, int verbose)
{
    return connectWithin(nullptr, host, port, family, verbose);
}

fetch_conn* connectWithin(FetchLimit const* limit, char const* host, int port, int family, bool verbose)
{
    if (fetchDebug)
        std::fprintf(stderr, "---> %s:%d\n", host, port);
    if (verbose)
        _fetch_info("looking up %s", host);
    char portText[16];
    std::snprintf(portText, sizeof portText, "%d", port);
    Addresses const addresses = resolve(host, portText, family);
    if (!addresses)
        return nullptr;
    if (verbose)
        _fetch_info("connecting to %s:%d", host, port);

    char const* const ownAddress = std::getenv("FETCH_BIND_ADDRESS");
    FetchDeadline const deadline(limit);
    for (addrinfo const* address = addresses.get(); address; address = address->ai_next) {
        Descriptor socket = openSocket(*address);
        if (!socket)
            continue;
        if (ownAddress && *ownAddress && _fetch_bind(socket.number(), family, ownAddress) != 0) {
            _fetch_info("failed to bind to '%s'", ownAddress);
            continue;
        }
        if (!connectSocket(socket.number(), address->ai_addr, address->ai_addrlen, deadline))
            continue;
        fetch_conn* const connection = _fetch_reopen(socket.number());
        if (connection) {
            connection->limit = limit;
            socket.release();
        }
        return connection;
    }
    _fetch_syserr();
    return nullptr;
}

fetch_conn* _fetch_reopen(int socket)
{
    auto* const connection = static_cast<fetch_conn*>(std::calloc(1, sizeof(fetch_conn)));
    if (!connection) {
        _fetch_syserr();
        return nullptr;
    }
    connection->socket = socket;
    connection->references = 1;
    return connection;
}

fetch_conn* _fetch_ref(fetch_conn* connection)
{
    ++connection->references;
    return connection;
}

int _fetch_close(fetch_conn* connection)
{
    if (--connection->references > 0)
        return 0;
    int const result = ::close(connection->socket);
    std::free(connection->line);
    std::free(connection);
    return result;
}

std::ptrdiff_t _fetch_read(fetch_conn* connection, char* buffer, std::size_t size)
{
    FetchDeadline const deadline(connection->limit);
    std::size_t total = 0;
    while (total < size) {
        std::ptrdiff_t const count = readSome(connection, buffer + total, size - total, deadline);
        if (count < 0)
            return -1;
        if (count == 0)
            break;
        total += count;
    }
    return total;
}

int _fetch_getln(fetch_conn* connection)
{
    FetchDeadline const deadline(connection->limit);
    connection->lineLength = 0;
    if (!connection->line && !growLine(connection))
        return -1;
    // One byte at a time: what follows the line belongs to somebody else.
    for (char last = 0; last != '\n';) {
        std::ptrdiff_t const count = readSome(connection, &last, 1, deadline);
        if (count < 0)
            return -1;
        if (count == 0)
            break;
        connection->line[connection->lineLength++] = last;
        if (connection->lineLength == connection->lineCapacity && !growLine(connection))
            return -1;
    }
    connection->line[connection->lineLength] = 0;
    if (fetchDebug)
        std::fprintf(stderr, "<<< %s", connection->line);
    return 0;
}

std::ptrdiff_t _fetch_write(fetch_conn* connection, char const* data, std::size_t size)
{
    iovec part{const_cast<char*>(data), size};
    return _fetch_writev(connection, &part, 1);
}

std::ptrdiff_t _fetch_writev(fetch_conn* connection, iovec* vector, int count)
{
    FetchDeadline const deadline(connection->limit);
    std::ptrdiff_t total = 0;
    while (count > 0) {
        if (vector->iov_len == 0) {
            ++vector;
            --count;
            continue;
        }
        msghdr message{};
        message.msg_iov = vector;
        message.msg_iovlen = count;
        std::ptrdiff_t written = -1;
        // Without the flag a peer that is gone would end the host with a signal.
        if (deadline.allows(connection->socket, POLLOUT))
            written = ::sendmsg(connection->socket, &message, MSG_NOSIGNAL);
        if (written == 0)
            errno = EPIPE;
        if (written <= 0) {
            if (written < 0 && isInterrupted())
                continue;
            _fetch_syserr();
            return -1;
        }
        total += written;
        for (; written > 0; --count, ++vector) {
            std::size_t const part = std::min<std::size_t>(written, vector->iov_len);
            vector->iov_base = static_cast<char*>(vector->iov_base) + part;
            vector->iov_len -= part;
            written -= part;
            if (vector->iov_len > 0)
                break;
        }
    }
    return total;
}

int _fetch_putln(fetch_conn* connection, char const* text, std::size_t length)
{
    if (fetchDebug && !holdsSecret({text, length}))
        std::fprintf(stderr, ">>> %.*s\n", static_cast<int>(length), text);
    char lineEnd[] = "\r\n";
    iovec parts[] = {{const_cast<char*>(text), length}, {lineEnd, 2}};
    return _fetch_writev(connection, parts, 2) < 0 ? -1 : 0;
}

int _fetch_ssl(fetch_conn*, int)
{
    std::fputs("SSL support disabled\n", stderr);
    return -1;
}

int _fetch_add_entry(fetch_list_entry** list, int* capacity, int* count, char const* name, fetch_url_stat const* stat)
{
    if (*count >= *capacity) {
        int const larger = *capacity * 2 + 1;
        auto* const entries = static_cast<fetch_list_entry*>(std::realloc(*list, larger * sizeof(fetch_list_entry)));
        if (!entries) {
            _fetch_syserr();
            return -1;
        }
        *list = entries;
        *capacity = larger;
    }
    fetch_list_entry& entry = (*list)[(*count)++];
    std::snprintf(entry.name, sizeof entry.name, "%s", name);
    entry.stat = *stat;
    return 0;
}
