// Decodes data of ZIP's method 10, in pieces of any size.

#pragma once

#include "codecs/implode/kvd_codes.h"
#include "codecs/inflate/bit_reader.h"
#include "codecs/output_window.h"

struct KvdTables;

class KvdDecoder {
public:
    enum class Stop {
        needsInput, // all that was given is used up
        blockDone,  // the output has to be taken before decoding goes on
        finished,
        badDictionary,
        badLiteralMode,
    };

    KvdDecoder();

    // Goes on until something has to be done, and takes what it used off the front of input.
    Stop decode(std::span<std::uint8_t const>& input);

    // The next bytes of the output, up to limit of them; never more than are left of a block.
    std::span<std::uint8_t const> takeOutput(std::size_t limit = kvd::largestDictionary) { return window_.take(limit); }
    bool hasOutput() const { return window_.hasOutput(); }

private:
    Stop readHeader();
    template <bool isText>
    Stop decodeSymbols();

    KvdTables const& tables_;
    BitReader bits_;
    // 0 until the header was read.
    unsigned dictionaryBits_ = 0;
    bool isText_ = false;
    OutputWindow<2 * kvd::largestDictionary, kvd::longestRepetition> window_{kvd::largestDictionary};
};
