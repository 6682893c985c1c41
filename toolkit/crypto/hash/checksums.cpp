/*
 * Computes the checksums and converts them to and from their stored bytes. Each calculate
 * continues from value_ and leaves its result there, so data may come in pieces, and the value can
 * be read or set between them. A null pointer counts as no data.
 */
#include "crypto/hash/checksums.h"

#include "crypto/hash/crc32_folding.h"
#include "foundation/values/crc_table.h"

#include <zlib.h>

#include <span>

namespace {

constexpr auto crc16Table = crcTable(0xA001, 16, true);
constexpr auto crc24Table = crcTable(0x1864CFB, 24, false);

std::span<unsigned char const> bytes(void const* data, unsigned int size)
{
    return {static_cast<unsigned char const*>(data), data ? size : 0};
}

} // namespace

void Checksum::getHashValue(ZuBuffer& value)
{
    unsigned char stored[4];
    // 0x12345678 becomes 78 56 34 12 in little endian order and 12 34 56 78 in big endian order.
    for (unsigned int i = 0; i < size_; ++i)
        stored[i] = value_ >> shift(i);
    value.assign(stored, size_);
}

void Checksum::setHashValue(void const* value, unsigned int size)
{
    if (!value || size != size_)
        throw ZuException(ZuStatus::invalidArgument);
    value_ = 0;
    for (unsigned int i = 0; i < size; ++i)
        value_ |= std::uint32_t{bytes(value, size)[i]} << shift(i);
}

void Crc32Hash::calculate(void const* data, unsigned int size)
{
    value_ = foldingCrc32(value_, bytes(data, size));
}

void Adler32Hash::calculate(void const* data, unsigned int size)
{
    // For a null pointer zlib returns the initial value 1, which would discard what was summed so
    // far.
    if (data)
        value_ = adler32_z(value_, static_cast<Bytef const*>(data), size);
}

ZuPtr<Crc16Hash> Crc16Hash::create(unsigned short variant)
{
    if (variant != 3)
        throw ZuException(ZuStatus::invalidArgument);
    return makeObject<Crc16Hash>();
}

void Crc16Hash::calculate(void const* data, unsigned int size)
{
    std::uint32_t value = value_;
    // The lowest byte leaves first here, so it meets the data byte and the rest moves down.
    for (unsigned char const byte : bytes(data, size))
        value = value >> 8 ^ crc16Table[(value ^ byte) & 0xFF];
    value_ = value;
}

void Crc24Hash::calculate(void const* data, unsigned int size)
{
    std::uint32_t value = value_;
    // Here the highest of the three bytes leaves first. The mask drops what the shift pushes above
    // bit 23, which would otherwise spoil the next index.
    for (unsigned char const byte : bytes(data, size))
        value = (value << 8 ^ crc24Table[(value >> 16 ^ byte) & 0xFF]) & 0xFFFFFF;
    value_ = value;
}
