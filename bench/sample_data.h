// What every machine that builds this has at hand: headers as text, an interpreter as binary data.

#pragma once

#include <cstdint>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <random>
#include <set>
#include <string>
#include <vector>

// Reads the text and binary samples from files of the system at their first use and keeps them in
// static strings, so that later calls get a reference without reading again. writeNoise goes
// straight to a file instead; its generator has the default seed, so the noise is the same on each
// run.
inline std::string readWhole(std::filesystem::path const& path)
{
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

inline std::string const& sampleText()
{
    static std::string const text = [] {
        // Directory iteration has no fixed order; the sorted set makes the text the same on each
        // run with the same headers.
        std::set<std::filesystem::path> headers;
        for (auto const& entry : std::filesystem::recursive_directory_iterator("/usr/include/c++"))
            if (entry.is_regular_file())
                headers.insert(entry.path());
        std::string text;
        // Headers are taken whole, so the text passes the limit by less than the last one added.
        for (auto const& header : headers)
            if (text.size() < 5'000'000)
                text += readWhole(header);
        return text;
    }();
    return text;
}

inline std::string const& sampleBinary()
{
    static std::string const binary = readWhole("/usr/bin/python3").substr(0, 5'000'000);
    return binary;
}

// For what can't be compressed; size is a multiple of 1 MiB.
inline void writeNoise(std::filesystem::path const& path, std::size_t size)
{
    std::mt19937_64 random;
    std::vector<std::uint64_t> noise((1 << 20) / sizeof(std::uint64_t));
    std::ofstream file(path, std::ios::binary);
    for (std::size_t written = 0; written < size; written += 1 << 20) {
        for (std::uint64_t& word : noise)
            word = random();
        file.write(reinterpret_cast<char const*>(noise.data()), 1 << 20);
    }
}
