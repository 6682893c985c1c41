/*
 * Builds the header of one tar entry in memory, in ustar, GNU or pax form, and writes it in one
 * go. writeHeader hands the type and views of its own name strings to one of three builders, which
 * differ in what they do with a name that has no room: ustar throws, GNU puts it into an extra
 * entry in front, pax into a record. All three end in writeHeaderBlock, which fills a HeaderBlock
 * field by field and takes the checksum last.
 */
#include "archive/factory/tar_check_sum.h"
#include "formats/tar/pax_records.h"
#include "formats/tar/tar_archive_item.h"
#include "formats/tar/tar_header_fields.h"

#include <Brimcore/foundation/stream.h>
#include <Brimcore/foundation/text_conversion.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <sys/stat.h>

// What an entry's headers have in these fields. It isn't always the entry's own.
struct TarArchiveItem::HeaderTexts {
    char type;
    std::string_view prefix;
    std::string_view name;
    std::string_view linkName;
};

namespace {

// The last byte is kept for a closing 0, and a digit holds three bits: 8 bytes have room for 7
// digits, so up to 2097151, and 12 bytes for up to 2^33 - 1.
constexpr unsigned long long largestOctal(TarField field)
{
    return (1ULL << 3 * (field.width - 1)) - 1;
}

// The block starts as all 0. Short texts and numbers in base 256 count on that, as they leave the
// rest of their field untouched.
class HeaderBlock {
public:
    explicit HeaderBlock(ZU_ARCHIVE_TYPE variant)
        : isGnu_(variant == ZU_ARCHIVE_TAR_6), isOld_(variant == ZU_ARCHIVE_TAR_5)
    {
        text(TarField::magic, isGnu_ ? "ustar  " : "ustar");
    }

    // Silently cuts what is too long, and sets no closing 0 when the value fills the field.
    // Callers that mustn't lose anything compare the length first.
    void text(TarField field, std::string_view value) { value.copy(at(field), field.width); }

    // GNU's way for numbers without room: base 256, marked in the first bit. Whoever reads records knows it, too.
    void number(TarField field, unsigned long long value)
    {
        if (value <= largestOctal(field)) {
            TarArchiveItem::writeOctal(bytes_.data() + field.offset, field.width, value);
            return;
        }
        if (isOld_)
            throw ZuException(TarStatus::doesNotFit);
        // Goes from the last byte to the front: 2^33 in 12 bytes ends in 02 00 00 00 00 and, once
        // marked, begins with 80.
        for (unsigned char* to = bytes_.data() + field.offset + field.width; value != 0; value >>= 8)
            *--to = value;
        bytes_[field.offset] |= 0x80;
    }

    // Among the forms with a fixed field, only GNU's knows what was before 1970.
    void date(long long seconds)
    {
        if (seconds >= 0 || !isGnu_) {
            // Within these limits number neither throws nor turns to base 256. Outside GNU's form,
            // a date before 1970 becomes 0.
            number(TarField::date, std::clamp<long long>(seconds, 0, largestOctal(TarField::date)));
            return;
        }
        // The shift keeps the sign, so the bytes in front become FF and the mark is set by itself:
        // -2 is all FF but for a last FE.
        for (unsigned int i = TarField::date.width; i-- > 0; seconds >>= 8)
            bytes_[TarField::date.offset + i] = seconds;
    }

    void appendTo(std::string& out)
    {
        constexpr unsigned short gnuWidth = 7;
        unsigned short const width = isGnu_ ? gnuWidth : TarField::checkSum.width;
        // The sum is taken before its own field is written, and nothing in the block may change
        // afterwards. GNU's form has six digits, a 0 and a space: 5000 becomes 011610, then these
        // two.
        TarArchiveItem::writeOctal(bytes_.data() + TarField::checkSum.offset, width, tarCheckSum(bytes_));
        if (isGnu_)
            *(at(TarField::checkSum) + gnuWidth) = ' ';
        out.append(reinterpret_cast<char const*>(bytes_.data()), bytes_.size());
    }

private:
    char* at(TarField field) { return reinterpret_cast<char*>(bytes_.data()) + field.offset; }

