/*
 * Finds, reads and writes the records that close a ZIP archive: the short end record, and the
 * ZIP64 record with its locator in front of it. In a stream that can seek, read() goes through
 * find() and load(), which takes the short record first and lets ZIP64 values replace its numbers;
 * readStream() goes front to back without seeking. Both fill the members that write() puts out
 * again, with the ZIP64 pair only where needsZip64() asks for it. The directory's counts, size and
 * offset must be set before write(), which takes the record's own place and segment from the
 * stream.
 */
#include "zip/records/central_dir_end.h"

#include "foundation/values/byte_order.h"
#include "foundation/values/field_loader.h"
#include "foundation/values/signature_search.h"
#include "zip/item/header_flags.h"
#include "zip/records/comment_text.h"

#include <Brimcore/foundation/text_conversion.h>

#include <algorithm>
#include <array>
#include <span>

namespace {

constexpr unsigned int endSize = 22;
constexpr unsigned int locatorSize = 20;
constexpr unsigned int size64 = 56;
// A record's size counts neither its signature nor itself.
constexpr unsigned int prefix64 = 12;
// Method 2, two sizes of 8 each, then five fields of 2, the last of them the hash's length: 2 + 16
// + 10 = 28. The hash itself isn't counted.
constexpr unsigned int codingSize = 28;
// 65,619 bytes. It bounds what a damaged size field can make the reader allocate.
constexpr unsigned int max64 = size64 + codingSize + 0xFFFF;

constexpr unsigned short versionZip64 = 45;
constexpr unsigned short versionCodedDirectory = 62;

constexpr unsigned int lastSegment = ~0U;

// Too large a value becomes the field's highest, which in ZIP refers to the ZIP64 record. A bare
// cast would turn 70,000 into 4,464, which looks like a real count.
std::uint16_t cut16(unsigned long long value)
{
    return static_cast<std::uint16_t>(std::min(value, 0xFFFFULL));
}

std::uint32_t cut32(unsigned long long value)
{
    return static_cast<std::uint32_t>(std::min(value, 0xFFFFFFFFULL));
}

bool hasHeader(std::span<unsigned char const> data)
{
    return std::ranges::any_of(std::array{zipLocalSignature, zipCentralSignature}, [&](unsigned int signature) {
        return BufferUtil::findSignature(data.data(), data.size(), signature, true) != nullptr;
    });
}

// The fields of a record, one after the other; 104 when it ends too early.
struct Fields {
    // Each take moves the cursor on and lowers left, so after the last fixed field the two
    // describe the variable part, a comment or a hash.
    unsigned char const* cursor;
    unsigned int left;

    unsigned short take16()
    {
        unsigned short value = 0;
        cursor = zuLoadVerifyUINT16(cursor, left, value, true);
        return value;
    }
    unsigned int take32()
    {
        unsigned int value = 0;
        cursor = zuLoadVerifyUINT32(cursor, left, value, true);
        return value;
    }
    unsigned long long take64()
    {
        unsigned long long value = 0;
        cursor = zuLoadVerifyUINT64(cursor, left, value, true);
        return value;
    }
};

} // namespace

unsigned int ZipCentralDirEnd::getEncryptMethod(unsigned int* keyBits, unsigned int* flags)
{
    if (keyBits)
        *keyBits = coding_.keyBits;
    if (flags)
        *flags = coding_.encryptFlags;
    return coding_.encryptMethod;
}

// The bytes are made first: when the comment doesn't fit, the exception comes before any member
// has changed, and text, bytes and length stay in step.
void ZipCentralDirEnd::setComment(wchar_t const* comment)
{
    std::string const bytes = zipCommentBytes(comment ? comment : L"");
    comment_ = comment;
    commentBytes_.assign(bytes.empty() ? nullptr : bytes.data(), bytes.size());
    commentLength_ = bytes.size();
}

