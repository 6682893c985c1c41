/*
 * Measures and writes an item's local header, central header and data descriptor. Writing takes
 * two steps: a size method settles texts, extra fields and ZIP64 room in a HeaderInfo, and a write
 * method then stores that many bytes, so the item must not change in between in a way that alters
 * the lengths. Writing the local header records its position in the item, which the central header
 * repeats later. Masked local headers carry a substitute name and zeros in place of date, checksum
 * and size. setVersion() works out the version numbers that the headers state.
 */
#include "codecs/codec_table.h"
#include "foundation/values/byte_order.h"
#include "zip/item/signature_fields.h"
#include "zip/item/zip_archive_item.h"
#include "zip/records/comment_text.h"

#include <Brimcore/foundation/text_conversion.h>
#include <Brimcore/zip/extra_field.h>

#include <algorithm>
#include <charconv>
#include <cstring>
#include <sys/stat.h>

namespace {

constexpr unsigned int localSize = 30;
constexpr unsigned int centralSize = 46;
// It has 64 bits so that std::min() in size32() gets two arguments of one type, and so that sums
// with it don't wrap at 32 bits.
constexpr unsigned long long limit32 = 0xFFFFFFFF;
constexpr unsigned int limit16 = 0xFFFF;
constexpr unsigned int fieldHeader = 4;

bool isAscii(std::string_view text)
{
    return std::ranges::all_of(text, [](char c) { return static_cast<unsigned char>(c) < 0x80; });
}

// Names on a disk may hold bytes that aren't UTF-8; as text they come back as U+DC80 to U+DCFF.
bool hasForeignBytes(std::wstring_view text)
{
    return std::ranges::any_of(text, [](wchar_t c) { return c >= 0xDC80 && c <= 0xDCFF; });
}

// A field is its id and the length of its data, two bytes each, followed by the data. The length
// is cut to 16 bits, so data must not be longer than 65,535 bytes.
void appendField(std::vector<unsigned char>& fields, unsigned short id, std::span<unsigned char const> data)
{
    std::array<unsigned char, fieldHeader> header;
    storeLittleEndian<std::uint16_t>(storeLittleEndian(header.data(), id), data.size());
    fields.insert(fields.end(), header.begin(), header.end());
    fields.insert(fields.end(), data.begin(), data.end());
}

void appendInfoZipTime(std::vector<unsigned char>& fields, ZuDate modified)
{
    constexpr unsigned char onlyModified = 1;

    std::array<unsigned char, 5> times = {onlyModified};
    // The field has room for 32 bits with a sign. Dates before 1970 become 0, and those after
    // January 2038 become 2,147,483,647.
    storeLittleEndian<std::uint32_t>(times.data() + 1, std::clamp<long long>(modified.getStdTime64(), 0, INT32_MAX));
    appendField(fields, ZipExtraField::infoZipTimes, times);
}

std::string hexadecimal(unsigned long long number)
{
    // Sixteen digits hold any 64-bit number, so to_chars() can't run out of room. It writes no
    // terminator, which is why the string is built from two pointers.
    std::array<char, 16> digits;
    return {digits.data(), std::to_chars(digits.data(), digits.data() + digits.size(), number, 16).ptr};
}

template <class Bytes>
unsigned char* storeBytes(unsigned char* to, Bytes const& bytes)
{
    return std::copy(bytes.begin(), bytes.end(), to);
}

// A number that doesn't fit becomes 0xFFFFFFFF, which sends readers to the ZIP64 field:
// 5,000,000,000 is stored that way, 100 as it is.
std::uint32_t size32(unsigned long long size)
{
    return static_cast<std::uint32_t>(std::min(size, limit32));
}

void checkLengths(ZipArchiveItem::HeaderInfo const& info)
{
    if (info.name.size() > zipLongestText || info.comment.size() > zipLongestText)
        throw ZuException(ZuStatus::invalidArgument);
    // The ZIP64 field and the other extra fields share a single 16-bit length in the header, so
    // their sum counts.
    if (info.zip64Length + info.extra.size() > limit16)
        throw ZuException(ZuStatus::extraFieldsTooLarge);
}

} // namespace

