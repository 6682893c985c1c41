#include "codecs/inflate/decoding_tables.h"

#include <algorithm>
#include <bit>
#include <utility>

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
        unsigned const extraBits = (symbol - 261) / 4;
        unsigned const base = 3 + ((4 + (symbol - 257) % 4) << extraBits);
        meanings[symbol] = meaning(base, extraBits, symbol > 285 ? CodeEntry::rare : 0);
    }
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
    unsigned const zeros = ~code & ((1u << size) - 1);
    unsigned const highestZero = std::bit_floor(zeros);
    return highestZero | (code & (highestZero - 1));
}

// The index of a second table has to tell its longest code from the others.
unsigned secondIndexBits(CountsBySize const& codesLeft, unsigned size, unsigned indexBits)
{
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
    CountsBySize codesLeft{};
    for (std::uint8_t const size : codeSizes)
        ++codesLeft[size];
    std::size_t const codes = codeSizes.size() - std::exchange(codesLeft[0], 0);

    CountsBySize place{};
    unsigned patterns = 0;
    for (unsigned size = 1; size <= longestCode; ++size) {
        place[size] = place[size - 1] + codesLeft[size - 1];
        patterns += codesLeft[size] << (longestCode - size);
    }
    if (codes < 2)
        std::ranges::fill(table, meaning(0, 0, CodeEntry::rare));
    else if (patterns != 1u << longestCode)
        return false;

    std::array<std::uint16_t, literalSymbols> symbolsBySize;
    for (std::size_t symbol = 0; symbol < codeSizes.size(); ++symbol)
        if (codeSizes[symbol])
            symbolsBySize[place[codeSizes[symbol]]++] = static_cast<std::uint16_t>(symbol);

    unsigned const indexEnd = 1u << indexBits;
    std::span<CodeEntry> second = table.subspan(indexEnd, 0);
    unsigned beginning = indexEnd;
    unsigned code = 0;
    for (std::uint16_t const symbol : std::span(symbolsBySize).first(codes)) {
        unsigned const size = codeSizes[symbol];
        CodeEntry const entry{meanings[symbol].word + (size << 8 | size)};
        if (size <= indexBits) {
            for (unsigned index = code; index < indexEnd; index += 1u << size)
                table[index] = entry;
        } else {
            if (beginning != code % indexEnd) {
                beginning = code % indexEnd;
                unsigned const start = second.data() + second.size() - table.data();
                unsigned const bits = secondIndexBits(codesLeft, size, indexBits);
                second = table.subspan(start, 1u << bits);
                table[beginning] = {start << 16 | CodeEntry::secondTable | bits << 8};
            }
            for (unsigned index = code >> indexBits; index < second.size(); index += 1u << (size - indexBits))
                second[index] = entry;
        }
        --codesLeft[size];
        code = nextCode(code, size);
    }
    return true;
}
