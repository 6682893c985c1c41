// What every machine that builds this has at hand: headers as text, an interpreter as binary data.

#pragma once

#include <filesystem>
#include <fstream>
#include <iterator>
#include <set>
#include <string>

inline std::string readWhole(std::filesystem::path const& path)
{
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

inline std::string const& sampleText()
{
    static std::string const text = [] {
        std::set<std::filesystem::path> headers;
        for (auto const& entry : std::filesystem::recursive_directory_iterator("/usr/include/c++"))
            if (entry.is_regular_file())
                headers.insert(entry.path());
        std::string text;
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
