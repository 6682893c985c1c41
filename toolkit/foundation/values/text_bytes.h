// Tells text from binary data. Whatever the locale: UTF-8 text is text everywhere.

#pragma once

#include <algorithm>
#include <cstddef>

// Without && and ||, so that the compiler can look at several bytes at once.
constexpr bool isTextByte(unsigned char byte)
{
    constexpr unsigned char endOfDosText = 26;
    return ((byte >= 9) & (byte <= 13)) | (byte == endOfDosText) | ((byte >= 32) & (byte != 127));
}

// Judges a whole block before it decides: that takes a few instructions for all its bytes.
inline bool isText(unsigned char const* data, std::size_t size)
{
    constexpr std::size_t blockSize = 64;
    for (; size >= blockSize; data += blockSize, size -= blockSize) {
        unsigned char others = 0;
        for (std::size_t i = 0; i < blockSize; ++i)
            others |= !isTextByte(data[i]);
        if (others)
            return false;
    }
    return std::all_of(data, data + size, [](unsigned char byte) { return isTextByte(byte); });
}
