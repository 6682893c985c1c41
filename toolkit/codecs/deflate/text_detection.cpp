#include "codecs/deflate/text_detection.h"

#include <Brimcore/codecs/codec_library.h>

#include <algorithm>
#include <array>
#include <numeric>

namespace {

// How much each byte speaks against text. Letters of the DOS and ISO character sets speak for it.
constexpr std::array<std::uint8_t, 256> makeWeights()
{
    std::array<std::uint8_t, 256> weights;
    weights.fill(1);
    auto const set = [&](int first, int last, int weight) {
        std::fill(weights.begin() + first, weights.begin() + last + 1, weight);
    };
    set('\t', '\n', 0);
    set('\r', '\r', 0);
    set(26, 26, 3);
    set(27, 27, 0);
    set(' ', '~', 0);
    set(128, 255, 2);
    set(137, 138, 0);
    set(141, 141, 0);
    set(143, 143, 1);
    set(159, 159, 1);
    set(160, 160, 0);
    set(175, 175, 1);
    set(176, 250, 0);
    return weights;
}

constexpr std::array<std::uint8_t, 256> weights = makeWeights();

// Files often begin with a header that says little about the rest.
constexpr std::size_t headerSize = 10'240;
constexpr std::size_t sampleSize = 2'048;

} // namespace

bool looksLikeText(std::span<std::uint8_t const> data)
{
    std::size_t const start = data.size() < headerSize + sampleSize ? 0 : headerSize;
    auto const sample = data.subspan(start, std::min(data.size() - start, sampleSize));
    return std::accumulate(sample.begin(), sample.end(), 0u,
                           [](unsigned sum, std::uint8_t byte) { return sum + weights[byte]; }) <= 255;
}

std::int32_t zuget_data_type(void const* data, std::uint32_t size)
{
    return looksLikeText({static_cast<std::uint8_t const*>(data), size});
}
