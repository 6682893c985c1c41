// Finds the symbols behind the codes of LHA and ARJ data. The data tell only how long each symbol's code is, up to 16
// bits.

#pragma once

#include "formats/high_bit_input.h"

#include <algorithm>
#include <span>

// Codes of up to LookupBits bits are found at once.
template <unsigned SymbolCount, unsigned LookupBits>
class HuffmanCodeTable {
public:
    static constexpr unsigned longestCode = 16;

    // The lengths, 0 for symbols that don't occur, have to use up all codes.
    void build(std::span<std::uint8_t const> lengths)
    {
        std::array<unsigned, longestCode + 1> counts{};
        for (std::uint8_t const length : lengths)
            ++counts[length];
        unsigned start = 0;
        unsigned place = 0;
        for (unsigned length = 1; length <= longestCode; ++length) {
            starts_[length] = start;
            places_[length] = place;
            start += counts[length] << (longestCode - length);
            place += counts[length];
        }
        if (start != codeSpace)
            throw ZuException(ZuStatus::damagedData);
        fillLookup(lengths);
    }

    // The only symbol takes no bits at all.
    void setOnly(unsigned symbol) { lookup_.fill({static_cast<std::uint16_t>(symbol), 0}); }

    unsigned take(HighBits& bits) const
    {
        unsigned const code = bits.nextCode();
        Entry const entry = lookup_[code >> (longestCode - LookupBits)];
        if (entry.length > longestCode) [[unlikely]]
            return takeLong(bits, code);
        bits.drop(entry.length);
        return entry.symbol;
    }

private:
    static constexpr unsigned codeSpace = 1 << longestCode;

    struct Entry {
        std::uint16_t symbol;
        std::uint16_t length;
    };
    static constexpr Entry longer{0, longestCode + 1};

    void fillLookup(std::span<std::uint8_t const> lengths)
    {
        constexpr unsigned shift = longestCode - LookupBits;
        auto nextStarts = starts_;
        auto nextPlaces = places_;
        for (unsigned symbol = 0; symbol < lengths.size(); ++symbol) {
            unsigned const length = lengths[symbol];
            if (length == 0)
                continue;
            symbols_[nextPlaces[length]++] = symbol;
            if (length > LookupBits)
                continue;
            Entry const entry{static_cast<std::uint16_t>(symbol), static_cast<std::uint16_t>(length)};
            std::fill_n(&lookup_[nextStarts[length] >> shift], 1 << (LookupBits - length), entry);
            nextStarts[length] += 1 << (longestCode - length);
        }
        std::fill(lookup_.begin() + (starts_[LookupBits + 1] >> shift), lookup_.end(), longer);
    }

    unsigned takeLong(HighBits& bits, unsigned code) const
    {
        unsigned length = longestCode;
        while (code < starts_[length])
            --length;
        bits.drop(length);
        return symbols_[places_[length] + ((code - starts_[length]) >> (longestCode - length))];
    }

    std::array<Entry, 1 << LookupBits> lookup_;
    // By length: the first code, with zeros behind it, and where its symbol stands in symbols_.
    std::array<unsigned, longestCode + 1> starts_{};
    std::array<unsigned, longestCode + 1> places_{};
    std::array<std::uint16_t, SymbolCount> symbols_;
};