bool ZipCentralDirEnd::find(ZuStream* stream, unsigned long long* offset, unsigned int* tailLength)
{
    if (!stream)
        throw ZuException(ZuStatus::invalidArgument);
    unsigned long long const size = stream->seek(0, ZU_SEEK_END, lastSegment);
    if (size < endSize)
        return false;
    // With nothing behind the archive, the record begins at most 22 + 65,535 = 65,557 bytes before
    // the end.
    auto const window = static_cast<unsigned int>(std::min<unsigned long long>(size, endSize + zipLongestText));
    stream->seek(size - window, ZU_SEEK_BEGIN);
    ZuBuffer tail;
    tail.allocate(window);
    if (readFully(stream, tail, window) < window)
        return false;

    // A comment may hold the signature, too: the record whose comment ends with the file is the right one. With bytes
    // behind the archive none does, and the last one counts.
    unsigned char const* const start = tail.bytes();
    unsigned char const* nearest = nullptr;
    unsigned char const* exact = nullptr;
    // A match must leave room for all 22 bytes, or its comment length couldn't be read. In a
    // window of 100 bytes the last possible start is 78, so 82 bytes are searched.
    unsigned int searched = window - endSize + 4;
    while (!exact) {
        unsigned char const* const found = BufferUtil::findLastSignature(start, searched, signature, true);
        if (!found)
            break;
        if (!nearest)
            nearest = found;
        // In a window of 100 bytes, a record at 50 with a comment of 28 bytes is exact, as 50 + 22
        // + 28 = 100.
        unsigned int const index = found - start;
        if (index + endSize + loadLittleEndian<std::uint16_t>(found + 20) == window)
            exact = found;
        // Leaves out the last byte of this match, so it isn't found again while any earlier one
        // still is. The range shrinks with each turn, which ends the loop.
        searched = index + 3;
    }
    unsigned char const* const record = exact ? exact : nearest;
    if (!record)
        return false;
    unsigned int const index = record - start;
    if (offset)
        *offset = size - window + index;
    if (tailLength)
        *tailLength = window - index;
    return true;
}

bool ZipCentralDirEnd::read(ZuStream* stream, bool load)
{
    unsigned long long offset = 0;
    unsigned int tailLength = 0;
    if (!find(stream, &offset, &tailLength))
        return false;
    if (load) {
        // The search has read up to the stream's end, but load() begins at the record.
        stream->seek(offset, ZU_SEEK_BEGIN);
        this->load(stream, tailLength);
    }
    return true;
}

// Reads the locator's place, the end record and all behind it in one piece, then follows the
// locator. The short record must come first: its segment number tells whether the locator points
// into the same segment, and its numbers stay when no ZIP64 record is found.
void ZipCentralDirEnd::load(ZuStream* stream, unsigned int tailLength)
{
    if (!stream)
        throw ZuException(ZuStatus::invalidArgument);
    recordOffset_ = stream->tell();
    recordSegment_ = stream->getSegment();
    // An empty archive can be the end record alone, and then there is nothing to step back over.
    bool const hasRoom = recordOffset_ >= locatorSize;
    unsigned int const before = hasRoom ? locatorSize : 0;
    if (hasRoom)
        stream->seek(-static_cast<long long>(locatorSize), ZU_SEEK_CURRENT);
    ZuBuffer const tail = readExactly(stream, before + tailLength, ZuStatus::damagedDirectoryEnd);
    readZip32(tail.bytes() + before, tailLength, true);
    // readZip32() has cut commentLength_ to the bytes at hand, so this range can't begin behind
    // its end.
    isFollowedByHeaders_ = hasHeader({tail.bytes() + before + endSize + commentLength_, tail.bytes() + tail.size()});
    if (hasRoom) {
        recordSegment_ = segment_;
        if (loadLittleEndian<std::uint32_t>(tail.bytes()) == signatureLocator) {
            auto const segment = loadLittleEndian<std::uint32_t>(tail.bytes() + 4);
            auto const offset = loadLittleEndian<std::uint64_t>(tail.bytes() + 8);
            unsigned long long const locator = recordOffset_ - locatorSize;
            bool const here = segment == segment_;
            // In the same segment the record must end before its locator. Offsets in different
            // segments can't be compared, so there the limit is open.
            if (readLocated64(stream, here ? zuCurrentSegment : segment, offset, here ? locator : ~0ULL)) {
                recordOffset_ = offset;
                recordSegment_ = segment;
            } else if (auto const moved = here ? findMoved64(stream, locator) : std::nullopt) {
                // findMoved64() has checked signature and size already, so the record is read
                // here. The offset kept is the real one, not the locator's.
                readLocated64(stream, zuCurrentSegment, *moved, locator);
                recordOffset_ = *moved;
            }
        }
    }
    // A segment can't hold more items than the archive, nor can the directory begin in a later
    // segment than its end. This comes last because the ZIP64 record may have replaced these
    // numbers.
    segmentItemCount_ = std::min(segmentItemCount_, itemCount_);
    directorySegment_ = std::min(directorySegment_, segment_);
}

