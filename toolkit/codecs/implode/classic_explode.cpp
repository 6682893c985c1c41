// Imploded data begin with two or three codes: for literals, unless these are plain bytes, for lengths and for the
// upper parts of distances. Behind them stand bits: 1 and a literal, or 0 and the distance and length of a repetition.
// Nothing marks the end; the data just stop.

#include "codecs/implode/shannon_fano_code.h"
#include "codecs/output_window.h"
#include "codecs/pulled_bits.h"

#include <Brimcore/codecs/codec_library.h>

#include <new>

namespace {

constexpr std::uint32_t workAreaSize = 30'362;
constexpr std::uint32_t unreadableCodes = 5;

constexpr unsigned largestDictionary = 8192;
constexpr unsigned longestRepetition = 321;
// Behind this length eight more bits follow, which are added to it.
constexpr unsigned longLength = 63;

class ClassicExplode {
public:
    ClassicExplode(zu_read_func* read, zu_write_func* write, void* parameter, std::uint16_t flags)
        : write_(write), parameter_(parameter), hasLiteralCode_(flags & 4), distanceBits_(flags & 2 ? 7 : 6),
          input_(read, parameter), window_(flags & 2 ? largestDictionary : largestDictionary / 2)
    {
    }

    std::uint32_t decodeAll();

private:
    template <unsigned symbolCount>
    bool readCode(ShannonFanoCode<symbolCount>& code);
    void handOut();
    template <bool hasLiteralCode>
    void decodeSymbols();
    template <bool hasLiteralCode>
    bool decodeBlock();

    zu_write_func* const write_;
    void* const parameter_;
    bool const hasLiteralCode_;
    unsigned const distanceBits_;
    PulledBits<8192> input_;
    ShannonFanoCode<256> literals_;
    ShannonFanoCode<64> lengths_;
    ShannonFanoCode<64> distances_;
    OutputWindow<2 * largestDictionary, longestRepetition> window_;
};
static_assert(sizeof(ClassicExplode) <= workAreaSize);

// The sizes come as runs: each byte tells how many symbols have codes of which size.
template <unsigned symbolCount>
bool ClassicExplode::readCode(ShannonFanoCode<symbolCount>& code)
{
    if (!input_.has(8))
        return false;
    unsigned const runCount = input_.reader.take(8) + 1;
    if (runCount > symbolCount)
        return false;
    std::array<std::uint8_t, symbolCount> sizes;
    unsigned known = 0;
    for (unsigned i = 0; i < runCount; ++i) {
        if (!input_.has(8))
            return false;
        unsigned const size = input_.reader.take(4) + 1;
        unsigned const count = input_.reader.take(4) + 1;
        if (known == symbolCount)
            continue;
        if (count > symbolCount - known)
            return false;
        std::fill_n(&sizes[known], count, size);
        known += count;
    }
    if (known < symbolCount)
        return false;
    code = ShannonFanoCode<symbolCount>(sizes);
    return true;
}

void ClassicExplode::handOut()
{
    auto const output = window_.take();
    write_(output.data(), output.size(), parameter_);
}

// Answers false at the end of the data. A symbol counts only when all its bits are there.
template <bool hasLiteralCode>
bool ClassicExplode::decodeBlock()
{
    constexpr unsigned shortestRepetition = hasLiteralCode ? 3 : 2;
    std::uint8_t* next = window_.next();
    std::uint8_t const* const blockEnd = window_.blockEnd();
    bool isOver = false;
    while (next < blockEnd) {
        input_.fill();
        std::uint64_t bits = input_.reader.bits;
        unsigned size = 0;
        auto const take = [&](unsigned count) {
            unsigned const value = bits & ((1u << count) - 1);
            bits >>= count;
            size += count;
            return value;
        };
        auto const decode = [&](auto const& code) {
            auto const match = code.find(bits);
            take(match.size);
            return match.symbol;
        };
        if (take(1)) {
            std::uint8_t const literal = hasLiteralCode ? decode(literals_) : take(8);
            isOver = size > input_.reader.count;
            if (isOver)
                break;
            *next++ = literal;
        } else {
            unsigned distance = take(distanceBits_) + 1;
            distance += decode(distances_) << distanceBits_;
            unsigned length = decode(lengths_);
            if (length == longLength)
                length += take(8);
            length += shortestRepetition;
            isOver = size > input_.reader.count;
            if (isOver)
                break;
            copyRepetition(next, next - distance, distance, length);
            next += length;
        }
        input_.reader.drop(size);
    }
    window_.advanceTo(next);
    return !isOver;
}

template <bool hasLiteralCode>
void ClassicExplode::decodeSymbols()
{
    while (decodeBlock<hasLiteralCode>())
        handOut();
    handOut();
}

std::uint32_t ClassicExplode::decodeAll()
{
    if ((hasLiteralCode_ && !readCode(literals_)) || !readCode(lengths_) || !readCode(distances_))
        return unreadableCodes;
    if (hasLiteralCode_)
        decodeSymbols<true>();
    else
        decodeSymbols<false>();
    return 0;
}

} // namespace

std::uint32_t zuGetExplBufferSize()
{
    return workAreaSize;
}

std::uint32_t zuexpl(zu_read_func* read, zu_write_func* write, void* workArea, void* parameter, std::uint16_t flags)
{
    return (new (workArea) ClassicExplode(read, write, parameter, flags))->decodeAll();
}