// Name and comment share the mark of their encoding. Old archives hold comments that only fit in the encoding of their
// time.
ZipArchiveItem::StoredTexts ZipArchiveItem::getStoredTexts()
{
    // The native form is the first choice. DOS text replaces it if the comment is too long, as
    // letters that take two or more bytes in UTF-8 take one there, or if the path still is the DOS
    // name that was read.
    ZuString path;
    getFullName(path, nullptr, true);
    StoredTexts texts{nativeFromWide(path.view()), nativeFromWide(comment_.view()),
                      hasForeignBytes(path.view()) || hasForeignBytes(comment_.view()) ? StoredTexts::anyBytes
                                                                                       : StoredTexts::utf8};
    bool const fits = texts.comment.size() <= zipLongestText;
    // DOS had many encodings, and no header says which: only the same bytes stay readable where the name was given.
    bool const isKept = !dosPath_.empty() && path == dosPath_;
    if (fits && !isKept)
        return texts;
    // Both texts have to convert, because one mark covers them. If either can't, the native form
    // is used after all, unless its comment is too long.
    std::optional<std::string> name = zipDosText(path.view()), comment = zipDosText(comment_.view());
    if (name && comment)
        return {*std::move(name), *std::move(comment), StoredTexts::dos};
    if (!fits)
        throw ZuException(ZuStatus::invalidArgument);
    return texts;
}

// UTF-8 is marked as such unless the text is plain ASCII. Unmarked it must stay where it isn't valid: tools that
// believe the mark refuse the whole archive.
void ZipArchiveItem::markTextEncoding(StoredTexts const& texts, unsigned int codePage)
{
    // A mark that was there before stays even for ASCII texts, and a caller can ask for one by
    // code page. Texts stored as DOS or as foreign bytes lose it in any case.
    bool const marked = codePage == zuCodePageUtf8 || (generalFlags_ & ZipGeneralFlag::utf8) || !isAscii(texts.name) ||
                        !isAscii(texts.comment);
    setGeneralFlags(marked && texts.encoding == StoredTexts::utf8 ? ZipGeneralFlag::utf8 : 0, ZipGeneralFlag::utf8);
}

// Returns the length of the whole ZIP64 field with its four-byte header, or 0 if none is needed.
// In a central header, a size of 5 GB, a compressed size of 1 GB and an offset of 6 GB on the
// first segment need 8 + 8 + 4 = 20 bytes. A value equal to the limit needs room too, since
// 0xFFFFFFFF in the header means "look in the field".
unsigned short ZipArchiveItem::getZip64Size(bool central, unsigned int addend, unsigned int headerFlags) const
{
    bool const all = headerFlags & ZipHeaderFlag::zip64;
    unsigned int size = 0;
    if (central) {
        size = all ? 28
                   : 8 * ((size_ >= limit32) + (compressSize_ >= limit32) + (streamOffset_ >= limit32)) +
                         4 * (streamSegment_ >= limit16);
    } else if (all) {
        // A local header holds both sizes here, whatever their values. When masked it has room for
        // the compressed one alone, unless ZIP64 is asked for. The second comparison below catches
        // a sum that wrapped around.
        size = 16;
    } else if (size_ + addend >= limit32 || size_ + addend < size_) {
        size = (headerFlags & ZipHeaderFlag::masked) ? 8 : 16;
    }
    return size == 0 ? 0 : size + fieldHeader;
}

// length must come from getZip64Size() with the same flags and an item whose numbers are still the
// same, because the conditions here choose the same values again. Otherwise the stored length
// wouldn't match the data.
unsigned char* ZipArchiveItem::writeZip64(unsigned char* to, unsigned short length, bool central,
                                          unsigned int headerFlags) const
{
    if (length <= fieldHeader)
        throw ZuException(ZuStatus::invalidArgument);
    to = storeLittleEndian(to, ZipExtraField::zip64);
    to = storeLittleEndian<std::uint16_t>(to, length - fieldHeader);
    bool const all = headerFlags & ZipHeaderFlag::zip64;
    if (!central) {
        if (all || !(headerFlags & ZipHeaderFlag::masked))
            to = storeLittleEndian(to, (headerFlags & ZipHeaderFlag::masked) ? 0 : size_);
        return storeLittleEndian(to, compressSize_);
    }
    // This order is fixed, and loadZip64() relies on it: readers can tell which numbers are
    // present only from the header fields that are at their limit.
    for (unsigned long long const value : {size_, compressSize_, streamOffset_}) {
        if (all || value >= limit32)
            to = storeLittleEndian(to, value);
    }
    return all || streamSegment_ >= limit16 ? storeLittleEndian(to, streamSegment_) : to;
}

