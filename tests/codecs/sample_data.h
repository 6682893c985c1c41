/*
 * Makes test data for the codecs, from random noise to plain repetition. The generators have fixed
 * seeds, so a failing test can be run again on the same bytes.
 */
#pragma once

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <random>
#include <string>

inline std::string randomBytes(std::size_t size)
{
    /* The size is the seed: two calls for the same size return equal bytes. */
    std::mt19937 random(size);
    std::string bytes(size, 0);
    std::ranges::generate(bytes, [&] { return static_cast<char>(random()); });
    return bytes;
}

inline std::string words(std::size_t size)
{
    constexpr char const* vocabulary[] = {"folder ", "file ",    "sync ", "archive ", "of ",
                                          "the\n",   "changed ", "a ",    "it "};
    std::mt19937 random(1);
    std::string text;
    while (text.size() < size)
        text += vocabulary[random() % std::size(vocabulary)] + std::string(random() % 3 == 0, 'a' + random() % 26);
    return text.substr(0, size);
}

inline std::string records(std::size_t size)
{
    std::mt19937 random(2);
    std::string data;
    for (std::uint32_t i = 0; data.size() < size; ++i) {
        /* A record takes 16 bytes. For a size of 20, two are appended and the second is cut after
           its first field. */
        std::uint32_t const fields[] = {i, 0x7F000000 + i * 12, static_cast<std::uint32_t>(random() % 100), 0};
        data.append(reinterpret_cast<char const*>(fields), sizeof(fields));
    }
    return data.substr(0, size);
}

inline std::string repeated(std::string const& piece, int times)
{
    std::string data;
    /* Zero or a negative count gives an empty string. */
    while (times-- > 0)
        data += piece;
    return data;
}
