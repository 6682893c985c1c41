// The deflate encoder behind both interfaces of the codec library, with all the memory that it needs.

#pragma once

#include "codecs/deflate/bit_output.h"
#include "codecs/deflate/fast_matcher.h"
#include "codecs/deflate/lazy_matcher.h"

class DeflateEncoder {
public:
    // Without a callback the caller takes the output behind each block.
    DeflateEncoder(unsigned level, DeflateMethod method, zu_write_func* write, void* parameter);

    // Where the next input belongs. Once this is full, compress makes room again.
    std::span<std::uint8_t> room() const { return matcher_->room(); }
    void addInput(std::size_t count) { matcher_->addInput(count); }

    // Answers true behind each block, and false when it wants more input.
    bool compress();
    static constexpr bool compressesEarly = true;
    bool hasData() const { return matcher_->hasData(); }

    // Like compress, once the input has ended: false behind the last block.
    bool finish();

    BitOutput& output() { return output_; }

private:
    // The output gets the memory that the matcher leaves.
    struct Fast {
        FastMatcher matcher;
        std::uint8_t output[377'412 + BitOutput::slack];
    };
    struct Lazy {
        LazyMatcher matcher;
        std::uint8_t output[65'596 + BitOutput::slack];
    };
    // Without a callback the buffer has to hold a block, and no token takes more than twice its room among the tokens.
    static_assert(sizeof(Lazy::output) > 2 * sizeof(TokenBuffer) + BitOutput::slack);
    union Memory {
        Memory() {}
        Fast fast;
        Lazy lazy;
    };

    void writeBlock(bool isLast);

    // The fast levels don't look whether compressing makes a block larger.
    bool const mayStore_;
    TokenBuffer tokens_;
    Memory memory_;
    Matcher* const matcher_;
    BitOutput output_;
};