// Without these fields nobody can read the data, or knows where a link leads or who signed.
void ZipArchiveItem::collectNecessaryFields(std::vector<unsigned char>& out)
{
    for (unsigned short const id :
         {ZipExtraField::strongEncryption, ZipExtraField::winZipAes, ZipExtraField::unixData}) {
        // The Unix field matters here for the target of a link, so other items do without it.
        if (id == ZipExtraField::unixData && isLink() == ZU_LINK_NONE)
            continue;
        if (std::span<unsigned char const> const data = findExtraField(id); !data.empty())
            appendField(out, id, data);
    }
    // An item can have several signatures, and each gets a field of its own.
    for (SignatureFields signatures(extra()); signatures.next();)
        appendField(out, ZipExtraField::signature, signatures.getData());
}

// Some tools heed the mark of UTF-8 only in headers that have any field at all.
void ZipArchiveItem::makeMarkHeeded()
{
    if (!(generalFlags_ & ZipGeneralFlag::utf8) || !findExtraField(ZipExtraField::ntfs).empty() ||
        !findExtraField(ZipExtraField::unixData).empty())
        return;
    // Adding the field is no change to the item in the caller's eyes, so flags_ is put back as it
    // was.
    unsigned int const flags = flags_;
    ZuStat dates(nullptr, 0);
    dates.setModifyDate(modifyDate_);
    setExtraNTFS(dates);
    flags_ = flags;
}

// A local header repeats few of the item's own fields: those that make the mark heeded, and some that stand nowhere
// else.
void ZipArchiveItem::collectLocalExtra(std::vector<unsigned char>& out)
{
    // This may add a field and so change extraData_ and extraLength_. Both are therefore read
    // afterwards.
    makeMarkHeeded();
    bool const marked = generalFlags_ & ZipGeneralFlag::utf8;
    unsigned int remaining = extraLength_;
    unsigned char const* block = extraData_.bytes();
    unsigned short id = 0, size = 0;
    while (unsigned char const* const data = parseExtraField(block, id, size, remaining)) {
        bool const times = id == ZipExtraField::ntfs || id == ZipExtraField::unixData;
        // The copy starts at block, not at data, so the id and length of the field go along.
        if (id == ZipExtraField::finder || id == ZipExtraField::winZipAes || (marked && times))
            out.insert(out.end(), block, data + size);
        block = data + size;
        remaining -= size;
    }
}

// Fills info for writeLocalHeader() and returns the length of the header. A name of 10 bytes with
// a ZIP64 field of 20 bytes and no other fields gives 30 + 10 + 20 = 60. addend is a margin on top
// of size_ for data whose final size isn't known yet.
unsigned int ZipArchiveItem::getLocalHeaderSize(HeaderInfo& info, unsigned short extraMode, unsigned int addend,
                                                unsigned int headerFlags, unsigned int codePage)
{
    resolvePending();
    if (modifyDate_ == ZuDate())
        setDate(ZuDate::currentTime(), ZU_DATE_MODIFY);
    // The directory comes last, when a text without room there would cost the whole archive.
    StoredTexts texts = getStoredTexts();
    // The mark has to be settled before the extra fields are collected, because makeMarkHeeded()
    // and collectLocalExtra() depend on it.
    markTextEncoding(texts, codePage);
    bool const masked = headerFlags & ZipHeaderFlag::masked;
    // The masked name is the item's offset in the directory in hexadecimal: 255 becomes "ff". The
    // comment stays empty, since local headers have none.
    info = HeaderInfo{.name = masked ? hexadecimal(secondOffset_) : std::move(texts.name),
                      .comment = {},
                      .extra = {},
                      .zip64Length = getZip64Size(false, addend, headerFlags),
                      .extraMode = extraMode,
                      .headerFlags = headerFlags};
    if (!masked && (extraMode & ZuExtraData::directory)) {
        if (extraMode & ZuExtraData::localHeaders) {
            makeMarkHeeded();
            info.extra.assign(extra().begin(), extra().end());
        } else {
            collectLocalExtra(info.extra);
        }
    }
    checkLengths(info);
    // This measures the directory's header, not the local one, so that too many extra fields are
    // noticed before the data are written.
    if (extraLength_ + getZip64Size(true, 0, headerFlags) > limit16)
        throw ZuException(ZuStatus::extraFieldsTooLarge);
    return info.totalSize = localSize + info.name.size() + info.extra.size() + info.zip64Length;
}

