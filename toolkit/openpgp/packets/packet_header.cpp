#include "openpgp/packets/packet_header.h"

#include "foundation/values/byte_order.h"

#include <bit>

namespace {

// A length's first byte tells its form: from 192 on there is one more byte, from 224 on it is the length of a segment,
// and behind 255 come four bytes.
constexpr unsigned int twoByteLength = 192;
constexpr unsigned int segmentLength = 224;
constexpr unsigned int fiveByteLength = 255;
constexpr unsigned int longestTwoByteLength = 8383;

void requireRoom(unsigned char const* buffer, unsigned int capacity, unsigned int size)
{
    if (!buffer)
        throw ZuException(ZuStatus::missingObject);
    if (capacity < size)
        throw ZuException(ZuStatus::invalidArgument);
}

unsigned int twoByteValue(unsigned int first, unsigned int second)
{
    return ((first - twoByteLength) << 8) + second + twoByteLength;
}

bool readOldLength(ZuStream* stream, unsigned int type, unsigned int& length)
{
    unsigned char bytes[4];
    unsigned int const size = 1u << type;
    if (readFully(stream, bytes, size) < size)
        return false;
    length = static_cast<unsigned int>(loadBigEndian({bytes, size}));
    return true;
}

} // namespace

unsigned int zuMakePGPNewPacketSize(unsigned char* buffer, unsigned int capacity, unsigned int length)
{
    unsigned int const size = length < twoByteLength ? 1 : length <= longestTwoByteLength ? 2 : 5;
    requireRoom(buffer, capacity, size);
    if (size == 1) {
        buffer[0] = static_cast<unsigned char>(length);
    } else if (size == 2) {
        storeBigEndian<std::uint16_t>(buffer, length - twoByteLength + (twoByteLength << 8));
    } else {
        buffer[0] = fiveByteLength;
        storeBigEndian(buffer + 1, length);
    }
    return size;
}

unsigned int zuMakePGPOldPacketSize(unsigned char* buffer, unsigned int capacity, unsigned int length)
{
    constexpr unsigned int openType = 3;
    unsigned int const type = length == pgpOpenLength ? openType : length < 0x100 ? 0 : length < 0x10000 ? 1 : 2;
    unsigned int const bytes = type == openType ? 0 : 1u << type;
    requireRoom(buffer, capacity, 1 + bytes);
    buffer[0] = static_cast<unsigned char>(type);
    storeBigEndian({buffer + 1, bytes}, length);
    return 1 + bytes;
}

unsigned int zuMakePGPPacketHeader(unsigned char* buffer, unsigned int capacity, unsigned int length, unsigned int tag,
                                   bool newFormat)
{
    requireRoom(buffer, capacity, 1);
    if (tag >= 64)
        throw ZuException(ZuStatus::invalidArgument);
    if (tag < 16 && !newFormat) {
        unsigned int const size = zuMakePGPOldPacketSize(buffer, capacity, length);
        buffer[0] |= 0x80 | tag << 2;
        return size;
    }
    buffer[0] = static_cast<unsigned char>(0xC0 | tag);
    return 1 + zuMakePGPNewPacketSize(buffer + 1, capacity - 1, length);
}

unsigned int zuGetPGPPacketType(ZuStream* stream, bool armorAllowed, unsigned int& length, bool& definite)
{
    if (!stream)
        throw ZuException(ZuStatus::missingObject);
    unsigned char first;
    return stream->read(&first, 1) == 0 ? +PgpTag::none
                                        : pgpPacketTypeBehind(first, stream, armorAllowed, length, definite);
}

unsigned int pgpPacketTypeBehind(unsigned char first, ZuStream* stream, bool armorAllowed, unsigned int& length,
                                 bool& definite)
{
    if (armorAllowed && first == '-')
        return PgpTag::armor;
    if (!(first & 0x80))
        return PgpTag::none;
    if (first & 0x40) {
        unsigned char scratch[5];
        return zuGetPGPNewPacketSize(stream, scratch, sizeof scratch, length, definite) ? first & 63 : +PgpTag::none;
    }
    definite = true;
    unsigned int const type = first & 3;
    if (type == 3)
        length = pgpOpenLength;
    else if (!readOldLength(stream, type, length))
        return PgpTag::none;
    return first >> 2 & 15;
}

bool zuGetPGPNewPacketSize(ZuStream* stream, unsigned char* scratch, unsigned int scratchSize, unsigned int& length,
                           bool& definite)
{
    if (!stream)
        throw ZuException(ZuStatus::missingObject);
    requireRoom(scratch, scratchSize, 5);
    if (stream->read(scratch, 1) == 0)
        return false;
    unsigned int const first = scratch[0];
    bool const isSegment = first >= segmentLength && first < fiveByteLength;
    unsigned int const more = first < twoByteLength || isSegment ? 0 : first == fiveByteLength ? 4 : 1;
    if (more && readFully(stream, scratch + 1, more) < more)
        return false;
    definite = !isSegment;
    if (isSegment)
        length = 1u << (first & 31);
    else if (more == 0)
        length = first;
    else
        length = more == 4 ? loadBigEndian<std::uint32_t>(scratch + 1) : twoByteValue(first, scratch[1]);
    return true;
}

unsigned char* zuParseSubPacket(unsigned char* data, unsigned int available, unsigned int& length)
{
    length = 0;
    if (!data || available == 0)
        return nullptr;
    unsigned int const first = data[0];
    unsigned int const size = first < twoByteLength ? 1 : first == fiveByteLength ? 5 : 2;
    if (available < size)
        return nullptr;
    if (size == 1)
        length = first;
    else
        length = size == 5 ? loadBigEndian<std::uint32_t>(data + 1) : twoByteValue(first, data[1]);
    return length <= available - size ? data + size : nullptr;
}

unsigned short zuCalcMPI(unsigned char const* data, unsigned short count, bool littleEndian)
{
    constexpr unsigned short longest = 8191;
    if (!data || count > longest)
        return 0;
    for (unsigned int left = count; left > 0; --left) {
        unsigned char const byte = data[littleEndian ? left - 1 : count - left];
        if (byte)
            return static_cast<unsigned short>((left - 1) * 8 + std::bit_width(byte));
    }
    return 0;
}
