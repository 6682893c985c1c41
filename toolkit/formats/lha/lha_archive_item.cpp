/*
 * Turns the header of an LHA entry into names, sizes, dates and attributes. readHeader takes the
 * 21 bytes that all levels share, tells an entry from the end and from damage, and passes an
 * LhaHeaderParts to the reader of the level. That reader takes the further parts in their order in
 * the stream, which also leaves the stream at the data. A field found later replaces an earlier
 * one. The method has to be taken first, because its folder attribute decides what takeMode makes
 * of a mode.
 */
#include "formats/lha/lha_archive_item.h"

#include "formats/entry_chain_reader.h"
#include "formats/lha/lha_header_parts.h"
#include "foundation/values/record_fields.h"

#include <algorithm>
#include <string_view>
#include <sys/stat.h>

namespace {

// Two bytes that are skipped, four of time, and two each for mode, user and group.
constexpr unsigned int unixBlockSize = 12;
// Behind the first two bytes, five of the method and two sizes of four: 2 + 5 + 8 = 15.
constexpr unsigned int timeAt = 15;

[[noreturn]] void refuseHeader()
{
    throw ZuException(EntryChainStatus::damagedHeader);
}

FieldReader fieldsOf(std::span<unsigned char const> bytes)
{
    return {bytes.data(), bytes.size(), EntryChainStatus::damagedHeader};
}

std::string textOf(std::span<unsigned char const> bytes)
{
    return {reinterpret_cast<char const*>(bytes.data()), bytes.size()};
}

// Needs all five characters, as the third and fourth are read after a test of the ends alone. More
// methods pass than LhaExtractStream can decode, so entries with "-lh1-" or "-lzs-" can still be
// listed.
bool isMethod(std::string_view method)
{
    if (!method.starts_with("-l") || !method.ends_with('-'))
        return false;
    char const family = method[2];
    char const variant = method[3];
    return family == 'h' ? (variant >= '0' && variant <= '8') || variant == 'd'
                         : family == 'z' && (variant == '4' || variant == 's');
}

ZuDate takeFileTime(FieldReader& fields)
{
    auto const low = fields.take<std::uint32_t>();
    return _FILETIME{low, fields.take<std::uint32_t>()};
}

} // namespace

void* LhaArchiveItem::getInterface(unsigned int id)
{
    void* const part = partOf<LhaArchiveItem>(this, id);
    return part ? part : BaseArchiveItem::getInterface(id);
}

bool LhaArchiveItem::readHeader(ZuStream* stream)
{
    // The part of the header that all levels have.
    constexpr unsigned int commonSize = 21;

    if (!stream)
        throw ZuException(ZuStatus::invalidArgument);
    std::array<unsigned char, commonSize> header;
    // May be less than asked for at the end of the stream. The rest of the array is then unset, so
    // the count is tested before the method is looked at.
    unsigned int const count = readFully(stream, header.data(), commonSize);
    std::span const method = std::span(header).subspan(2, 5);
    bool const isEntry = count == commonSize && isMethod(textOf(method));
    // Behind the end mark stands at most padding: an entry there has lost the size of its header.
    if (count == 0 || (header[0] == 0 && !isEntry))
        return false;
    if (header[0] == 0 || !isEntry)
        refuseHeader();
    // Sets the folder attribute, which the readers of the levels add to and must not lose.
    takeMethod(method);
    FieldReader fields = fieldsOf(std::span(header).subspan(7));
    compressSize_ = fields.take<std::uint32_t>();
    size_ = fields.take<std::uint32_t>();

    LhaHeaderParts parts(stream, header);
    Names names;
    switch (header[20]) {
    case 0:
        readLevel0(parts, names);
        break;
    case 1:
        readLevel1(parts, names);
        break;
    case 2:
        readLevel2(parts, names);
        break;
    default:
        refuseHeader();
    }
    // Folder "a/b" and file "c.txt" give "a/b/c.txt". With either part empty no slash is added, so
    // a name can't begin with one that the archive doesn't have.
    if (!names.folder.empty() && !names.folder.ends_with('/') && !names.file.empty())
        names.folder += '/';
    std::string const name = names.folder + names.file;
    setName(ZuString(name.data(), name.size(), 0));
    setAttributes(attributes_);
    setStreamPosition(stream->tell(), stream->getSegment(), 0);
    return true;
}