void ZipArchiveItem::writeLocalHeader(ZuStream* stream, HeaderInfo const& info)
{
    if (!stream)
        throw ZuException(ZuStatus::invalidArgument);
    // The data have outgrown the room that was measured for their sizes.
    if (info.zip64Length == 0 && (size_ >= limit32 || compressSize_ >= limit32))
        throw ZuException(ZuStatus::writeTooLarge);
    // The position must be taken before the write moves the stream. The central header stores it,
    // and skipLocalHeader() seeks to it.
    setStreamPosition(stream->tell(), stream->getSegment(), 0);
    headerDate_ = getRawDosDateTime();

    std::array<unsigned char, 1024> small;
    std::vector<unsigned char> large(info.totalSize > small.size() ? info.totalSize : 0);
    unsigned char* const header = large.empty() ? small.data() : large.data();
    bool const masked = info.headerFlags & ZipHeaderFlag::masked;
    bool const zip64 = info.zip64Length != 0;
    unsigned char* to = storeLittleEndian(header, zipLocalSignature);
    to = storeLittleEndian(to, versionNeeded_);
    // The masked bit goes into the written bytes only, and generalFlags_ stays without it.
    to = storeLittleEndian<std::uint16_t>(to, generalFlags_ | (masked ? ZipGeneralFlag::masked : 0));
    to = storeLittleEndian<std::uint16_t>(to, method_);
    to = storeLittleEndian<std::uint32_t>(to, masked ? 0 : *headerDate_);
    to = storeLittleEndian<std::uint32_t>(to, masked ? 0 : checkSum_);
    // storeLittleEndian() writes as many bytes as its argument's type has, so even the constant
    // passes through size32() to take four bytes rather than eight.
    to = storeLittleEndian(to, zip64 ? size32(limit32) : size32(compressSize_));
    to = storeLittleEndian(to, masked ? 0 : zip64 ? size32(limit32) : size32(size_));
    to = storeLittleEndian<std::uint16_t>(to, info.name.size());
    to = storeLittleEndian<std::uint16_t>(to, info.zip64Length + info.extra.size());
    to = storeBytes(to, info.name);
    if (zip64)
        to = writeZip64(to, info.zip64Length, false, info.headerFlags);
    storeBytes(to, info.extra);
    if (stream->write(header, info.totalSize) != info.totalSize)
        throw ZuException(ZuStatus::shortWrite);
}

ZipArchiveItem::HeaderInfo ZipArchiveItem::getFinalLocalHeader(unsigned short extraMode, unsigned int headerFlags,
                                                               unsigned int codePage)
{
    HeaderInfo info;
    // The sizes are final, so what is compressed needs its room too.
    unsigned int const addend = compressSize_ >= limit32 ? limit32 : 0;
    // Data can fit while their compressed form doesn't: 4,294,967,290 bytes that grow by 12 pass
    // the limit. An addend of limit32 then makes getZip64Size() give room however small size_ is.
    getLocalHeaderSize(info, extraMode, addend, headerFlags, codePage);
    return info;
}

void ZipArchiveItem::writeFinalLocalHeader(ZuStream* stream, HeaderInfo const& info)
{
    if (!stream)
        throw ZuException(ZuStatus::invalidArgument);
    if (info.headerFlags & ZipHeaderFlag::reserve) {
        if (!stream->reserve(info.totalSize, 1))
            throw ZuException(ZuStatus::shortWrite);
        // The seek goes back over the reserved room, because writeLocalHeader() takes the current
        // position as the header's own and fills the room from there.
        stream->seek(-static_cast<long long>(info.totalSize), ZU_SEEK_CURRENT, zuCurrentSegment);
    }
    writeLocalHeader(stream, info);
}

