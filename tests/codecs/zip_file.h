// An archive of items that are compressed already, for the tools that judge them.

#pragma once

#include <zlib.h>

#include <cstdint>
#include <string>

// Builds a ZIP file in memory as two growing strings, the items and the directory that points into
// them. whole() joins both without changing them, so it may also be called between two add()
// calls.
class ZipFile {
public:
    explicit ZipFile(int method, int flags = 0) : method_(method), flags_(flags) {}

    void add(std::string const& name, std::string const& data, std::string const& compressed)
    {
        std::uint32_t const crc = crc32(0, reinterpret_cast<Bytef const*>(data.data()), data.size());
        std::string const facts = number(21, 2) + number(flags_, 2) + number(method_, 2) + number(0x21'0000, 4) +
                                  number(crc, 4) + number(compressed.size(), 4) + number(data.size(), 4) +
                                  number(name.size(), 2) + number(0, 2);
        // The directory entry has to come before the item: its offset is the length of items_
        // before this item's header is appended.
        directory_ += "PK\1\2" + number(21, 2) + facts + number(0, 10) + number(items_.size(), 4) + name;
        items_ += "PK\3\4" + facts + name + compressed;
        ++count_;
    }

    std::string whole() const
    {
        return items_ + directory_ + "PK\5\6" + number(0, 4) + number(count_, 2) + number(count_, 2) +
               number(directory_.size(), 4) + number(items_.size(), 4) + number(0, 2);
    }

private:
    // Writes the low byte first and drops what doesn't fit: number(21, 2) gives 15 00 in hex.
    static std::string number(std::uint64_t value, int size)
    {
        std::string bytes;
        for (; size > 0; --size, value >>= 8)
            bytes += static_cast<char>(value);
        return bytes;
    }

    int const method_;
    int const flags_;
    std::string items_, directory_;
    int count_ = 0;
};
