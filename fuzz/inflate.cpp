// Both interfaces of the inflate decoder have to agree, however the data are cut up, and with zlib wherever that
// succeeds.

#include <Brimcore/codecs/codec_library.h>

#include <zlib.h>

#include <algorithm>
#include <cstdlib>
#include <span>
#include <vector>

namespace {

// Damaged data can stand for a gigabyte.
constexpr std::size_t mostOutput = 300'000;

// Compared as a whole. After a failure, unused stays 0, because how much input was taken by then
// may depend on the pieces.
struct Result {
    std::vector<std::uint8_t> output;
    int failure = 0;
    std::size_t unused = 0;

    bool operator==(Result const&) const = default;
};

struct Source {
    std::span<std::uint8_t const> rest;
    std::size_t piece;
};

// The input callback. It hands over the least of what is left, the piece size and what the decoder
// asks for, and 0 at the end. The bindings refer to the Source itself, so the advance lasts until
// the next call.
std::uint32_t readPiece(void* buffer, std::uint32_t size, void* parameter)
{
    auto& [rest, piece] = *static_cast<Source*>(parameter);
    std::size_t const count = std::min({rest.size(), piece, std::size_t{size}});
    std::copy_n(rest.data(), count, static_cast<std::uint8_t*>(buffer));
    rest = rest.subspan(count);
    return count;
}

Result read(std::span<std::uint8_t const> input, bool isDeflate, std::size_t inputPiece, std::size_t outputPiece)
{
    static std::vector<char> workArea(zuGetInflateBufferSize());
    Source source{input, inputPiece};
    zuinflate_reset(readPiece, workArea.data(), &source, isDeflate);
    Result result;
    for (std::uint32_t count = 1; count > 0 && result.output.size() < mostOutput;) {
        std::size_t const size = result.output.size();
        result.output.resize(size + outputPiece);
        count = zuinflate_read(workArea.data(), result.output.data() + size, outputPiece);
        result.output.resize(size + count);
    }
    result.failure = zuinflate_error(workArea.data());
    // Input that the decoder fetched but did not need is added to what it never fetched. The sum
    // does not depend on how far ahead it read.
    if (result.failure == 0)
        result.unused = zuinflate_unused(workArea.data(), nullptr) + source.rest.size();
    return result;
}

// Drives the other interface, where the caller supplies both buffers, and brings its outcome into
// the same form as read does.
Result step(std::span<std::uint8_t const> input, bool isDeflate, std::size_t inputPiece, std::size_t outputPiece)
{
    zu_stream stream = {};
    stream.zalloc = [](void*, std::uint32_t items, std::uint32_t size) { return std::malloc(items * size); };
    stream.zfree = [](void*, void* block) { std::free(block); };
    zuInflateStreamInit(&stream, isDeflate);
    stream.next_in = input.data();
    Result result;
    int answer = 0;
    while (answer == 0 && result.output.size() < mostOutput) {
        std::size_t const size = result.output.size();
        result.output.resize(size + outputPiece);
        stream.next_out = result.output.data() + size;
        stream.avail_out = outputPiece;
        // New input is offered only when the last piece is used up. The decoder moves next_in
        // itself, so the distance to the end is what remains, and the last piece may be shorter.
        if (stream.avail_in == 0)
            stream.avail_in = std::min<std::size_t>(inputPiece, input.data() + input.size() - stream.next_in);
        // The last argument becomes 2 as soon as the piece on offer reaches the end of the input.
        // Before that it is 0, as more will follow.
        bool const isComplete = stream.next_in + stream.avail_in == input.data() + input.size();
        answer = zuInflateStream(&stream, isComplete ? 2 : 0);
        result.output.resize(result.output.size() - stream.avail_out);
    }
    zuInflateStreamEnd(&stream);
    // Translates the answer into the numbers of zuinflate_error, so that both failures can be
    // compared: -25 becomes 1 and -27 becomes 3.
    if (answer < 0)
        result.failure = -24 - answer;
    else
        result.unused = input.size() - stream.total_in;
    return result;
}

Result zlib(std::span<std::uint8_t const> input)
{
    Result result;
    result.output.resize(mostOutput);
    z_stream stream = {};
    inflateInit2(&stream, -MAX_WBITS);
    stream.next_in = const_cast<Bytef*>(input.data());
    stream.avail_in = input.size();
    stream.next_out = result.output.data();
    stream.avail_out = result.output.size();
    // Anything but a complete stream counts as failure, even when only the room ran out. The
    // caller uses this result only if it is 0.
    result.failure = inflate(&stream, Z_FINISH) != Z_STREAM_END;
    result.output.resize(stream.total_out);
    result.unused = stream.avail_in;
    inflateEnd(&stream);
    return result;
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* data, std::size_t size)
{
    if (size < 4)
        return 0;
    bool const isDeflate = data[0] % 4;
    // Input pieces have 1 to 256 bytes, output pieces 1 to 76,501. Adding 1 rules out pieces of 0
    // bytes, with which neither loop would get on.
    std::size_t const inputPiece = 1 + data[1], outputPiece = 1 + data[2] * 300;
    std::span const input(data + 3, size - 3);

    Result const whole = read(input, isDeflate, input.size(), mostOutput);
    if (whole.output.size() >= mostOutput)
        return 0;
    Result const inSteps = step(input, isDeflate, inputPiece, outputPiece);
    // Output and unused input have to match only when the whole was decoded without failure. Where
    // decoding fails, the amount that came out before may differ.
    if (whole.failure == 0 && (read(input, isDeflate, inputPiece, outputPiece) != whole || inSteps != whole))
        std::abort();
    // Steps give all that stands before a fault, which may be too much to reach it.
    if (whole.failure != inSteps.failure && inSteps.output.size() < mostOutput)
        std::abort();
    // zlib was set up for plain deflate, so it is no measure for the other variant, which is
    // chosen when data[0] is a multiple of 4.
    if (isDeflate)
        if (Result const expected = zlib(input); expected.failure == 0 && expected != whole)
            std::abort();
    return 0;
}
