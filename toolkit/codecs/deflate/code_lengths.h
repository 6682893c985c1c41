// The codes of a block as the decoder learns them: only their lengths, run-length coded, with Huffman codes in turn.

#pragma once

#include "codecs/deflate/bit_output.h"
#include "codecs/deflate/deflate_symbols.h"
#include "codecs/deflate/huffman_codes.h"

class CodeLengths {
public:
    CodeLengths(std::span<HuffmanCode const> literals, std::span<HuffmanCode const> distances);

    unsigned estimatedBits() const;
    void write(BitOutput& output) const;

private:
    // Up to 15 a symbol is a length.
    enum { repeat = 16, fewZeros = 17, manyZeros = 18, symbolCount = 19 };

    struct Item {
        std::uint8_t symbol;
        std::uint8_t extra;
    };

    void add(unsigned symbol, unsigned extra = 0);
    void addRun(unsigned length, unsigned count);
    void addZeros(unsigned count);

    unsigned const literalCount_;
    unsigned const distanceCount_;
    std::array<Item, ::symbolCount + distanceSymbolCount> items_;
    unsigned itemCount_ = 0;
    std::array<std::uint16_t, symbolCount> frequencies_ = {};
    std::array<HuffmanCode, symbolCount> codes_;
    // How many of the codes' own lengths have to be written.
    unsigned codeCount_;
};
