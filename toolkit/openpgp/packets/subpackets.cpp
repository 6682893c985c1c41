#include "openpgp/packets/subpackets.h"

#include "foundation/values/byte_order.h"
#include "openpgp/packets/packet_header.h"

namespace {

// Behind version, type and algorithms, and behind the first area, stands the size of the next.
constexpr std::size_t firstAreaSize = 4;

std::span<unsigned char const> takeArea(std::span<unsigned char const>& data)
{
    if (data.size() < 2)
        return {};
    std::size_t const size = loadBigEndian<std::uint16_t>(data.data());
    data = data.subspan(2);
    auto const area = data.first(std::min(size, data.size()));
    data = data.subspan(area.size());
    return area;
}

// The number that the first subpacket of a type holds, and 0 without one.
unsigned long long numberIn(std::span<unsigned char const> area, unsigned char type, std::size_t size)
{
    for (Subpacket subpacket; takeSubpacket(area, subpacket);) {
        if (subpacket.type == type && subpacket.data.size() >= size)
            return loadBigEndian(subpacket.data.first(size));
    }
    return 0;
}

} // namespace

SignatureAreas signatureAreas(std::span<unsigned char const> signature)
{
    if (signature.size() < firstAreaSize)
        return {};
    auto rest = signature.subspan(firstAreaSize);
    auto const hashed = takeArea(rest);
    return {hashed, takeArea(rest)};
}

bool takeSubpacket(std::span<unsigned char const>& area, Subpacket& subpacket)
{
    unsigned int length = 0;
    unsigned char const* const type =
        zuParseSubPacket(const_cast<unsigned char*>(area.data()), static_cast<unsigned int>(area.size()), length);
    // A subpacket without a type has no length, either, and would be read again for ever.
    if (!type || length == 0)
        return false;
    subpacket = {static_cast<unsigned char>(*type & ~PgpSubpacket::critical), {type + 1, length - 1}};
    area = area.subspan(type - area.data() + length);
    return true;
}

std::optional<SignatureFields> readSignatureFields(std::span<unsigned char const> signature)
{
    // Version 3 has fields for all; the second byte is the length of those that are hashed.
    constexpr std::size_t oldSize = 17;
    if (signature.size() >= oldSize && signature[0] == 3 && signature[1] == 5)
        return SignatureFields{3, signature[2], signature[16], loadBigEndian<std::uint32_t>(&signature[3]),
                               loadBigEndian<std::uint64_t>(&signature[7])};
    if (signature.size() < firstAreaSize || signature[0] != 4)
        return std::nullopt;
    auto const [hashed, unhashed] = signatureAreas(signature);
    unsigned long long const issuer = numberIn(hashed, PgpSubpacket::issuer, 8);
    return SignatureFields{4,
                           signature[1],
                           signature[3],
                           static_cast<unsigned int>(numberIn(hashed, PgpSubpacket::creationTime, 4)),
                           issuer ? issuer : numberIn(unhashed, PgpSubpacket::issuer, 8),
                           static_cast<unsigned int>(numberIn(hashed, PgpSubpacket::signatureExpiration, 4))};
}
