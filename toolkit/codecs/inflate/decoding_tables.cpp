/*
 * Builds the tables by which the decoder turns the next bits of the input into a literal, length,
 * distance or code size. Constant arrays hold what the symbols mean, and fillCodeTable combines
 * one of them with the code sizes it is given. It sorts the used symbols by size and gives out
 * codes from short to long, first in the main table, then in second tables behind it.
 */
#include "codecs/inflate/decoding_tables.h"

#include "codecs/used_symbols.h"

#include <algorithm>
#include <bit>

namespace {

constexpr CodeEntry meaning(unsigned value, unsigned extraBits, std::uint32_t kind = 0)
{
    return {value << 16 | kind | extraBits};
}

constexpr std::array<CodeEntry, literalSymbols> literalMeanings(CodeEntry longestLength)
{
    std::array<CodeEntry, literalSymbols> meanings;
    for (unsigned symbol = 0; symbol < 256; ++symbol)
        meanings[symbol] = meaning(symbol, 0, CodeEntry::literal);
    meanings[256] = meaning(0, 0, CodeEntry::rare);
    for (unsigned symbol = 257; symbol < 265; ++symbol)
        meanings[symbol] = meaning(symbol - 254, 0);
    // Every fourth symbol doubles the lengths. No encoder uses the two behind 285.
    for (unsigned symbol = 265; symbol < literalSymbols; ++symbol) {
        // Symbol 265 gets 1 extra bit and the base 3 + (4 << 1) = 11, so it covers 11 and 12.
        unsigned const extraBits = (symbol - 261) / 4;
        unsigned const base = 3 + ((4 + (symbol - 257) % 4) << extraBits);
        meanings[symbol] = meaning(base, extraBits, symbol > 285 ? CodeEntry::rare : 0);
    }
    // Has to follow the loop, which gave 285 the base 259.
    meanings[285] = longestLength;
    return meanings;
}

constexpr std::array<CodeEntry, distanceSymbols> distanceMeanings()
{
    std::array<CodeEntry, distanceSymbols> meanings;
    for (unsigned symbol = 0; symbol < 4; ++symbol)
        meanings[symbol] = meaning(symbol + 1, 0);
    for (unsigned symbol = 4; symbol < distanceSymbols; ++symbol) {
        unsigned const extraBits = symbol / 2 - 1;
        meanings[symbol] = meaning(1 + ((2 + symbol % 2) << extraBits), extraBits);
    }
    return meanings;
}

constexpr std::array<CodeEntry, sizeSymbols> packedSizeMeanings()
{
    std::array<CodeEntry, sizeSymbols> meanings;
    for (unsigned size = 0; size <= longestCode; ++size)
        meanings[size] = meaning(size, 0, CodeEntry::literal);
    meanings[16] = meaning(3, 2, CodeEntry::rare);
    meanings[17] = meaning(3, 3);
    meanings[18] = meaning(11, 7);
    return meanings;
}

using CountsBySize = std::array<unsigned, longestCode + 1>;

// Codes of one size are consecutive numbers. The input has their highest bit first, so here they count from that end.
unsigned nextCode(unsigned code, unsigned size)
{
    // With size 3, code 101 has its highest zero at 2: that bit is set, the one above it is
    // cleared, and 011 follows. Read from the lowest bit on, this is the step from 5 to 6.
    unsigned const zeros = ~code & ((1u << size) - 1);
    unsigned const highestZero = std::bit_floor(zeros);
    return highestZero | (code & (highestZero - 1));
}

// The index of a second table has to tell its longest code from the others.
unsigned secondIndexBits(CountsBySize const& codesLeft, unsigned size, unsigned indexBits)
{
    // The code being placed is still counted. With an index of 10 bits, one code of 11 bits left
    // and two of 12, 1 is less than 2, but 2 * 1 + 2 fills all 4 patterns of 2 bits.
    unsigned patterns = codesLeft[size];
    while (size < longestCode && patterns < 1u << (size - indexBits))
        patterns = 2 * patterns + codesLeft[++size];
    return size - indexBits;
}

} // namespace

