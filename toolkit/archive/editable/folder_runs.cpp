/*
 * Puts the items in the order of their data in the archive and notes for each folder around them
 * the first and last position and the count of items.
 */
#include "archive/editable/folder_runs.h"

#include <algorithm>

std::vector<ZuArchiveItem*> foldersAround(ZuArchiveItem* item)
{
    std::vector<ZuArchiveItem*> folders;
    while ((item = interfaceOf<ZuArchiveItem>(item->getParentFolder())))
        folders.push_back(item);
    std::ranges::reverse(folders);
    return folders;
}

FolderRuns::FolderRuns(std::unordered_map<ZuArchiveItem*, ZuArchiveItem*> const& items)
{
    std::vector<std::pair<ZuArchiveItem*, ZuArchiveItem*>> inOrder(items.begin(), items.end());
    std::ranges::sort(inOrder, {}, [](auto const& entry) {
        return std::pair(entry.first->getStreamSegment(0), entry.first->getStreamOffset(0));
    });
    for (std::size_t i = 0; i < inOrder.size(); ++i) {
        for (ZuArchiveItem* const folder : foldersAround(inOrder[i].second)) {
            Run& run = runs_.try_emplace(folder, Run{i, i, 0}).first->second;
            run.last = i;
            ++run.count;
        }
    }
}

bool FolderRuns::isScattered(ZuArchiveItem* folder) const
{
    auto const run = runs_.find(folder);
    // A folder with items at positions 2, 3 and 5 spans 5 - 2 + 1 = 4 places but holds 3, so
    // something else lies between them.
    return run != runs_.end() && run->second.last - run->second.first + 1 != run->second.count;
}
