#include "archive/factory/tar_check_sum.h"

#include <algorithm>

bool isTarHeader(std::span<unsigned char const, tarBlockSize> header)
{
    constexpr std::size_t sumStart = 148;
    constexpr std::size_t sumEnd = 156;
    long stored = 0;
    bool digits = false;
    for (std::size_t i = sumStart; i < sumEnd; ++i) {
        if (header[i] >= '0' && header[i] <= '7') {
            stored = stored * 8 + (header[i] - '0');
            digits = true;
        } else if (digits || header[i] != ' ') {
            break;
        }
    }
    long sum = 0;
    long signedSum = 0;
    for (std::size_t i = 0; i < header.size(); ++i) {
        // The sum is made as if its own field held blanks.
        unsigned char const byte = i >= sumStart && i < sumEnd ? ' ' : header[i];
        sum += byte;
        signedSum += static_cast<signed char>(byte);
    }
    return digits && (stored == sum || stored == signedSum);
}
