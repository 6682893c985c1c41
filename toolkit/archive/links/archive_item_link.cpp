/*
 * Links to an item of an open archive, so that it can be read or put into another one. create
 * settles which item is meant, getStream extracts its data, and processLink hands the item itself
 * to the writer after describeData has fitted the copy's record to it. Without an item the link
 * has no data.
 */
#include "archive/links/archive_item_link.h"

#include "archive/editable/delay_archive_item.h"
#include "archive/links/link_result.h"
#include "archive/tree/archive_folder_item.h"

#include <Brimcore/archive/create_archive.h>

ZuPtr<DataLinkArchive> DataLinkArchive::create(ZuExtractArchive* archive, ZuArchiveItem* item)
{
    // An item of an editable archive may be gone after the next save.
    if (!archive || !item || interfaceOf<DelayArchiveItem>(item))
        throw ZuException(ZuStatus::invalidArgument);
    // An entry of the folder tree only stands for an item, and the archive extracts the real one.
    // From here on item may be null.
    if (auto* const entry = interfaceOf<ArchiveFolderItem>(item))
        item = entry->getRealItem();
    return makeObject<DataLinkArchive>(archive, item);
}

void* DataLinkArchive::getInterface(unsigned int id)
{
    if (void* const part = partOf<ZuDataLink, ZuDataLink2, DataLinkArchive>(this, id))
        return part;
    void* const ofItem = item_ ? item_->getInterface(id) : nullptr;
    return ofItem ? ofItem : archive_->getInterface(id);
}

void DataLinkArchive::getName(ZuString& out) const
{
    // Cleared first, so that a link without an item gives an empty name and not what out held
    // before.
    out.truncate(0);
    if (item_)
        item_->getFullName(out, nullptr, true);
}

unsigned int DataLinkArchive::getArchiveName(ZuString& out) const
{
    ZuStat stat;
    archive_->getStat(&stat);
    out = stat.getName();
    return 0;
}

ZuPtr<ZuStream> DataLinkArchive::getStream(ZuArchiveContext* context, unsigned int flags)
{
    return item_ ? archive_->extractStream(context, item_, flags) : ZuPtr<ZuStream>();
}

unsigned int DataLinkArchive::processLink(ZuArchiveContext* context, ZuCreateArchive* writer, ZuStat& stat,
                                          ZuArchiveFolder* folder, ZuItemOptions* options, ZuArchiveItem** item)
{
    *item = nullptr;
    if (item_)
        describeData(stat, *item_);
    // Without an item only a folder can be added. For any other record *item stays null and the
    // action answers 0.
    return linkResult([&] {
        if (item_)
            *item = writer->addExistingItem(context, archive_, item_, folder, &stat, options);
        else if (stat.isFolder())
            *item = writer->addFolder(context, stat, folder, options);
        return 0U;
    });
}

void describeData(ZuStat& stat, ZuArchiveItem& source)
{
    // The mode sits in the upper 16 bits of the attributes, and its top four bits tell files,
    // folders, links and devices apart. Permissions are not in this mask.
    constexpr unsigned int type = 0170000U << 16 | ZuAttribute::folder;
    constexpr unsigned short ofData =
        ZuStatField::size | ZuStatField::device | ZuStatField::linkCount | ZuStatField::linkName;

    ZuStat original;
    source.getStat(original, 0, nullptr);
    // A record without a mode takes all attributes of the source. Otherwise only the kind changes:
    // 0100600 over a symbolic link with 0120777 becomes 0120600. If the source has no mode, the
    // record keeps its own.
    if (stat.getMode() == 0)
        stat.setAttributes(original.getAttributes());
    else if (original.getMode() != 0)
        stat.setAttributes((stat.getAttributes() & ~type) | (original.getAttributes() & type));
    original.setUsageMask(original.getUsageMask() & ofData);
    // Cleared before the copy, so that no size or link name of the old record is left where the
    // source has none.
    stat.setUsageMask(0, ofData);
    stat.copy(original);
}
