#pragma once

#include <cstdint>
#include <span>

// The CRC-32 that zlib's crc32_z answers, from the same arguments; several times as fast where the processor multiplies
// without carries.
std::uint32_t foldingCrc32(std::uint32_t value, std::span<unsigned char const> data);
