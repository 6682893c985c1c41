// What decoders of sliding-window formats do most: repeat bytes that they have put out before.

#pragma once

#include <cstdint>
#include <cstring>

// How far behind the end of a copy bytes may be spoiled.
inline constexpr unsigned copyOverrun = 40;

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
// Writes whole words, up to 40 bytes too many: repetitions are short, and a loop that ends at the right byte costs more
// than they do.
[[gnu::always_inline]] inline void copyRepetition(std::uint8_t* to, std::uint8_t const* from, unsigned distance,
                                                  unsigned length)
{
    std::uint8_t* const end = to + length;
    if (distance >= 8) [[likely]] {
        storeWord(to, loadWord(from));
        storeWord(to + 8, loadWord(from + 8));
        storeWord(to + 16, loadWord(from + 16));
        storeWord(to + 24, loadWord(from + 24));
        storeWord(to + 32, loadWord(from + 32));
        if (length > 40) [[unlikely]]
            for (to += 40, from += 40; to < end; to += 8, from += 8)
                storeWord(to, loadWord(from));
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
