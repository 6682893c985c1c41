// Both interfaces of the decoder have to agree, however the data are cut up.

#include "in_pieces.h"

namespace {

// Feeds the decoder by hand until it answers something other than 0. The answer itself is not
// returned: only the output is compared.
std::string inSteps(std::string_view compressed, std::size_t inputPiece, std::size_t outputPiece)
{
    zu_stream stream = recordWithAllocator();
    zuExplodeStreamInit(&stream);
    std::string output;
    std::vector<std::uint8_t> room(outputPiece);
    stream.next_in = reinterpret_cast<std::uint8_t const*>(compressed.data());
    for (int answer = 0; answer == 0;) {
        if (stream.avail_in == 0)
            stream.avail_in = std::min<std::size_t>(inputPiece, compressed.size() - stream.total_in);
        stream.next_out = room.data();
        stream.avail_out = room.size();
        bool const isComplete = stream.total_in + stream.avail_in == compressed.size();
        answer = zuExplodeStream(&stream, isComplete ? 2 : 0);
        // The same room serves every step, so what was written has to be moved out before the next
        // one. avail_out tells how much of its end stayed unused.
        output.append(room.begin(), room.end() - stream.avail_out);
    }
    zuExplodeStreamEnd(&stream);
    return output;
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* data, std::size_t size)
{
    std::string output;
    expectTheSameInPieces(data, size, [&](Source& source) {
        static std::vector<char> workArea(zuGetExplodeBufferSize());
        int const result = zuexplode(readPiece, append, workArea.data(), &source);
        // This runs twice. Either output may be the one that stays, as the helper aborts if they
        // differ.
        output = source.output;
        return result;
    });
    // Fewer bytes only one of them takes.
    constexpr std::size_t fewest = 5;
    if (size > fewest) {
        std::string_view const compressed(reinterpret_cast<char const*>(data) + 1, size - 1);
        // One byte gives both sizes: 37 means 1 + 5 = 6 bytes of input and 1 + 2 * 300 = 601 of
        // output at a time.
        if (inSteps(compressed, 1 + data[0] % 16, 1 + data[0] / 16 * 300) != output)
            std::abort();
    }
    return 0;
}
