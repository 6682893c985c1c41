// Numbers as ZIP stores them: the first byte is the least significant.

#pragma once

#include <cstddef>
#include <cstdint>

template <class T>
T loadLittleEndian(unsigned char const* bytes)
{
    T value = 0;
    for (std::size_t i = 0; i < sizeof(T); ++i)
        value |= static_cast<T>(static_cast<T>(bytes[i]) << (8 * i));
    return value;
}

// Answers the byte behind the number.
template <class T>
unsigned char* storeLittleEndian(unsigned char* to, T value)
{
    for (std::size_t i = 0; i < sizeof(T); ++i)
        *to++ = static_cast<unsigned char>(value >> (8 * i));
    return to;
}
