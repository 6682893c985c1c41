// What a decoder has put out lately. Repetitions reach back into it, and it is handed out block by block.

#pragma once

#include "codecs/copy_repetition.h"

#include <algorithm>
#include <array>
#include <span>

// Size is that of a block with what has to stay in reach before it.
template <unsigned Size, unsigned LongestRepetition>
class OutputWindow {
public:
    // What lies before the data reads as the given bytes.
    explicit OutputWindow(unsigned history, std::uint8_t before = 0)
        : history_(history), handedOut_(history), next_(history)
    {
        std::fill_n(bytes_.data(), history, before);
    }

    // Where the next byte belongs. Decoders go on until they reach the end of the block, and may do so with a whole
    // repetition.
    std::uint8_t* next()
    {
        startBlock();
        return &bytes_[next_];
    }
    std::uint8_t const* blockEnd() const { return &bytes_[Size]; }
    void advanceTo(std::uint8_t const* next) { next_ = next - bytes_.data(); }

    // The next bytes, up to limit of them and not beyond the block. They stay until something else is asked for.
    std::span<std::uint8_t const> take(std::size_t limit = Size)
    {
        startBlock();
        std::span const output(&bytes_[handedOut_], std::min<std::size_t>(limit, std::min(next_, Size) - handedOut_));
        handedOut_ += output.size();
        return output;
    }
    bool hasOutput() const { return handedOut_ < next_; }

private:
    // Only once the last one has been handed out.
    void startBlock()
    {
        if (handedOut_ < Size)
            return;
        unsigned const block = Size - history_;
        std::copy(&bytes_[block], &bytes_[next_], bytes_.data());
        handedOut_ -= block;
        next_ -= block;
    }

    unsigned const history_;
    unsigned handedOut_;
    unsigned next_;
    std::array<std::uint8_t, Size + LongestRepetition + copyOverrun> bytes_;
};
