// Bytes taken several at a time: as numbers, lowest byte first, and compared by them.

#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>

static_assert(std::endian::native == std::endian::little);

template <class Number>
Number load(std::uint8_t const* from)
{
    Number number;
    std::memcpy(&number, from, sizeof(number));
    return number;
}

template <class Number>
void store(std::uint8_t* to, Number number)
{
    std::memcpy(to, &number, sizeof(number));
}

// How many bytes are the same, up to longest. Looks at up to 7 more.
inline unsigned commonLength(std::uint8_t const* one, std::uint8_t const* other, unsigned longest)
{
    for (unsigned length = 0; length < longest; length += 8) {
        std::uint64_t const difference = load<std::uint64_t>(one + length) ^ load<std::uint64_t>(other + length);
        if (difference != 0)
            return std::min<unsigned>(length + std::countr_zero(difference) / 8, longest);
    }
    return longest;
}
