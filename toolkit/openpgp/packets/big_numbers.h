// Big numbers as packets hold them: a count of bits, then the bytes, the most significant first.

#pragma once

#include <Brimcore/foundation/buffer.h>

#include <optional>
#include <span>
#include <vector>

inline constexpr unsigned int bigNumberHeader = 2;

// Takes a number off the front of data: its bytes, which may begin with zeros. Nothing when the data end before.
std::optional<std::span<unsigned char const>> takeBigNumber(std::span<unsigned char const>& data);
// Leaves out zeros at its front.
void appendBigNumber(std::vector<unsigned char>& out, std::span<unsigned char const> number);
// As long as size, with zeros at its front; empty when the number is longer.
ZuBuffer paddedNumber(std::span<unsigned char const> number, unsigned int size);
