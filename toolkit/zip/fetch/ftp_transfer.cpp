// Data travel over a connection of their own. Whoever opens it, the other end must be the server that was asked: an
// address in a reply could lead anywhere, and a port that waits for the server is open to everybody.

#include "zip/fetch/ftp.h"

#include "foundation/files/descriptor.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <fcntl.h>
#include <netinet/in.h>
#include <optional>
#include <poll.h>
#include <sys/socket.h>

namespace {

// Opens the data connection of an FTP transfer and hands it out as a stdio stream. openFtpTransfer
// lets a DataConnection agree on a port over the control connection, with PASV or PORT, then ask
// for the offset and send the operation. In active mode it next waits for the server to call. Both
// connections then move into one ftp_stream_state, which the stdio callbacks share as their
// cookie. Closing the stream ends the data connection first and then reads the final reply from
// the control connection.
constexpr std::size_t bufferSize = 1 << 16;

// Belongs to the stdio stream once fopencookie has succeeded; _ftp_closefn takes it back and frees
// it.
struct ftp_stream_state {
    FetchConnection control;
    FetchConnection data;
    // Set by the first read that returns 0, so that later reads answer 0 without touching the
    // connection again.
    bool end = false;
    // The errno of the failure that has stopped the stream.
    int error = 0;
    // Stdio reads and writes through this memory, so it has to live as long as the stream does.
    std::unique_ptr<char[]> buffer = std::make_unique_for_overwrite<char[]>(bufferSize);
};

ssize_t _ftp_readfn(void* cookie, char* buffer, size_t size)
{
    auto& state = *static_cast<ftp_stream_state*>(cookie);
    if (state.error) {
        errno = state.error;
        return -1;
    }
    if (state.end)
        return 0;
    std::ptrdiff_t const count = _fetch_read(state.data.get(), buffer, size);
    // An interrupted call may be tried again, so EINTR is passed on but not kept. Any other
    // failure is repeated to each later call.
    if (count < 0 && errno != EINTR)
        state.error = errno;
    state.end = count == 0;
    return count;
}

// Stdio wants 0 for a failure here, not -1.
ssize_t _ftp_writefn(void* cookie, char const* buffer, size_t size)
{
    auto& state = *static_cast<ftp_stream_state*>(cookie);
    if (state.error) {
        errno = state.error;
        return 0;
    }
    std::ptrdiff_t const count = _fetch_write(state.data.get(), buffer, size);
    if (count >= 0)
        return count;
    if (errno != EINTR)
        state.error = errno;
    return 0;
}

int _ftp_seekfn(void*, off64_t*, int)
{
    errno = ESPIPE;
    return -1;
}

// Only the server's last word tells whether the file is whole.
int _ftp_closefn(void* cookie)
{
    std::unique_ptr<ftp_stream_state> const state(static_cast<ftp_stream_state*>(cookie));
    // Must come before the wait for the reply: after an upload, the end of this connection is what
    // tells the server that the file is complete.
    state->data.reset();
    if (fetchDebug)
        std::fputs("Waiting for final status\n", stderr);
    return _ftp_chkerr(state->control.get()) == 226 ? 0 : -1;
}

// The result is false so that callers can write "call || systemFailed()". It reports errno, so
// nothing that changes errno may come between the failed call and this one.
bool systemFailed()
{
    _fetch_syserr();
    return false;
}

// A reply that isn't among the wanted ones is recorded as the error of the whole request.
bool isReply(int reply, std::initializer_list<int> wanted)
{
    if (std::ranges::find(wanted, reply) != wanted.end())
        return true;
    setFtpError(reply);
    return false;
}

// The port in "227 Entering Passive Mode (h1,h2,h3,h4,p1,p2)"; the brackets may be missing.
std::optional<std::uint16_t> passivePort(std::string_view reply)
{
    constexpr std::size_t codeSize = 3;
    // The search starts behind the three digits of the code, or 227 itself would be taken for h1.
    // Without any further digit the text becomes empty, and the first from_chars fails.
    reply.remove_prefix(std::min(reply.size(), reply.find_first_of("0123456789", codeSize)));
    unsigned int numbers[6];
    for (unsigned int& number : numbers) {
        auto const [end, error] = std::from_chars(reply.data(), reply.data() + reply.size(), number);
        if (error != std::errc{} || number > 255)
            return {};
        // Drops the number and the one character behind it, a comma or the closing bracket. After
        // p2 there may be nothing left, hence the limit.
        reply.remove_prefix(std::min<std::size_t>(reply.size(), end - reply.data() + 1));
    }
    // With p1 = 195 and p2 = 80 the port is 195 * 256 + 80 = 50000. The four numbers of the host
    // are checked for form but not used.
    return static_cast<std::uint16_t>(numbers[4] << 8 | numbers[5]);
}

// Makes the data connection for a single transfer, in passive or active mode. It borrows the
// control connection, which must outlive it, and keeps the server's address from there as the
// measure for both modes.
class DataConnection {
public:
    DataConnection(fetch_conn* control, bool verbose) : control_(control), verbose_(verbose)
    {
        socklen_t size = sizeof server_;
        isKnown_ = ::getpeername(control->socket, reinterpret_cast<sockaddr*>(&server_), &size) == 0 &&
                   server_.sin_family == AF_INET;
    }

