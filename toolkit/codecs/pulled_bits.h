// The bits of an input that a callback delivers.

#pragma once

#include "codecs/inflate/bit_reader.h"

#include <Brimcore/codecs/codec_library.h>

#include <array>

template <unsigned BufferSize>
class PulledBits {
public:
    PulledBits(zu_read_func* read, void* parameter) : read_(read), parameter_(parameter) {}

    // Brings at least 56 bits, or all that are left. Behind those may stand anything.
    void fill()
    {
        reader.fill();
        while (reader.count < 56 && readMore())
            reader.fill();
    }

    bool has(unsigned size)
    {
        if (reader.count < size)
            fill();
        return reader.count >= size;
    }

    BitReader reader;

private:
    // Only an empty answer is the end: pipes and sockets deliver what they have.
    bool readMore()
    {
        if (hasEnded_)
            return false;
        std::uint32_t const count = read_(buffer_.data(), BufferSize, parameter_);
        reader.next = buffer_.data();
        reader.end = reader.next + count;
        hasEnded_ = count == 0;
        return !hasEnded_;
    }

    zu_read_func* const read_;
    void* const parameter_;
    bool hasEnded_ = false;
    std::array<std::uint8_t, BufferSize> buffer_;
};
