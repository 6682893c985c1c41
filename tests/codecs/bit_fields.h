#pragma once

#include <cstdint>
#include <cstdlib>
#include <string>
#include <utility>
#include <vector>

// Bits in the order of the data: {value, size}, and {code, -size} for Huffman codes, which begin with their highest
// bit.
using Fields = std::vector<std::pair<unsigned, int>>;

inline std::string bits(Fields const& fields)
{
    std::string bytes;
    unsigned count = 0;
    for (auto const& [value, size] : fields)
        for (int i = 0; i < std::abs(size); ++i, ++count) {
            if (count % 8 == 0)
                bytes += '\0';
            unsigned const bit = value >> (size > 0 ? i : -size - 1 - i) & 1;
            bytes.back() = static_cast<char>(static_cast<std::uint8_t>(bytes.back()) | bit << count % 8);
        }
    return bytes;
}
