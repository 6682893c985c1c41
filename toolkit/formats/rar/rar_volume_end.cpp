/*
 * Walks a volume from block to block, reading just the start of each header, until a block ends
 * the walk or reaches beyond the stream's end. The signature decides between two layouts, and each
 * has a parser that answers the same three values, so the walk itself is shared. It moves the
 * stream's position and doesn't put it back.
 */
#include "formats/rar/rar_volume_end.h"

#include "foundation/values/record_fields.h"

#include <algorithm>
#include <array>
#include <string_view>

namespace {

struct Block {
    unsigned long long headerSize;
    unsigned long long dataSize;
    // Nothing that counts stands behind, or nothing that can be read.
    bool isLast;
};

// Seven bits a byte, the lowest first. The top bit says that more follow.
unsigned long long takeNumber(FieldReader& fields)
{
    // The bytes 0x96 0x01 give 0x16 + (1 << 7) = 150. The bound on shift ends a number after ten
    // bytes, even if the last one says that more follow.
    unsigned long long number = 0;
    for (unsigned int shift = 0; shift < 64; shift += 7) {
        unsigned long long const byte = fields.take<std::uint8_t>();
        number |= (byte & 0x7F) << shift;
        if (byte < 0x80)
            break;
    }
    return number;
}

Block readBlock(FieldReader fields)
{
    enum Type : unsigned int { encryption = 4, end = 5 };
    enum Flag : unsigned int { hasExtraFields = 1, hasData = 2 };

    fields.take<std::uint32_t>();
    // Whatever a damaged one says, the next block stands behind it.
    unsigned long long const size = std::min(takeNumber(fields), ~0ULL >> 1);
    // The size counts from here. With four bytes of checksum, one byte of size and a size of 13,
    // the header takes 5 + 13 = 18 bytes. The cap above keeps this sum from wrapping.
    std::size_t const start = fields.used();
    unsigned long long const type = takeNumber(fields), flags = takeNumber(fields);
    // Has to be taken even though it isn't used, since the data's size stands behind it.
    if (flags & hasExtraFields)
        takeNumber(fields);
    return {start + size, flags & hasData ? takeNumber(fields) : 0, type == encryption || type == end};
}

// As it was until version 4.
Block readOldBlock(FieldReader fields)
{
    enum Type : unsigned int { archive = 0x73, file = 0x74, service = 0x7A, end = 0x7B };
    enum Flag : unsigned int { encryptedHeaders = 0x80, largeFile = 0x100, hasData = 0x8000 };
    constexpr unsigned int smallest = 7, behindDataSize = 21;

    fields.take<std::uint16_t>();
    unsigned int const type = fields.take<std::uint8_t>();
    unsigned int const flags = fields.take<std::uint16_t>();
    unsigned int const size = fields.take<std::uint16_t>();
    unsigned long long dataSize = flags & hasData ? fields.take<std::uint32_t>() : 0;
    // The upper half of the size stands at offset 32: 7 bytes of common fields, 4 of the lower
    // half, and the 21 skipped here.
    if ((flags & largeFile) && (type == file || type == service)) {
        fields.take(behindDataSize);
        dataSize |= static_cast<unsigned long long>(fields.take<std::uint32_t>()) << 32;
    }
    // A size below the 7 bytes just read can't be right, and one of 0 without data would keep the
    // walk in place for good.
    return {size, dataSize, type == end || size < smallest || (type == archive && (flags & encryptedHeaders))};
}

} // namespace

void requireWholeRarVolume(ZuStream* volume)
{
    using namespace std::string_view_literals;
    // The sv suffix keeps the closing zero byte in the length. The signatures differ in their
    // seventh byte, so at most one of them matches.
    constexpr std::string_view signature = "Rar!\x1A\x07\x01\0"sv, oldSignature = "Rar!\x1A\x07\0"sv;

    // Room for the fields that tell a block's size.
    std::array<char, 64> bytes;
    unsigned long long const end = volume->seek(0, ZU_SEEK_END);
    unsigned long long position = 0;
    auto const readAhead = [&] {
        volume->seek(position, ZU_SEEK_BEGIN);
        return std::string_view(bytes.data(), readFully(volume, bytes.data(), bytes.size()));
    };
    std::string_view const start = readAhead();
    bool const isOld = start.starts_with(oldSignature);
    if (!isOld && !start.starts_with(signature))
        return;
    position = isOld ? oldSignature.size() : signature.size();
    // Old archives needed no last block.
    while (!isOld || position != end) {
        std::string_view const header = readAhead();
        FieldReader const fields(header.data(), header.size(), ZuStatus::missingData);
        Block const block = isOld ? readOldBlock(fields) : readBlock(fields);
        if (block.isLast)
            return;
        unsigned long long const left = end - position;
        // Subtracts instead of adding the two sizes, whose sum could overflow. With 100 bytes left
        // and a header of 30, data of 70 pass and data of 71 throw.
        if (block.headerSize > left || block.dataSize > left - block.headerSize)
            throw ZuException(ZuStatus::missingData);
        position += block.headerSize + block.dataSize;
    }
}
