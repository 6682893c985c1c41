#include "formats/arj/arj_extract.h"
#include "formats/entry_chain_reader.h"
#include "formats/huffman_blocks.h"
#include "foundation/files/multi_stream.h"

#include <Brimcore/codecs/zip_cipher.h>

namespace {

constexpr unsigned int furthestRepetition = 26'624;

// How many bits a number has is told by the ones in front of it, up to a zero or the largest size.
unsigned takeNumber(HighBits& bits, unsigned size, unsigned largestSize)
{
    unsigned value = 0;
    for (; size < largestSize && bits.take(1) != 0; ++size)
        value += 1 << size;
    return value + bits.take(size);
}

// The method for those in a hurry, which does without tables.
void decodeFast(HighBitInput& input, RepetitionWindow& window, unsigned long long wanted)
{
    std::uint8_t* next = window.next();
    std::uint8_t const* const end = next + std::min<unsigned long long>(wanted, window.blockEnd() - next);
    while (next < end) {
        input.fill();
        unsigned const length = takeNumber(input.bits, 0, 7);
        if (length == 0) {
            *next++ = input.bits.take(8);
            continue;
        }
        unsigned const distance = takeNumber(input.bits, 9, 13) + 1;
        copyRepetition(next, next - distance, distance, length + 2);
        next += length + 2;
    }
    window.advanceTo(next);
}

} // namespace

unsigned int ArjExtract::extract(ZuArchiveItem* item, ZuStream* in, ZuStream* out)
{
    if (!item || !in)
        throw ZuException(ZuStatus::invalidArgument);
    // A part that was cut short must not go on with the next volume's headers.
    MultiStream::StayInSegment const stay(interfaceOf<MultiStream>(in));
    unsigned int const firstSegment = item->getStreamSegment(0);
    unsigned int segment = firstSegment;
    in->seek(item->getStreamOffset(0), ZU_SEEK_BEGIN, segment);
    ArjHeader before;
    try {
        while (readHeader(in)) {
            bool const isNext =
                segment == firstSegment ? !(header_.flags & ArjHeader::continuation) : header_.goesOnWith(before);
            if (!isNext)
                return ZuStatus::missingSegment;
            // A hard link whose file isn't in the archive.
            if (!header_.linkedFile.empty())
                return ZuStatus::missingData;
            // Symbolic links and devices have no data, nor have the labels of disks and chapters.
            if (header_.fileType > ArjHeader::folder)
                throw ZuException(ZuStatus::notImplemented);
            decodePart(in, out);
            if (header_.checkSum != ~runningCheckSum_)
                return ZuStatus::wrongCheckValue;
            if (!(header_.flags & ArjHeader::continued))
                return 0;
            before = header_;
            openVolume(in, ++segment);
        }
    } catch (ZuException const& failure) {
        if (failure.getStatus() != EntryChainStatus::damagedHeader)
            throw;
    }
    return ZuStatus::wrongCheckValue;
}

void ArjExtract::decodePart(ZuStream* in, ZuStream* out)
{
    runningCheckSum_ = ~0U;
    switch (header_.method) {
    case 0:
        return copyStored(in, out);
    case 1:
    case 2:
    case 3: {
        HuffmanBlocks blocks(in, header_.compressSize, {17, 5, furthestRepetition});
        return decodeWith([&](RepetitionWindow& window, unsigned int wanted) { blocks.decode(window, wanted); }, out);
    }
    case 4: {
        HighBitInput input(in, header_.compressSize);
        return decodeWith([&](RepetitionWindow& window, unsigned int wanted) { decodeFast(input, window, wanted); },
                          out);
    }
    }
}

template <class Decode>
void ArjExtract::decodeWith(Decode decode, ZuStream* out)
{
    auto const window = newRepetitionWindow(0);
    unsigned long long left = header_.size;
    // The last repetition comes out whole.
    while (left > 0 || window->hasOutput()) {
        if (!window->hasOutput())
            decode(*window, left);
        auto const data = window->take();
        putOut(data, out);
        left -= std::min<unsigned long long>(left, data.size());
    }
}

void ArjExtract::copyStored(ZuStream* in, ZuStream* out)
{
    std::array<unsigned char, 32 * 1024> buffer;
    for (unsigned int left = header_.compressSize; left > 0;) {
        unsigned int const count = in->read(buffer.data(), std::min<unsigned int>(left, buffer.size()));
        // What is missing shows in the checksum.
        if (count == 0)
            return;
        putOut(std::span(buffer).first(count), out);
        left -= count;
    }
}

void ArjExtract::putOut(std::span<unsigned char const> data, ZuStream* out)
{
    runningCheckSum_ = zucrc32(data.data(), data.size(), runningCheckSum_);
    if (out && out->write(data.data(), data.size()) < data.size())
        throw ZuException(ZuStatus::shortWrite);
}
