/*
 * Runs zextract on the input by way of expectTheSameInPieces, with readPiece as its source and
 * append as its sink.
 */
#include "in_pieces.h"

extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* data, std::size_t size)
{
    return expectTheSameInPieces(data, size, [](Source& source) { return zextract(readPiece, append, &source, 0); });
}