// A program that was put in front of the archive moves the record away from where its locator says. The locator still
// stands right behind it.
std::optional<unsigned long long> ZipCentralDirEnd::findMoved64(ZuStream* stream, unsigned long long locator)
{
    auto const window = static_cast<unsigned int>(std::min<unsigned long long>(locator, max64));
    stream->seek(locator - window, ZU_SEEK_BEGIN);
    ZuBuffer const before = readExactly(stream, window, ZuStatus::damagedDirectoryEnd);
    for (unsigned int searched = window; searched >= prefix64;) {
        unsigned char const* const found = BufferUtil::findLastSignature(before.bytes(), searched, signature64, true);
        if (!found)
            break;
        unsigned int const index = found - before.bytes();
        // The size has to lead exactly to the locator: in a window of 5,000 bytes, a plain record
        // at 4,944 must tell 44. The first test keeps the size field inside the window. Signature
        // bytes that merely occur in other data fail here, and the search goes on in front of
        // them.
        if (index + prefix64 <= window && loadLittleEndian<std::uint64_t>(found + 4) == window - index - prefix64)
            return locator - window + index;
        searched = index + 3;
    }
    return {};
}

// False means only that no ZIP64 signature stands at the offset, so that load() can look
// elsewhere. Missing bytes or an impossible size throw instead.
bool ZipCentralDirEnd::readLocated64(ZuStream* stream, unsigned int segment, unsigned long long offset,
                                     unsigned long long limit)
{
    if (offset > static_cast<unsigned long long>(INT64_MAX))
        throw ZuException(ZuStatus::damagedDirectoryEnd);
    stream->seek(offset, ZU_SEEK_BEGIN, segment);
    ZuBuffer const prefix = readExactly(stream, prefix64, ZuStatus::damagedDirectoryEnd);
    if (loadLittleEndian<std::uint32_t>(prefix.bytes()) != signature64)
        return false;
    // The order of the tests keeps the last subtraction from wrapping below zero. A plain record
    // at 1,000 tells 44 and needs a limit of at least 1,056.
    auto const size = loadLittleEndian<std::uint64_t>(prefix.bytes() + 4);
    // The record may grow in later versions, but never past its locator.
    if (size > max64 - prefix64 || offset + prefix64 > limit || size > limit - offset - prefix64)
        throw ZuException(ZuStatus::damagedDirectoryEnd);
    ZuBuffer const record = readExactly(stream, size, ZuStatus::damagedDirectoryEnd);
    readZip64(record.bytes(), record.size());
    return true;
}

void ZipCentralDirEnd::readZip32(unsigned char const* data, unsigned int length, bool checkSignature)
{
    Fields fields{data, length};
    // When the signature has been read before, && skips take32() and the cursor stays on the
    // segment number.
    if (checkSignature && fields.take32() != signature)
        throw ZuException(ZuStatus::damagedDirectoryEnd);
    segment_ = fields.take16();
    directorySegment_ = fields.take16();
    segmentItemCount_ = fields.take16();
    itemCount_ = fields.take16();
    directorySize_ = fields.take32();
    directoryOffset_ = fields.take32();
    unsigned int const comment = fields.take16();
    // A length that runs past the data is cut, not refused. For readStream() nothing is left here;
    // it reads the comment afterwards.
    readComment(fields.cursor, std::min(comment, fields.left));
}

