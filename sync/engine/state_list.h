// What a tree looked like when both trees last agreed, and the lines that keep it between two runs:
// "path TAB seconds TAB hash" for each item.

#pragma once

#include <ctime>
#include <map>
#include <string>
#include <string_view>

namespace Daxel {

struct StateEntry {
    std::time_t time = 0; // of the last change
    std::wstring hash{};  // of the content; empty when nobody knows which text had that time

    // Folders' hashes begin with "+", files' never do.
    bool isFolder() const { return hash.starts_with(L'+'); }
};

using StateList = std::map<std::wstring, StateEntry>; // by full paths

// Adds a line's item to the list, unless the line is damaged or speaks of something outside the folder.
void readStateLine(std::string_view line, std::wstring_view folder, StateList& list);

// Empty for an item whose name would break the line: it is compared anew after a restart.
std::string stateLine(std::wstring_view path, StateEntry const& entry);

} // namespace Daxel
