/*
 * Adds folders to an archive's tree and takes failed items out of it. Folders may exist in the
 * tree alone, as mere parents of other items, and isTreeOnly() tells when that is enough.
 */
#include "archive/writer/tree_entries.h"

#include "archive/tree/archive_folder_item.h"

bool isTreeOnly(ZuArchiveItem* source, ZuStat const* stat, ZuItemOptions* options)
{
    constexpr unsigned short nameAndAttributes = ZuStatField::name | ZuStatField::attributes;
    bool const folder = stat ? stat->isFolder() : (source->getFlags() & ZuItemFlag::folder);
    if (!folder)
        return false;
    // The mask must match exactly: a stat that also knows a date is no longer bare, and its folder
    // gets an entry if storeFolders is set.
    bool const bare =
        stat ? stat->getUsageMask() == nameAndAttributes : (source->getFlags() & ZuItemFlag::virtualFolder);
    return bare || !(options->getOptionFlags() & ZuItemOption::storeFolders);
}

ZuArchiveItem* addTreeFolder(ArchiveFolder& parent, wchar_t const* path)
{
    ZuString name;
    ArchiveFolder* const last = parent.parsePath(name, path, true, nullptr, false);
    if (!last)
        throw ZuException(ZuStatus::missingObject);
    return last->insertFolder(ArchiveFolderItem::create(name, -1), 0);
}

void removeFromTree(ZuArchiveItemUpdate* item)
{
    auto* const folder = interfaceOf<ArchiveFolder>(item->getParentFolder());
    if (!folder)
        return;
    // A folder loses only its real item, so that its node still holds the children; anything else
    // is removed entirely.
    auto* const entry = (item->getFlags() & ZuItemFlag::folder)
                            ? interfaceOf<ArchiveFolderItem>(folder->findItemType(item->getName(), ZuItemFlag::folder))
                            : nullptr;
    if (entry)
        entry->removeRealItem();
    else
        folder->removeItem(item);
}
