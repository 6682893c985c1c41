// The encoder of ZIP's method 10, behind both interfaces of the codec library, with all the memory that it needs.

#pragma once

#include "codecs/deflate/bit_output.h"
#include "codecs/implode/kvd_codes.h"

#include <array>

struct KvdSymbols;

// Works on blocks. What follows a block is in the window already when it is compressed, so that repetitions can run on
// into it; only the last block ends where the data do.
class KvdEncoder {
public:
    // Without a callback the caller takes the output whenever compress and finish answer true.
    KvdEncoder(bool isText, unsigned dictionaryBits, zu_write_func* write, void* parameter);

    // Where the next input belongs. Once this is full, compress makes room again.
    std::span<std::uint8_t> room() { return std::span(window_).subspan(end_, windowSize - end_); }
    void addInput(std::size_t count) { end_ += count; }

    // Answers false when it wants more input.
    bool compress();
    static constexpr bool compressesEarly = false;

    // Like compress, once the input has ended: false behind the end of the data.
    bool finish();

    BitOutput& output() { return output_; }

private:
    // A little less than the format allows. Together with the search for the farthest among the longest repetitions
    // this fixes the bytes that come out, and they have always been these.
    static constexpr unsigned longest = 516;

    static constexpr unsigned blockSize = 4096;
    static constexpr unsigned blockStart = kvd::largestDictionary + longest;
    static constexpr unsigned windowSize = blockStart + blockSize;
    // Comparing takes several bytes at a time.
    static constexpr unsigned comparedBehind = 8;

    static constexpr unsigned outputSize = 2048;
    static constexpr unsigned groupCount = 3500;

    struct Repetition {
        unsigned length = 0;
        unsigned distance = 0;
    };

    bool compressUntil(unsigned end);
    void makeRoom();
    void groupPositions(unsigned end);
    Repetition find(unsigned position);
    bool isWorthwhile(Repetition repetition) const;
    void putNext(unsigned end);
    void putRepetition(Repetition repetition);

    KvdSymbols const& symbols_;
    unsigned const dictionaryBits_;
    unsigned const dictionarySize_;
    unsigned position_ = blockStart;
    unsigned end_ = blockStart;
    // How far before the block repetitions may start.
    unsigned history_ = 0;
    bool isGrouped_ = false;
    // Found when looking ahead from the position before.
    Repetition next_;

    BitOutput output_;
    std::array<std::uint8_t, outputSize + BitOutput::slack> outputBuffer_;
    std::array<std::uint8_t, windowSize + comparedBehind> window_;
    // Positions in groups that begin with the same two bytes, or with others that share their group; in each they
    // ascend. Those that have fallen out of reach are left out at the front.
    std::array<std::uint16_t, windowSize> positions_;
    std::array<std::uint16_t, groupCount> groupStarts_;
};
