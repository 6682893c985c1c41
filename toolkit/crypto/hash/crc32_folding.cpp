// A CRC is the remainder of the data, read as one long polynomial, by another one. Data stay the same modulo that one
// when their front is moved back by n bits and multiplied by x^n modulo it. So eight blocks of 16 bytes fold onto the
// eight behind them, until there is one block left. Its remainder takes two more such steps, which leave 64 bits, and a
// division: by the quotient of x^64, as one divides by a number that is known before.
//
// The bits of each byte stand in the order of their powers, the highest first. A product of two such numbers is one bit
// too far down, which the factors make good.

#include "crypto/hash/crc32_folding.h"

#include <utility>
#include <zlib.h>

#ifdef __x86_64__

#include <immintrin.h>

namespace {

constexpr std::size_t blockSize = sizeof(__m128i);
// A fold waits for the one before it in its lane. With fewer of them the processor would wait, too.
constexpr std::size_t lanes = 8;

// The polynomial of CRC-32, lowest power in the highest bit, without its highest power.
constexpr std::uint32_t divisor = 0xEDB88320;

constexpr std::uint32_t timesX(std::uint32_t value)
{
    return value >> 1 ^ (value & 1 ? divisor : 0);
}

constexpr long long powerOfX(unsigned int exponent)
{
    std::uint32_t power = 0x80000000;
    for (; exponent != 0; --exponent)
        power = timesX(power);
    return power;
}

// The quotient of x^64 and the divisor.
constexpr long long quotient()
{
    long long result = 0;
    std::uint32_t rest = 1;
    for (int bit = 0; bit <= 32; ++bit, rest = timesX(rest))
        result |= static_cast<long long>(rest & 1) << bit;
    return result;
}

template <std::size_t Distance>
__m128i factors()
{
    constexpr long long back = powerOfX(8 * Distance - 32) << 1, front = powerOfX(8 * Distance + 32) << 1;
    return _mm_set_epi64x(back, front);
}

__attribute__((target("avx,pclmul"))) __m128i fold(__m128i front, __m128i factors, __m128i behind)
{
    __m128i const low = _mm_clmulepi64_si128(front, factors, 0x00);
    __m128i const high = _mm_clmulepi64_si128(front, factors, 0x11);
    return _mm_xor_si128(_mm_xor_si128(low, high), behind);
}

__m128i load(unsigned char const* data)
{
    return _mm_loadu_si128(reinterpret_cast<__m128i const*>(data));
}

__attribute__((target("avx,pclmul"))) std::uint32_t remainder(__m128i block)
{
    constexpr long long lowHalf = 0xFFFFFFFF;
    constexpr long long x64 = powerOfX(63) << 32, x96 = powerOfX(95) << 32;
    constexpr long long wholeDivisor = static_cast<long long>(divisor) << 1 | 1, inverse = quotient();

    // The data count as if 32 zeros followed them. The front half of the block moves onto what is behind it, which
    // leaves 96 bits, and the front of these likewise.
    __m128i const toTheEnd = _mm_set_epi64x(x64, x96);
    __m128i rest =
        _mm_xor_si128(_mm_clmulepi64_si128(block, toTheEnd, 0x00), _mm_slli_si128(_mm_srli_si128(block, 8), 4));
    rest = _mm_xor_si128(_mm_clmulepi64_si128(rest, toTheEnd, 0x10), rest);
    long long const last = _mm_cvtsi128_si64(_mm_srli_si128(rest, 8));

    __m128i const division = _mm_set_epi64x(wholeDivisor, inverse);
    __m128i const times = _mm_clmulepi64_si128(_mm_cvtsi64_si128(last & lowHalf), division, 0x00);
    __m128i const multiple =
        _mm_clmulepi64_si128(_mm_cvtsi64_si128(_mm_cvtsi128_si64(times) & lowHalf), division, 0x10);
    return static_cast<std::uint64_t>(last ^ _mm_cvtsi128_si64(multiple)) >> 32;
}

// Takes all whole blocks off the front of the data.
__attribute__((target("avx,pclmul"))) std::uint32_t foldBlocks(std::uint32_t value,
                                                               std::span<unsigned char const>& data)
{
    constexpr std::size_t roundSize = lanes * blockSize;

    auto const take = [&](std::size_t size) { return std::exchange(data, data.subspan(size)).data(); };
    __m128i const toNextBlock = factors<blockSize>(), toNextRound = factors<roundSize>();
    // zlib keeps the complement of what goes on into the data.
    __m128i const before = _mm_cvtsi32_si128(static_cast<int>(~value));
    __m128i block;
    if (data.size() < roundSize) {
        block = _mm_xor_si128(load(take(blockSize)), before);
    } else {
        __m128i lane[lanes];
        unsigned char const* from = take(roundSize);
        for (std::size_t i = 0; i < lanes; ++i)
            lane[i] = load(from + i * blockSize);
        lane[0] = _mm_xor_si128(lane[0], before);
        while (data.size() >= roundSize) {
            from = take(roundSize);
            for (std::size_t i = 0; i < lanes; ++i)
                lane[i] = fold(lane[i], toNextRound, load(from + i * blockSize));
        }
        for (std::size_t i = 1; i < lanes; ++i)
            lane[i] = fold(lane[i - 1], toNextBlock, lane[i]);
        block = lane[lanes - 1];
    }
    while (data.size() >= blockSize)
        block = fold(block, toNextBlock, load(take(blockSize)));
    return ~remainder(block);
}

} // namespace

#endif

std::uint32_t foldingCrc32(std::uint32_t value, std::span<unsigned char const> data)
{
#ifdef __x86_64__
    static bool const canFold = __builtin_cpu_supports("avx") && __builtin_cpu_supports("pclmul");
    if (canFold && data.size() >= blockSize)
        value = foldBlocks(value, data);
#endif
    // Without any data zlib starts anew.
    return data.empty() ? value : crc32_z(value, data.data(), data.size());
}
