// What deflate writes has to come back whole.

#include "data_recipe.h"

#include <Brimcore/codecs/codec_library.h>

#include <zlib.h>

#include <algorithm>
#include <cstdlib>
#include <vector>

namespace {

// The encoder's output callback. Returning the full size tells it that everything was taken.
std::uint32_t append(void const* data, std::uint32_t size, void* output)
{
    auto const* const bytes = static_cast<std::uint8_t const*>(data);
    auto& all = *static_cast<std::vector<std::uint8_t>*>(output);
    all.insert(all.end(), bytes, bytes + size);
    return size;
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* input, std::size_t size)
{
    if (size < 2)
        return 0;
    unsigned const level = 1 + input[0] % 9;
    std::vector<std::uint8_t> const data = followRecipe({input + 2, size - 2}, 400'000);

    static std::vector<char> workArea(zuGetDeflateBufferSize());
    std::vector<std::uint8_t> compressed;
    zudeflate_reset(append, workArea.data(), &compressed, level, 1);
    zudeflate_write(workArea.data(), data.data(), data.size());
    zudeflate_flush(workArea.data());

    // The spare byte keeps the buffer from being empty when there are no data: inflate refuses a
    // null next_out even if nothing is to be written.
    std::vector<std::uint8_t> result(data.size() + 1);
    z_stream stream = {};
    // Negative window bits select raw deflate, without header or checksum, so the comparison below
    // is what detects wrong bytes.
    inflateInit2(&stream, -MAX_WBITS);
    stream.next_in = compressed.data();
    stream.avail_in = compressed.size();
    stream.next_out = result.data();
    stream.avail_out = result.size();
    bool const isWhole = inflate(&stream, Z_FINISH) == Z_STREAM_END && stream.total_out == data.size();
    inflateEnd(&stream);
    // The length is tested first. Only then is it known that the bytes in result were really
    // written by inflate.
    if (!isWhole || !std::equal(data.begin(), data.end(), result.begin()))
        std::abort();
    return 0;
}
