// Files of the Unix program compress (".Z") are LZW codes. Each code stands for a string, and after each one a new
// string enters the table: the string before, and the first byte of this one. So encoder and decoder build the same
// table, and none is stored; only the newest string can be asked for before the decoder has it. The codes grow from 9
// bits to a largest size. From then on the table stays as it is, unless a code clears it.

#include "codecs/copy_repetition.h"
#include "codecs/decoder_buffer.h"
#include "codecs/pulled_bits.h"

#include <Brimcore/codecs/codec_library.h>

#include <algorithm>
#include <memory>
#include <new>

namespace {

constexpr unsigned shortestCode = 9;
constexpr unsigned longestCode = 16;
constexpr unsigned codeCount = 1u << longestCode;
constexpr unsigned clearCode = 256;

constexpr unsigned largestOf(unsigned codeSize)
{
    return (1u << codeSize) - 1;
}

class UnixCompress {
public:
    UnixCompress(zu_read_func* read, zu_write_func* write, void* parameter)
        : write_(write), parameter_(parameter), input_(read, parameter)
    {
    }

    bool decodeAll() { return readHeader() && decodeStrings(); }

private:
    // Strings are kept in words, so that most are put out with a single store. A longer one shares all words but its
    // last with the string that ends there.
    struct String {
        static constexpr unsigned wordSize = 8;

        String withByte(unsigned code, std::uint8_t byte) const
        {
            unsigned const used = length % wordSize;
            return {(used == 0 ? 0 : lastWord) | std::uint64_t{byte} << 8 * used, std::uint16_t(length + 1),
                    std::uint16_t(used == 0 ? code : before)};
        }

        std::uint64_t lastWord;
        std::uint16_t length;
        std::uint16_t before;
    };

    bool readHeader();
    bool endGroup();
    bool decodeStrings();
    std::uint8_t* put(String string, std::uint8_t* to) const;
    std::uint8_t* handOutPieces(std::uint8_t* end);

    static constexpr unsigned pieceSize = 4096;

    zu_write_func* const write_;
    void* const parameter_;
    PulledBits<decoderBufferSize> input_;
    bool canClear_;
    unsigned largestSize_;
    unsigned codeSize_ = shortestCode;
    // Beyond this the codes have to grow.
    unsigned largestCode_ = largestOf(shortestCode);
    unsigned codesOfSize_ = 0;
    std::array<String, codeCount> strings_;
    // The rest of a piece, the longest string, and what a store writes behind it.
    std::array<std::uint8_t, pieceSize + codeCount + String::wordSize> output_;
};

bool UnixCompress::readHeader()
{
    if (!input_.has(24) || input_.reader.take(16) != 0x9D1F)
        return false;
    largestSize_ = input_.reader.take(5);
    input_.reader.drop(2);
    canClear_ = input_.reader.take(1);
    return largestSize_ >= shortestCode && largestSize_ <= longestCode;
}

// Codes come in groups of eight. What is left of one when their size changes is rubbish. False when the input ends.
bool UnixCompress::endGroup()
{
    for (; codesOfSize_ % 8 != 0; ++codesOfSize_) {
        if (!input_.has(codeSize_))
            return false;
        input_.reader.drop(codeSize_);
    }
    codesOfSize_ = 0;
    return true;
}

std::uint8_t* UnixCompress::put(String string, std::uint8_t* to) const
{
    std::uint8_t* const end = to + string.length;
    unsigned rest = (string.length - 1u) / String::wordSize * String::wordSize;
    storeWord(to + rest, string.lastWord);
    while (rest > 0) {
        string = strings_[string.before];
        rest -= String::wordSize;
        storeWord(to + rest, string.lastWord);
    }
    return end;
}

std::uint8_t* UnixCompress::handOutPieces(std::uint8_t* end)
{
    std::uint8_t* piece = output_.data();
    for (; end - piece >= pieceSize; piece += pieceSize)
        write_(piece, pieceSize, parameter_);
    return std::copy(piece, end, output_.data());
}

bool UnixCompress::decodeStrings()
{
    for (unsigned byte = 0; byte < 256; ++byte)
        strings_[byte] = {byte, 1, 0};
    if (!input_.has(codeSize_))
        return true;
    unsigned previousCode = input_.reader.take(codeSize_);
    codesOfSize_ = 1;
    if (previousCode > 255)
        return false;
    String previous = strings_[previousCode];
    std::uint8_t firstByte = previousCode;
    std::uint8_t* to = put(previous, output_.data());

    unsigned const end = 1u << largestSize_;
    unsigned next = canClear_ ? clearCode + 1 : clearCode;
    bool isGood = true;
    while (input_.has(codeSize_)) {
        if (next > largestCode_) {
            // Only files whose codes should stay at 9 bits get here with the largest size. No two programs agree on
            // how they go on.
            isGood = codeSize_ < largestSize_;
            if (!isGood || !endGroup())
                break;
            ++codeSize_;
            largestCode_ = codeSize_ == largestSize_ ? end : largestOf(codeSize_);
            continue;
        }
        unsigned const code = input_.reader.take(codeSize_);
        ++codesOfSize_;
        if (code == clearCode && canClear_) {
            if (!endGroup())
                break;
            codeSize_ = shortestCode;
            largestCode_ = largestOf(shortestCode);
            // The next code adds a string without use, as it did in the encoder.
            next = clearCode;
            continue;
        }
        if (code >= next) {
            // The string that this very step adds: it ends with the byte that it begins with.
            isGood = code == next;
            if (!isGood)
                break;
            strings_[next] = previous.withByte(previousCode, firstByte);
        }
        String const string = strings_[code];
        std::uint8_t* const start = to;
        to = put(string, to);
        firstByte = *start;
        if (next < end)
            strings_[next++] = previous.withByte(previousCode, firstByte);
        previous = string;
        previousCode = code;
        if (to - output_.data() >= pieceSize)
            to = handOutPieces(to);
    }
    if (to != output_.data())
        write_(output_.data(), to - output_.data(), parameter_);
    return isGood;
}

} // namespace

std::int32_t zextract(zu_read_func* read, zu_write_func* write, void* parameter, std::uint32_t)
{
    std::unique_ptr<UnixCompress> const decoder(new (std::nothrow) UnixCompress(read, write, parameter));
    return decoder && decoder->decodeAll() ? 0 : -1;
}
