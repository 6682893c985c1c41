// What a tree looked like when both trees last agreed, and the lines that keep it between two runs.

#pragma once

#include "support/disk_items.h"

#include <cstdint>
#include <ctime>
#include <limits>
#include <map>
#include <optional>
#include <string>
#include <string_view>

namespace Daxel {

struct StateEntry {
    std::time_t time = 0; // of the last change
    std::wstring hash{};  // of the content; empty when nobody knows which text had that time
    // What the disk said when this was known to be the file's text; none when nobody has looked since.
    ItemVersion seen{};
    // Notes of an older run know nothing but the time. All others have the text read when nobody has looked: another
    // one can have got the same whole second since.
    bool hasOnlyTime = false;
    // The CRC-32 of the whole text, which a container holds: the hash covers only the beginning of a large one, and a
    // container tells nothing else about its text.
    std::optional<std::uint32_t> checkSum{};

    // For files whose text nobody knows: whatever is there counts as changed. Beside a change on the other side, a date
    // after this time tells which of them is newer, or no date does, and both are kept. The check sum is that of the
    // text that both sides had last.
    static StateEntry dated(std::time_t time = 0, std::optional<std::uint32_t> checkSum = {})
    {
        return {.time = time, .checkSum = checkSum};
    }
    static StateEntry undated() { return {.time = std::numeric_limits<std::time_t>::max()}; }

    // Folders' hashes begin with "+", files' never do.
    bool isFolder() const { return hash.starts_with(L'+'); }
};

// By full paths. That of a folder ends in a slash: a file may have had its name before, and all that lies in the folder
// comes right behind it.
using StateList = std::map<std::wstring, StateEntry>;

std::wstring stateKey(std::wstring_view path, bool isFolder);
std::wstring_view pathOf(std::wstring_view stateKey);

// A path as the lines of the state files have it, which tabs and newlines would break.
std::string inOneLine(std::wstring_view path);
std::wstring pathFromLine(std::string_view line);

// "path TAB seconds TAB hash". Adds a line's item to the list, unless the line is damaged or speaks of something
// outside the folder.
void readStateLine(std::string_view line, std::wstring_view folder, StateList& list);
std::string stateLine(std::wstring_view key, StateEntry const& entry);

// What the disk said of an item, in a line of its own. It names the text of which that is true, so it can't mislead
// anybody when the lists have moved on without it.
void readSeenLine(std::string_view line, StateList& list);
std::string seenLine(std::wstring_view path, StateEntry const& entry);

} // namespace Daxel
