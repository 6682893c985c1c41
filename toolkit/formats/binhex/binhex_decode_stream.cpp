/*
 * Turns BinHex text into the bytes it stands for, in two steps: the DecodeStream that create puts
 * in between turns characters into bytes, and read expands the repeats. The checksum runs over the
 * expanded bytes, as a caller gets them, and repeats_ and last_ carry a run over from one read to
 * the next.
 */
#include "formats/binhex/binhex_decode_stream.h"

#include "foundation/text_streams/decode_stream.h"

#include <algorithm>
#include <array>

namespace {

constexpr unsigned int textBufferSize = 4096;
constexpr unsigned int inputSize = 1024;
constexpr unsigned char repeatMark = 0x90;

// Entry i is the remainder for a high byte of i: entry 1 is 0x1021. Bits above the sixteenth pile
// up in value but are never tested, and the cast drops them.
constexpr auto crcTable = [] {
    constexpr unsigned int polynomial = 0x1021;
    std::array<unsigned short, 256> table{};
    for (unsigned int i = 0; i < table.size(); ++i) {
        unsigned int value = i << 8;
        for (int bit = 0; bit < 8; ++bit)
            value = value << 1 ^ ((value & 0x8000) ? polynomial : 0);
        table[i] = static_cast<unsigned short>(value);
    }
    return table;
}();

} // namespace

ZuPtr<BinHexDecodeStream> BinHexDecodeStream::create(ZuStream* parent)
{
    return makeObject<BinHexDecodeStream>(DecodeStream::create(parent, ZU_ENCODE_BINHEX, textBufferSize));
}

void* BinHexDecodeStream::getInterface(unsigned int id)
{
    void* const part = partOf<BinHexDecodeStream>(this, id);
    return part ? part : FilteredStream::getInterface(id);
}

// The register holds the last 16 bits of the division: each new byte enters at its low end.
unsigned short BinHexDecodeStream::computeCrc16(void const* data, unsigned int length, unsigned short crc)
{
    auto const* const bytes = static_cast<unsigned char const*>(data);
    for (unsigned int i = 0; i < length; ++i)
        crc = static_cast<unsigned short>((crc << 8 | bytes[i]) ^ crcTable[crc >> 8]);
    return crc;
}

bool BinHexDecodeStream::takeByte(unsigned char& byte)
{
    if (position_ == end_) {
        if (buffer_.size() == 0)
            buffer_.allocate(inputSize);
        position_ = 0;
        end_ = parent_->read(buffer_, buffer_.size());
        if (end_ == 0)
            return false;
    }
    byte = buffer_.bytes()[position_++];
    return true;
}

unsigned int BinHexDecodeStream::read(void* buffer, unsigned int size)
{
    if (!buffer)
        throw ZuException(ZuStatus::invalidArgument);
    openParent();
    auto* const to = static_cast<unsigned char*>(buffer);
    unsigned int count = 0;
    while (count < size) {
        if (repeats_ > 0) {
            unsigned int const part = std::min<unsigned int>(repeats_, size - count);
            std::fill_n(to + count, part, last_);
            repeats_ -= part;
            count += part;
            continue;
        }
        unsigned char byte = 0, times = 0;
        if (!takeByte(byte))
            break;
        // The mark and a count mean that the byte before comes that many times in all: 41 90 03
        // gives 41 41 41, with one written already and repeats_ = 2. A count of 0 means the mark
        // itself as a byte, so 90 00 gives 90, which can be repeated in turn.
        if (byte == repeatMark) {
            if (!takeByte(times))
                break;
            // The byte itself has come already.
            if (times > 0) {
                repeats_ = times - 1;
                continue;
            }
        }
        last_ = to[count++] = byte;
    }
    checkSum_ = computeCrc16(to, count, checkSum_);
    return count;
}

unsigned int BinHexDecodeStream::getStat(ZuStat* stat)
{
    using namespace ZuStreamState;
    return openParent().getStat(stat) & ~(writable | canSeek | segmented | shared);
}
