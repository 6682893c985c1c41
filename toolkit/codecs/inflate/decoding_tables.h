// Huffman codes as tables: the next bits of the input are the index, and the entry there says what they stand for and
// how many of them belong to it.

#pragma once

#include <array>
#include <cstdint>
#include <span>

// From the lowest bit on:
//    8 bits  size of the code and of the extra bits behind it
//    4 bits  size of the code alone; where a second table follows, how many bits its index has
//    4 bits  kind
//   16 bits  a literal, the base of a length or distance, or where the second table starts
struct CodeEntry {
    // Lengths and distances have no kind.
    static constexpr std::uint32_t literal = 0x8000;
    // What a fast loop leaves to careful code: the end of a block (value 0), lengths beyond 258, and bits that belong
    // to no code (size 0).
    static constexpr std::uint32_t rare = 0x4000;
    static constexpr std::uint32_t secondTable = 0x2000;

    std::uint32_t word;

    constexpr bool is(std::uint32_t kinds) const { return word & kinds; }
    constexpr unsigned size() const { return word & 0xFF; }
    constexpr unsigned codeSize() const { return word >> 8 & 0xF; }
    constexpr unsigned value() const { return word >> 16; }

    // The base with what the extra bits add; bits begin with the code. The processor shifts by 6 bits of a number, so
    // taking just as many costs nothing; what is beside the sizes is 0 here.
    constexpr unsigned valueIn(std::uint64_t bits) const
    {
        return value() + static_cast<unsigned>((bits & ((std::uint64_t{1} << (word & 63)) - 1)) >> (word >> 8 & 63));
    }
};

inline constexpr unsigned literalSymbols = 288;
inline constexpr unsigned distanceSymbols = 32;
inline constexpr unsigned sizeSymbols = 19;

// What the symbols of a code mean: entries to which only the size of the code has to be added.
extern std::array<CodeEntry, literalSymbols> const deflateLiterals;
extern std::array<CodeEntry, literalSymbols> const deflate64Literals;
extern std::array<CodeEntry, distanceSymbols> const distances;

// The sizes of a block's codes come packed by a code of their own. A literal is a size; the others say how often a size
// is repeated: the one before if the entry is rare, else 0.
extern std::array<CodeEntry, sizeSymbols> const packedSizes;

inline constexpr unsigned longestCode = 15;

// Codes longer than the index go on in second tables, one for each beginning that they share. Codes are numbered from
// the short to the long ones, so these tables hardly waste an entry: all together need at most one for each symbol and
// the size of the largest one.
template <unsigned Symbols, unsigned IndexBits, unsigned LongestCode = longestCode>
struct CodeTable {
    static constexpr unsigned indexBits = IndexBits;
    static constexpr unsigned secondEntries = LongestCode > IndexBits ? Symbols + (1u << (LongestCode - IndexBits)) : 0;

    std::array<CodeEntry, (1u << IndexBits) + secondEntries> entries;

    CodeEntry find(std::uint64_t bits) const
    {
        CodeEntry const entry = findShort(bits);
        return entry.is(CodeEntry::secondTable) ? findLong(entry, bits) : entry;
    }

    CodeEntry findShort(std::uint64_t bits) const { return entries[bits & ((1u << IndexBits) - 1)]; }

    CodeEntry findLong(CodeEntry first, std::uint64_t bits) const
    {
        return entries[first.value() + (bits >> IndexBits & ((1u << first.codeSize()) - 1))];
    }
};

// Fills the table for codes of the given sizes, 0 for a symbol without one. False when they contradict each other or
// leave bits without a meaning; only a single code may do that.
bool fillCodeTable(std::span<CodeEntry> table, unsigned indexBits, std::span<std::uint8_t const> codeSizes,
                   std::span<CodeEntry const> meanings);