    std::array<unsigned char, tarBlockSize> bytes_{};
    bool const isGnu_;
    bool const isOld_;
};

void appendPadded(std::string& out, std::string_view data)
{
    // Pads the whole text, not just the data, which is right only while out holds whole blocks
    // before.
    out += data;
    out.resize(TarArchiveItem::paddedSize(out.size()));
}

// GNU's header for a name or link target of any length, which follows as its data.
void appendLongText(std::string& out, char type, std::string const& text)
{
    HeaderBlock block(ZU_ARCHIVE_TAR_6);
    block.text(TarField::name, "././@LongLink");
    for (TarField const field : {TarField::mode, TarField::userId, TarField::groupId, TarField::date})
        block.number(field, 0);
    // The size counts the 0 at the text's end.
    block.number(TarField::size, text.size() + 1);
    block.text(TarField::type, {&type, 1});
    block.text(TarField::userName, "root");
    block.text(TarField::groupName, "root");
    block.appendTo(out);
    appendPadded(out, {text.c_str(), text.size() + 1});
}

// Moves the front of a long path into the prefix field. False when no slash stands where that could be done.
bool splitPath(std::string_view path, std::string_view& prefix, std::string_view& name)
{
    if (path.size() <= TarField::name.width) {
        name = path;
        return true;
    }
    // The first slash that leaves a short enough name gives the shortest prefix, so when that is
    // too long, no later one will do. With 100 bytes for the name, a path of 150 is searched from
    // 50 on; a slash at 60 makes a prefix of 60 and a name of 89, and is itself in neither.
    std::size_t const slash = path.find('/', path.size() - TarField::name.width);
    // What is left must be more than the slash behind a folder's name.
    if (slash == path.npos || slash > TarField::prefix.width || slash + 1 == path.size())
        return false;
    prefix = path.substr(0, slash);
    name = path.substr(slash + 1);
    return true;
}

} // namespace

// Fills the whole field, with zeros in front and a 0 byte at the end: 420 in 8 bytes becomes
// 0000644. Higher digits without room are lost, so number compares with largestOctal first.
unsigned char* TarArchiveItem::writeOctal(unsigned char* field, unsigned short width, unsigned long long value)
{
    unsigned char* const end = field + width;
    unsigned char* digit = end - 1;
    for (*digit = 0; digit != field; value /= 8)
        *--digit = '0' + value % 8;
    return end;
}

char TarArchiveItem::typeFlag() const
{
    if (attributes_ == volumeLabel)
        return 'V';
    switch (attributes_ >> 16 & S_IFMT) {
    case S_IFIFO:
        return '6';
    case S_IFCHR:
        return '3';
    case S_IFDIR:
        return '5';
    case S_IFBLK:
        return '4';
    case S_IFLNK:
        return '2';
    default:
        // Regular files come here, and entries without a Unix file type. A link name makes them
        // hard links.
        return own_.linkName.empty() ? '0' : '1';
    }
}

void TarArchiveItem::writeHeaderBlock(std::string& out, ZU_ARCHIVE_TYPE variant, HeaderTexts const& texts,
                                      unsigned long long size) const
{
    HeaderBlock block(variant);
    block.text(TarField::prefix, texts.prefix);
    block.text(TarField::name, texts.name);
    block.text(TarField::linkName, texts.linkName);
    block.text(TarField::type, {&texts.type, 1});
    block.number(TarField::mode, attributes_ >> 16);
    // Where records tell the true ones, these are for tools that don't know them: nobody's, rather than root's.
    bool const hasRecords = variant == ZU_ARCHIVE_TAR_7;
    auto const id = [&](unsigned long long own) {
        return hasRecords ? std::min(own, largestOctal(TarField::userId)) : own;
    };
    block.number(TarField::userId, id(own_.userId));
    block.number(TarField::groupId, id(own_.groupId));
    block.number(TarField::size, size);
    block.date(modifyDate_.getStdTime64());
    // A part of a name could be somebody else's.
    if (own_.ownerName.size() <= TarField::userName.width)
        block.text(TarField::userName, own_.ownerName);
    if (own_.groupName.size() <= TarField::groupName.width)
        block.text(TarField::groupName, own_.groupName);
    block.number(TarField::majorDevice, own_.majorDevice);
    block.number(TarField::minorDevice, own_.minorDevice);
    block.appendTo(out);
}

std::string TarArchiveItem::ustarHeader(HeaderTexts texts) const
{
    // The path is passed by value, so texts.name can be both source and result. Numbers that are
    // too large throw later, in HeaderBlock.
    if (texts.linkName.size() > TarField::linkName.width || !splitPath(texts.name, texts.prefix, texts.name))
        throw ZuException(TarStatus::doesNotFit);
    std::string out;
    writeHeaderBlock(out, ZU_ARCHIVE_TAR_5, texts, size_);
    return out;
}

