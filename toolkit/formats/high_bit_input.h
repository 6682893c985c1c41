// The bits of LHA and ARJ data, which begin with the highest bit of each byte.

#pragma once

#include <Brimcore/foundation/stream.h>

#include <array>
#include <bit>
#include <cstdint>
#include <cstring>

struct HighBits {
    // The next bit is the highest. Below count stand only bits that the next fill puts there again.
    std::uint64_t bits = 0;
    unsigned count = 0;
    std::uint8_t const* next = nullptr;
    std::uint8_t const* end = nullptr;

    std::size_t bytesLeft() const { return end - next; }

    // Brings at least 56 bits. Needs 8 bytes of input, but no branch: bits that don't fit are read again.
    void fillFromWord()
    {
        static_assert(std::endian::native == std::endian::little);
        std::uint64_t word;
        std::memcpy(&word, next, sizeof word);
        bits |= __builtin_bswap64(word) >> count;
        next += (63 - count) / 8;
        count |= 56;
    }

    unsigned nextCode() const { return bits >> 48; }

    void drop(unsigned size)
    {
        bits <<= size;
        count -= size;
    }

    unsigned take(unsigned size)
    {
        auto const value = static_cast<unsigned>(bits >> 1 >> (63 - size));
        drop(size);
        return value;
    }
};

class HighBitInput {
public:
    // Reads no more than size bytes of the stream.
    HighBitInput(ZuStream* stream, unsigned long long size) : stream_(stream), bytesLeft_(size) {}

    // Brings at least 56 bits. The last codes may reach a little behind the data, where all is 0; whoever asks for more
    // gets an exception, or damaged data would go on for ever.
    void fill()
    {
        if (bits.bytesLeft() < 8) [[unlikely]]
            readMore();
        bits.fillFromWord();
    }

    HighBits bits;

private:
    void readMore();

    ZuStream* const stream_;
    unsigned long long bytesLeft_;
    unsigned zerosAdded_ = 0;
    std::array<std::uint8_t, 32 * 1024> buffer_;
};
