/*
 * Joins a matcher, the token buffer and the bit output into an encoder that works block by block.
 * The matcher turns input into tokens, writeBlock writes and clears them, and true tells the
 * caller that a block has been written.
 */
#include "codecs/deflate/deflate_encoder.h"

#include "codecs/deflate/block_writer.h"

#include <new>

namespace {

constexpr unsigned fastLevel = 1;
constexpr unsigned firstStoringLevel = 3;

template <std::size_t size>
std::span<std::uint8_t> withoutSlack(std::uint8_t (&buffer)[size])
{
    return {buffer, size - BitOutput::slack};
}

} // namespace

DeflateEncoder::DeflateEncoder(unsigned level, DeflateMethod method, zu_write_func* write, void* parameter)
    : mayStore_(level >= firstStoringLevel), tokens_(method == DeflateMethod::deflate64),
      matcher_(level == fastLevel ? static_cast<Matcher*>(new (&memory_.fast.matcher) FastMatcher(tokens_, method))
                                  : new (&memory_.lazy.matcher) LazyMatcher(tokens_, method, level)),
      output_(level == fastLevel ? withoutSlack(memory_.fast.output) : withoutSlack(memory_.lazy.output), write,
              parameter)
{
}

bool DeflateEncoder::compress()
{
    if (!matcher_->makeTokens())
        return false;
    writeBlock(false);
    // Comes behind writeBlock, because the matcher tunes itself by the output size so far.
    matcher_->adapt(output_.weighedSize());
    return true;
}

bool DeflateEncoder::finish()
{
    // Each full block returns to the caller first; the tokens left at the end, even if there are
    // none, make the last block.
    while (hasData())
        if (compress())
            return true;
    tokens_.finish();
    writeBlock(true);
    output_.alignToByte();
    return false;
}

void DeflateEncoder::writeBlock(bool isLast)
{
    ::writeBlock(tokens_, isLast, mayStore_ ? matcher_->tokensEnd() : nullptr, output_);
    tokens_.clear();
}