// Level 0 has all in one header, whose size is in a single byte.
void LhaArchiveItem::readLevel0(LhaHeaderParts& parts, Names& names)
{
    constexpr unsigned int attributesAt = 19;

    readOldFields(parts, names);
    attributes_ |= parts.bytes()[attributesAt];
    // A size below what has been read would make the subtraction wrap around. With a name of 8
    // characters 32 bytes are read by now; a size byte of 42 counts 44, which leaves 12 for the
    // Unix block.
    if (parts.countedSize() < parts.bytes().size())
        refuseHeader();
    // The rest is taken whatever it holds: the sum covers it, and the data begin behind it.
    takeUnixBlock(parts.take(parts.countedSize() - parts.bytes().size()).span());
    if (!parts.isSumRight())
        refuseHeader();
}

// Level 1 is level 0 with extended headers behind it. Old tools take these for data, so they count as such.
void LhaArchiveItem::readLevel1(LhaHeaderParts& parts, Names& names)
{
    readOldFields(parts, names);
    unsigned long long const extendedSize = readExtendedHeaders(parts, names);
    // Tested before the subtraction, which would wrap around. A stored size of 1000 with 60 bytes
    // of extended headers leaves 940 of data.
    if (extendedSize > compressSize_ || !parts.isSumRight())
        refuseHeader();
    compressSize_ -= extendedSize;
    // The sum has vouched for the sizes: nothing behind has to be given up.
    isDoubtful_ = !parts.isCheckSumRight();
}

// In level 2 even the name is in an extended header, and the size at the start covers them all.
void LhaArchiveItem::readLevel2(LhaHeaderParts& parts, Names& names)
{
    // One number of 32 bits stands where the older levels have a time and a date of 16 bits each.
    modifyDate_ = ZuDate(fieldsOf(parts.bytes().subspan(timeAt)).take<std::uint32_t>());
    checkSum_ = parts.takeNumber<std::uint16_t>();
    readExtendedHeaders(parts, names);
    // A byte that only fills up may end the header.
    unsigned int const wholeSize = fieldsOf(parts.bytes()).take<std::uint16_t>();
    // With a size of 60 and 59 bytes read, one more is taken. This has to precede the check,
    // because the checksum covers that byte too.
    if (wholeSize > parts.bytes().size())
        parts.take(wholeSize - parts.bytes().size());
    if (!parts.isCheckSumRight())
        refuseHeader();
}

void LhaArchiveItem::readOldFields(LhaHeaderParts& parts, Names& names)
{
    FieldReader fields = fieldsOf(parts.bytes().subspan(timeAt));
    // Taken in a statement of its own: the time comes first in the header but second in the call,
    // and C++ doesn't fix the order in which arguments are evaluated.
    auto const time = fields.take<std::uint16_t>();
    modifyDate_ = ZuDate(fields.take<std::uint16_t>(), time);
    unsigned int const nameSize = parts.takeNumber<unsigned char>();
    names.file = textOf(parts.take(nameSize).span());
    std::ranges::replace(names.file, '\\', '/');
    std::ranges::replace(names.file, '\xFF', '/');
    checkSum_ = parts.takeNumber<std::uint16_t>();
}

void LhaArchiveItem::takeMethod(std::span<unsigned char const> method)
{
    std::string const name = textOf(method);
    // Five characters go into six zeroed places, so the text that getMethod answers stays
    // terminated.
    std::ranges::copy(name, method_.begin());
    if (name == "-lhd-")
        attributes_ = ZuAttribute::folder;
    // These are stored as they are. All others keep unknownMethod, which makes LhaExtractStream
    // decode them.
    if (name == "-lh0-" || name == "-lz4-" || name == "-lhd-")
        methodId_ = ZU_METHOD_STORE;
}

void LhaArchiveItem::takeUnixBlock(std::span<unsigned char const> block)
{
    // A rest of another size is passed over without an error.
    if (block.size() != unixBlockSize)
        return;
    FieldReader fields = fieldsOf(block.subspan(2));
    modifyDate_ = ZuDate(fields.take<std::uint32_t>());
    takeMode(fields.take<std::uint16_t>());
    // The user comes before the group here; the extended header for both has them the other way
    // round.
    userId_ = fields.take<std::uint16_t>();
    groupId_ = fields.take<std::uint16_t>();
}

unsigned long long LhaArchiveItem::readExtendedHeaders(LhaHeaderParts& parts, Names& names)
{
    // Each header ends with the size of the next one, which the sizes count.
    constexpr unsigned int sizeBytes = 2;
    constexpr unsigned char checkSumType = 0x00;

    // The system that the archive comes from.
    parts.takeNumber<unsigned char>();
    unsigned long long total = 0;
    // A size counts the type, the data and the size of the next header; 0 ends the chain. For a
    // size of 5, three bytes are taken here and the last two by the next turn of the loop.
    while (unsigned int const size = parts.takeNumber<std::uint16_t>()) {
        // There would be no byte left for the type, which is read below without a further test.
        if (size <= sizeBytes)
            refuseHeader();
        std::size_t const start = parts.bytes().size();
        ZuBuffer const header = parts.take(size - sizeBytes);
        // Type and checksum take three bytes at least. The checksum stands right behind the type,
        // hence start + 1; isCheckSumRight relies on both its bytes being there.
        if (header.bytes()[0] == checkSumType && header.size() > sizeof(std::uint16_t))
            parts.setCheckSumAt(start + 1);
        takeExtendedHeader(header.bytes()[0], header.span().subspan(1), names);
        total += size;
    }
    return total;
}

