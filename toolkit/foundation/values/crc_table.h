// Cyclic checksums, a byte at a time. Another library of the process may export a CrcTable, too, so our own code uses
// these tables.

#pragma once

#include <array>
#include <cstdint>

// The register after each byte. Mirrored: the lowest bit comes first, else the highest of width bits.
constexpr std::array<std::uint32_t, 256> crcTable(std::uint32_t polynomial, unsigned int width, bool mirrored)
{
    std::array<std::uint32_t, 256> table{};
    for (std::uint32_t i = 0; i < table.size(); ++i) {
        std::uint32_t value = mirrored ? i : i << (width - 8);
        for (int bit = 0; bit < 8; ++bit) {
            if (mirrored)
                value = value >> 1 ^ (value & 1 ? polynomial : 0);
            else
                value = value << 1 ^ (value >> (width - 1) & 1 ? polynomial : 0);
        }
        table[i] = value;
    }
    return table;
}

inline constexpr auto crc32Table = crcTable(0xEDB88320, 32, true);

inline std::uint32_t crc32Step(std::uint8_t byte, std::uint32_t crc)
{
    return crc >> 8 ^ crc32Table[(crc ^ byte) & 0xFF];
}
