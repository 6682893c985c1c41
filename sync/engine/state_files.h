// State lists and the text files that keep them between two runs: a line "path TAB seconds TAB hash" for each item.

#pragma once

#include <ctime>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace Daxel {

// Full path to {time of the last change in seconds, content hash}, as they were when both trees last agreed.
using StateList = std::map<std::wstring, std::vector<std::wstring>>;

std::vector<std::wstring> stateFields(std::time_t time, std::wstring hash);
std::time_t recordedTime(std::vector<std::wstring> const& fields);
bool recordsFolder(std::vector<std::wstring> const& fields);

// Adds a line's item to the list, unless the line is damaged or speaks of something outside the folder.
void readStateLine(std::string_view line, std::wstring_view folder, StateList& list);

// Empty for an item whose name would break the line: it is compared anew after a restart.
std::string stateLine(std::wstring_view path, std::vector<std::wstring> const& fields);

} // namespace Daxel
