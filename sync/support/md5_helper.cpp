/*
 * Turns bytes, strings and the beginnings of files into hexadecimal MD5 text, and compares two
 * files by it. Each digest is made in GetHashFromData; the other functions gather the bytes and
 * pass them on. Nothing is kept between calls.
 */
#include "support/md5_helper.h"

#include <boost/filesystem/fstream.hpp>
#include <boost/filesystem/operations.hpp>
#include <openssl/evp.h>

#include <algorithm>
#include <stdexcept>
#include <vector>

namespace Daxel {

std::wstring Md5Helper::GetHashFromData(void const* data, unsigned long size)
{
    unsigned char digest[16];
    if (EVP_Digest(data, size, digest, nullptr, EVP_md5(), nullptr) != 1)
        throw std::runtime_error("No MD5");
    std::wstring text;
    text.reserve(2 * sizeof digest);
    for (unsigned char const byte : digest) {
        // High half first: the byte 0xA7 becomes "a7".
        text += L"0123456789abcdef"[byte >> 4];
        text += L"0123456789abcdef"[byte & 15];
    }
    return text;
}

std::wstring Md5Helper::GetHashFromString(std::wstring const& text)
{
    return GetHashFromData(text.data(), text.size() * sizeof(wchar_t));
}

std::wstring Md5Helper::GetHashFromFile(std::string const& path)
{
    // A file below the limit gets a buffer of just its size, so no padding enters the digest.
    std::vector<char> start(std::min<std::uintmax_t>(boost::filesystem::file_size(path), MaxHashReadSize()));
    boost::filesystem::ifstream file(path, std::ios::binary);
    if (!file || file.read(start.data(), static_cast<std::streamsize>(start.size())).bad())
        throw std::runtime_error("Can't read " + path);
    return GetHashFromData(start.data(), start.size());
}

bool Md5Helper::FilesAreEqual(std::string const& a, std::string const& b, bool& equal)
{
    boost::system::error_code errorA, errorB;
    std::uintmax_t const sizeA = boost::filesystem::file_size(a, errorA),
                         sizeB = boost::filesystem::file_size(b, errorB);
    if (errorA || errorB)
        return false;
    try {
        // Different sizes settle it before either file is opened. If hashing throws, equal keeps
        // what the caller had in it.
        equal = sizeA == sizeB && GetHashFromFile(a) == GetHashFromFile(b);
        return true;
    } catch (std::exception const&) {
        return false;
    }
}

} // namespace Daxel
