// The body of a reply as a stdio stream. Servers that don't know its length beforehand send it in chunks, each with its
// size in a line above it.

#include "zip/fetch/http.h"

#include <algorithm>
#include <charconv>

namespace {

// Stdio asks for so much at once.
constexpr std::size_t bufferSize = 1 << 16;

// What the callbacks of one stream share. _http_readfn passes each read to readChunk or readPlain,
// depending on body.chunked, and they note the end or an error here. The stream owns the state
// until _http_closefn deletes it.
struct http_stream_state {
    FetchConnection connection;
    HttpBody body;
    bool end = false;
    // Stays set once it is: bytes that were already read are still delivered, and the next read
    // fails with EIO.
    bool error = false;
    // Bytes of the current chunk that are still to come; at 0 the next read has to begin with a
    // size line.
    std::uint32_t chunkLeft = 0;
    unsigned long chunkTotal = 0;
    // Stdio takes the size of a buffer of its own for a hint, and reads 4 KiB at once.
    std::unique_ptr<char[]> buffer = std::make_unique_for_overwrite<char[]>(bufferSize);
};

// Reads the line with a chunk's size in hexadecimal: "1a;x" gives 26, and what follows the
// semicolon is ignored. Fails for a line without digits, for a size that exceeds 32 bits and for
// the value that stands for an unknown size.
bool startChunk(http_stream_state& state)
{
    fetch_conn* const connection = state.connection.get();
    if (_fetch_getln(connection) != 0 || connection->lineLength < 2)
        return false;
    char const* const lineEnd = connection->line + connection->lineLength;
    auto const [digitsEnd, error] = std::from_chars(connection->line, lineEnd, state.chunkLeft, 16);
    bool const isEnd = digitsEnd == lineEnd || *digitsEnd == ';' || *digitsEnd == ' ' || *digitsEnd == '\t' ||
                       *digitsEnd == '\r' || *digitsEnd == '\n';
    if (error != std::errc{} || !isEnd || state.chunkLeft == fetchUnknownSize)
        return false;
    // A chunk of size 0 marks the end of the body, so readChunk must look at this before it reads
    // any data.
    state.end = state.chunkLeft == 0;
    state.chunkTotal += state.chunkLeft;
    if (fetchDebug && state.end)
        std::fprintf(stderr, "%s(): end of last chunk\n", "_http_new_chunk");
    else if (fetchDebug)
        std::fprintf(stderr, "%s(): new chunk: %lu (%lu)\n", "_http_new_chunk",
                     static_cast<unsigned long>(state.chunkLeft), state.chunkTotal);
    return true;
}

// 0 at the end, -1 for a failure or damage.
std::ptrdiff_t readChunk(http_stream_state& state, char* buffer, std::size_t size)
{
    if (state.chunkLeft == 0 && !startChunk(state))
        return -1;
    if (state.end)
        return 0;
    std::size_t const wanted = std::min<std::size_t>(size, state.chunkLeft);
    std::ptrdiff_t const count = _fetch_read(state.connection.get(), buffer, wanted);
    // Fewer bytes than wanted mean that the connection ended within the chunk, whose size was
    // promised.
    if (count < static_cast<std::ptrdiff_t>(wanted))
        return -1;
    state.chunkLeft -= static_cast<std::uint32_t>(count);
    char lineEnd[2];
    // A line end follows the data of each chunk. If it's missing, the sizes can't be relied on any
    // more, but the bytes before it are good: they are returned now, and the error shows at the
    // next read.
    if (state.chunkLeft == 0 &&
        (_fetch_read(state.connection.get(), lineEnd, 2) != 2 || lineEnd[0] != '\r' || lineEnd[1] != '\n'))
        state.error = true;
    return count;
}

// A connection that ends before the stated length has cut the body short.
std::ptrdiff_t readPlain(http_stream_state& state, char* buffer, std::size_t size)
{
    // Never asks for more than the stated length has left; at 0 the body is over, whatever the
    // connection still holds.
    if (state.body.length)
        size = std::min<std::uint64_t>(size, *state.body.length);
    if (size == 0)
        return 0;
    std::ptrdiff_t const count = _fetch_read(state.connection.get(), buffer, size);
    if (count < 0 || !state.body.length)
        return count;
    *state.body.length -= count;
    state.error = count < static_cast<std::ptrdiff_t>(size);
    return count;
}

ssize_t _http_readfn(void* cookie, char* buffer, size_t size)
{
    auto& state = *static_cast<http_stream_state*>(cookie);
    if (state.error) {
        errno = EIO;
        return -1;
    }
    std::size_t total = 0;
    // Small chunks are joined to fill stdio's buffer: chunks of 10 and 20 bytes and the end give
    // one read of 30. A plain body takes a single read for each call.
    while (total < size && !state.end && !state.error) {
        std::ptrdiff_t const count = state.body.chunked ? readChunk(state, buffer + total, size - total)
                                                        : readPlain(state, buffer + total, size - total);
        if (count < 0)
            state.error = true;
        else
            total += count;
        if (count <= 0 || !state.body.chunked)
            break;
    }
    // Bytes that came before a failure go out first, since -1 would lose them.
    return total == 0 && state.error ? -1 : static_cast<ssize_t>(total);
}

// Stdio wants 0 for a failure here, not -1.
ssize_t _http_writefn(void* cookie, char const* buffer, size_t size)
{
    auto& state = *static_cast<http_stream_state*>(cookie);
    return std::max<std::ptrdiff_t>(_fetch_write(state.connection.get(), buffer, size), 0);
}

int _http_closefn(void* cookie)
{
    auto* const state = static_cast<http_stream_state*>(cookie);
    // _fetch_close takes the connection over, so it's released first or it would be closed twice.
    // Its result becomes that of fclose.
    int const result = _fetch_close(state->connection.release());
    delete state;
    return result;
}

} // namespace

FILE* openHttpBody(FetchConnection connection, HttpBody const& body)
{
    auto state = std::make_unique<http_stream_state>(http_stream_state{std::move(connection), body});
    cookie_io_functions_t const functions{_http_readfn, _http_writefn, nullptr, _http_closefn};
    // Without a seek function the stream can't be positioned.
    FILE* const stream = ::fopencookie(state.get(), "r+", functions);
    if (!stream) {
        _fetch_syserr();
        return nullptr;
    }
    ::setvbuf(stream, state.release()->buffer.get(), _IOFBF, bufferSize);
    return stream;
}
