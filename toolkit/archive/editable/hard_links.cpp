/*
 * Looks up the file of a link once, when the link is added, and finds it by pointer from then on.
 * One record per file keeps the stored item, the entry that stands for it in the tree, and its
 * links; one map leads there from the entry, the other from a link. Moving or releasing an entry
 * changes the record, so its links see that at once, and findChanges turns the records into what a
 * save has to write.
 */
#include "archive/editable/hard_links.h"

#include "archive/editable/delay_archive.h"
#include "archive/tree/base_archive_item.h"
#include "archive/tree/sh_link.h"

bool HardLinks::File::isInTree() const
{
    return entry && isPartOfTree(entry);
}

void HardLinks::add(ZuArchiveItem* link)
{
    ZuArchiveItem* const item = zuFindHardLinkedFile(link);
    if (!item)
        return;
    File*& file = byEntry_[item];
    // The maps point into files_, which works because a deque doesn't move its elements when one
    // is added at the end.
    if (!file)
        file = &files_.emplace_back(File{item, item, {}});
    file->links.emplace_back(link);
    byLink_[link] = file;
}

void HardLinks::clear()
{
    byEntry_.clear();
    byLink_.clear();
    files_.clear();
}

void HardLinks::moveEntry(ZuArchiveItem* from, ZuArchiveItem* to)
{
    auto moved = byEntry_.extract(from);
    if (!moved)
        return;
    moved.mapped()->entry = to;
    moved.key() = to;
    byEntry_.insert(std::move(moved));
}

void HardLinks::releaseEntry(ZuArchiveItem* entry)
{
    if (auto const released = byEntry_.extract(entry))
        released.mapped()->entry = nullptr;
}

ZuArchiveItem* HardLinks::fileOf(ZuArchiveItem* link) const
{
    auto const found = byLink_.find(link);
    if (found == byLink_.end())
        return nullptr;
    File const& file = *found->second;
    return file.isInTree() ? file.entry : file.stored;
}

ZuArchiveItem* HardLinks::dataOf(ZuArchiveItem* item) const
{
    ZuArchiveItem* const file = byLink_.empty() ? nullptr : fileOf(item);
    return file && !isPartOfTree(file) ? file : item;
}

HardLinks::Changes HardLinks::findChanges(bool copies) const
{
    Changes changes;
    for (File const& file : files_) {
        ZuString path;
        if (!copies && file.isInTree())
            file.entry->getFullName(path, nullptr, true);
        for (ZuPtr<ZuArchiveItem> const& link : file.links) {
            if (!isPartOfTree(link))
                continue;
            ZuString stored;
            // An empty path means that no entry offers the data: without copies the first link
            // left in the tree takes them and gives its own path to the others, with copies the
            // path stays empty for every link.
            if (path.empty()) {
                if (!copies)
                    link->getFullName(path, nullptr, true);
                changes.emplace(link, Written{file.stored, {}});
            } else if (interfaceOf<ZuSHLink>(static_cast<ZuArchiveItem*>(link))->getLinkInfo(stored);
                       !(stored == path)) {
                changes.emplace(link, Written{nullptr, path});
            }
        }
    }
    return changes;
}

ZuArchiveItem* fileOfHardLink(ZuExtractArchive* archive, ZuArchiveItem* link)
{
    auto* const edited = interfaceOf<DelayArchive>(archive);
    ZuArchiveItem* const file = edited ? edited->getHardLinks().fileOf(link) : nullptr;
    return file ? file : zuFindHardLinkedFile(link);
}
