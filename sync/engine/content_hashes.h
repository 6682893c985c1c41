// What tells two texts apart without keeping them.

#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace Daxel {

// The hash covers the file's first bytes, as many as Md5Helper::MaxHashReadSize says; "0" for an empty file, and
// nothing for one that can't be read. The CRC-32 comes with it when those are all.
std::wstring hashOfFile(std::string const& path, std::optional<std::uint32_t>* checkSum = nullptr);

// The CRC-32 of all that the file holds; nothing for one that can't be read.
std::optional<std::uint32_t> checkSumOfFile(std::string const& path);

} // namespace Daxel
