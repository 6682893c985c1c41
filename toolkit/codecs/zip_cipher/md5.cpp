/*
 * Computes MD5 digests of data that come in pieces of any size. MD5Init sets the start state,
 * MD5Update collects bytes in the context's buffer and runs transform on each full 64 of them, and
 * MD5Final pads the rest, gives out 16 bytes and wipes the context. The bit count also tells how
 * full the buffer is. A wiped context needs MD5Init before it is used again.
 */
#include <Brimcore/codecs/zip_cipher.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

namespace {

constexpr std::array<std::uint32_t, 64> constants = {
    0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501,
    0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821,
    0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8,
    0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a,
    0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
    0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665,
    0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
    0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391};

constexpr int rotations[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

void transform(std::uint32_t* state, std::uint8_t const* block)
{
    std::array<std::uint32_t, 16> words;
    // Takes the words in host byte order, which is what MD5 wants on a little-endian machine. The
    // copy also spares block any alignment.
    std::memcpy(words.data(), block, sizeof(words));
    auto [a, b, c, d] = std::array{state[0], state[1], state[2], state[3]};
    for (unsigned int i = 0; i < 64; ++i) {
        std::uint32_t mixed = 0;
        unsigned int word = 0;
        switch (i / 16) {
        case 0:
            mixed = (b & c) | (~b & d);
            word = i;
            break;
        case 1:
            mixed = (b & d) | (c & ~d);
            // i runs on from 16 here, but multiples of 16 drop out in word % 16: 16 and 17 give
            // words 1 and 6.
            word = 5 * i + 1;
            break;
        case 2:
            mixed = b ^ c ^ d;
            word = 3 * i + 5;
            break;
        default:
            mixed = c ^ (b | ~d);
            word = 7 * i;
        }
        std::uint32_t const sum = a + mixed + constants[i] + words[word % 16];
        a = d;
        d = c;
        c = b;
        b += std::rotl(sum, rotations[i / 16][i % 4]);
    }
    // Without adding the old state, the 64 steps could be run backwards.
    state[0] += a;
    state[1] += b;
    state[2] += c;
    state[3] += d;
}

std::uint64_t bitCount(MD5_CTX_ZU const& context)
{
    return static_cast<std::uint64_t>(context.count[1]) << 32 | context.count[0];
}

} // namespace

void MD5Init(MD5_CTX_ZU* context)
{
    *context = {{0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476}, {}, {}};
}

void MD5Update(MD5_CTX_ZU* context, std::uint8_t const* data, std::uint32_t size)
{
    std::uint64_t const bits = bitCount(*context);
    std::uint32_t used = bits / 8 % 64;
    std::uint64_t const newBits = bits + std::uint64_t{size} * 8;
    context->count[0] = static_cast<std::uint32_t>(newBits);
    context->count[1] = static_cast<std::uint32_t>(newBits >> 32);
    while (size > 0) {
        // With 60 bytes waiting, 10 new ones go as 4, which complete a block, and 6, which stay.
        std::uint32_t const piece = std::min(size, 64 - used);
        std::memcpy(context->buffer + used, data, piece);
        data += piece;
        size -= piece;
        used = (used + piece) % 64;
        if (used == 0)
            transform(context->state, context->buffer);
    }
}

void MD5Final(std::uint8_t* digest, MD5_CTX_ZU* context)
{
    // Read before the padding is added, which MD5Update counts as well.
    std::uint64_t const bits = bitCount(*context);
    std::uint32_t const used = bits / 8 % 64;
    std::array<std::uint8_t, 72> padding = {0x80};
    // Leaves room for the 8 bytes of the length at the end of a block: 55 used bytes take 1 of
    // padding, 56 take 64, and 64 + 8 is all that padding holds.
    std::uint32_t const length = (used < 56 ? 56 : 120) - used;
    std::memcpy(padding.data() + length, &bits, sizeof(bits));
    MD5Update(context, padding.data(), length + sizeof(bits));
    std::memcpy(digest, context->state, 16);
    ::explicit_bzero(context, sizeof(*context));
}
