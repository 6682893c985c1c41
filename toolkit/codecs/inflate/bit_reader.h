// The input as bits: deflate begins with the lowest bit of each byte.

#pragma once

#include <bit>
#include <cstdint>
#include <cstring>

// Reads ahead by up to 8 bytes. Other data may follow the compressed ones in the same input: giveBack returns what
// wasn't used.
struct BitReader {
    // Above count stand only bits that the next fill puts there again.
    std::uint64_t bits = 0;
    unsigned count = 0;
    std::uint8_t const* next = nullptr;
    std::uint8_t const* end = nullptr;

    std::size_t bytesLeft() const { return end - next; }

    // Brings at least 56 bits, or all that are left.
    void fill()
    {
        if (bytesLeft() >= 8)
            fillFromWord();
        else
            for (; count < 56 && next != end; count += 8)
                bits |= std::uint64_t{*next++} << count;
    }

    // Needs 8 bytes of input, but no branch: bits that don't fit fall off, and their bytes are read again.
    void fillFromWord()
    {
        static_assert(std::endian::native == std::endian::little);
        std::uint64_t word;
        std::memcpy(&word, next, sizeof word);
        bits |= word << count;
        next += (63 - count) / 8;
        count |= 56;
    }

    bool has(unsigned size)
    {
        if (count < size)
            fill();
        return count >= size;
    }

    void drop(unsigned size)
    {
        bits >>= size;
        count -= size;
    }

    unsigned take(unsigned size)
    {
        auto const value = static_cast<unsigned>(bits & ((std::uint64_t{1} << size) - 1));
        drop(size);
        return value;
    }

    void dropRestOfByte() { drop(count % 8); }

    void giveBack()
    {
        next -= count / 8;
        count %= 8;
        bits &= (1u << count) - 1;
    }
};

// The same for a loop in which every step waits for the one before. Only the low 6 bits of a size count, as in the
// processor's shifts, so that table entries can be taken for sizes as they are.
struct FastBitReader {
    std::uint64_t bits;
    std::uint32_t count;
    std::uint8_t const* next;

    explicit FastBitReader(BitReader const& reader) : bits(reader.bits), count(reader.count), next(reader.next) {}

    void copyTo(BitReader& reader) const
    {
        reader.bits = bits;
        reader.count = count % 64;
        reader.next = next;
    }

    // Needs 8 bytes of input.
    void fill()
    {
        std::uint64_t word;
        std::memcpy(&word, next, sizeof word);
        bits |= word << count % 64;
        next += ~count % 64 / 8;
        count |= 56;
    }

    void drop(std::uint32_t size)
    {
        bits >>= size % 64;
        count -= size;
    }

    // Takes back a drop.
    void restore(std::uint64_t before, std::uint32_t size)
    {
        bits = before;
        count += size;
    }
};
