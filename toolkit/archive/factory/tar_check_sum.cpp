/*
 * Computes the check sum of a TAR header and compares it with the one stored in the header.
 */
#include "archive/factory/tar_check_sum.h"

#include <numeric>

namespace {

// The field lies inside the bytes that are summed: 148 to 155.
constexpr std::size_t sumStart = 148;
constexpr std::size_t sumSize = 8;

} // namespace

unsigned int tarCheckSum(TarBlock header)
{
    // The field's own bytes are taken out and eight blanks put in, 8 * 32 = 256. A block of zeros
    // thus sums to 256.
    auto const field = header.subspan<sumStart, sumSize>();
    return std::accumulate(header.begin(), header.end(), 0U) - std::accumulate(field.begin(), field.end(), 0U) +
           sumSize * ' ';
}

bool isTarHeader(TarBlock header)
{
    unsigned int stored = 0;
    bool digits = false;
    // Skips leading blanks, then reads octal digits up to the first other byte: "120" gives 80.
    for (unsigned char const character : header.subspan<sumStart, sumSize>()) {
        if (character >= '0' && character <= '7') {
            stored = stored * 8 + (character - '0');
            digits = true;
        } else if (digits || character != ' ') {
            break;
        }
    }
    unsigned int const sum = tarCheckSum(header);
    // Without digits the answer is false, so a block of zeros is no header.
    if (!digits || stored == sum)
        return digits;
    // With sign, each byte from 128 on counts 256 less.
    unsigned int negative = 0;
    // The field is left out, as blanks stand in for it. With two such bytes and a sum of 5000, a
    // stored 4488 is right, too.
    for (std::size_t i = 0; i < header.size(); ++i)
        negative += header[i] >> 7 & (i < sumStart || i >= sumStart + sumSize);
    return stored == sum - 256 * negative;
}
