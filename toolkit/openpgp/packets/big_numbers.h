// Big numbers as packets hold them: a count of bits, then the bytes, the most significant first.

#pragma once

#include <Brimcore/foundation/buffer.h>

#include <optional>
#include <span>
#include <vector>

inline constexpr unsigned int bigNumberHeader = 2;

// Takes a number off the front of data: its bytes, which may begin with zeros. Nothing when the data end before.
std::optional<std::span<unsigned char const>> takeBigNumber(std::span<unsigned char const>& data);
// Writes a number as packets hold it, without zeros at its front.
void appendBigNumber(std::vector<unsigned char>& out, std::span<unsigned char const> number);
// Fills a number up to size bytes with zeros at its front. Empty when the number is longer.
ZuBuffer paddedNumber(std::span<unsigned char const> number, unsigned int size);
