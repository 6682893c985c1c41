/*
 * Picks the limits for distances by the method's digit, then moves decoded bytes from the window
 * to the target until the wanted size is reached.
 */
#include "formats/lha/lharc.h"

#include "formats/huffman_blocks.h"

#include <limits>

unsigned int LHarc::meltStream(unsigned char method, unsigned long long size, ZuStream* in, ZuStream* out)
{
    if (method < '4' || method > '7')
        return ZuStatus::invalidArgument;
    // Method '5' takes the second entry: 14 symbols, their number in 4 bits, and up to 8192 bytes
    // back.
    static constexpr HuffmanBlocks::Distances distances[] = {
        {13, 4, 1 << 12}, {14, 4, 1 << 13}, {16, 5, 1 << 15}, {17, 5, 1 << 16}};
    HuffmanBlocks blocks(in, std::numeric_limits<unsigned long long>::max(), distances[method - '4']);
    // Compressors take the spaces before the data for granted.
    auto const window = newRepetitionWindow(' ');
    while (size > 0) {
        if (!window->hasOutput())
            blocks.decode(*window, size);
        // A repetition may have put out more than was wanted; the size cuts that off.
        auto const data = window->take(size);
        if (out && out->write(data.data(), data.size()) < data.size())
            throw ZuException(ZuStatus::shortWrite);
        size -= data.size();
    }
    return 0;
}
