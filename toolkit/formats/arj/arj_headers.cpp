#include "formats/arj/arj_extract.h"

#include "formats/entry_chain_reader.h"
#include "zip/records/little_endian.h"

#include <Brimcore/codecs/zip_cipher.h>

#include <algorithm>
#include <string_view>

namespace {

constexpr unsigned int headerId = 0xEA60;
constexpr unsigned int fixedSize = 30, largestHeader = 2600, checkSumSize = 4;

// All numbers in the headers begin with the lowest byte.
template <class T>
T readNumber(ZuStream* stream)
{
    return loadLittleEndian<T>(readExactly(stream, sizeof(T), EntryChainStatus::damagedHeader).bytes());
}

bool matchesCheckSum(unsigned char const* header, unsigned int size)
{
    return ~zucrc32(header, size, ~0U) == loadLittleEndian<std::uint32_t>(header + size);
}

void require(bool isSound)
{
    if (!isSound)
        throw ZuException(EntryChainStatus::damagedHeader);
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
    for (std::size_t at = bytes.find("\x60\xEA"); at < longestProgram; at = bytes.find("\x60\xEA", at + 1)) {
        if (length - at < idAndSize)
            break;
        unsigned char const* const header = buffer.bytes() + at + idAndSize;
        unsigned int const size = loadLittleEndian<std::uint16_t>(header - 2);
        bool const fits = size <= largestHeader && size + checkSumSize <= length - at - idAndSize;
        if (size != 0 && fits && matchesCheckSum(header, size))
            return stream->seek(start + at, ZU_SEEK_BEGIN);
    }
    return -1;
}

bool ArjExtract::readHeader(ZuStream* stream)
{
    unsigned char id[2];
    unsigned int const idSize = readFully(stream, id, sizeof id);
    if (idSize == 0)
        return false;
    require(idSize == sizeof id && loadLittleEndian<std::uint16_t>(id) == headerId);
    unsigned int const size = readNumber<std::uint16_t>(stream);
    if (size == 0)
        return false;
    require(size >= fixedSize && size <= largestHeader);
    ZuBuffer const record = readExactly(stream, size + checkSumSize, EntryChainStatus::damagedHeader);
    unsigned char const* const bytes = record.bytes();
    require(matchesCheckSum(bytes, size));

    unsigned int const nameAt = bytes[0];
    require(nameAt >= fixedSize && nameAt <= size);
    header_ = {.host = bytes[3],
               .flags = bytes[4],
               .method = bytes[5],
               .fileType = bytes[6],
               .time = loadLittleEndian<std::uint32_t>(bytes + 8),
               .compressSize = loadLittleEndian<std::uint32_t>(bytes + 12),
               .size = loadLittleEndian<std::uint32_t>(bytes + 16),
               .checkSum = loadLittleEndian<std::uint32_t>(bytes + 20),
               .mode = loadLittleEndian<std::uint16_t>(bytes + 26),
               .name = std::string(bytes + nameAt, std::find(bytes + nameAt, bytes + size, '\0'))};
    if (header_.host != ArjHeader::unixHost)
        std::ranges::replace(header_.name, '\\', '/');
    while (unsigned int const extended = readNumber<std::uint16_t>(stream))
        stream->seek(extended + checkSumSize, ZU_SEEK_CURRENT);
    return true;
}
