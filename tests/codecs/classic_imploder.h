// Implodes as the old archivers did, so that there is something to expand.

#pragma once

#include "codecs/bit_fields.h"

#include <algorithm>
#include <map>
#include <string>
#include <string_view>
#include <vector>

// The constructor puts the code tables first, the put methods append the fields of the data, and
// imploded packs them all. Data may come in several calls, but repetitions are looked for within
// one call.
class ClassicImploder {
public:
    // The flags of a ZIP item.
    static constexpr int largeDictionary = 2, literalCode = 4;

    explicit ClassicImploder(int flags)
        : hasLiteralCode_(flags & literalCode), distanceBits_(flags & largeDictionary ? 7 : 6),
          shortest_(hasLiteralCode_ ? 3 : 2)
    {
        // The same for all data, with codes of nearly every size. Each run tells a count and a size.
        if (hasLiteralCode_)
            literals_ = addCode({{16, 11}, {16, 11}, {16, 6},  {16, 7},  {16, 8},  {16, 8},  {16, 6},
                                 {16, 7},  {16, 10}, {16, 10}, {16, 10}, {16, 10}, {16, 10}, {16, 10},
                                 {2, 9},   {3, 10},  {16, 11}, {1, 11},  {1, 12},  {1, 13},  {8, 16}});
        // The order of these calls is the order of the tables in the output. Lengths and distances
        // have 64 symbols each.
        lengths_ = addCode({{2, 2}, {4, 4}, {4, 5}, {4, 6}, {14, 9}, {16, 10}, {16, 10}, {4, 10}});
        distances_ = addCode({{1, 1}, {2, 3}, {4, 5}, {4, 6}, {11, 9}, {16, 10}, {16, 10}, {10, 10}});
    }

    void putLiteral(char letter)
    {
        std::uint8_t const byte = letter;
        fields_.push_back({1, 1});
        fields_.push_back(hasLiteralCode_ ? literals_[byte] : std::pair<unsigned, int>{byte, 8});
    }

    // Takes lengths from shortest_ to longest() and distances from 1 to 64 << distanceBits_. With
    // flags 0, length 70 and distance 200 become the low bits 199 & 63 = 7, the distance code of
    // 199 >> 6 = 3, the length code of 63 and the byte 70 - 2 - 63 = 5.
    void putRepetition(unsigned length, unsigned distance)
    {
        fields_.push_back({0, 1});
        fields_.push_back({(distance - 1) & ((1u << distanceBits_) - 1), distanceBits_});
        fields_.push_back(distances_[(distance - 1) >> distanceBits_]);
        unsigned const beyond = length - shortest_;
        fields_.push_back(lengths_[std::min(beyond, 63u)]);
        if (beyond >= 63)
            fields_.push_back({beyond - 63, 8});
    }

    void put(std::string_view data)
    {
        std::map<std::string_view, std::size_t> lastPlaces;
        for (std::size_t at = 0, length; at < data.size(); at += length) {
            length = 0;
            // Near the end the key is shorter than shortest_ and equals no earlier one, so
            // literals come out there.
            auto const place = lastPlaces.find(data.substr(at, shortest_));
            // The latest place is the nearest one. The comparison may run past at: "aaaa" gives
            // one literal and a repetition of length 3 at distance 1.
            if (place != lastPlaces.end() && at - place->second <= 64u << distanceBits_)
                while (at + length < data.size() && length < longest() &&
                       data[place->second + length] == data[at + length])
                    ++length;
            if (length >= shortest_)
                putRepetition(length, at - place->second);
            else
                putLiteral(data[at]);
            length = std::max<std::size_t>(length, 1);
            for (std::size_t i = at; i < at + length; ++i)
                lastPlaces[data.substr(i, shortest_)] = i;
        }
    }

    std::string imploded() const { return bits(fields_); }

private:
    unsigned longest() const { return shortest_ + 63 + 255; }

    // Counts and sizes must be from 1 to 16, as each is stored less one in 4 bits; that is why
    // longer runs are split.
    std::vector<std::pair<unsigned, int>> addCode(std::vector<std::pair<int, int>> const& runs)
    {
        fields_.push_back({runs.size() - 1, 8});
        std::vector<std::pair<unsigned, int>> codes;
        for (auto const& [count, size] : runs) {
            fields_.insert(fields_.end(), {{size - 1, 4}, {count - 1, 4}});
            codes.insert(codes.end(), count, {0, -size});
        }
        // Numbered from the last of the longest codes on, with 16 bits of which each code takes the first ones.
        unsigned code = 0;
        for (int size = 16; size > 0; --size)
            for (std::size_t symbol = codes.size(); symbol-- > 0;)
                if (codes[symbol].second == -size) {
                    // Among the distances, symbol 63 gets ten 0 bits, symbol 62 gets 64 >> 6 = 1,
                    // and symbol 0, the last to be numbered, gets 0x8000 >> 15 = 1 in a single
                    // bit.
                    codes[symbol].first = code >> (16 - size);
                    code += 1u << (16 - size);
                }
        return codes;
    }

    bool const hasLiteralCode_;
    int const distanceBits_;
    unsigned const shortest_;
    Fields fields_;
    std::vector<std::pair<unsigned, int>> literals_, lengths_, distances_;
};
