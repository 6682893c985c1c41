// What decoders of sliding-window formats do most: repeat bytes that they have put out before.

#pragma once

#include <cstdint>
#include <cstring>

// How far behind the end of a copy bytes may be spoiled.
inline constexpr unsigned copyOverrun = 80;

inline std::uint64_t loadWord(std::uint8_t const* from)
{
    std::uint64_t word;
    std::memcpy(&word, from, sizeof word);
    return word;
}

inline void storeWord(std::uint8_t* to, std::uint64_t word)
{
    std::memcpy(to, &word, sizeof word);
}

inline constexpr unsigned copyBlockSize = 16;

// One after the other: each may read what the one before has written.
template <unsigned Blocks>
[[gnu::always_inline]] inline void copyBlocks(std::uint8_t* to, std::uint8_t const* from)
{
    std::memcpy(to, from, copyBlockSize);
    if constexpr (Blocks > 1)
        copyBlocks<Blocks - 1>(to + copyBlockSize, from + copyBlockSize);
}

// Copies length bytes from distance bytes before, which may run into the copy: then it repeats itself.
// Writes three blocks at once and then five at a time, whatever is too many. Most repetitions are shorter, and a branch
// that the processor can't foresee costs more than those bytes.
[[gnu::always_inline]] inline void copyRepetition(std::uint8_t* to, std::uint8_t const* from, unsigned distance,
                                                  unsigned length)
{
    constexpr unsigned atOnce = 3 * copyBlockSize, more = 5 * copyBlockSize;
    static_assert(atOnce <= copyOverrun && more <= copyOverrun);
    std::uint8_t* const end = to + length;
    if (distance >= 8) [[likely]] {
        storeWord(to, loadWord(from));
        storeWord(to + 8, loadWord(from + 8));
        // A block must not run into itself. By now the same bytes stand there once more, so it can begin twice as far
        // back.
        from -= distance >= copyBlockSize ? 0 : distance;
        copyBlocks<2>(to + copyBlockSize, from + copyBlockSize);
        if (length > atOnce) [[unlikely]]
            for (to += atOnce, from += atOnce; to < end; to += more, from += more)
                copyBlocks<5>(to, from);
    } else {
        // The factor fills a word with copies of its first bytes, size says how far whole ones go.
        static constexpr struct {
            std::uint64_t factor;
            unsigned size;
        } patterns[8] = {{},
                         {0x0101010101010101, 8},
                         {0x0001000100010001, 8},
                         {0x0001000001000001, 6},
                         {0x0000000100000001, 8},
                         {0x0000010000000001, 5},
                         {0x0001000000000001, 6},
                         {0x0100000000000001, 7}};
        auto const [factor, size] = patterns[distance];
        std::uint64_t const pattern = (loadWord(from) & ((std::uint64_t{1} << 8 * distance) - 1)) * factor;
        for (; to < end; to += size)
            storeWord(to, pattern);
    }
}
