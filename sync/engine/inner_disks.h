// Disks and cloud mounts inside the two folders. While one is unmounted there is an empty folder in its place, and what
// it holds is out of reach, not deleted. So is what lies below a disk that was mounted over files.
//
// When a disk has come or gone, its folder counts as it is only if no known file would be missing there: the right disk
// was put in, or all files were copied off it. Until then nothing is carried over there, in either direction, and all
// else goes on. For a disk that never comes back the user removes the pair's state, and its files are restored.
// Subvolumes aren't mounted: they are folders like any other.

#pragma once

#include "engine/root_folders.h"
#include "engine/tree.h"

#include <boost/filesystem/path.hpp>

#include <array>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace Daxel {

class InnerDisks {
public:
    // Looks what is mounted now. The file tells what was, and learns of a new disk before any of its files is known.
    // Answers the folders that have got out of reach since the last look.
    std::vector<std::wstring> look(boost::filesystem::path const& file, std::array<Tree const*, 2> const& trees);

    // These two take keys of either tree, and go by the last look.
    bool isOutOfReach(std::wstring_view key) const;
    // Whether a deletion doesn't count, because it would take along what is out of reach.
    bool mustStay(std::wstring_view key) const;

    // Whether the path led to a disk that has gone since.
    bool isLost(std::wstring const& path) const;

    // Where they are mounted.
    std::vector<std::wstring> folders() const;

private:
    std::optional<std::map<std::wstring, FolderIdentity>> noted_; // by their full paths; nothing before the first look
    bool isWritten_ = true;
    std::set<std::wstring> outOfReach_; // keys
};

} // namespace Daxel
