/*
 * Turns bytes into base64 text and back, encodes text for form data, and splits comma-separated
 * lists. The functions keep no state between calls. The two constants at the top are fixed at
 * compile time: encoding reads the alphabet, while decoding and the test for unreserved characters
 * read the reverse table made from it.
 */
#include "text_coding.h"

#include <boost/algorithm/string/case_conv.hpp>
#include <boost/algorithm/string/classification.hpp>
#include <boost/algorithm/string/split.hpp>
#include <boost/algorithm/string/trim.hpp>

#include <array>
#include <string_view>

namespace DaxelMeta {

namespace {

constexpr std::string_view base64Alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

// One slot for every byte value, so any character can be an index without a range check. What
// isn't in the alphabet keeps -1, and so does the padding "=", which is how decoding comes to stop
// there.
constexpr std::array<signed char, 256> base64Values = [] {
    std::array<signed char, 256> values;
    values.fill(-1);
    for (std::size_t i = 0; i < base64Alphabet.size(); ++i)
        values[static_cast<unsigned char>(base64Alphabet[i])] = i;
    return values;
}();

bool isUnreserved(char character)
{
    return (base64Values[static_cast<unsigned char>(character)] >= 0 && character != '+' && character != '/') ||
           std::string_view("-._~").find(character) != std::string_view::npos;
}

} // namespace

// Three bytes make a group of 24 bits, read as four numbers of six bits: "Man" gives 19, 22, 5 and
// 46, hence "TWFu".
std::string base64_encode(unsigned char const* bytes, unsigned int length)
{
    std::string text;
    text.reserve((length + 2ull) / 3 * 4);
    for (; length >= 3; bytes += 3, length -= 3) {
        unsigned int const group = bytes[0] << 16 | bytes[1] << 8 | bytes[2];
        text += base64Alphabet[group >> 18];
        text += base64Alphabet[group >> 12 & 63];
        text += base64Alphabet[group >> 6 & 63];
        text += base64Alphabet[group & 63];
    }
    // One or two bytes are left, and the missing ones count as zero without being read. "M" alone
    // gives "TQ==".
    if (length > 0) {
        unsigned int const group = bytes[0] << 16 | (length == 2 ? bytes[1] << 8 : 0);
        text += base64Alphabet[group >> 18];
        text += base64Alphabet[group >> 12 & 63];
        text += length == 2 ? base64Alphabet[group >> 6 & 63] : '=';
        text += '=';
    }
    return text;
}

std::string base64_encode(std::string const& bytes)
{
    return base64_encode(reinterpret_cast<unsigned char const*>(bytes.data()), bytes.size());
}

// Bits gather in group, and bits counts those not yet written. In "TQ==" the T and Q bring 12
// bits: eight become "M", the other four are dropped.
std::string base64_decode(std::string const& text)
{
    std::string bytes;
    bytes.reserve(text.size() / 4 * 3 + 2);
    unsigned int group = 0;
    int bits = 0;
    for (unsigned char const character : text) {
        int const value = base64Values[character];
        if (value < 0)
            break;
        group = group << 6 | value;
        bits += 6;
        if (bits >= 8) {
            bits -= 8;
            bytes += static_cast<char>(group >> bits);
        }
    }
    return bytes;
}

// Works byte by byte, so a character of several bytes gets several escapes: "a b/é" in UTF-8
// becomes "a+b%2F%C3%A9".
std::string urlencode(std::string const& text)
{
    constexpr std::string_view digits = "0123456789ABCDEF";
    std::string encoded;
    encoded.reserve(3 * text.size());
    for (char const character : text) {
        if (isUnreserved(character))
            encoded += character;
        else if (character == ' ')
            encoded += '+';
        else
            encoded += {'%', digits[static_cast<unsigned char>(character) >> 4], digits[character & 15]};
    }
    return encoded;
}

// What out held before is replaced. Commas in a row aren't merged: "Mac,,Win" gives an empty scope
// in the middle.
void splitScopes(std::string const& list, std::vector<std::string>& out)
{
    boost::split(out, list, boost::is_any_of(","));
    for (std::string& scope : out) {
        boost::trim(scope);
        boost::to_lower(scope);
    }
}

} // namespace DaxelMeta