constexpr std::array<CodeEntry, literalSymbols> deflateLiterals = literalMeanings(meaning(258, 0));
constexpr std::array<CodeEntry, literalSymbols> deflate64Literals = literalMeanings(meaning(3, 16, CodeEntry::rare));
constexpr std::array<CodeEntry, distanceSymbols> distances = distanceMeanings();
constexpr std::array<CodeEntry, sizeSymbols> packedSizes = packedSizeMeanings();

bool fillCodeTable(std::span<CodeEntry> table, unsigned indexBits, std::span<std::uint8_t const> codeSizes,
                   std::span<CodeEntry const> meanings)
{
    UsedSymbols const symbols(codeSizes.size(), [&](unsigned symbol) { return codeSizes[symbol] > 0; });
    CountsBySize codesLeft{};
    for (unsigned const symbol : symbols)
        ++codesLeft[codeSizes[symbol]];
    CountsBySize place{};
    unsigned patterns = 0;
    for (unsigned size = 1; size <= longestCode; ++size) {
        place[size] = place[size - 1] + codesLeft[size - 1];
        // A code takes up this many of the 32768 patterns of 15 bits: sizes 1, 2 and 2 give 16384
        // + 8192 + 8192, exactly all.
        patterns += codesLeft[size] << (longestCode - size);
    }
    if (symbols.size() >= 2 && patterns != 1u << longestCode)
        return false;
    std::array<std::uint16_t, literalSymbols> symbolsBySize;
    for (unsigned const symbol : symbols)
        symbolsBySize[place[codeSizes[symbol]]++] = symbol;

    constexpr CodeEntry noCode = meaning(0, 0, CodeEntry::rare);
    // The doubling below spreads this entry, so patterns that a single code leaves free, or all if
    // there is no code, end up as noCode.
    table[0] = noCode;
    auto symbol = symbolsBySize.begin();
    auto const entryFor = [&](unsigned size) { return CodeEntry{meanings[*symbol++].word + (size << 8 | size)}; };
    // Going on to the next size adds a 0 as the highest bit, so the number carries over unchanged.
    unsigned code = 0;
    for (unsigned size = 1; size <= indexBits; ++size) {
        // Bits behind a code don't change its meaning, so all that is there by now comes again for each further bit.
        std::copy_n(table.begin(), 1u << (size - 1), table.begin() + (1u << (size - 1)));
        for (; codesLeft[size] > 0; --codesLeft[size], code = nextCode(code, size))
            table[code] = entryFor(size);
    }

    unsigned const indexEnd = 1u << indexBits;
    std::span<CodeEntry> second = table.subspan(indexEnd, 0);
    unsigned beginning = indexEnd;
    for (unsigned size = indexBits + 1; size <= longestCode; ++size) {
        for (; codesLeft[size] > 0; --codesLeft[size], code = nextCode(code, size)) {
            // Codes with the same beginning follow each other, so a change means that the table
            // before is complete and the next one starts at its end.
            if (beginning != code % indexEnd) {
                beginning = code % indexEnd;
                unsigned const start = second.data() + second.size() - table.data();
                unsigned const bits = secondIndexBits(codesLeft, size, indexBits);
                second = table.subspan(start, 1u << bits);
                std::ranges::fill(second, noCode);
                table[beginning] = {start << 16 | CodeEntry::secondTable | bits << 8};
            }
            CodeEntry const entry = entryFor(size);
            // Bits behind a shorter code can be anything: with 1 bit beyond the index and a table
            // of 2 bits, an entry at 1 is needed at 3 too.
            for (unsigned index = code >> indexBits; index < second.size(); index += 1u << (size - indexBits))
                second[index] = entry;
        }
    }
    return true;
}
