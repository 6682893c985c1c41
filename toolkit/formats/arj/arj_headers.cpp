/*
 * Finds ARJ headers in a stream and parses them into header_. findHeader looks for the first sound
 * header, which may stand behind a program, and leaves the stream on it. readHeader then takes one
 * header with its extended ones, and openVolume does so for the first header of another segment.
 * Each header overwrites header_, so what is needed of it must be taken before the next is read.
 * Damage is thrown as damagedHeader, while false from readHeader means the end mark.
 */
#include "formats/arj/arj_extract.h"

#include "formats/entry_chain_reader.h"
#include "foundation/values/record_fields.h"

#include <Brimcore/codecs/zip_cipher.h>

#include <algorithm>
#include <string_view>

namespace {

constexpr unsigned int headerId = 0xEA60;
constexpr unsigned int fixedSize = 30, largestHeader = 2600, checkSumSize = 4;

FieldReader fieldsOf(unsigned char const* bytes, unsigned int size)
{
    return {bytes, size, EntryChainStatus::damagedHeader};
}

unsigned int readSize(ZuStream* stream)
{
    ZuBuffer const size = readExactly(stream, 2, EntryChainStatus::damagedHeader);
    return fieldsOf(size.bytes(), 2).take<std::uint16_t>();
}

// The stored value is the complement of a CRC-32 that began with all bits set, and it stands
// directly behind the header. The caller must have size + 4 bytes in the buffer.
bool matchesCheckSum(unsigned char const* header, unsigned int size)
{
    return ~zucrc32(header, size, ~0U) == fieldsOf(header + size, checkSumSize).take<std::uint32_t>();
}

void require(bool isSound)
{
    if (!isSound)
        throw ZuException(EntryChainStatus::damagedHeader);
}

// Empty for what isn't the target of a hard link.
std::string hardLinkTarget(FieldReader record)
{
    constexpr unsigned char specialFile = 'U', hardLink = 1, longTarget = 31;
    if (record.left() < 3 || record.take<unsigned char>() != specialFile)
        return {};
    record.take(1);
    // The upper three bits are the kind, the lower five the length. 0x25 is a hard link with a
    // target of 5 bytes; in 0x3F the length is 31, which means that the true one follows in 16
    // bits.
    unsigned int const kindAndLength = record.take<unsigned char>();
    if (kindAndLength >> 5 != hardLink)
        return {};
    std::size_t length = kindAndLength & longTarget;
    if (length == longTarget && record.left() >= 2)
        length = record.take<std::uint16_t>();
    // A length beyond the end of the record is cut to what is left.
    auto const target = record.take(std::min(length, record.left()));
    return {target.begin(), target.end()};
}

} // namespace

long long ArjExtract::findHeader(ZuStream* stream)
{
    constexpr unsigned int longestProgram = 500'000, idAndSize = 4;

    unsigned long long const start = stream->tell();
    ZuBuffer buffer;
    buffer.allocate(longestProgram + idAndSize + largestHeader + checkSumSize);
    unsigned int const length = readFully(stream, buffer.bytes(), buffer.size());
    std::string_view const bytes(reinterpret_cast<char const*>(buffer.bytes()), length);
    // The two bytes of the mark can also turn up by chance in program code, so a place counts only
    // when size and checksum fit as well. npos ends the search because it is greater than
    // longestProgram.
    for (std::size_t at = bytes.find("\x60\xEA"); at < longestProgram; at = bytes.find("\x60\xEA", at + 1)) {
        if (length - at < idAndSize)
            break;
        unsigned char const* const header = buffer.bytes() + at + idAndSize;
        unsigned int const size = fieldsOf(header - 2, 2).take<std::uint16_t>();
        bool const fits = size <= largestHeader && size + checkSumSize <= length - at - idAndSize;
        if (size != 0 && fits && matchesCheckSum(header, size))
            return stream->seek(start + at, ZU_SEEK_BEGIN);
    }
    return -1;
}

bool ArjExtract::readHeader(ZuStream* stream)
{
    // Every archive has an end mark: a file that ends without one is cut, and there were more entries.
    unsigned char id[2];
    require(readFully(stream, id, sizeof id) == sizeof id && fieldsOf(id, 2).take<std::uint16_t>() == headerId);
    unsigned int const size = readSize(stream);
    if (size == 0)
        return false;
    require(size >= fixedSize && size <= largestHeader);
    ZuBuffer const record = readExactly(stream, size + checkSumSize, EntryChainStatus::damagedHeader);
    unsigned char const* const bytes = record.bytes();
    require(matchesCheckSum(bytes, size));

    constexpr unsigned int versions = 2, reserved = 1, namePosition = 2, hostData = 2, placeSize = 4;
    FieldReader fields = fieldsOf(bytes, size);
    unsigned int const nameAt = fields.take<unsigned char>();
    // The first byte is both the length of the fixed part and the place of the name.
    require(nameAt >= fixedSize && nameAt <= size);
    fields.take(versions);
    header_.host = fields.take<unsigned char>();
    header_.flags = fields.take<unsigned char>();
    header_.method = fields.take<unsigned char>();
    header_.fileType = fields.take<unsigned char>();
    fields.take(reserved);
    header_.time = fields.take<std::uint32_t>();
    header_.compressSize = fields.take<std::uint32_t>();
    header_.size = fields.take<std::uint32_t>();
    header_.checkSum = fields.take<std::uint32_t>();
    fields.take(namePosition);
    header_.mode = fields.take<std::uint16_t>();
    fields.take(hostData);
    // The fields up to here fill 30 bytes, so the place is there only when the name begins at 34
    // or later.
    header_.place = nameAt >= fixedSize + placeSize ? fields.take<std::uint32_t>() : 0;
    header_.name.assign(bytes + nameAt, std::find(bytes + nameAt, bytes + size, '\0'));
    if (header_.host != ArjHeader::unixHost)
        std::ranges::replace(header_.name, '\\', '/');
    header_.linkedFile.clear();
    // Extended headers follow until one has size 0, and their sizes don't count the checksum. Even
    // unwanted ones must be passed, as the stream has to stand behind them when the method
    // returns.
    while (unsigned int const extended = readSize(stream)) {
        if (header_.fileType != ArjHeader::special || !header_.linkedFile.empty()) {
            stream->seek(extended + checkSumSize, ZU_SEEK_CURRENT);
            continue;
        }
        ZuBuffer const more = readExactly(stream, extended + checkSumSize, EntryChainStatus::damagedHeader);
        header_.linkedFile = hardLinkTarget(fieldsOf(more.bytes(), extended));
    }
    return true;
}

void ArjExtract::openVolume(ZuStream* stream, unsigned int segment)
{
    stream->seek(0, ZU_SEEK_BEGIN, segment);
    // Some streams of a single segment take every number for its own, and would begin anew for ever.
    if (stream->getSegment() != segment)
        throw ZuException(ZuStatus::missingSegment);
    require(readHeader(stream));
}
