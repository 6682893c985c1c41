// What decoders of sliding-window formats do most: repeat bytes that they have put out before.

#pragma once

#include <cstdint>
#include <cstring>

// How far behind the end of a copy bytes may be spoiled.
inline constexpr unsigned copyOverrun = 48;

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

// Copies length bytes from distance bytes before, which may run into the copy: then it repeats itself.
// Always copies 48 bytes, and whole blocks behind them: repetitions are short, and a branch that the processor can't
// foresee costs more than the bytes that are too many.
[[gnu::always_inline]] inline void copyRepetition(std::uint8_t* to, std::uint8_t const* from, unsigned distance,
                                                  unsigned length)
{
    constexpr unsigned block = 16;
    std::uint8_t* const end = to + length;
    if (distance >= 8) [[likely]] {
        storeWord(to, loadWord(from));
        storeWord(to + 8, loadWord(from + 8));
        // Blocks must not run into themselves. With what is there by now, the same bytes also stand twice as far back.
        from -= distance >= block ? 0 : distance;
        std::memcpy(to + block, from + block, block);
        std::memcpy(to + 2 * block, from + 2 * block, block);
        if (length > 3 * block) [[unlikely]]
            for (to += 3 * block, from += 3 * block; to < end; to += 2 * block, from += 2 * block) {
                std::memcpy(to, from, block);
                std::memcpy(to + block, from + block, block);
            }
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
