// The codes that precede imploded data. The longest begin with most zeros; among those of one size, the symbols
// descend.

#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

template <unsigned SymbolCount>
class ShannonFanoCode {
public:
    struct Match {
        std::uint8_t symbol;
        std::uint8_t size;
    };

    // For symbols whose codes have 1 to 16 bits each.
    explicit ShannonFanoCode(std::array<std::uint8_t, SymbolCount> const& sizes);
    ShannonFanoCode() = default;

    // The symbol whose code comes first in the bits. Where none does, one that fits in nevertheless.
    Match find(std::uint64_t bits) const
    {
        Match const match = shortCodes_[bits & 0xFF];
        return match.size > 0 ? match : findAny(inReadingOrder(bits));
    }

private:
    static constexpr unsigned longestCode = 16;

    // With the first bit as the highest of 16.
    static unsigned inReadingOrder(unsigned bits)
    {
        unsigned ordered = 0;
        for (unsigned i = 0; i < longestCode; ++i, bits >>= 1)
            ordered = ordered << 1 | (bits & 1);
        return ordered;
    }

    Match findAny(unsigned code) const;

    // By the size of the code: the lowest one, filled up to 16 bits, and where its symbols end.
    std::array<std::uint32_t, longestCode + 1> lowest_;
    std::array<std::uint16_t, longestCode + 1> symbolsEnd_;
    std::array<std::uint8_t, SymbolCount> symbols_;
    // For all that the next 8 bits can be; size 0 where the code is longer.
    std::array<Match, 256> shortCodes_;
};

template <unsigned SymbolCount>
ShannonFanoCode<SymbolCount>::ShannonFanoCode(std::array<std::uint8_t, SymbolCount> const& sizes)
{
    symbolsEnd_ = {};
    for (std::uint8_t const size : sizes)
        ++symbolsEnd_[size];
    std::uint32_t code = 0;
    for (unsigned size = longestCode; size > 0; --size) {
        lowest_[size] = code;
        code += symbolsEnd_[size] << (longestCode - size);
    }
    std::array<std::uint16_t, longestCode + 1> next = {};
    for (unsigned size = 1; size <= longestCode; ++size) {
        next[size] = symbolsEnd_[size - 1];
        symbolsEnd_[size] += symbolsEnd_[size - 1];
    }
    for (unsigned symbol = 0; symbol < SymbolCount; ++symbol)
        symbols_[next[sizes[symbol]]++] = symbol;

    for (unsigned bits = 0; bits < shortCodes_.size(); ++bits) {
        Match const match = findAny(inReadingOrder(bits));
        shortCodes_[bits] = match.size <= 8 ? match : Match();
    }
}

template <unsigned SymbolCount>
typename ShannonFanoCode<SymbolCount>::Match ShannonFanoCode<SymbolCount>::findAny(unsigned code) const
{
    std::uint8_t size = 1;
    while (code < lowest_[size])
        ++size;
    unsigned const fromEnd = 1 + ((code - lowest_[size]) >> (longestCode - size));
    // Damaged data may use codes that no symbol has.
    return {symbols_[std::max<int>(symbolsEnd_[size] - fromEnd, 0)], size};
}
