// ZIP archives with entries that no honest tool writes.

#pragma once

#include "helpers/command.h"
#include "helpers/hex.h"

#include <filesystem>
#include <string>
#include <vector>

struct ZipEntry {
    std::string name;
    std::string data;
    unsigned int mode = 0100644;
    // For a link whose target stands in the entry's Unix field.
    std::string linkTarget = {};
    bool hardLink = false;
};

inline void makeZip(std::filesystem::path const& archive, std::vector<ZipEntry> const& entries)
{
    auto const hex = [](std::string const& text) {
        return hexOf({reinterpret_cast<unsigned char const*>(text.data()), text.size()});
    };
    std::string script = "import struct, sys, zipfile\n"
                         "z = zipfile.ZipFile(sys.argv[1], 'w')\n"
                         "def add(name, data, mode, target, mark):\n"
                         "    i = zipfile.ZipInfo('x', (2024, 2, 29, 12, 30, 58))\n"
                         "    i.filename = bytes.fromhex(name).decode()\n"
                         "    i.create_system = 3\n"
                         "    i.external_attr = mode << 16 | mark\n"
                         "    t = bytes.fromhex(target)\n"
                         "    if t: i.extra = struct.pack('<HHIIHH', 13, 12 + len(t), 0, 0, 0, 0) + t\n"
                         "    z.writestr(i, bytes.fromhex(data))\n";
    for (ZipEntry const& entry : entries)
        script += "add('" + hex(entry.name) + "', '" + hex(entry.data) + "', " + std::to_string(entry.mode) + ", '" +
                  hex(entry.linkTarget) + "', " + (entry.hardLink ? "0x800" : "0") + ")\n";
    script += "z.close()\n";
    CommandResult const made = runCommand("python3 -c \"" + script + "\" '" + archive.native() + "'");
    if (made.status != 0)
        throw std::runtime_error(made.output);
}
