// Turns data into literals and matches. The data pass through a window: input fills it to its end, tokens are made from
// it, and when its end comes near it slides on, keeping what matches may still point to.

#pragma once

#include "codecs/deflate/token_buffer.h"

#include <span>

class Matcher {
public:
    // Where the next input belongs. Empty when the window is full.
    std::span<std::uint8_t> room() const { return {window_ + end_, plan_.size - end_}; }
    void addInput(std::size_t count);

    // Goes on until a block is full, and answers true, or until the window has slid or its data are used up. It wants a
    // full window unless the input has ended.
    bool makeTokens();

    bool hasData() const { return position_ < end_; }
    // Where the data end that are tokens by now.
    std::uint8_t const* tokensEnd() const { return window_ + position_; }

    // Called behind each block but the last.
    virtual void adapt(std::uint64_t /*outputSize*/) {}

protected:
    struct WindowPlan {
        unsigned size;
        // How much of its end goes to its start when it slides.
        unsigned keep;
        // Before this position deflate's longest match still finds all its data in the window.
        unsigned slideAt;
    };

    // Numbers are compared in whole, so reading may go this far beyond the data.
    static constexpr unsigned slack = 8;

    Matcher(TokenBuffer& tokens, std::uint8_t* window, WindowPlan const& plan)
        : tokens_(tokens), window_(window), plan_(plan)
    {
    }
    Matcher(Matcher const&) = delete;
    ~Matcher() = default;

    virtual bool makeTokensUpTo(unsigned stop) = 0;
    virtual void slideTables(unsigned distance) = 0;

    TokenBuffer& tokens_;
    std::uint8_t* const window_;
    WindowPlan const plan_;
    unsigned position_ = 0;
    unsigned end_ = 0;
    std::uint64_t inputSize_ = 0;

private:
    void slide();
};
