// How a TAR header proves itself, for the detection and for the reader.

#pragma once

#include <span>

inline constexpr unsigned int tarBlockSize = 512;

// Whether the header's check sum is right, over bytes with or without sign, as writers of both kinds exist.
bool isTarHeader(std::span<unsigned char const, tarBlockSize> header);
