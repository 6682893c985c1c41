#include "archive/factory/tar_check_sum.h"
#include "formats/tar/pax_records.h"
#include "formats/tar/tar_archive_item.h"
#include "formats/tar/tar_header_fields.h"

#include <Brimcore/foundation/stream.h>
#include <Brimcore/foundation/text_conversion.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <cstring>
#include <limits>
#include <optional>
#include <sys/stat.h>

namespace {

using Header = std::array<unsigned char, tarBlockSize>;

std::string_view textIn(unsigned char const* header, TarField field)
{
    auto const* const text = reinterpret_cast<char const*>(header) + field.offset;
    return {text, ::strnlen(text, field.width)};
}

char typeOf(Header const& header)
{
    return static_cast<char>(header[TarField::type.offset]);
}

// GNU tar writes what has no room in octal digits as a signed number of base 256, and marks it in the first bit.
std::optional<long long> readNumber(unsigned char const* header, TarField field)
{
    constexpr unsigned char marked = 0x80, negative = 0x40;

    unsigned char const* const start = header + field.offset;
    if (!(*start & marked)) {
        long long const value = TarArchiveItem::readOctal(start, field.width);
        return value < 0 ? std::nullopt : std::optional(value);
    }
    long long value = (*start & negative) ? static_cast<signed char>(*start) : *start & ~marked;
    for (unsigned char const* byte = start + 1; byte < start + field.width; ++byte) {
        if (__builtin_mul_overflow(value, 256, &value))
            return std::nullopt;
        value += *byte;
    }
    return value;
}

// All bits set for what is no such number.
unsigned int readNumber32(unsigned char const* header, TarField field)
{
    auto const value = readNumber(header, field);
    return value && *value >= 0 && *value <= std::numeric_limits<unsigned int>::max() ? *value : ~0U;
}

// 0 without digits, the largest number when there are too many.
template <class Number>
Number decimal(std::string_view text)
{
    Number value = 0;
    auto const [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    return error == std::errc::result_out_of_range ? std::numeric_limits<Number>::max() : value;
}

ZU_ARCHIVE_TYPE variantOf(Header const& header)
{
    std::string_view const magic(reinterpret_cast<char const*>(header.data()) + TarField::magic.offset, 7);
    return magic.starts_with(std::string_view("ustar\0", 6)) ? ZU_ARCHIVE_TAR_5
           : magic == "ustar  "                              ? ZU_ARCHIVE_TAR_6
                                                             : ZU_ARCHIVE_TAR;
}

void readBlock(ZuStream* stream, Header& header)
{
    if (readFully(stream, header.data(), header.size()) != header.size())
        throw ZuException(TarStatus::unreadableHeader);
}

// False at the end of the archive.
bool readNextBlock(ZuStream* stream, Header& header)
{
    unsigned int const count = readFully(stream, header.data(), header.size());
    if (count != 0 && count < header.size())
        throw ZuException(TarStatus::unreadableHeader);
    return count != 0 && !std::ranges::all_of(header, [](unsigned char byte) { return byte == 0; });
}

// No tool writes half as much. Compressed, a small file could fill the memory with it.
constexpr unsigned int longestExtension = 16 << 20;

// What belongs to an entry, but has no room in its header, stands in front of it as data of a header of its own.
std::string readExtension(ZuStream* stream, Header const& header)
{
    long long const size = TarArchiveItem::readSize(header.data());
    if (!TarArchiveItem::verifyCheckSum(header.data()))
        throw ZuException(TarStatus::wrongCheckSum);
    if (size < 0 || size > longestExtension)
        throw ZuException(TarStatus::unreadableHeader);
    ZuBuffer const data = readExactly(stream, TarArchiveItem::paddedSize(size), TarStatus::unreadableHeader);
    return std::string(reinterpret_cast<char const*>(data.bytes()), size);
}

// Disks take paths of up to 4096 bytes.
ZuString pathIn(std::string_view text)
{
    constexpr std::size_t longest = 64 << 10;

    if (text.size() > longest)
        throw ZuException(TarStatus::unreadableHeader);
    return ZuString(std::wstring_view(wideFromNative(text.substr(0, text.find('\0')))));
}

ZuString readLongPath(ZuStream* stream, Header const& header)
{
    std::string const text = readExtension(stream, header);
    if (text.empty())
        throw ZuException(ZuStatus::invalidArgument);
    return pathIn(text);
}

} // namespace

bool TarArchiveItem::verifyCheckSum(unsigned char const* header, unsigned int expected)
{
    if (!header)
        throw ZuException(ZuStatus::invalidArgument);
    TarBlock const block(header, tarBlockSize);
    return expected == ~0U ? isTarHeader(block) : tarCheckSum(block) == expected;
}

long long TarArchiveItem::readOctal(unsigned char const* field, unsigned short width)
{
    unsigned char const* const end = field + width;
    unsigned char const* next = std::find_if(field, end, [](unsigned char c) { return c != ' '; });
    if (next == end)
        return -1;
    long long value = 0;
    for (; next != end && *next != 0 && *next != ' '; ++next) {
        if (*next < '0' || *next > '7')
            return -1;
        value = value * 8 + (*next - '0');
    }
    return value;
}

long long TarArchiveItem::readSize(unsigned char const* header)
{
    return std::max(readNumber(header, TarField::size).value_or(-1), -1LL);
}

bool TarArchiveItem::readHeader(ZuStream* stream, std::string* archiveHeaders)
{
    if (!stream)
        throw ZuException(ZuStatus::invalidArgument);
    Header header;
    if (!readNextBlock(stream, header))
        return false;
    // Records for the whole archive belong to no file. There may be none behind.
    while (typeOf(header) == 'g' && variantOf(header) == ZU_ARCHIVE_TAR_5) {
        std::string const records = readExtension(stream, header);
        if (archiveHeaders) {
            archiveHeaders->append(header.begin(), header.end()).append(records);
            archiveHeaders->resize(paddedSize(archiveHeaders->size()));
            if (archiveHeaders->size() > longestExtension)
                throw ZuException(TarStatus::unreadableHeader);
        }
        if (!readNextBlock(stream, header))
            return false;
    }

    // Each kind once: a second one is an entry of its own.
    bool hasName = false, hasLinkName = false, hasRecords = false;
    for (;; readBlock(stream, header)) {
        char const type = typeOf(header);
        if (type == 'L' && !hasName) {
            hasName = true;
            setName(readLongPath(stream, header));
        } else if (type == 'K' && !hasLinkName) {
            hasLinkName = true;
            own_.linkName = readLongPath(stream, header);
        } else if ((type == 'x' || type == 'X') && variantOf(header) == ZU_ARCHIVE_TAR_5 && !hasRecords) {
            hasRecords = true;
            readRecords(readExtension(stream, header));
        } else {
            break;
        }
    }
    ZU_ARCHIVE_TYPE const variant = variantOf(header);
    readStdHeader(header.data(), hasRecords ? ZU_ARCHIVE_TAR_7 : variant);
    if (typeOf(header) == 'S')
        skipSparseMap(stream, header.data());
    setStreamPosition(stream->tell(), 0, 0);
    setFlags(isLink() != ZU_LINK_NONE ? +ZuItemFlag::link : 0, ZuItemFlag::link);
    return true;
}

void TarArchiveItem::readRecords(std::string_view records)
{
    bool hasSparseName = false;
    while (auto const record = takePaxRecord(records)) {
        auto const [keyword, value] = *record;
        if (keyword == "path" && !hasSparseName)
            name_ = pathIn(value);
        else if (keyword == "linkpath")
            own_.linkName = pathIn(value);
        else if (keyword == "size")
            size_ = compressSize_ = decimal<unsigned long long>(value);
        else if (keyword == "uid")
            own_.userId = decimal<unsigned int>(value);
        else if (keyword == "gid")
            own_.groupId = decimal<unsigned int>(value);
        else if (keyword == "mtime")
            modifyDate_ = ZuDate(decimal<long long>(value));
        else if (keyword == "uname")
            own_.ownerName = value;
        else if (keyword == "gname")
            own_.groupName = value;
        else if (keyword.starts_with("GNU.sparse."))
            own_.partial = true;
        // These two aren't worth a header of their own, which they would need for each entry.
        else if (keyword != "atime" && keyword != "ctime")
            appendPaxRecord(own_.otherRecords, *record);
        // A sparse file bears a made-up path besides this one, which is its own.
        if (keyword == "GNU.sparse.name") {
            hasSparseName = true;
            name_ = pathIn(value);
        }
    }
}

void TarArchiveItem::readStdHeader(unsigned char const* header, ZU_ARCHIVE_TYPE variant)
{
    if (name_.empty()) {
        // GNU's headers have dates there, and the map of a sparse file.
        bool const hasPrefix = variant == ZU_ARCHIVE_TAR_5 || variant == ZU_ARCHIVE_TAR_7;
        std::string path(hasPrefix ? textIn(header, TarField::prefix) : "");
        if (!path.empty())
            path += '/';
        setName(wideFromNative(path.append(textIn(header, TarField::name))).c_str());
    }
    long long const mode = readOctal(header + TarField::mode.offset, TarField::mode.width);
    if (mode < 0)
        throw ZuException(TarStatus::unreadableMode);
    if (own_.userId == 0)
        own_.userId = readNumber32(header, TarField::userId);
    if (own_.groupId == 0)
        own_.groupId = readNumber32(header, TarField::groupId);
    if (own_.ownerName.empty())
        own_.ownerName = textIn(header, TarField::userName);
    if (own_.groupName.empty())
        own_.groupName = textIn(header, TarField::groupName);
    if (size_ == 0) {
        long long const size = readSize(header);
        if (size < 0)
            throw ZuException(TarStatus::unreadableHeader);
        size_ = compressSize_ = size;
    }
    // The place behind the data has to be a number that streams can go to.
    if (size_ > static_cast<unsigned long long>(std::numeric_limits<long long>::max()) - tarBlockSize)
        throw ZuException(TarStatus::unreadableHeader);
    if (modifyDate_ == ZuDate())
        modifyDate_ = ZuDate(readNumber(header, TarField::date).value_or(-1));
    if (std::string_view const target = textIn(header, TarField::linkName); !target.empty() && own_.linkName.empty())
        own_.linkName = wideFromNative(target).c_str();
    if (variant != ZU_ARCHIVE_TAR) {
        own_.majorDevice = readNumber32(header, TarField::majorDevice);
        own_.minorDevice = readNumber32(header, TarField::minorDevice);
    }
    takeType(static_cast<char>(header[TarField::type.offset]), mode);
    if (readOctal(header + TarField::checkSum.offset, TarField::checkSum.width) < 0)
        throw ZuException(TarStatus::unreadableCheckSum);
    if (!verifyCheckSum(header))
        throw ZuException(TarStatus::wrongCheckSum);
}

void TarArchiveItem::takeType(char type, unsigned int mode)
{
    constexpr unsigned int permissions = 07777;

    bool const isDevice = type == '3' || type == '4';
    if (!isDevice)
        own_.majorDevice = own_.minorDevice = 0;
    unsigned int fileType = mode & S_IFMT;
    switch (type) {
    case 'S':
    case 'M':
        own_.partial = true;
        [[fallthrough]];
    case 0:
    case '0':
    case '7':
        // The oldest archives tell a folder by its name alone.
        fileType = name_.endsWith(L'/') ? S_IFDIR : S_IFREG;
        break;
    case '1':
        fileType = S_IFREG;
        break;
    case '2':
        fileType = S_IFLNK;
        break;
    case '3':
        fileType = S_IFCHR;
        break;
    case '4':
        fileType = S_IFBLK;
        break;
    case '5':
    // A folder in GNU's incremental archives, with a list of what it held as its data.
    case 'D':
        fileType = S_IFDIR;
        break;
    case '6':
        fileType = S_IFIFO;
        break;
    case 'A':
        own_.accessList = true;
        break;
    default:
        break;
    }
    // Some tools store the size of a link's file, or of a folder on the disk. The next header follows all the same.
    if (type >= '1' && type <= '6')
        size_ = compressSize_ = 0;
    // Only links have a target: elsewhere the field is no more than a remainder.
    if (type != '1' && type != '2')
        own_.linkName = ZuString();
    if (fileType == S_IFDIR && !name_.endsWith(L'/'))
        name_.append(L"/");
    setAttributes(type == 'V' ? volumeLabel : (fileType | (mode & permissions)) << 16);
}

// The map of a sparse file goes on behind the header when it has more than four parts.
void TarArchiveItem::skipSparseMap(ZuStream* stream, unsigned char const* header)
{
    constexpr std::size_t continuedInHeader = 482, continuedInBlock = 504;

    bool continues = header[continuedInHeader] != 0;
    for (Header block; continues; continues = block[continuedInBlock] != 0)
        readBlock(stream, block);
}