void ZipArchiveItem::writeLocalHeaderExtra(ZuStream* stream, std::span<unsigned char const> extra,
                                           unsigned int headerFlags, unsigned int codePage)
{
    // A mode of 0 collects no extra fields, so totalSize doesn't count any yet, and the final
    // length can simply be added below.
    HeaderInfo info = getFinalLocalHeader(0, headerFlags, codePage);
    if (!(headerFlags & ZipHeaderFlag::masked)) {
        info.extra.assign(extra.begin(), extra.end());
        // The header writes these fields itself where it needs them. A ZIP64 field from the caller
        // would otherwise stand there twice.
        for (unsigned short const id : ZipExtraField::ofHeader)
            info.extra.resize(zuDelExtraField(info.extra.data(), id, info.extra.size(), 2));
        if (info.extra.empty() && ((generalFlags_ & ZipGeneralFlag::utf8) || isWinZipAES()))
            collectLocalExtra(info.extra);
        // Other programs extract by this header, whose own date is the old one then.
        unsigned int size = 0;
        if (isDateSet_ && isCheckedByDate() &&
            !zuGetExtraFieldData(ZipExtraField::infoZipTimes, size, info.extra.data(), info.extra.size(), 2))
            appendInfoZipTime(info.extra, getDate(ZU_DATE_MODIFY));
        info.totalSize += info.extra.size();
        // The first check ran while the extra fields were still empty, so it has to be repeated.
        checkLengths(info);
    }
    writeFinalLocalHeader(stream, info);
}

// Stores signature, checksum, compressed size and size: 16 bytes, or 24 with 64-bit sizes. Masking
// replaces the values with zeros but keeps the length. readDataDescriptor() expects the same
// order.
void ZipArchiveItem::writeDataDescriptor(ZuStream* stream, bool zip64, unsigned int headerFlags) const
{
    std::array<unsigned char, 24> record{};
    unsigned char* to = storeLittleEndian(record.data(), zipDescriptorSignature);
    bool const masked = headerFlags & ZipHeaderFlag::masked;
    to = storeLittleEndian<std::uint32_t>(to, masked ? 0 : checkSum_);
    for (unsigned long long const size : {compressSize_, size_}) {
        unsigned long long const told = masked ? 0 : size;
        to = zip64 ? storeLittleEndian<std::uint64_t>(to, told) : storeLittleEndian<std::uint32_t>(to, told);
    }
    unsigned int const length = to - record.data();
    if (stream->write(record.data(), length) != length)
        throw ZuException(ZuStatus::shortWrite);
}

unsigned int ZipArchiveItem::getCentralHeaderSize(HeaderInfo& info, unsigned short extraMode, unsigned int headerFlags,
                                                  unsigned int)
{
    resolvePending();
    StoredTexts texts = getStoredTexts();
    // The system tells other tools how to read the bytes, and whether the data can be a link's target.
    if (texts.encoding == StoredTexts::dos)
        versionMadeBy_ &= 0xFF;
    else if (texts.encoding == StoredTexts::anyBytes || (size_ != 0 && S_ISLNK(attributes_ >> 16)))
        versionMadeBy_ = zipMadeOnUnix | (versionMadeBy_ & 0xFF);
    info = HeaderInfo{.name = std::move(texts.name),
                      .comment = std::move(texts.comment),
                      .extra = {},
                      .zip64Length = getZip64Size(true, 0, headerFlags),
                      .extraMode = extraMode,
                      .headerFlags = headerFlags};
    // Without the directory's extra fields, those that are needed to read the data, follow a link
    // or know the signers still go in.
    if (extraMode & ZuExtraData::directory)
        info.extra.assign(extra().begin(), extra().end());
    else
        collectNecessaryFields(info.extra);
    checkLengths(info);
    return info.totalSize = centralSize + info.name.size() + info.extra.size() + info.zip64Length + info.comment.size();
}