std::string TarArchiveItem::gnuHeader(HeaderTexts texts) const
{
    std::string out;
    if (texts.linkName.size() > TarField::linkName.width)
        appendLongText(out, 'K', std::string(texts.linkName));
    // With a field of 100 bytes, a name of 99 already gets a header of its own, while a link
    // target of 100 does without.
    if (texts.name.size() + 1 >= TarField::name.width)
        appendLongText(out, 'L', std::string(texts.name));
    // Long names are cut to their field here. Their full text has to stand before this header, as
    // it belongs to the next entry.
    writeHeaderBlock(out, ZU_ARCHIVE_TAR_6, texts, size_);
    return out;
}

std::string TarArchiveItem::paxHeader(HeaderTexts texts, unsigned int index, bool mayAddSize) const
{
    // Stands for names that only the records have.
    std::string const number = std::to_string(index + 1ULL);
    std::string records = own_.otherRecords;
    auto const add = [&](char const* keyword, std::string_view value) { appendPaxRecord(records, {keyword, value}); };

    unsigned long long size = size_;
    // Without the record, the size stays as it is and number writes it in base 256.
    if (size > largestOctal(TarField::size) && mayAddSize) {
        add("size", std::to_string(size));
        size = 0;
    }
    if (!splitPath(texts.name, texts.prefix, texts.name)) {
        add("path", texts.name);
        texts.name = number;
    }
    if (texts.linkName.size() > TarField::linkName.width) {
        add("linkpath", texts.linkName);
        texts.linkName = number;
    }
    if (own_.ownerName.size() > TarField::userName.width)
        add("uname", own_.ownerName);
    if (own_.groupName.size() > TarField::groupName.width)
        add("gname", own_.groupName);
    // The same limit as in writeHeaderBlock, which puts the largest octal number into the field of
    // such an id.
    if (own_.userId > largestOctal(TarField::userId))
        add("uid", std::to_string(own_.userId));
    if (own_.groupId > largestOctal(TarField::groupId))
        add("gid", std::to_string(own_.groupId));

    if (modifyDate_.getStdTime64() < 0)
        add("mtime", std::to_string(modifyDate_.getStdTime64()));

    std::string out;
    if (!records.empty()) {
        // An 'x' header holds for the entry right behind it. Its size is that of the records
        // without their padding.
        writeHeaderBlock(out, ZU_ARCHIVE_TAR_7, {'x', "/tmp/PaxHeaders.9951", texts.name, texts.linkName},
                         records.size());
        appendPadded(out, records);
    }
    writeHeaderBlock(out, ZU_ARCHIVE_TAR_7, texts, size);
    return out;
}

// With a wantedSize other than 0, the header must have exactly that length. Take 512 for an entry
// of 2^33 bytes: a size record makes three blocks, so the second try leaves it out and one block
// remains. The builders get copies of texts, so that try starts from the whole names again.
unsigned int TarArchiveItem::writeHeader(ZuStream* stream, ZU_ARCHIVE_TYPE variant, unsigned int index,
                                         unsigned int wantedSize)
{
    if (!stream)
        throw ZuException(ZuStatus::invalidArgument);
    ZuString path;
    getFullName(path, nullptr, true);
    std::string const name = nativeFromWide(path.view());
    std::string const linkName = nativeFromWide(own_.linkName.view());
    HeaderTexts const texts{typeFlag(), {}, name, linkName};
    std::string header = variant == ZU_ARCHIVE_TAR_5   ? ustarHeader(texts)
                         : variant == ZU_ARCHIVE_TAR_6 ? gnuHeader(texts)
                                                       : paxHeader(texts, index, true);
    // The data turned out to be so large when there was no room left for a record.
    if (wantedSize != 0 && header.size() > wantedSize && variant == ZU_ARCHIVE_TAR_7)
        header = paxHeader(texts, index, false);
    if (wantedSize != 0 && header.size() != wantedSize)
        throw ZuException(TarStatus::doesNotFit);
    // Nothing was written before this, so a header that doesn't fit leaves the stream as it was.
    if (stream->write(header.data(), header.size()) != header.size())
        throw ZuException(ZuStatus::shortWrite);
    return header.size();
}
