#include <Brimcore/codecs/zip_cipher.h>

#include <array>

namespace {

constexpr std::uint32_t entry(std::uint32_t value)
{
    constexpr std::uint32_t polynomial = 0xEDB88320;
    for (int bit = 0; bit < 8; ++bit)
        value = value >> 1 ^ ((value & 1) ? polynomial : 0);
    return value;
}

#define ROW(n)                                                                                                         \
    entry(n), entry(n + 1), entry(n + 2), entry(n + 3), entry(n + 4), entry(n + 5), entry(n + 6), entry(n + 7)
#define BLOCK(n) ROW(n), ROW(n + 8), ROW(n + 16), ROW(n + 24), ROW(n + 32), ROW(n + 40), ROW(n + 48), ROW(n + 56)

} // namespace

constexpr std::uint32_t CrcTable[256] = {BLOCK(0), BLOCK(64), BLOCK(128), BLOCK(192)};

#undef BLOCK
#undef ROW

std::uint32_t zucrc32ch(std::uint8_t byte, std::uint32_t crc)
{
    return crc >> 8 ^ CrcTable[(crc ^ byte) & 0xFF];
}

std::uint32_t zucrc32(std::uint8_t const* data, std::uint32_t size, std::uint32_t crc)
{
    for (; size > 0; --size)
        crc = zucrc32ch(*data++, crc);
    return crc;
}
