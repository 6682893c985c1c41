// How deflate splits lengths and distances into a symbol, which gets a Huffman code, and plain extra bits.

#pragma once

#include <array>
#include <bit>
#include <cstdint>

enum class DeflateMethod { deflate, deflate64 };

inline constexpr unsigned endOfBlock = 256;
inline constexpr unsigned firstLengthSymbol = 257;
inline constexpr unsigned longestLengthSymbol = 285;
inline constexpr unsigned symbolCount = 288;
inline constexpr unsigned distanceSymbolCount = 32;

inline constexpr unsigned shortestMatch = 3;
// From this length on, counted from the shortest match, there is one symbol: 258 bytes in deflate; deflate64 gives the
// length in 16 extra bits.
inline constexpr unsigned longestRelativeLength = 255;

struct SplitValue {
    unsigned symbol;
    unsigned extraBits;
};

// Takes the length less 3, which is at most 255.
constexpr SplitValue splitLength(unsigned relativeLength)
{
    if (relativeLength == longestRelativeLength)
        return {longestLengthSymbol, 0};
    unsigned const extraBits = std::bit_width(relativeLength | 4) - 3;
    return {firstLengthSymbol + 4 * extraBits + (relativeLength >> extraBits), extraBits};
}

// Takes the distance less 1.
constexpr SplitValue splitDistance(unsigned relativeDistance)
{
    unsigned const extraBits = std::bit_width(relativeDistance | 2) - 2;
    return {2 * extraBits + (relativeDistance >> extraBits), extraBits};
}
