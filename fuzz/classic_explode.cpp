/*
 * Explodes the input through zuexpl whole and in pieces, where the first byte sets both the piece
 * size and zuexpl's last argument.
 */
#include "in_pieces.h"

extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* data, std::size_t size)
{
    return expectTheSameInPieces(data, size, [&](Source& source) {
        static std::vector<char> workArea(zuGetExplBufferSize());
        return zuexpl(readPiece, append, workArea.data(), &source, *data);
    });
}