// The data begin behind signature and size field, and the fixed fields take 44 bytes. They replace
// every number of the short record except the comment's length, whether it was full there or not.
void ZipCentralDirEnd::readZip64(unsigned char const* data, unsigned int length)
{
    Fields fields{data, length};
    versionMadeBy_ = fields.take16();
    versionNeeded_ = fields.take16();
    segment_ = fields.take32();
    directorySegment_ = fields.take32();
    segmentItemCount_ = fields.take64();
    itemCount_ = fields.take64();
    directorySize_ = fields.take64();
    directoryOffset_ = fields.take64();
    // The low byte is the version; the high one names a system. Some writers ask for a late version because of their
    // entries, and have the short record all the same.
    if ((versionNeeded_ & 0xFF) < versionCodedDirectory || fields.left < codingSize)
        return;
    coding_.compressMethod = fields.take16();
    coding_.compressSize = fields.take64();
    coding_.normalSize = fields.take64();
    coding_.encryptMethod = fields.take16();
    coding_.keyBits = fields.take16();
    coding_.encryptFlags = fields.take16();
    coding_.hashAlgorithm = fields.take16();
    unsigned int const hashLength = fields.take16();
    if (hashLength > fields.left)
        throw ZuException(ZuStatus::invalidArgument);
    // An earlier hash must go even if this one is empty, or write() would store it again.
    coding_.hash.release();
    if (hashLength > 0)
        coding_.hash.assign(fields.cursor, hashLength);
}

// Keeps the stored bytes beside the decoded text, so that write() puts out what was read without
// converting it back.
void ZipCentralDirEnd::readComment(unsigned char const* data, unsigned int length)
{
    commentBytes_.release();
    commentLength_ = length;
    comment_.truncate(0);
    if (length == 0)
        return;
    commentBytes_.assign(data, length);
    comment_ = ZuString(reinterpret_cast<char const*>(data), length, zuCodePageDos);
}

void ZipCentralDirEnd::readStream(ZuStream* stream, bool zip64)
{
    if (zip64) {
        ZuBuffer const sizeField = readExactly(stream, 8, ZuStatus::damagedDirectoryEnd);
        auto const size = loadLittleEndian<std::uint64_t>(sizeField.bytes());
        if (size > max64 - prefix64)
            throw ZuException(ZuStatus::damagedDirectoryEnd);
        ZuBuffer const record = readExactly(stream, size, ZuStatus::damagedDirectoryEnd);
        readZip64(record.bytes(), record.size());
        // The ZIP64 numbers are known by now, so only the comment's length is taken from the
        // locator and the short record. It stands at 20 + 20 = 40 of these 42 bytes.
        ZuBuffer const rest = readExactly(stream, locatorSize + endSize, ZuStatus::damagedDirectoryEnd);
        commentLength_ = loadLittleEndian<std::uint16_t>(rest.bytes() + locatorSize + 20);
    } else {
        // Without the signature 18 bytes remain, and the comment's length stands at 16 instead of
        // 20.
        ZuBuffer const record = readExactly(stream, endSize - 4, ZuStatus::damagedDirectoryEnd);
        readZip32(record.bytes(), record.size(), false);
        commentLength_ = loadLittleEndian<std::uint16_t>(record.bytes() + 16);
    }
    ZuBuffer const comment = readExactly(stream, commentLength_, ZuStatus::damagedDirectoryEnd);
    readComment(comment.bytes(), comment.size());
}

// The number of segments must fit, too, so segment 65,534 is the last for the short form; 1ULL
// keeps the sum from wrapping. Exactly 65,535 items still go without ZIP64, as load() recognises
// the locator by its signature and not by full fields. A coded directory needs the long record
// because only that has room for the coding.
bool ZipCentralDirEnd::needsZip64() const
{
    return segment_ + 1ULL > 0xFFFF || segmentItemCount_ > 0xFFFF || itemCount_ > 0xFFFF ||
           directorySize_ > 0xFFFFFFFF || directorySegment_ > 0xFFFF || directoryOffset_ > 0xFFFFFFFF ||
           coding_.isCoded();
}

unsigned int ZipCentralDirEnd::getLongestForm() const
{
    return size64 + locatorSize + endSize + commentLength_;
}

