// A CRC is the remainder of the data, read as one long polynomial, by another one. Data stay the same modulo that one
// when their front is moved back by n bits and multiplied by x^n modulo it. So four blocks of 16 bytes fold onto the
// four behind them, until there is one block left, of which zlib takes the remainder.
//
// The bits of each byte stand in the order of their powers, the highest first. A product of two such numbers is one bit
// too far down, which the factors make good.

#include "crypto/hash/crc32_folding.h"

#include <algorithm>
#include <zlib.h>

#ifdef __x86_64__

#include <immintrin.h>

namespace {

constexpr std::size_t blockSize = sizeof(__m128i);
constexpr std::size_t lanes = 4;
// Below, folding takes longer than it saves.
constexpr std::size_t worthIt = 2 * lanes * blockSize;

constexpr long long powerOfX(unsigned int exponent)
{
    std::uint32_t power = 0x80000000;
    for (; exponent != 0; --exponent)
        power = power >> 1 ^ (power & 1 ? 0xEDB88320 : 0);
    return static_cast<long long>(power) << 1;
}

// The two halves of a block move by different distances: its front is 64 bits further away, and the product 32 bits
// too short.
template <std::size_t Distance>
__m128i factors()
{
    constexpr long long back = powerOfX(8 * Distance - 32), front = powerOfX(8 * Distance + 32);
    return _mm_set_epi64x(back, front);
}

__attribute__((target("pclmul"))) __m128i fold(__m128i front, __m128i factors, __m128i behind)
{
    __m128i const low = _mm_clmulepi64_si128(front, factors, 0x00);
    __m128i const high = _mm_clmulepi64_si128(front, factors, 0x11);
    return _mm_xor_si128(_mm_xor_si128(low, high), behind);
}

__m128i load(unsigned char const* data)
{
    return _mm_loadu_si128(reinterpret_cast<__m128i const*>(data));
}

// Answers the remainder of all whole rounds, and leaves the rest.
__attribute__((target("pclmul"))) std::uint32_t foldRounds(std::uint32_t value, std::span<unsigned char const>& data)
{
    __m128i lane[lanes];
    for (std::size_t i = 0; i < lanes; ++i)
        lane[i] = load(data.data() + i * blockSize);
    // zlib keeps the complement of what goes on into the data.
    lane[0] = _mm_xor_si128(lane[0], _mm_cvtsi32_si128(static_cast<int>(~value)));
    data = data.subspan(lanes * blockSize);

    __m128i const toNextRound = factors<lanes * blockSize>();
    for (; data.size() >= lanes * blockSize; data = data.subspan(lanes * blockSize)) {
        for (std::size_t i = 0; i < lanes; ++i)
            lane[i] = fold(lane[i], toNextRound, load(data.data() + i * blockSize));
    }
    __m128i const toNextBlock = factors<blockSize>();
    for (std::size_t i = 1; i < lanes; ++i)
        lane[i] = fold(lane[i - 1], toNextBlock, lane[i]);
    return crc32_z(~0U, reinterpret_cast<unsigned char const*>(&lane[lanes - 1]), blockSize);
}

} // namespace

#endif

std::uint32_t foldingCrc32(std::uint32_t value, std::span<unsigned char const> data)
{
#ifdef __x86_64__
    static bool const canFold = __builtin_cpu_supports("pclmul");
    if (canFold && data.size() >= worthIt)
        value = foldRounds(value, data);
#endif
    // Without any data zlib starts anew.
    return data.empty() ? value : crc32_z(value, data.data(), data.size());
}
