#include "openpgp/packets/subpackets.h"

#include "openpgp/packets/packet_header.h"

namespace {

// Behind version, type and algorithms, and behind the first area, stands the size of the next.
constexpr std::size_t firstAreaSize = 4;

std::span<unsigned char const> takeArea(std::span<unsigned char const>& data)
{
    if (data.size() < 2)
        return {};
    std::size_t const size = data[0] << 8 | data[1];
    data = data.subspan(2);
    auto const area = data.first(std::min(size, data.size()));
    data = data.subspan(area.size());
    return area;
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
    // One without a type is none, and would be read again for ever.
    if (!type || length == 0)
        return false;
    subpacket = {static_cast<unsigned char>(*type & ~PgpSubpacket::critical), {type + 1, length - 1}};
    area = area.subspan(type - area.data() + length);
    return true;
}