void ZipCentralDirEnd::write(ZuStream* stream, bool reserve)
{
    if (!stream)
        throw ZuException(ZuStatus::invalidArgument);
    auto const takePlace = [&] {
        recordOffset_ = stream->tell();
        segment_ = recordSegment_ = stream->getSegment();
    };
    // needsZip64() looks at segment_, so the place must be known before the length is worked out.
    takePlace();
    versionMadeBy_ = newestZipVersion;
    unsigned int length64 = 0;
    if (needsZip64()) {
        // Only raises the version: a higher one that was set before stays.
        versionNeeded_ = std::max(versionNeeded_, coding_.isCoded() ? versionCodedDirectory : versionZip64);
        // 76 bytes for a plain directory, 104 and the hash for a coded one.
        length64 = size64 + locatorSize + (coding_.isCoded() ? codingSize + coding_.hash.size() : 0);
    }
    unsigned int const total = endSize + commentLength_ + length64;
    if (reserve) {
        if (!stream->reserve(total, 1))
            throw ZuException(ZuStatus::shortWrite);
        // The stream stands behind the reserved bytes now, perhaps in a new segment. It goes back
        // to their start and the place is taken again, because the records store segment and
        // offset.
        stream->seek(-static_cast<long long>(total), ZU_SEEK_CURRENT);
        takePlace();
    }
    ZuBuffer records;
    records.allocate(total);
    unsigned char* position = records.bytes();
    if (length64 > 0)
        position = writeZip64(position, length64, recordOffset_);
    writeZip32(position);
    if (stream->write(records.bytes(), total) < total)
        throw ZuException(ZuStatus::shortWrite);
}

unsigned char* ZipCentralDirEnd::writeZip64(unsigned char* to, unsigned int length,
                                            unsigned long long recordOffset) const
{
    to = storeLittleEndian(to, signature64);
    // length includes the locator, which the size field doesn't count: 76 - 20 - 12 = 44 for a
    // plain directory.
    to = storeLittleEndian(to, std::uint64_t{length - locatorSize - prefix64});
    to = storeLittleEndian(to, versionMadeBy_);
    to = storeLittleEndian(to, versionNeeded_);
    to = storeLittleEndian(to, segment_);
    to = storeLittleEndian(to, directorySegment_);
    to = storeLittleEndian(to, segmentItemCount_);
    to = storeLittleEndian(to, itemCount_);
    to = storeLittleEndian(to, directorySize_);
    to = storeLittleEndian(to, directoryOffset_);
    if (coding_.isCoded()) {
        to = storeLittleEndian(to, coding_.compressMethod);
        to = storeLittleEndian(to, coding_.compressSize);
        to = storeLittleEndian(to, coding_.normalSize);
        to = storeLittleEndian(to, coding_.encryptMethod);
        to = storeLittleEndian(to, coding_.keyBits);
        to = storeLittleEndian(to, coding_.encryptFlags);
        to = storeLittleEndian(to, coding_.hashAlgorithm);
        to = storeLittleEndian(to, static_cast<std::uint16_t>(coding_.hash.size()));
        to = std::copy_n(coding_.hash.bytes(), coding_.hash.size(), to);
    }
    to = storeLittleEndian(to, signatureLocator);
    to = storeLittleEndian(to, segment_);
    to = storeLittleEndian(to, recordOffset);
    // Segments are numbered from 0 and this field holds how many there are, so segment 2 gives 3.
    return storeLittleEndian(to, segment_ + 1);
}

unsigned char* ZipCentralDirEnd::writeZip32(unsigned char* to) const
{
    // Old readers must not take a coded directory for a plain one.
    unsigned long long const here = coding_.isCoded() ? 0 : segmentItemCount_;
    // The full field refers to the ZIP64 record, which is there for every coded directory and
    // holds the real count.
    unsigned long long const all = coding_.isCoded() ? 0xFFFF : itemCount_;
    to = storeLittleEndian(to, signature);
    to = storeLittleEndian(to, cut16(segment_));
    to = storeLittleEndian(to, cut16(directorySegment_));
    to = storeLittleEndian(to, cut16(here));
    to = storeLittleEndian(to, cut16(all));
    to = storeLittleEndian(to, cut32(directorySize_));
    to = storeLittleEndian(to, cut32(directoryOffset_));
    // The cast loses nothing: the length comes from a 16-bit field or from zipCommentBytes(),
    // which refuses longer texts.
    to = storeLittleEndian(to, static_cast<std::uint16_t>(commentLength_));
    return std::copy_n(commentBytes_.bytes(), commentLength_, to);
}
