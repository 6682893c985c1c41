// Which folders lie in one piece in an archive that is read front to back.

#pragma once

#include <Brimcore/archive/items/archive_folder.h>

#include <unordered_map>
#include <vector>

// The entries of the folders that hold the item, from the top.
std::vector<ZuArchiveItem*> foldersAround(ZuArchiveItem* item);

class FolderRuns {
public:
    FolderRuns() = default;
    // The items of a tree, by the entries that their data come from.
    explicit FolderRuns(std::unordered_map<ZuArchiveItem*, ZuArchiveItem*> const& items);

    // Whether something else comes between what is in the folder.
    bool isScattered(ZuArchiveItem* folder) const;

private:
    struct Run {
        std::size_t first, last, count;
    };
    std::unordered_map<ZuArchiveItem*, Run> runs_;
};