// The buffer at to needs room for info.totalSize bytes. The result points behind the header, so
// that the next one can follow directly.
unsigned char* ZipArchiveItem::writeCentralHeader(unsigned char* to, HeaderInfo const& info)
{
    bool const all = info.headerFlags & ZipHeaderFlag::zip64;
    // If ZIP64 is asked for, small numbers are replaced by 0xFFFFFFFF too, because writeZip64()
    // then stores all of them in the field.
    auto const value32 = [&](unsigned long long value) { return size32(all ? limit32 : value); };
    to = storeLittleEndian(to, zipCentralSignature);
    to = storeLittleEndian(to, versionMadeBy_);
    to = storeLittleEndian(to, versionNeeded_);
    to = storeLittleEndian(to, generalFlags_);
    to = storeLittleEndian<std::uint16_t>(to, method_);
    to = storeLittleEndian(to, getRawDosDateTime());
    to = storeLittleEndian(to, checkSum_);
    to = storeLittleEndian(to, value32(compressSize_));
    to = storeLittleEndian(to, value32(size_));
    to = storeLittleEndian<std::uint16_t>(to, info.name.size());
    to = storeLittleEndian<std::uint16_t>(to, info.zip64Length + info.extra.size());
    to = storeLittleEndian<std::uint16_t>(to, info.comment.size());
    to = storeLittleEndian<std::uint16_t>(to, all ? limit16 : std::min(streamSegment_, limit16));
    to = storeLittleEndian(to, internalAttributes_);
    to = storeLittleEndian(to, attributes_);
    to = storeLittleEndian(to, value32(streamOffset_));
    to = storeBytes(to, info.name);
    if (info.zip64Length != 0)
        to = writeZip64(to, info.zip64Length, true, info.headerFlags);

    unsigned char* const extra = to;
    to = storeBytes(to, info.extra);
    // This works on the written copy, while the item's own extra fields stay as they are.
    forgetSignatureChecks({extra, info.extra.size()});
    to = storeBytes(to, info.comment);

    // Once written, the item counts as unchanged. The old state has to go before resetFlags() runs
    // on the new one.
    flags_ = (flags_ & ~ZuItemFlag::anyState) | ZuItemFlag::unchanged;
    resetFlags();
    return to;
}

void ZipArchiveItem::setVersion(unsigned short minimum)
{
    constexpr unsigned int volumeLabel = 0x08;

    unsigned int version = std::max<unsigned int>(minimum, 10);
    // Conditions can raise the version but never lower it, so a weakly encrypted file of 5 GB asks
    // for 20, then 45, and ends with 45.
    auto const atLeast = [&](bool condition, unsigned int bound) {
        if (condition)
            version = std::max(version, bound);
    };
    // A value below 0x100 has a system byte of 0, which stands for DOS. The old versionMadeBy_ is
    // needed for this, so it is replaced at the very end.
    atLeast(versionMadeBy_ < 0x100 && (attributes_ & volumeLabel), 11);
    // A folder has no data to compress or encrypt. This comes first because the codec and
    // encryption checks below look at what is set here.
    if (flags_ & ZuItemFlag::folder) {
        method_ = ZU_METHOD_STORE;
        setEncryptMethod(ZU_ENCRYPT_NONE, 0, 0);
        atLeast(true, 20);
    }
    Codec const& codec = codecOf(static_cast<ZU_COMPRESS_METHOD>(method_));
    // Other methods only come from other archives, with their versions.
    atLeast(codec.capabilities != 0, codec.version);
    atLeast(method_ == 11, 50);
    atLeast(isStrongEncrypted(), 50);
    // If the caller asks for no more than the lowest version, strongly encrypted data keep the
    // version they came with. It must be read before versionNeeded_ is overwritten.
    atLeast(isStrongEncrypted() && minimum == 10, versionNeeded_);
    atLeast(isWeaklyEncrypted(), 20);
    atLeast(isPatched(), 27);
    atLeast(size_ >= limit32 || compressSize_ >= limit32, 45);
    atLeast(flags_ & ZipItemFlag::alternateStream, 64);
    versionNeeded_ = version;
    versionMadeBy_ = newestZipVersion;
}
