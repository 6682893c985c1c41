/*
 * Fills a ZipArchiveItem from the bytes of a local or central header, and finds its way around the
 * parts next to an item's data. Both readers load the fixed part into an array, pick numbers out
 * by offset, and then read name, extra fields and comment as one block. The extra fields must be
 * stored before loadData() runs, since it takes large sizes, Unicode texts and hints about the
 * encoding from them. skipLocalHeader() and readLocalExtraData() go to the item's stored position
 * first, while readDataDescriptor() reads from wherever the stream stands.
 */
#include "foundation/values/byte_order.h"
#include "zip/item/signature_fields.h"
#include "zip/item/zip_archive_item.h"
#include "zip/records/comment_text.h"

#include <Brimcore/foundation/text_conversion.h>
#include <Brimcore/zip/extra_field.h>

#include <zlib.h>

#include <algorithm>
#include <array>

namespace {

constexpr unsigned int localSize = 30;
constexpr unsigned int centralSize = 46;
constexpr unsigned int signatureSize = 4;
constexpr unsigned int limit32 = 0xFFFFFFFF;

using Bytes = std::span<unsigned char const>;

// The fixed part of a header behind its signature.
template <unsigned int size>
std::array<unsigned char, size - signatureSize> readFixedPart(ZuStream* stream, bool signatureRead,
                                                              unsigned int signature, unsigned int status)
{
    if (!stream)
        throw ZuException(ZuStatus::invalidArgument);
    std::array<unsigned char, signatureSize> start;
    std::array<unsigned char, size - signatureSize> rest;
    if (!signatureRead && (readFully(stream, start.data(), start.size()) != start.size() ||
                           loadLittleEndian<std::uint32_t>(start.data()) != signature))
        throw ZuException(status);
    if (readFully(stream, rest.data(), rest.size()) != rest.size())
        throw ZuException(status);
    return rest;
}

// Offsets count from the start of the header, signature included, while the array begins behind
// it: offset 26 is index 22. T decides how many bytes are read.
template <class T>
T field(auto const& header, unsigned int offset)
{
    return loadLittleEndian<T>(header.data() + offset - signatureSize);
}

// Name, extra fields and comment: at most three times 65,535 bytes.
class Texts {
public:
    // Up to 1,024 bytes fit into small_ without an allocation. bytes_ points into this object's
    // own storage, so a copy would still refer to the original's small_.
    Texts(ZuStream* stream, unsigned int size, unsigned int status) : large_(size > small_.size() ? size : 0)
    {
        bytes_ = {large_.empty() ? small_.data() : large_.data(), size};
        if (size != 0 && readFully(stream, const_cast<unsigned char*>(bytes_.data()), size) != size)
            throw ZuException(status);
    }

    // Parts come out in the order they have in the header, and size must not exceed what is left.
    // A part is a view that ends with this object.
    Bytes take(unsigned int size)
    {
        Bytes const part = bytes_.first(size);
        bytes_ = bytes_.subspan(size);
        return part;
    }

private:
    std::array<unsigned char, 1024> small_;
    std::vector<unsigned char> large_;
    Bytes bytes_;
};

// Usually the texts are in the stream's buffer already, while a seek asks the system.
void skipTexts(ZuStream* stream, unsigned int size)
{
    std::array<unsigned char, 256> texts;
    if (size <= texts.size())
        readFully(stream, texts.data(), size);
    else
        stream->seek(size, ZU_SEEK_CURRENT, zuCurrentSegment);
}

char const* characters(Bytes bytes)
{
    return reinterpret_cast<char const*>(bytes.data());
}

} // namespace

// The header stores the time before the date, so in the little-endian number the date is the high
// half. headerDate_ keeps the raw number next to the converted date.
void ZipArchiveItem::setHeaderDate(unsigned int dosDateTime)
{
    modifyDate_ = ZuDate(static_cast<unsigned short>(dosDateTime >> 16), static_cast<unsigned short>(dosDateTime));
    headerDate_ = dosDateTime;
    isDateSet_ = false;
}

