// A hard link in an archive knows its file by the path alone, and has no data of its own. Whoever moves or deletes the
// file would take them from it.

#include "archive/editable/delay_archive.h"

#include <Brimcore/archive/items/item_links.h>

bool DelayArchive::isHardLink(ZuArchiveItem* item)
{
    auto* const link = (item->getFlags() & ZuItemFlag::link) ? interfaceOf<ZuSHLink>(item) : nullptr;
    return link && link->isLink() == ZU_LINK_HARD;
}

DelayArchive::HardLinks DelayArchive::findHardLinks()
{
    HardLinks links;
    if (!hasHardLinks_)
        return links;
    ZuPtr<ZuIterator> const items = rootFolder_.itemIterator(ZuItemFlag::file, true, ZU_SORT_NONE, 0);
    while (ZuArchiveItem* const item = items->next()) {
        if (ZuArchiveItem* const file = isHardLink(item) ? interfaceOf<ZuSHLink>(item)->getLinkedItem(0) : nullptr)
            links.emplace(item, file);
    }
    return links;
}

// After files got other paths.
void DelayArchive::redirect(HardLinks const& links)
{
    for (auto const& [link, file] : links) {
        ZuStat stat;
        link->getStat(stat, 0, nullptr);
        ZuString path;
        file->getFullName(path, nullptr, true);
        if (stat.getLinkName() == path)
            continue;
        stat.setLinkName(path);
        interfaceOf<ZuArchiveItemUpdate>(link)->setStat(stat, 0);
    }
}

// The links whose files the save leaves out, with the entries that hold their data.
DelayArchive::HardLinks DelayArchive::findOrphans()
{
    HardLinks orphans;
    for (auto [link, file] : findHardLinks()) {
        if (!(file->getFlags() & ZuItemFlag::deleted))
            continue;
        if (auto* const changed = interfaceOf<DelayArchiveItem>(file))
            file = interfaceOf<ZuArchiveItem>(changed->getOriginalDataLink());
        if (file)
            orphans.emplace(link, file);
    }
    return orphans;
}
