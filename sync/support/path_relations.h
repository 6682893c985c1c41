// How paths lie to each other. But for realPath and those that speak of links, these never look at the disk.

#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <system_error>

namespace Daxel {

inline constexpr std::wstring_view containerExtension = L".daxel";
// Marks a second version beside the first. Each tree gives it another name, so it has no counterpart.
inline constexpr std::wstring_view conflictExtension = L".daxel_conflict";

// Below the current directory when it's relative. Nothing else is resolved.
std::wstring absolutePath(std::wstring const& path);
// Without a slash at the end.
std::wstring absoluteFolder(std::wstring const& folder);

// Where links lead; what doesn't exist stays as it is. Empty, and error set, where that can't be found out.
std::wstring realPath(std::wstring const& path, std::error_code& error);

// The folder itself or something below it. An unset folder holds nothing.
bool liesIn(std::wstring_view folder, std::wstring_view path);

// The name that an item of either tree shares with its counterpart: the path below the root, with one "/" in front and
// without a container's extension.
std::wstring keyBelow(std::wstring_view root, std::wstring_view path, bool isFolder);

// The key of what the path leads to, whatever links are on the way; none when that lies elsewhere.
std::optional<std::wstring> keyBehindLinks(std::wstring const& root, std::wstring const& path);

std::wstring_view lastComponent(std::wstring_view path);

// What the paths of all second versions of a file begin with, up to the "." before their time: its own path, unless
// they would get names that are too long for a disk.
std::wstring conflictStem(std::wstring const& path);

// Whether a path is that of a second version: the stem, and then ".1700000000.daxel_conflict".
bool isSecondVersion(std::wstring_view stem, std::wstring_view path);

// Whether a file is a container on its way: "letter.daxel.part" or the like until it's whole. What this system adds to
// names makes none.
bool isDownload(std::wstring_view path);

// Whether a file without a container's extension is there for the cloud client, which would start over or give up if it
// were moved away: a download, or its database, marker or settings, hidden at the top of the folder.
bool isCloudClients(std::wstring_view root, std::wstring_view path);

// Whether a folder between the root and the path's last component is a link: what lies behind it isn't the pair's.
bool passesThroughLink(std::wstring_view root, std::wstring_view path);

} // namespace Daxel