void ZipArchiveItem::readLocalHeader(ZuStream* stream, bool signatureRead)
{
    auto const header =
        readFixedPart<localSize>(stream, signatureRead, zipLocalSignature, ZuStatus::damagedLocalHeader);
    versionNeeded_ = field<std::uint16_t>(header, 4);
    generalFlags_ = field<std::uint16_t>(header, 6);
    method_ = field<std::uint16_t>(header, 8);
    setHeaderDate(field<std::uint32_t>(header, 10));
    checkSum_ = field<std::uint32_t>(header, 14);
    compressSize_ = field<std::uint32_t>(header, 18);
    size_ = field<std::uint32_t>(header, 22);
    unsigned int const nameLength = field<std::uint16_t>(header, 26);
    unsigned int const extraLength = field<std::uint16_t>(header, 28);

    Texts texts(stream, nameLength + extraLength, ZuStatus::damagedLocalHeader);
    Bytes const name = texts.take(nameLength);
    // The item starts out as a file here, and becomeFolderIfEmpty() swaps that flag for the
    // folder's.
    flags_ |= ZuItemFlag::file;
    if (!name.empty() && name.back() == '/')
        becomeFolderIfEmpty();
    // loadData() searches the item's stored extra fields, so they have to be set first. A local
    // header has no comment, hence the empty second text.
    setExtra(texts.take(extraLength));
    loadData(name, {});
}

void ZipArchiveItem::readCentralHeader(ZuStream* stream, bool signatureRead)
{
    // Checked here as well, because tell() is called before readFixedPart() makes its own check.
    if (!stream)
        throw ZuException(ZuStatus::invalidArgument);
    // If the caller has read the signature already, the stream stands four bytes into the header:
    // at position 1,004 the header starts at 1,000.
    secondOffset_ = stream->tell() - (signatureRead ? signatureSize : 0);
    secondSegment_ = stream->getSegment();
    auto const header =
        readFixedPart<centralSize>(stream, signatureRead, zipCentralSignature, ZuStatus::damagedDirectory);
    versionMadeBy_ = field<std::uint16_t>(header, 4);
    versionNeeded_ = field<std::uint16_t>(header, 6);
    generalFlags_ = field<std::uint16_t>(header, 8);
    method_ = field<std::uint16_t>(header, 10);
    setHeaderDate(field<std::uint32_t>(header, 12));
    checkSum_ = field<std::uint32_t>(header, 16);
    compressSize_ = field<std::uint32_t>(header, 20);
    size_ = field<std::uint32_t>(header, 24);
    unsigned int const nameLength = field<std::uint16_t>(header, 28);
    unsigned int const extraLength = field<std::uint16_t>(header, 30);
    unsigned int const commentLength = field<std::uint16_t>(header, 32);
    // An entry without a name is refused, and name.back() below relies on that.
    if (nameLength == 0)
        throw ZuException(ZuStatus::damagedDirectory);
    streamSegment_ = field<std::uint16_t>(header, 34);
    internalAttributes_ = field<std::uint16_t>(header, 36);
    attributes_ = field<std::uint32_t>(header, 38);
    streamOffset_ = field<std::uint32_t>(header, 42);
    // The raw number is stored again afterwards, so the item keeps the header's exact bits
    // whatever setAttributes() does to them.
    setAttributes(getAttributes());
    attributes_ = field<std::uint32_t>(header, 38);

    Texts texts(stream, nameLength + extraLength + commentLength, ZuStatus::damagedDirectory);
    Bytes const name = texts.take(nameLength);
    // Not every tool marks folders in the attributes.
    if (name.back() == '/')
        becomeFolderIfEmpty();
    setExtra(texts.take(extraLength));
    loadData(name, texts.take(commentLength));
}

// Both readers call this before loadZip64(), so size_ is still the header's 32-bit number. A size
// that moved to the ZIP64 field reads as 0xFFFFFFFF there, and the item doesn't become a folder.
void ZipArchiveItem::becomeFolderIfEmpty()
{
    if (size_ == 0 && checkSum_ == 0)
        flags_ = (flags_ & ~ZuItemFlag::file) | ZuItemFlag::folder;
}