void LhaArchiveItem::takeExtendedHeader(unsigned char type, std::span<unsigned char const> data, Names& names)
{
    enum Type : unsigned char {
        fileName = 0x01,
        folderName = 0x02,
        dosAttributes = 0x40,
        windowsTimes = 0x41,
        largeSizes = 0x42,
        unixMode = 0x50,
        unixIds = 0x51,
        unixTime = 0x54,
    };
    // A known type with data of an unexpected size is ignored, just like an unknown type.
    auto const is = [&](Type wanted, std::size_t size) { return type == wanted && data.size() == size; };
    FieldReader fields = fieldsOf(data);

    if (type == fileName) {
        names.file = textOf(data);
    } else if (type == folderName) {
        names.folder = textOf(data);
        std::ranges::replace(names.folder, '\xFF', '/');
    } else if (is(dosAttributes, 2)) {
        // The new attributes replace the lower half, so the folder bit from the method is put
        // back. The upper half, with the Unix mode, stays.
        unsigned int const folder = attributes_ & ZuAttribute::folder;
        attributes_ = (attributes_ & 0xFFFF0000) | fields.take<std::uint16_t>() | folder;
    } else if (is(windowsTimes, 24)) {
        createDate_ = takeFileTime(fields);
        modifyDate_ = takeFileTime(fields);
        accessDate_ = takeFileTime(fields);
    } else if (is(largeSizes, 16)) {
        compressSize_ = fields.take<std::uint64_t>();
        size_ = fields.take<std::uint64_t>();
    } else if (is(unixMode, 2)) {
        takeMode(fields.take<std::uint16_t>());
    } else if (is(unixIds, 4)) {
        groupId_ = fields.take<std::uint16_t>();
        userId_ = fields.take<std::uint16_t>();
    } else if (is(unixTime, 4)) {
        modifyDate_ = ZuDate(fields.take<std::uint32_t>());
    }
}

// The format has only files and folders, whatever type a mode claims.
void LhaArchiveItem::takeMode(unsigned int mode)
{
    constexpr unsigned int permissions = 07777;
    unsigned int const type = (attributes_ & ZuAttribute::folder) ? S_IFDIR : S_IFREG;
    // The mode goes into the upper half. A link's mode 0120777 on a file becomes 0100777, so that
    // half is 0x81FF.
    attributes_ = (type | (mode & permissions)) << 16 | (attributes_ & 0xFFFF);
}

wchar_t const* LhaArchiveItem::getCompressMethodName(ZuString& out, unsigned int)
{
    // Gives "LHA-lh5-", for example.
    out = L"LHA";
    out.append(ZuString(method_.data(), -1, 0));
    return out;
}

ZuDate LhaArchiveItem::getDate(ZU_DATE_TYPE type)
{
    ZuDate const date = type == ZU_DATE_ACCESS ? accessDate_ : type == ZU_DATE_CREATE ? createDate_ : modifyDate_;
    // A date that no header gave is answered with that of the last change.
    return date == ZuDate() ? modifyDate_ : date;
}

void LhaArchiveItem::getStat(ZuStat& stat, unsigned short mode, ZuArchiveFolder* relativeTo)
{
    // Comes first, so that what the headers told replaces the general values. An ID of 0 counts as
    // not given.
    BaseArchiveItem::getStat(stat, mode, relativeTo);
    if (createDate_ != ZuDate())
        stat.setCreateDate(createDate_);
    if (accessDate_ != ZuDate())
        stat.setAccessDate(accessDate_);
    if (userId_ != 0)
        stat.setUserID(userId_);
    if (groupId_ != 0)
        stat.setGroupID(groupId_);
}

unsigned int LhaArchiveItem::getUsageMask()
{
    constexpr unsigned int always = 0x001F006B;
    // The two dates are announced only if a header gave them, although getDate has an answer
    // without them too.
    return always | (createDate_ != ZuDate() ? +ZuStatField::createDate : 0U) |
           (accessDate_ != ZuDate() ? +ZuStatField::accessDate : 0U);
}
