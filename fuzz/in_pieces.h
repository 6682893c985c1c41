// For decoders that read through a callback: how it cuts up the data must make no difference.

#pragma once

#include "codecs/codec_callbacks.h"

// The first byte says how large the pieces are, decode gets the rest as a Source and answers what the codec does.
template <class Decode>
int expectTheSameInPieces(std::uint8_t const* data, std::size_t size, Decode decode)
{
    if (size == 0)
        return 0;
    std::string_view const compressed(reinterpret_cast<char const*>(data) + 1, size - 1);
    Source whole{compressed, std::string::npos};
    Source pieces{compressed, std::size_t{1} + *data};
    if (decode(whole) != decode(pieces) || whole.output != pieces.output)
        std::abort();
    return 0;
}
