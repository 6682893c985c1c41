// MD5 digests as 32 hexadecimal digits. They tell files apart and make names; they protect nothing.

#pragma once

#include <string>

namespace Daxel {

class Md5Helper {
public:
    // How much of a file its digest covers, from the start.
    static constexpr unsigned int MaxHashReadSize() { return 5'120'000; }

    static std::wstring GetHashFromData(void const* data, unsigned long size);
    // Covers the characters as they lie in memory, four bytes each.
    static std::wstring GetHashFromString(std::wstring const& text);
    // Throws when the file can't be read.
    static std::wstring GetHashFromFile(std::string const& path);

    // False when they can't be compared.
    static bool FilesAreEqual(std::string const& a, std::string const& b, bool& equal);
};

} // namespace Daxel
