#pragma once

#include <cstdio>
#include <span>
#include <string>
#include <string_view>

inline std::string hexOf(std::span<unsigned char const> bytes)
{
    std::string text;
    for (unsigned char const byte : bytes) {
        char digits[3];
        std::snprintf(digits, sizeof digits, "%02x", byte);
        text += digits;
    }
    return text;
}

inline std::string bytesOfHex(std::string_view text)
{
    std::string bytes;
    for (std::size_t i = 0; i + 1 < text.size(); i += 2)
        bytes += static_cast<char>(std::stoi(std::string(text.substr(i, 2)), nullptr, 16));
    return bytes;
}
