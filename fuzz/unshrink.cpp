/*
 * Runs zuunshrink on the input by way of expectTheSameInPieces.
 */
#include "in_pieces.h"

extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* data, std::size_t size)
{
    return expectTheSameInPieces(data, size, [](Source& source) {
        // Allocated once and used again: a later call finds what the earlier ones left in it.
        static std::vector<char> workArea(zuGetShrunkBufferSize());
        return zuunshrink(readPiece, append, workArea.data(), &source);
    });
}
