/*
 * Reads and writes the header and trailer around the deflated data of a gzip member, and keeps
 * their fields as properties of the item. Reading takes the fixed 10 bytes, then the optional
 * fields, and with a known file size also the trailer at the file's end. When writing, writeHeader
 * notes where the data begin and writeTrailer derives the compressed size from that, so size and
 * checksum have to be set between the two calls. usageMask_ tells which of these values are known.
 */
#include "formats/gzip/gzip_archive_item.h"

#include "archive/tree/archive_folder.h"
#include "formats/packed_file.h"
#include "foundation/values/record_fields.h"

#include <Brimcore/archive/options/item_options.h>

#include <array>
#include <string>
#include <vector>

namespace {

constexpr unsigned char firstMark = 0x1F, secondMark = 0x8B;
constexpr unsigned int headerSize = 10;
constexpr unsigned int trailerSize = 8;
constexpr unsigned int longestName = 1024;

constexpr std::wstring_view extensions[] = {L"gz", L"gzip"};
constexpr std::wstring_view tarExtensions[] = {L"tgz"};

void writeAll(ZuStream* stream, void const* data, unsigned int size)
{
    if (stream->write(data, size) < size)
        throw ZuException(ZuStatus::shortWrite);
}

void require(ZuStream* stream)
{
    if (!stream)
        throw ZuException(ZuStatus::invalidArgument);
}

} // namespace

// The fields this class adds are copied one by one. A new field has to be added here too, or the
// copy keeps its default.
ZuPtr<GZipArchiveItem> GZipArchiveItem::create(GZipArchiveItem const& other)
{
    ZuPtr<GZipArchiveItem> const item = create();
    item->copy(other);
    item->checkSum_ = other.checkSum_;
    item->headerFlags_ = other.headerFlags_;
    item->system_ = other.system_;
    item->extraFlags_ = other.extraFlags_;
    item->extraField_ = other.extraField_;
    item->usageMask_ = other.usageMask_;
    return item;
}

void* GZipArchiveItem::getInterface(unsigned int id)
{
    void* const part = partOf<GZipArchiveItem>(this, id);
    return part ? part : BaseArchiveItem::getInterface(id);
}

unsigned int GZipArchiveItem::readHeader(ZuStream* stream, unsigned int codePage, bool withStat)
{
    require(stream);
    ZuStat const file =
        withStat ? describePackedFile(stream, {extensions, tarExtensions}) : ZuStat(L"data", ZuStatField::name);
    if (file.knows(ZuStatField::attributes))
        setAttributes(file.getAttributes());

    std::array<unsigned char, headerSize> header;
    if (readFully(stream, header.data(), headerSize) < headerSize || header[0] != firstMark || header[1] != secondMark)
        return GZipStatus::damagedHeader;
    if (header[2] != ZU_METHOD_DEFLATE)
        return GZipStatus::unknownMethod;
    // The three bytes checked above are left out. The other seven are flags (1), time (4), extra
    // flags (1) and system (1), taken in this order.
    FieldReader fields(header.data() + 3, headerSize - 3, GZipStatus::damagedHeader);
    headerFlags_ = fields.take<unsigned char>();
    // As a signed number, a time from 2^31 on is negative. Like 0, which means that no time is
    // stored, it gives way to the file's date.
    int const seconds = fields.take<std::uint32_t>();
    modifyDate_ = seconds > 0 ? ZuDate(seconds) : file.getModifyDate();
    extraFlags_ = fields.take<unsigned char>();
    system_ = fields.take<unsigned char>();
    if (!readOptionalFields(stream, codePage))
        return GZipStatus::damagedHeader;
    // A member is a file, whatever its name says.
    while (name_.endsWith(L'/'))
        name_.truncate(name_.length() - 1);
    // A name made only of slashes is empty by now, so the file's name, or "data" without withStat,
    // steps in.
    if (ArchiveFolder::namesNothing(name_))
        name_ = file.getName();

    setStreamPosition(stream->tell(), stream->getSegment(), 0);
    // The header tells none of these three, so they count as unknown until their setters mark them
    // again.
    usageMask_ &= ~(ZuItemField::checkSum | ZuItemField::compressSize | ZuStatField::size);
    // The comparison keeps the subtraction from wrapping below 0. With 1000 bytes in the file and
    // data from 20 on, 972 are compressed data; further members, if there are some, are counted
    // in.
    if (file.knows(ZuStatField::size) && file.getSize() >= streamOffset_ + trailerSize) {
        setCompressSize(file.getSize() - streamOffset_ - trailerSize);
        readTrailer(stream);
    }
    return 0;
}