    // Sends operation; empty when the transfer hasn't begun.
    FetchConnection open(char const* operation, char const* file, std::uint32_t offset, bool passive)
    {
        if (!isKnown_ || !socket_) {
            _fetch_syserr();
            return nullptr;
        }
        // The order matters. The port is agreed on before the operation is sent, and in active
        // mode the server calls back after it has got the operation, so accept() comes last.
        bool const started = (passive ? connect(offset) : listen(offset)) && start(operation, file);
        if (!started || (!passive && !accept()))
            return nullptr;
        // The socket changes owner only after the new connection exists; if that fails, socket_
        // still holds the number.
        FetchConnection connection(_fetch_reopen(socket_.number()));
        if (connection)
            socket_.release();
        return connection;
    }

private:
    void tell(char const* what) const
    {
        if (verbose_)
            _fetch_info("%s", what);
    }

    bool resumeAt(std::uint32_t offset)
    {
        // From the start of the file no REST is needed. 350 means that the server waits for the
        // command that the offset applies to.
        return offset == 0 || isReply(_ftp_cmd(control_, "REST %lu", static_cast<unsigned long>(offset)), {350});
    }

    bool start(char const* operation, char const* file)
    {
        tell("initiating transfer");
        return isReply(_ftp_cmd(control_, "%s %s", operation, file), {125, 150});
    }

    bool connect(std::uint32_t offset)
    {
        tell("setting passive mode");
        int const reply = _ftp_cmd(control_, "PASV");
        if (reply != 227) {
            _fetch_info("Passive mode failed!");
            setFtpError(reply);
            return false;
        }
        std::optional<std::uint16_t> const port = passivePort({control_->line, control_->lineLength});
        if (!port) {
            _fetch_seterr(_ftp_errlist, fetchProtocolError);
            return false;
        }
        // REST counts for the transfer command that follows it, so it goes after PASV and right
        // before the operation.
        if (!resumeAt(offset))
            return false;
        tell("opening data connection");
        // Only the port comes from the reply; the address is the one that the control connection
        // already leads to.
        sockaddr_in address = server_;
        address.sin_port = htons(*port);
        return connectSocket(socket_.number(), reinterpret_cast<sockaddr const*>(&address), sizeof address,
                             deadline_) ||
               systemFailed();
    }

    bool listen(std::uint32_t offset)
    {
        tell("binding data socket");
        sockaddr_in own{};
        auto* const address = reinterpret_cast<sockaddr*>(&own);
        socklen_t size = sizeof own;
        // The local address of the control connection is one that the server can evidently reach,
        // so the listening socket is bound to it.
        if (::getsockname(control_->socket, address, &size) != 0)
            return systemFailed();
        // Port 0 lets the kernel choose a free one. The second getsockname, after bind, finds out
        // which.
        own.sin_port = 0;
        if (::bind(socket_.number(), address, size) != 0 || ::listen(socket_.number(), 1) != 0 ||
            ::getsockname(socket_.number(), address, &size) != 0)
            return systemFailed();
        unsigned int const host = ntohl(own.sin_addr.s_addr), port = ntohs(own.sin_port);
        // PORT takes bytes in decimal, the high one first: port 50000 is sent as 195,80.
        int const reply = _ftp_cmd(control_, "PORT %u,%u,%u,%u,%u,%u", host >> 24, host >> 16 & 255, host >> 8 & 255,
                                   host & 255, port >> 8, port & 255);
        return isReply(reply, {200}) && resumeAt(offset);
    }

    bool accept()
    {
        for (;;) {
            sockaddr_in caller{};
            socklen_t size = sizeof caller;
            if (!deadline_.wait(socket_.number(), POLLIN))
                return systemFailed();
            Descriptor accepted(::accept4(socket_.number(), reinterpret_cast<sockaddr*>(&caller), &size, SOCK_CLOEXEC));
            if (!accepted)
                return systemFailed();
            // A caller from another address is dropped, and the wait goes on with the same
            // deadline_.
            if (caller.sin_addr.s_addr != server_.sin_addr.s_addr)
                continue;
            // The connection takes the number of the socket that was listening.
            return ::dup3(accepted.number(), socket_.number(), O_CLOEXEC) >= 0 || systemFailed();
        }
    }

    fetch_conn* control_;
    bool verbose_;
    sockaddr_in server_{};
    bool isKnown_;
    // Passive mode connects this socket to the server. Active mode listens on it, and accept()
    // then puts the accepted connection in its place, so open() can treat both alike.
    Descriptor socket_{::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
    FetchDeadline deadline_{control_->limit};
};

// Flag p asks for passive mode, and so does FTP_PASSIVE_MODE unless its value begins with "no".
// With neither, the mode is active.
bool isPassive(char const* flags)
{
    std::string const setting = fetchSetting("FTP_PASSIVE_MODE");
    return hasFlag(flags, 'p') || (std::getenv("FTP_PASSIVE_MODE") && !isSameText(setting.substr(0, 2).c_str(), "no"));
}

} // namespace

FILE* openFtpTransfer(FetchConnection control, char const* operation, char const* file, std::uint32_t offset,
                      char const* flags)
{
    // The DataConnection is gone at the end of this statement, before control, which it borrows,
    // moves into the state.
    FetchConnection data =
        DataConnection(control.get(), hasFlag(flags, 'v')).open(operation, file, offset, isPassive(flags));
    if (!data)
        return nullptr;
    bool const writes = std::string_view(operation) != "RETR";
    auto state = std::make_unique<ftp_stream_state>(ftp_stream_state{std::move(control), std::move(data)});
    cookie_io_functions_t const functions{_ftp_readfn, _ftp_writefn, _ftp_seekfn, _ftp_closefn};
    // Until the stream exists the unique_ptr keeps the state, so a failure here closes both
    // connections. Afterwards release() leaves it to _ftp_closefn.
    FILE* const stream = ::fopencookie(state.get(), writes ? "w" : "r", functions);
    if (!stream) {
        _fetch_syserr();
        return nullptr;
    }
    ::setvbuf(stream, state.release()->buffer.get(), _IOFBF, bufferSize);
    return stream;
}
