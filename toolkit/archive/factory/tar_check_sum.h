// How a TAR header proves itself, for the detection, the reader and the writer.

#pragma once

#include <span>

inline constexpr unsigned int tarBlockSize = 512;

using TarBlock = std::span<unsigned char const, tarBlockSize>;

// The sum of the header's bytes, as if the field for the sum itself held blanks.
unsigned int tarCheckSum(TarBlock header);

// Whether the header's check sum is right, over bytes with or without sign, as writers of both kinds exist.
bool isTarHeader(TarBlock header);