// The fields have no marks of their own: only the flags tell which exist, and they have to be read
// in this order. The comment and the header's check value are read just to get behind them; the
// check value isn't compared.
bool GZipArchiveItem::readOptionalFields(ZuStream* stream, unsigned int codePage)
{
    if (headerFlags_ & hasExtra) {
        unsigned char length[2];
        if (readFully(stream, length, 2) < 2)
            return false;
        auto const size = loadLittleEndian<std::uint16_t>(length);
        if (size != 0 && readFully(stream, extraField_.allocate(size), size) < size)
            return false;
    }
    if ((headerFlags_ & hasName) && !readString(stream, name_, longestName, codePage))
        return false;
    ZuString comment;
    if ((headerFlags_ & hasComment) && !readString(stream, comment, 0, codePage))
        return false;
    unsigned char check[2];
    return !(headerFlags_ & hasCheck) || readFully(stream, check, 2) == 2;
}

// A file's last 8 bytes are those of its last member, whose size is stored modulo 4 GiB. So they count only where they
// fit the compressed size: deflate makes nothing larger by more than some bytes.
void GZipArchiveItem::readTrailer(ZuStream* stream)
{
    constexpr unsigned long long smallestMember = 11;

    if (compressSize_ == 0 || !(stream->getStat(nullptr) & ZuStreamState::canSeek))
        return;
    std::array<unsigned char, trailerSize> trailer;
    // The data are skipped, not decoded, so this needs a stream that can seek.
    stream->seek(-static_cast<int>(trailerSize), ZU_SEEK_END);
    if (readFully(stream, trailer.data(), trailerSize) == trailerSize) {
        FieldReader fields(trailer.data(), trailerSize, GZipStatus::damagedHeader);
        unsigned int const checkSum = fields.take<std::uint32_t>();
        unsigned long long const size = fields.take<std::uint32_t>();
        // Sizes are 64 bits wide here, so the product can't overflow. For a stored size of 1000,
        // up to 1020 compressed bytes fit. Data of 5 GiB store 1 GiB, and if they are packed to 3
        // GiB, the trailer is ignored.
        if (compressSize_ < smallestMember || compressSize_ <= size * 102 / 100) {
            setSize(size);
            setCheckSum(checkSum);
        }
    }
    // Decoding starts where readHeader leaves the stream, so it has to return to the data even
    // when the trailer wasn't used.
    stream->seek(streamOffset_, ZU_SEEK_BEGIN);
}

bool GZipArchiveItem::readString(ZuStream* stream, ZuString& out, unsigned int maxBytes, unsigned int codePage)
{
    require(stream);
    std::string text;
    for (char next = 0;;) {
        // Single bytes, because the length is unknown and nothing behind the zero may be consumed.
        if (stream->read(&next, 1) != 1)
            return false;
        if (next == 0)
            break;
        // Bytes beyond the limit are still read, or the next field would begin in the middle of
        // the text. A limit of 0 drops the whole text.
        if (text.size() < maxBytes)
            text += next;
    }
    out.append(text.c_str(), text.size(), codePage);
    return true;
}

