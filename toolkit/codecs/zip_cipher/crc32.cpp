/*
 * Provides the CRC table as a plain array, and functions that carry a CRC on by one byte or by a
 * block.
 */
#include "foundation/values/crc_table.h"

#include <Brimcore/codecs/zip_cipher.h>

#include <algorithm>
#include <zlib.h>

// ROW lists 8 entries and BLOCK 64, so BLOCK(64) covers 64 to 127 and four blocks make 256.
#define ROW(n)                                                                                                         \
    crc32Table[n], crc32Table[n + 1], crc32Table[n + 2], crc32Table[n + 3], crc32Table[n + 4], crc32Table[n + 5],      \
        crc32Table[n + 6], crc32Table[n + 7]
#define BLOCK(n) ROW(n), ROW(n + 8), ROW(n + 16), ROW(n + 24), ROW(n + 32), ROW(n + 40), ROW(n + 48), ROW(n + 56)

constexpr std::uint32_t CrcTable[256] = {BLOCK(0), BLOCK(64), BLOCK(128), BLOCK(192)};

static_assert(std::ranges::equal(CrcTable, crc32Table));

#undef BLOCK
#undef ROW

std::uint32_t zucrc32ch(std::uint8_t byte, std::uint32_t crc)
{
    return crc32Step(byte, crc);
}

// Works on the uncomplemented register: 0xFFFFFFFF goes to zlib as 0, its start value.
std::uint32_t zucrc32(std::uint8_t const* data, std::uint32_t size, std::uint32_t crc)
{
    // zlib takes and answers the complement, and starts anew when it gets no data at all.
    return size ? ~crc32_z(~crc & 0xFFFFFFFF, data, size) : crc;
}
