// The fixed codes of ZIP's method 10. The data begin with a byte for the kind of literals and one for the size of the
// dictionary; behind them stand bits: 0 and a literal, or 1 and a repetition with its length and distance.

#pragma once

#include <array>
#include <cstdint>
#include <optional>

namespace kvd {

// How many bits each code has. The codes follow from this as in deflate, only that all their bits are inverted.
extern std::array<std::uint8_t, 256> const textLiteralSizes;
extern std::array<std::uint8_t, 16> const lengthSizes;
extern std::array<std::uint8_t, 64> const distanceSizes;

inline constexpr unsigned shortestRepetition = 2;
// The longest length that the codes can tell ends the data.
inline constexpr unsigned endMark = 519;
inline constexpr unsigned longestRepetition = endMark - 1;

constexpr unsigned lengthExtraBits(unsigned code)
{
    return code < 8 ? 0 : code - 7;
}

constexpr unsigned lengthBase(unsigned code)
{
    return shortestRepetition + (code < 8 ? code : 6 + (1u << (code - 7)));
}
static_assert(lengthBase(15) + (1u << lengthExtraBits(15)) - 1 == endMark);

// A code gives the upper part of a distance, and this many bits the rest. The shortest repetitions make do with fewer.
constexpr unsigned distanceExtraBits(unsigned length, unsigned dictionaryBits)
{
    return length == shortestRepetition ? 2 : dictionaryBits;
}

// Among the options of a compressing stream, the one that asks for literals with codes that suit text.
constexpr unsigned short textOption = 0x1;

// How the data name a dictionary of 1, 2 or 4 KiB.
constexpr unsigned smallestDictionaryBits = 4;
constexpr unsigned largestDictionaryBits = 6;
constexpr unsigned largestDictionary = 64u << largestDictionaryBits;

constexpr std::optional<std::uint8_t> dictionaryBitsOf(unsigned size)
{
    for (unsigned bits = smallestDictionaryBits; bits <= largestDictionaryBits; ++bits)
        if (size == 64u << bits)
            return bits;
    return {};
}

} // namespace kvd
