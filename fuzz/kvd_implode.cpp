// Whatever is imploded has to come back, and both interfaces of the encoder have to write the same.

#include "codecs/codec_callbacks.h"
#include "data_recipe.h"

namespace {

std::string inSteps(std::string_view input, unsigned literalMode, unsigned dictionarySize, std::size_t piece)
{
    zu_stream stream = recordWithAllocator();
    zuImplodeStreamInit(&stream, literalMode, dictionarySize);
    std::string output;
    std::vector<std::uint8_t> room(piece);
    stream.next_in = reinterpret_cast<std::uint8_t const*>(input.data());
    for (int answer = 0; answer == 0;) {
        // Input is topped up only after the encoder has used the last piece. Once total_in reaches
        // the size this gives 0 bytes, and the further calls just drain the output.
        if (stream.avail_in == 0)
            stream.avail_in = std::min(piece, input.size() - stream.total_in);
        stream.next_out = room.data();
        stream.avail_out = room.size();
        // The flag says that no input follows the bytes on offer. For empty input it is already
        // true in the first call.
        answer = zuImplodeStream(&stream, stream.total_in + stream.avail_in == input.size());
        output.append(room.begin(), room.end() - stream.avail_out);
    }
    zuImplodeStreamEnd(&stream);
    return output;
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* data, std::size_t size)
{
    if (size < 2)
        return 0;
    unsigned const literalMode = data[0] % 2;
    // The division and remainder come before the shift, giving 1,024, 2,048 or 4,096. A first byte
    // of 5 means literal mode 1 and 1,024 << 2 = 4,096.
    unsigned const dictionarySize = 1'024u << data[0] / 2 % 3;
    // Enough to move its window a few times.
    auto const recipe = followRecipe({data + 2, size - 2}, 20'000);
    std::string const input(recipe.begin(), recipe.end());

    // Encoder and decoder take turns in one area, so it has the larger of their sizes. zuimplode
    // has returned before zuexplode starts.
    static std::vector<char> workArea(std::max(zuGetImplodeBufferSize(), zuGetExplodeBufferSize()));
    Source plain{input, std::string::npos};
    zuimplode(readPiece, append, workArea.data(), &plain, literalMode, dictionarySize);
    if (inSteps(input, literalMode, dictionarySize, 1 + data[1]) != plain.output)
        std::abort();
    Source compressed{plain.output, std::string::npos};
    int const result = zuexplode(readPiece, append, workArea.data(), &compressed);
    // Empty input is a case of its own: zuexplode is expected to answer 3 for it, and still to
    // give no output.
    if (result != (input.empty() ? 3 : 0) || compressed.output != input)
        std::abort();
    return 0;
}
