/*
 * Makes the 12 bytes that go in front of encrypted ZIP data. zucrypt_init has GenBytes mix the
 * time, the item's values and two fixed tables through MD5, then XORs random bytes of the system
 * over the result. The header is thus as unpredictable as those random bytes, whatever the mixing
 * yields.
 */
#include <Brimcore/codecs/zip_cipher.h>
#include <Brimcore/foundation/exception.h>

#include <sys/random.h>

#include <array>
#include <bit>
#include <ctime>

namespace {

constexpr unsigned int words = 12;
constexpr unsigned int rows = 8;

// Any fixed numbers do.
constexpr std::array<std::uint32_t, rows * words> makeTable(std::uint32_t value)
{
    // Xorshift steps, run at compile time. A start value of 0 would stay 0 and fill the table with
    // zeros.
    std::array<std::uint32_t, rows* words> table = {};
    for (std::uint32_t& entry : table) {
        value ^= value << 13;
        value ^= value >> 17;
        value ^= value << 5;
        entry = value;
    }
    return table;
}

constexpr auto zukys = makeTable(0x6C8E9CF5);
constexpr auto seeds = makeTable(0x2545F491);

std::array<std::uint32_t, words> makeMask(std::uint32_t dosDateTime)
{
    // Three bits each pick one of the eight rows: 0x00030040 gives rows 2 and 3. The second row is
    // read five places on, so that two equal rows don't cancel to zero.
    std::uint32_t const first = dosDateTime >> 5 & 7, second = dosDateTime >> 16 & 7;
    std::array<std::uint32_t, words> mask;
    for (unsigned int i = 0; i < words; ++i)
        mask[i] = zukys[first * words + i] ^ zukys[second * words + (i + 5) % words];
    return mask;
}

} // namespace

std::uint32_t sysGetTickCount()
{
    // Whole seconds, so two calls within one second get the same value.
    return std::time(nullptr);
}

void MkSdMat(std::uint32_t* out, std::uint32_t time, std::uint32_t crc, std::uint32_t dosDateTime,
             std::uint32_t position)
{
    for (unsigned int i = 0; i < words; ++i)
        out[i] = std::rotl(time, i) ^ std::rotl(crc, 3 * i + 1) ^ std::rotr(dosDateTime, 5 * i + 2) ^
                 std::rotl(position, 7 * i + 3) ^ seeds[i];
}

void GenBytes(std::uint8_t* out, std::uint32_t crc, std::uint32_t dosDateTime, std::uint32_t position)
{
    std::array<std::uint32_t, words> seed;
    MkSdMat(seed.data(), sysGetTickCount(), crc, dosDateTime, position);
    auto const mask = makeMask(dosDateTime);
    std::uint32_t running = seed[0];
    for (unsigned int i = 0; i < words; ++i) {
        std::array<std::uint8_t, 16> digest;
        MD5_CTX_ZU context;
        MD5Init(&context);
        MD5Update(&context, reinterpret_cast<std::uint8_t const*>(&running), sizeof(running));
        MD5Update(&context, reinterpret_cast<std::uint8_t const*>(mask.data()), sizeof(mask));
        MD5Final(digest.data(), &context);
        out[i] = digest[i];
        running = std::rotl(running, 9) + seed[(i + 1) % words];
    }
}

// The header is known plain text to whoever can guess it, and all that GenBytes uses can be guessed.
void zucrypt_init(std::uint8_t* header, std::uint32_t crc, std::uint32_t dosDateTime, std::uint32_t position)
{
    GenBytes(header, crc, dosDateTime, position);
    std::array<std::uint8_t, words> random;
    // Both an error, which is -1, and a short count throw, since random starts uninitialised.
    if (::getrandom(random.data(), random.size(), 0) != static_cast<ssize_t>(random.size()))
        throw ZuException(ZuStatus::cipherFailed);
    for (unsigned int i = 0; i < words; ++i)
        header[i] ^= random[i];
}
