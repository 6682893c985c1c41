// Comments as the directory stores them. They have room for 65,535 bytes.

#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

inline constexpr std::size_t zipLongestText = 0xFFFF;

// The text in the encoding of DOS; nothing where that has no room for it or would be read as something else.
std::optional<std::string> zipDosText(std::wstring_view text);

// In UTF-8. Only a comment that outgrows its field by that stays in the encoding from which it came; 104 when it
// doesn't fit then either.
std::string zipCommentBytes(std::wstring_view comment);
