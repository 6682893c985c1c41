/*
 * Explodes a whole input in one call, between a read and a write callback, in memory that the
 * caller provides. decodeAll gathers enough bytes for a beginning, then alternates between
 * decoding a block and handing it to write, while refill feeds the decoder whenever its input is
 * used up.
 */
#include "codecs/implode/kvd_decoder.h"

#include <Brimcore/codecs/codec_library.h>

#include <new>

namespace {

using Stop = KvdDecoder::Stop;

constexpr std::uint32_t workAreaSize = 12'596;

// What the work area holds.
class BufferExplode {
public:
    BufferExplode(zu_read_func* read, zu_write_func* write, void* parameter)
        : read_(read), write_(write), parameter_(parameter)
    {
    }

    std::int32_t decodeAll();

private:
    // Puts what was read behind the first kept bytes.
    bool refill(std::size_t kept = 0);
    void handOut();
    Stop decodeBlock();

    zu_read_func* const read_;
    zu_write_func* const write_;
    void* const parameter_;
    std::span<std::uint8_t const> input_;
    KvdDecoder decoder_;
    std::array<std::uint8_t, 2048> buffer_;
};
static_assert(sizeof(BufferExplode) <= workAreaSize);

bool BufferExplode::refill(std::size_t kept)
{
    std::size_t const count = read_(&buffer_[kept], buffer_.size() - kept, parameter_);
    input_ = std::span(buffer_).first(kept + count);
    return count > 0;
}

void BufferExplode::handOut()
{
    auto const output = decoder_.takeOutput();
    write_(output.data(), output.size(), parameter_);
}

Stop BufferExplode::decodeBlock()
{
    Stop stop;
    // Reading over the old input loses nothing: the decoder asks for more only when it has used up
    // everything, and keeps the beginning of a symbol in its own bits. So needsInput leaves this
    // loop only when read gave 0 bytes.
    do
        stop = decoder_.decode(input_);
    while (stop == Stop::needsInput && refill());
    return stop;
}

std::int32_t BufferExplode::decodeAll()
{
    // Input of 4 bytes or fewer answers 3 before its header is looked at. Short reads add up: 2
    // bytes and then 3 are enough.
    constexpr std::size_t fewestBytes = 5;
    while (input_.size() < fewestBytes)
        if (!refill(input_.size()))
            return 3;
    for (;;) {
        switch (decodeBlock()) {
        case Stop::badDictionary:
            return 1;
        case Stop::badLiteralMode:
            return 2;
        case Stop::blockDone:
            handOut();
            continue;
        case Stop::finished:
            handOut();
            return 0;
        // What was decoded before the input ran out still goes to write.
        case Stop::needsInput:
            handOut();
            return 4;
        }
    }
}

} // namespace

std::uint32_t zuGetExplodeBufferSize()
{
    return workAreaSize;
}

std::int32_t zuexplode(zu_read_func* read, zu_write_func* write, void* workArea, void* parameter)
{
    return (new (workArea) BufferExplode(read, write, parameter))->decodeAll();
}
