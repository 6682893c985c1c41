// Numbers as files hold them: a little-endian one begins with its least significant byte, a big-endian one with its
// most significant byte.

#pragma once

#include <bit>
#include <concepts>
#include <cstring>
#include <span>

static_assert(std::endian::native == std::endian::little);

template <std::unsigned_integral T>
T loadLittleEndian(unsigned char const* bytes)
{
    T value;
    std::memcpy(&value, bytes, sizeof value);
    return value;
}

// Answers the byte behind the number, as its big-endian counterpart does.
template <std::unsigned_integral T>
unsigned char* storeLittleEndian(unsigned char* to, T value)
{
    std::memcpy(to, &value, sizeof value);
    return to + sizeof value;
}

// These two are for numbers of up to 8 bytes whose size only the data tell.
constexpr unsigned long long loadBigEndian(std::span<unsigned char const> bytes)
{
    unsigned long long value = 0;
    for (unsigned char const byte : bytes)
        value = value << 8 | byte;
    return value;
}

constexpr void storeBigEndian(std::span<unsigned char> to, unsigned long long value)
{
    for (std::size_t i = to.size(); i-- > 0; value >>= 8)
        to[i] = static_cast<unsigned char>(value);
}

template <std::unsigned_integral T>
constexpr T loadBigEndian(unsigned char const* bytes)
{
    return static_cast<T>(loadBigEndian({bytes, sizeof(T)}));
}

template <std::unsigned_integral T>
constexpr unsigned char* storeBigEndian(unsigned char* to, T value)
{
    storeBigEndian({to, sizeof value}, value);
    return to + sizeof value;
}
