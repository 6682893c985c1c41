// Shrunk data are LZW codes. Each code stands for a string, and after each one a new string enters the table: the
// string before, and the first byte of this one. When the table is full, the encoder has only those strings forgotten
// that no other one builds on, and their codes are given to new ones. It also says when the codes become longer.

#include "codecs/pulled_bits.h"

#include <Brimcore/codecs/codec_library.h>

#include <algorithm>
#include <new>
#include <optional>
#include <span>

namespace {

constexpr std::uint32_t workAreaSize = 49'481;

constexpr unsigned shortestCode = 9;
constexpr unsigned longestCode = 13;
constexpr unsigned codeCount = 1u << longestCode;
constexpr unsigned control = 256;
constexpr unsigned firstString = 257;
// Each string has one byte more than another.
constexpr unsigned longestString = codeCount - firstString + 2;

class Unshrink {
public:
    Unshrink(zu_read_func* read, zu_write_func* write, void* parameter)
        : write_(write), parameter_(parameter), input_(read, parameter)
    {
    }

    bool decodeAll();

private:
    std::optional<unsigned> nextCode();
    bool obeyControl();
    void forgetEnds();
    std::uint8_t putString(unsigned code);
    bool addString(std::uint8_t lastByte);
    void put(std::span<std::uint8_t const> string);
    void handOut();

    zu_write_func* const write_;
    void* const parameter_;
    PulledBits<8192> input_;
    unsigned codeSize_ = shortestCode;
    unsigned nextFree_ = firstString;
    unsigned previous_ = 0;
    unsigned waiting_ = 0;
    // A string without its last byte, as a code. Forgotten ones are still there: the next string may build on one.
    std::array<std::uint16_t, codeCount> prefixes_ = {};
    std::array<std::uint8_t, codeCount> lastBytes_ = {};
    std::array<bool, codeCount> isUsed_ = {};
    std::array<std::uint8_t, longestString> string_;
    std::array<std::uint8_t, 239> output_;
};
static_assert(sizeof(Unshrink) <= workAreaSize);

std::optional<unsigned> Unshrink::nextCode()
{
    if (!input_.has(codeSize_))
        return {};
    return input_.reader.take(codeSize_);
}

bool Unshrink::obeyControl()
{
    auto const order = nextCode();
    if (order == 1)
        return ++codeSize_ <= longestCode;
    if (order != 2)
        return false;
    forgetEnds();
    return true;
}

void Unshrink::forgetEnds()
{
    std::array<bool, codeCount> isPrefix = {};
    for (unsigned code = firstString; code < codeCount; ++code)
        if (isUsed_[code])
            isPrefix[prefixes_[code]] = true;
    for (unsigned code = firstString; code < codeCount; ++code)
        isUsed_[code] &= isPrefix[code];
    nextFree_ = firstString;
}

// Answers the first byte.
std::uint8_t Unshrink::putString(unsigned code)
{
    // A string that isn't there yet is the one that this very step adds. It ends with the byte that it begins with.
    bool const isNew = code >= firstString && !isUsed_[code];
    unsigned start = string_.size() - isNew;
    if (isNew)
        code = previous_;
    // Damaged data can make a string part of itself.
    for (; code >= firstString && start > 1; code = prefixes_[code])
        string_[--start] = lastBytes_[code];
    string_[--start] = code;
    if (isNew)
        string_.back() = string_[start];
    put(std::span(string_).subspan(start));
    return string_[start];
}

bool Unshrink::addString(std::uint8_t lastByte)
{
    while (nextFree_ < codeCount && isUsed_[nextFree_])
        ++nextFree_;
    if (nextFree_ == codeCount)
        return false;
    isUsed_[nextFree_] = true;
    prefixes_[nextFree_] = previous_;
    lastBytes_[nextFree_] = lastByte;
    return true;
}

void Unshrink::put(std::span<std::uint8_t const> string)
{
    while (!string.empty()) {
        std::size_t const count = std::min(string.size(), output_.size() - waiting_);
        std::copy_n(string.data(), count, &output_[waiting_]);
        waiting_ += count;
        string = string.subspan(count);
        if (waiting_ == output_.size())
            handOut();
    }
}

void Unshrink::handOut()
{
    write_(output_.data(), waiting_, parameter_);
    waiting_ = 0;
}

bool Unshrink::decodeAll()
{
    auto code = nextCode();
    if (!code)
        return true;
    previous_ = *code & 0xFF;
    putString(previous_);
    bool isGood = true;
    while (isGood && (code = nextCode())) {
        if (*code == control) {
            isGood = obeyControl();
        } else {
            isGood = addString(putString(*code));
            previous_ = *code;
        }
    }
    handOut();
    return isGood;
}

} // namespace

std::uint32_t zuGetShrunkBufferSize()
{
    return workAreaSize;
}

std::int32_t zuunshrink(zu_read_func* read, zu_write_func* write, void* workArea, void* parameter)
{
    return (new (workArea) Unshrink(read, write, parameter))->decodeAll() ? 0 : -1;
}
