/*
 * Reads the one file in a BinHex text and checks it. readItem looks for the marker line and the
 * colon, decodes the header behind them and keeps headerSize_ and dataSize_ for later. newDecoder
 * gives a decoder that stands at the data fork, extractStream limits it to that fork, and
 * extractVerify reads the checksum behind it. These last two share one decoder, so the data must
 * be read to their end before the checksum.
 */
#include "formats/binhex/binhex_extract_archive.h"

#include "foundation/streams/extract_item_stream.h"
#include "foundation/streams/sub_stream.h"
#include "foundation/values/byte_order.h"

#include <array>
#include <string_view>

namespace {

constexpr unsigned int wrongHeaderSum = 1401, noHeader = 1402;
constexpr unsigned int lineBufferSize = 4096;

// Reads the stored checksum of what the stream has given since its last reset, and compares.
bool isCheckSumRight(BinHexDecodeStream& data)
{
    constexpr unsigned char zeros[2] = {};
    // The checksum is taken before the stored bytes are read, because reading them changes it.
    unsigned short const expected = BinHexDecodeStream::computeCrc16(zeros, sizeof zeros, data.getCheckSum());
    unsigned char stored[2];
    return readFully(&data, stored, sizeof stored) == sizeof stored && loadBigEndian(stored) == expected;
}

} // namespace

bool BinHexExtractArchive::locateHeader(LineStream& lines)
{
    constexpr std::string_view mark = "(This file must be converted with BinHex 4.0)";
    std::array<char, 100> piece;
    std::string_view line;
    do {
        line = {piece.data(), lines.read(piece.data(), piece.size())};
        if (line.empty())
            return false;
    } while (!line.starts_with(mark) && !line.ends_with(mark));
    // The line stream stands behind the colon afterwards, and readItem stores that position for
    // the item.
    char character = 0;
    while (character != ':') {
        if (lines.read(&character, 1) == 0)
            return false;
    }
    return true;
}

bool BinHexExtractArchive::readHeader(BinHexDecodeStream& data, BaseArchiveItem& item)
{
    // Behind the name: the version, type, creator and flags, and the sizes of both forks.
    constexpr unsigned int fixedSize = 19, dataSizeAt = 11, checkSumSize = 2;
    std::array<unsigned char, 256 + fixedSize> header;
    if (data.read(header.data(), 1) != 1)
        return false;
    unsigned int const nameSize = header[0];
    // The name and the fixed fields overwrite the length byte, so the name begins at index 0. With
    // a name of 5 bytes the size of the data fork stands at 5 + 11 = 16.
    if (readFully(&data, header.data(), nameSize + fixedSize) != nameSize + fixedSize)
        return false;
    if (!isCheckSumRight(data))
        throw ZuException(wrongHeaderSum);
    // Counted in decoded bytes, for newDecoder to skip: a name of 5 bytes gives 1 + 5 + 19 + 2 =
    // 27.
    headerSize_ = 1 + nameSize + fixedSize + checkSumSize;
    dataSize_ = loadBigEndian<std::uint32_t>(header.data() + nameSize + dataSizeAt);
    std::string_view const name(reinterpret_cast<char const*>(header.data()), nameSize);
    item.setName(ZuString(name.data(), name.substr(0, name.find('\0')).size(), 0));
    item.setSize(dataSize_);
    return true;
}

unsigned int BinHexExtractArchive::readItem(ZuStream* archive, BaseArchiveItem& item)
{
    ZuPtr<LineStream> const lines = LineStream::create(archive, LineStream::skipsEmptyLines, lineBufferSize);
    if (!locateHeader(*lines))
        return noHeader;
    ZuStat stat;
    archive->getStat(&stat);
    item.setDate(stat.getModifyDate(), ZU_DATE_MODIFY);
    item.setCompressSize(stat.knows(ZuStatField::size) ? stat.getSize() : 0);
    item.setStreamPosition(lines->tell(), archive->getSegment(), 0);
    ZuPtr<BinHexDecodeStream> const data = BinHexDecodeStream::create(lines);
    if (!readHeader(*data, item))
        return noHeader;
    if (archiveFlags_ & ZuArchiveFlag::sequential)
        passed_ = data;
    return 0;
}

ZuPtr<ZuStream> BinHexExtractArchive::newDecoder(ZuStream* stored)
{
    ZuPtr<BinHexDecodeStream> data = std::move(passed_);
    if (!data) {
        data = BinHexDecodeStream::create(stored);
        // A new decoder begins at the length byte of the name again.
        zuStreamCopyTo(data, nullptr, headerSize_);
    }
    // What has been read so far belongs to the header, which has a checksum of its own.
    data->resetCheckSum();
    return data;
}

// The decoder is also handed over as a held stream, which is how extractVerify finds it again.
ZuPtr<ZuStream> BinHexExtractArchive::extractStream(ZuArchiveContext* context, ZuArchiveItem* item, unsigned int flags)
{
    ZuPtr<ZuStream> const stream = SingleItemReader::extractStream(context, item, flags);
    auto* const data = interfaceOf<BinHexDecodeStream>(static_cast<ZuStream*>(stream));
    if (!data)
        return stream;
    // The checksum of the data stands behind them.
    return ExtractArchiveItemStream::create(SubStream::create(data, dataSize_), item, flags, data, nullptr, nullptr);
}

unsigned long long BinHexExtractArchive::extractVerify(ZuArchiveContext* context, ZuArchiveItem* item, ZuStream* source,
                                                       ZuStream* target)
{
    auto* const itemStream = interfaceOf<ExtractArchiveItemStream>(source);
    auto* const data = interfaceOf<BinHexDecodeStream>(itemStream ? itemStream->getFirstHeldStream() : nullptr);
    if (!item || !data)
        throw ZuException(ZuStatus::invalidArgument);
    unsigned long long const written = SingleItemReader::extractVerify(context, item, source, target);
    // Whoever wants no data has still to get past them.
    zuStreamCopyTo(source, nullptr, zuCopyAll);
    // A wrong or missing checksum isn't thrown here but told to the context as a result.
    unsigned int const result = isCheckSumRight(*data) ? 0 : +ZuStatus::wrongCheckValue;
    if (ArchiveContext* const own = ownContext(context))
        own->notifyProgressResult(this, item, ZU_PROGRESS_CHECK_SUM, nullptr, result);
    return written;
}