// Fields that only complete the header itself are applied and removed.
void ZipArchiveItem::loadData(Bytes name, Bytes comment)
{
    if (Bytes const zip64 = findExtraField(ZipExtraField::zip64); zip64.data()) {
        zip64Seen_ = true;
        loadZip64(zip64);
    }
    // Empty texts aren't decoded below, so without this an item that is read again would keep its
    // old ones.
    name_ = ZuString();
    comment_ = ZuString();
    bool const hasPath = loadUnicodeText(findExtraField(ZipExtraField::unicodePath), name, name_);
    bool const hasComment = loadUnicodeText(findExtraField(ZipExtraField::unicodeComment), comment, comment_);
    // Bytes are native text if they are marked as UTF-8 or come from Unix, and DOS text otherwise.
    bool const isNative = (generalFlags_ & ZipGeneralFlag::utf8) || isMadeOnUnix();
    auto const decode = [&](Bytes text) {
        return isNative ? ZuString(std::wstring_view(wideFromNative({characters(text), text.size()})))
                        : ZuString(characters(text), text.size(), zuCodePageDos);
    };
    if (!hasPath && !name.empty())
        name_ = decode(name);
    // dosPath_ remembers a DOS name only if converting it back gives the same bytes, so that
    // getStoredTexts() can write them again while the path is unchanged. ASCII needs no such care,
    // as its bytes are the same either way.
    bool const isAscii = std::ranges::none_of(name, [](unsigned char byte) { return byte >= 0x80; });
    bool const isDosText =
        !hasPath && !isNative && !isAscii && zipDosText(name_.view()) == std::string(characters(name), name.size());
    dosPath_ = isDosText ? name_ : ZuString();
    if (!hasComment && !comment.empty())
        comment_ = decode(comment);
    if (hasPath || hasComment)
        generalFlags_ |= ZipGeneralFlag::utf8;
    // Deleting waits until the lookups above are done, as it changes the bytes they search.
    for (unsigned short const id : ZipExtraField::ofHeader)
        extraLength_ = zuDelExtraField(extraData_.bytes(), id, extraLength_, 2);
    resetFlags();
    if (flags_ & ZuItemFlag::authenticated)
        forgetSignatureChecks({extraData_.bytes(), extraLength_});
    // The flag follows isLink() both ways, so one left from an earlier header disappears.
    flags_ = (flags_ & ~ZuItemFlag::link) | (isLink() != ZU_LINK_NONE ? ZuItemFlag::link : 0);
}

// On Unix, names are bytes in whatever encoding. Local headers don't say where they were made, but have fields that do.
bool ZipArchiveItem::isMadeOnUnix() const
{
    // The high byte names the system and the low byte a version: 0x031E gives 0x0300.
    unsigned int const system = versionMadeBy_ & 0xFF00;
    return system == zipMadeOnUnix || system == zipMadeOnMac || findExtraField(ZipExtraField::infoZipUnix1).data() ||
           findExtraField(ZipExtraField::infoZipUnix2).data() || findExtraField(ZipExtraField::infoZipUnix3).data();
}

// The ZIP64 field only holds the numbers that had no room in the header.
void ZipArchiveItem::loadZip64(Bytes data)
{
    // Numbers stand in this fixed order, without gaps for those that fit the header. With size_
    // and streamOffset_ at 0xFFFFFFFF and compressSize_ at 100, the first eight bytes go to size_
    // and the next eight to streamOffset_. If the field is too short, a number keeps its 32-bit
    // value.
    for (unsigned long long* const value : {&size_, &compressSize_, &streamOffset_}) {
        if (*value < limit32 || data.size() < 8)
            continue;
        *value = loadLittleEndian<std::uint64_t>(data.data());
        data = data.subspan(8);
    }
    if (streamSegment_ >= 0xFFFF && data.size() >= 4)
        streamSegment_ = loadLittleEndian<std::uint32_t>(data.data());
}