void GZipArchiveItem::writeHeader(ZuStream* stream, unsigned int codePage)
{
    constexpr unsigned int longestExtraField = 0xFFFF;

    require(stream);
    ZuBuffer name;
    unsigned int nameLength = 0;
    if (!name_.empty())
        name_.convertToMultiByte(name, &nameLength, codePage);
    // The length field has 16 bits, so a longer extra field is cut.
    unsigned int const extraSize = std::min(extraField_.size(), longestExtraField);
    // Fields of the header that was read, and that aren't written.
    headerFlags_ &= ~(hasCheck | hasComment | hasExtra | hasName);
    // A flag may stand only for a field written below, or a reader would take the first data bytes
    // for it. The text and encrypted flags are left as they were.
    headerFlags_ |= (extraSize != 0 ? hasExtra : 0) | (nameLength != 0 ? hasName : 0);

    // Room for both optional fields, of which fields.used() counts what was really put. A name of
    // 5 bytes without an extra field takes 16 of 18 bytes.
    std::vector<unsigned char> header(headerSize + 2 + extraSize + nameLength + 1);
    FieldWriter fields(header.data());
    for (unsigned char const byte :
         {firstMark, secondMark, static_cast<unsigned char>(ZU_METHOD_DEFLATE), headerFlags_})
        fields.put(byte);
    fields.put<std::uint32_t>(modifyDate_.getStdTime());
    fields.put(extraFlags_);
    fields.put(system_);
    if (extraSize != 0) {
        fields.put<std::uint16_t>(extraSize);
        fields.put(extraField_.span().first(extraSize));
    }
    if (nameLength != 0) {
        fields.put(name.span().first(nameLength));
        fields.put<unsigned char>(0);
    }
    writeAll(stream, header.data(), fields.used());
    // writeTrailer measures the compressed size from here.
    setStreamPosition(stream->tell(), stream->getSegment(), 0);
}

void GZipArchiveItem::writeTrailer(ZuStream* stream)
{
    require(stream);
    // Nothing but this member's data may have been written since writeHeader, as all of it counts.
    setCompressSize(stream->tell() - streamOffset_);
    std::array<unsigned char, trailerSize> trailer;
    FieldWriter fields(trailer.data());
    fields.put<std::uint32_t>(checkSum_);
    // Only the low 32 bits are stored, as the format wants: 5 GiB become 1 GiB.
    fields.put<std::uint32_t>(size_);
    writeAll(stream, trailer.data(), trailerSize);
}

void GZipArchiveItem::setCheckSum(unsigned int checkSum)
{
    checkSum_ = checkSum;
    usageMask_ |= ZuItemField::checkSum;
}

ZU_COMPRESS_METHOD GZipArchiveItem::getCompressMethodID()
{
    return ZU_METHOD_DEFLATE;
}

unsigned int GZipArchiveItem::getFlags()
{
    // Both bits are worked out from the header's flags on each call, so a header just read shows
    // without touching flags_.
    return flags_ | (headerFlags_ & isText ? ZuItemFlag::text : 0) |
           (headerFlags_ & isEncrypted ? ZuItemFlag::encrypted : 0);
}

void GZipArchiveItem::setCompressSize(unsigned long long size)
{
    compressSize_ = size;
    usageMask_ |= ZuItemField::compressSize;
}

unsigned int GZipArchiveItem::setFlags(unsigned int bits, unsigned int mask)
{
    // A bit in bits is set, even if mask lacks it; one that stands only in mask is cleared; the
    // rest stay. Keeping the header's flags in step lets writeHeader store the change.
    auto const follow = [&](unsigned int itemFlag, Flag headerFlag) {
        if (bits & itemFlag)
            headerFlags_ |= headerFlag;
        else if (mask & itemFlag)
            headerFlags_ &= ~headerFlag;
    };
    follow(ZuItemFlag::text, isText);
    follow(ZuItemFlag::encrypted, isEncrypted);
    return BaseArchiveItem::setFlags(bits, mask);
}

void GZipArchiveItem::setOptions(ZuItemOptions* options)
{
    if (!options)
        throw ZuException(ZuStatus::invalidArgument);
    // The mask names the text flag in both cases, so content of another type clears a flag set
    // before.
    setFlags(options->getContentType() == ZU_CONTENT_TEXT ? ZuItemFlag::text : 0, ZuItemFlag::text);
}

void GZipArchiveItem::setSize(unsigned long long size)
{
    size_ = size;
    usageMask_ |= ZuStatField::size;
}

void GZipArchiveItem::setStat(ZuStat const& stat, unsigned short mode)
{
    BaseArchiveItem::setStat(stat, mode);
    // The size is known exactly when the new stat knows it, so an older size doesn't go on
    // counting.
    usageMask_ = (usageMask_ & ~ZuStatField::size) | (stat.getUsageMask() & ZuStatField::size);
}
