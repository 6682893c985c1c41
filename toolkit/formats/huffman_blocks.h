// Decodes the data of LHA archives and most of those of ARJ ones: blocks of codes, each with its own tables. A code
// stands for a byte, or for the length of a repetition; how far back that begins is told by a code of another table.

#pragma once

#include "codecs/output_window.h"
#include "formats/huffman_code_table.h"

#include <memory>

// The furthest and the longest repetitions of both formats fit.
inline constexpr unsigned repetitionReach = 1 << 16;
using RepetitionWindow = OutputWindow<2 * repetitionReach, 256>;

// What lies before the data reads as the given bytes.
std::unique_ptr<RepetitionWindow> newRepetitionWindow(std::uint8_t before);

class HuffmanBlocks {
public:
    struct Distances {
        unsigned symbolCount;
        // How many bits tell the number of the codes for distances.
        unsigned countBits;
        unsigned furthest;
    };

    HuffmanBlocks(ZuStream* stream, unsigned long long size, Distances distances)
        : input_(stream, size), distances_(distances)
    {
    }

    // Puts out the wanted number of bytes, or up to the end of the window's block; a repetition may go beyond both.
    void decode(RepetitionWindow& window, unsigned long long wanted);

private:
    static constexpr unsigned lengthSymbols = 19, byteSymbols = 510, mostDistanceSymbols = 17;

    void startBlock();
    void readCodeLengths();
    // Answers how many codes follow; 0 when the block needs none, because it has only one symbol.
    template <class Table>
    unsigned readCount(Table& table, unsigned symbolCount, unsigned countBits);
    template <class Table>
    void readCodes(Table& table, unsigned symbolCount, unsigned countBits, unsigned gapAfter);

    HighBitInput input_;
    Distances const distances_;
    unsigned blockSize_ = 0;
    HuffmanCodeTable<lengthSymbols, 8> lengthCodes_;
    HuffmanCodeTable<byteSymbols, 12> byteCodes_;
    HuffmanCodeTable<mostDistanceSymbols, 8> distanceCodes_;
};