// A Unicode text counts while the header's own text is still the one for which it was made.
bool ZipArchiveItem::loadUnicodeText(Bytes data, Bytes raw, ZuString& text)
{
    // The data are a version byte, the CRC-32 of the header's raw text in four bytes, and then the
    // text. If a tool renamed the item but left this field alone, the CRC no longer matches, and
    // the caller decodes the raw bytes instead.
    constexpr unsigned int textStart = 5;
    if (data.size() <= textStart || data[0] != 1 ||
        loadLittleEndian<std::uint32_t>(data.data() + 1) != crc32(0, raw.data(), raw.size()))
        return false;
    data = data.subspan(textStart);
    text = ZuString(std::wstring_view(wideFromNative({characters(data), data.size()})));
    return true;
}

// Leaves the stream at the item's data and returns the length of the local header, for example 58
// for a name of 8 bytes and 20 bytes of extra fields. The lengths come from the local header
// itself, since they may differ from those in the directory.
unsigned int ZipArchiveItem::skipLocalHeader(ZuStream* stream, bool check)
{
    constexpr unsigned short compared = ZipGeneralFlag::encrypted | ZipGeneralFlag::patched | ZipGeneralFlag::strong;

    if (!stream)
        throw ZuException(ZuStatus::invalidArgument);
    stream->seek(streamOffset_, ZU_SEEK_BEGIN, streamSegment_);
    auto const header = readFixedPart<localSize>(stream, false, zipLocalSignature, ZuStatus::damagedLocalHeader);
    // XOR leaves the bits in which the two headers differ, and the mask narrows them to those that
    // change how the data must be read.
    if (check && ((field<std::uint16_t>(header, 6) ^ generalFlags_) & compared))
        throw ZuException(ZuStatus::damagedLocalHeader);
    unsigned int const texts = field<std::uint16_t>(header, 26) + field<std::uint16_t>(header, 28);
    skipTexts(stream, texts);
    return localSize + texts;
}

unsigned int ZipArchiveItem::readLocalExtraData(ZuStream* stream, ZuBuffer& extra)
{
    if (!stream)
        throw ZuException(ZuStatus::invalidArgument);
    stream->seek(streamOffset_, ZU_SEEK_BEGIN, streamSegment_);
    auto const header = readFixedPart<localSize>(stream, false, zipLocalSignature, ZuStatus::damagedLocalHeader);
    skipTexts(stream, field<std::uint16_t>(header, 26));
    // The old content goes even if the header has no extra fields, so a result of 0 comes with a
    // released buffer.
    extra.release();
    unsigned int const length = field<std::uint16_t>(header, 28);
    if (length != 0 && readFully(stream, extra.allocate(length), length) != length)
        throw ZuException(ZuStatus::damagedLocalHeader);
    return length;
}

// Returns the length of the record, or 0 if the stream ends too early. The item changes only once
// the whole record has been read.
unsigned int ZipArchiveItem::readDataDescriptor(ZuStream* stream, bool zip64)
{
    std::array<unsigned char, 24> record;
    unsigned int const size = zip64 ? 20 : 12;
    if (readFully(stream, record.data(), size) != size)
        return 0;
    // The signature is optional. The shorter form is read first, and four more bytes follow only
    // if it began with a signature. So a record takes 12 or 16 bytes, and 20 or 24 with 64-bit
    // sizes.
    unsigned int const start = loadLittleEndian<std::uint32_t>(record.data()) == zipDescriptorSignature ? 4 : 0;
    if (start != 0 && readFully(stream, record.data() + size, start) != start)
        return 0;
    unsigned char const* const fields = record.data() + start;
    checkSum_ = loadLittleEndian<std::uint32_t>(fields);
    compressSize_ = zip64 ? loadLittleEndian<std::uint64_t>(fields + 4) : loadLittleEndian<std::uint32_t>(fields + 4);
    size_ = zip64 ? loadLittleEndian<std::uint64_t>(fields + 12) : loadLittleEndian<std::uint32_t>(fields + 8);
    return size + start;
}
