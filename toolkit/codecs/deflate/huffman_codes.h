// Huffman codes as deflate wants them: canonical, limited in length, and reversed, as the decoder meets their bits.

#pragma once

#include <cstdint>
#include <span>

struct HuffmanCode {
    std::uint16_t bits;
    std::uint16_t length;
};

// Gives each symbol that occurs a code of 1 to longest bits, all others none. A code of one symbol still takes a bit;
// without any, symbol 0 gets it, because decoders want to see a code.
void buildHuffmanCodes(std::span<std::uint16_t const> frequencies, unsigned longest, std::span<HuffmanCode> codes);

// Hands out the bits that follow from the lengths.
void assignCodeBits(std::span<HuffmanCode> codes);
