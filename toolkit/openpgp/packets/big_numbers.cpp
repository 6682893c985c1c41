#include "openpgp/packets/big_numbers.h"

#include "foundation/values/byte_order.h"
#include "openpgp/packets/packet_header.h"

#include <algorithm>

std::optional<std::span<unsigned char const>> takeBigNumber(std::span<unsigned char const>& data)
{
    if (data.size() < bigNumberHeader)
        return std::nullopt;
    std::size_t const size = (loadBigEndian<std::uint16_t>(data.data()) + 7) / 8;
    if (size > data.size() - bigNumberHeader)
        return std::nullopt;
    auto const number = data.subspan(bigNumberHeader, size);
    data = data.subspan(bigNumberHeader + size);
    return number;
}

void appendBigNumber(std::vector<unsigned char>& out, std::span<unsigned char const> number)
{
    while (!number.empty() && number[0] == 0)
        number = number.subspan(1);
    unsigned int const bits = zuCalcMPI(number.data(), static_cast<unsigned short>(number.size()), false);
    out.push_back(static_cast<unsigned char>(bits >> 8));
    out.push_back(static_cast<unsigned char>(bits));
    out.insert(out.end(), number.begin(), number.end());
}

ZuBuffer paddedNumber(std::span<unsigned char const> number, unsigned int size)
{
    ZuBuffer padded;
    if (number.size() > size)
        return padded;
    padded.allocate(size, true);
    std::ranges::copy(number, padded.bytes() + size - number.size());
    return padded;
}
