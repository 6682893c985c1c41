// Writes the entries of an editable archive into a new one. What hasn't changed is copied out of the old archive;
// everything else comes from where its link says. When the new data of an entry can't be read, the old ones stay. When
// there are none the entry is left out, and the save goes on; but nothing that the old archive holds may get lost in
// this way, so there a failure ends the save. A hard link whose file isn't written yet waits until all others are.

#include "archive/editable/delay_archive.h"
#include "archive/factory/format_table.h"
#include "archive/links/file_link.h"
#include "archive/tree/archive_folder_item.h"
#include "archive/writer/stored_name.h"

#include <Brimcore/archive/items/alternate_streams.h>

namespace {

constexpr unsigned int sourceFlags = ZuItemFlag::clearSourceAttribute | ZuItemFlag::removeSource;

ZuStat nameOnly(wchar_t const* name)
{
    return ZuStat(name, ZuStatField::name);
}

// Those of the entry that was there before the change.
void copyAlternateStreams(ArchiveContext* context, DelayArchiveItem& item, CreateArchive* writer,
                          ZuArchiveItem& written)
{
    bool const isFolder = item.getFlags() & ZuItemFlag::folder;
    ZuDataLink* const original = isFolder ? item.getDataLink() : item.getOriginalDataLink();
    if (!original || !(item.getFlags() & ZuItemFlag::alternateStreams) ||
        (written.getFlags() & ZuItemFlag::alternateStreams))
        return;
    auto* const archive = interfaceOf<ZuExtractArchive>(original);
    auto* const source = interfaceOf<ZuArchiveItem>(original);
    if (archive && source)
        zuAltStreamAddExisting(context, writer, &written, archive, source, &item.getOptions());
}

} // namespace

bool DelayArchive::isGone(ZuArchiveItem* item)
{
    if (!(item->getFlags() & ZuItemFlag::deleted))
        return false;
    auto* const contents = interfaceOf<ZuArchiveFolderItem>(item) ? interfaceOf<ZuArchiveFolder>(item) : nullptr;
    return !contents || !contents->itemIterator(ZuItemFlag::any, true, ZU_SORT_NONE, ZuItemFlag::deleted)->hasNext();
}

bool DelayArchive::isInOldArchive(ZuArchiveItem* item)
{
    constexpr unsigned int old = ZuItemFlag::unchanged | ZuItemFlag::modified;
    constexpr unsigned int others = ZuItemFlag::deleted | ZuItemFlag::virtualFolder;
    unsigned int const flags = item->getFlags();
    if ((flags & old) && !(flags & others))
        return true;
    auto* const contents = interfaceOf<ZuArchiveFolderItem>(item) ? interfaceOf<ZuArchiveFolder>(item) : nullptr;
    return contents && contents->itemIterator(ZuItemFlag::any | old, true, ZU_SORT_NONE, others)->hasNext();
}

// What isn't in the new archive must stay where it came from.
void DelayArchive::keepSources(ZuArchiveItem* item)
{
    if (auto* const changed = interfaceOf<DelayArchiveItem>(item))
        changed->setFlags(0, sourceFlags);
    if (!interfaceOf<ZuArchiveFolderItem>(item))
        return;
    ZuPtr<ZuIterator> const items =
        interfaceOf<ZuArchiveFolder>(item)->itemIterator(ZuItemFlag::any, true, ZU_SORT_NONE, 0);
    while (ZuArchiveItem* const below = items->next()) {
        if (auto* const changed = interfaceOf<DelayArchiveItem>(below))
            changed->setFlags(0, sourceFlags);
    }
}

bool DelayArchive::endsTheSave(ZuArchiveItem* item, unsigned int status)
{
    auto* const changed = interfaceOf<DelayArchiveItem>(item);
    bool const isNeeded = replacing_ && ((changed && mayHoldLastData(*changed)) || isInOldArchive(item));
    // Where all is encrypted as one, what is wrong with one item is wrong with the others.
    return endsTheArchive(status) || mayPass(status) || isNeeded ||
           formatOf(archiveType_).encryption == ArchiveEncryption::everything;
}

bool DelayArchive::saveEntry(ArchiveContext* context, ZuArchiveItem* item, unsigned long long size,
                             std::function<unsigned int()> const& write)
{
    ZuString name;
    if (context->getProgressListenerCount() != 0)
        item->getFullName(name, nullptr, true);
    unsigned int result = 0;
    try {
        throwIfCancelled(context->notifyProgressBegin(this, item, ZU_PROGRESS_SAVE_ITEM, name, size));
        result = write();
    } catch (ZuException const& failure) {
        result = failure.getStatus();
        if (endsTheArchive(failure) || endsTheSave(item, result)) {
            context->notifyProgressEnd(this, item, ZU_PROGRESS_SAVE_ITEM, name, result);
            throw;
        }
        keepSources(item);
    } catch (...) {
        context->notifyProgressEnd(this, item, ZU_PROGRESS_SAVE_ITEM, name, ZuStatus::foreignException);
        throw;
    }
    context->notifyProgressEnd(this, item, ZU_PROGRESS_SAVE_ITEM, name, result);
    throwIfCancelled(saveIncrement(context, item));
    return result == 0;
}

void DelayArchive::saveTree(ArchiveContext* context, CreateArchive* writer, ZuArchiveFolder* sourceFolder,
                            ZuArchiveFolder* targetFolder)
{
    if (!writer || !context)
        throw ZuException(ZuStatus::invalidArgument);
    // The entries come as they stand in a tree: in order, and none twice.
    if (!sourceFolder && !targetFolder)
        writer->setInsertFlags(ZuAddItem::append | ZuAddItem::asIs);
    ZuArchiveFolder* const from = sourceFolder ? sourceFolder : &rootFolder_;

    ZuPtr<ZuIterator> const folders = from->itemIterator(ZuItemFlag::folder, false, ZU_SORT_NONE, 0);
    while (ZuArchiveItem* const entry = folders->next()) {
        if (isGone(entry))
            continue;
        ZuArchiveFolder* written = nullptr;
        bool const saved = saveEntry(context, entry, 0, [&] {
            written = interfaceOf<ZuArchiveFolder>(saveFolder(context, writer, entry, targetFolder));
            // Its contents would land beside it.
            if (!written)
                throw ZuException(ZuStatus::emptyObject);
            return 0;
        });
        if (saved)
            saveTree(context, writer, interfaceOf<ZuArchiveFolder>(entry), written);
    }

    constexpr unsigned int files = ZuItemFlag::file | ZuItemFlag::unchanged | ZuItemFlag::added | ZuItemFlag::modified;
    ZuPtr<ZuIterator> const items = from->itemIterator(files, false, ZU_SORT_NONE, ZuItemFlag::deleted);
    while (ZuArchiveItem* const item = items->next()) {
        if (!postponeLink(item) && saveEntry(context, item, item->getSize(),
                                             [&] { return saveFile(context, writer, item, targetFolder, nullptr); }))
            rememberFile(item);
    }
}

void DelayArchive::rememberFile(ZuArchiveItem* item)
{
    if (hardLinks_.isEmpty())
        return;
    // Where the tree has given up the file, the others lead to the link that takes over its data.
    ZuArchiveItem* const file = hardLinks_.fileOf(item);
    writtenFiles_.insert(file ? file : item);
}

// Whoever extracts an archive front to back can link only to what is there already.
bool DelayArchive::postponeLink(ZuArchiveItem* item)
{
    auto const change = changedLinks_.find(item);
    bool const takesOverData = change != changedLinks_.end() && change->second.data;
    ZuArchiveItem* const file = hardLinks_.fileOf(item);
    if (takesOverData || !file || writtenFiles_.contains(file))
        return false;
    postponedLinks_.push_back(item);
    return true;
}

void DelayArchive::saveFiles(ArchiveContext* context, CreateArchive* writer, std::vector<ZuArchiveItem*> const& files)
{
    for (ZuArchiveItem* const item : files) {
        if (saveEntry(context, item, item->getSize(), [&] {
                ZuStat stat;
                item->getStat(stat, ZuStatMode::fullName, nullptr);
                return saveFile(context, writer, item, nullptr, &stat);
            }))
            rememberFile(item);
    }
}

ZuArchiveItem* DelayArchive::saveFolder(ArchiveContext* context, CreateArchive* writer, ZuArchiveItem* entry,
                                        ZuArchiveFolder* targetFolder)
{
    unsigned int const flags = entry->getFlags();
    if (flags & (ZuItemFlag::virtualFolder | ZuItemFlag::deleted)) {
        ZuStat stat = nameOnly(entry->getName());
        return writer->addFolder(context, stat, targetFolder, nullptr);
    }
    auto* const folder = interfaceOf<ArchiveFolderItem>(entry);
    ZuArchiveItemUpdate* const real = folder ? folder->getRealItem() : nullptr;
    if ((flags & ZuItemFlag::unchanged) && real)
        return writer->copyItem(context, source_, real, targetFolder, nullptr, nullptr);
    ZuStat stat;
    entry->getStat(stat, 0, nullptr);
    return addChangedFolder(context, writer, entry, stat, targetFolder);
}

ZuArchiveItem* DelayArchive::addChangedFolder(ArchiveContext* context, CreateArchive* writer, ZuArchiveItem* entry,
                                              ZuStat& stat, ZuArchiveFolder* targetFolder)
{
    ZuArchiveItem* const written = writer->addFolder(context, stat, targetFolder, nullptr);
    auto* const changed = interfaceOf<DelayArchiveItem>(entry);
    if (changed && written)
        copyAlternateStreams(context, *changed, writer, *written);
    return written;
}

unsigned int DelayArchive::saveFile(ArchiveContext* context, CreateArchive* writer, ZuArchiveItem* item,
                                    ZuArchiveFolder* folder, ZuStat* stat)
{
    if (item->getFlags() & ZuItemFlag::unchanged) {
        ZuStat linkStat;
        if (auto const link = changedLinks_.find(item); link != changedLinks_.end()) {
            ZuString const name = stat ? stat->getName() : ZuString(item->getName());
            if (link->second.data) {
                linkStat = nameOnly(name);
                item = link->second.data;
            } else {
                item->getStat(linkStat, 0, nullptr);
                linkStat.setName(name);
                linkStat.setLinkName(link->second.path);
            }
            stat = &linkStat;
        }
        if (!writer->copyItem(context, source_, item, folder, stat, nullptr))
            throw ZuException(ZuStatus::emptyObject);
        return 0;
    }
    auto* const changed = interfaceOf<DelayArchiveItem>(item);
    if (!changed)
        throw ZuException(ZuStatus::emptyObject);
    ZuArchiveItem* written = nullptr;
    unsigned int const result = saveDelayItem(context, changed, writer, folder, stat, &written);
    if (result == ZuStatus::cancelled || (result != 0 && endsTheSave(item, result)))
        throw ZuException(result);
    return result;
}

void DelayArchive::saveTreeSort(ArchiveContext* context, CreateArchive* writer, ZU_ITEM_SORT sort)
{
    constexpr unsigned int entries = ZuItemFlag::any | ZuItemFlag::unchanged | ZuItemFlag::added | ZuItemFlag::modified;

    if (!writer || !context)
        throw ZuException(ZuStatus::invalidArgument);
    ZuPtr<ZuIterator> const items = rootFolder_.itemIterator(entries, true, sort, ZuItemFlag::deleted);
    while (ZuArchiveItem* const item = items->next()) {
        if (item->getFlags() & ZuItemFlag::folder)
            saveEntry(context, item, item->getSize(), [&] {
                saveFolderByPath(context, writer, item);
                return 0;
            });
        else if (!postponeLink(item))
            saveFiles(context, writer, {item});
    }
}

void DelayArchive::saveFolderByPath(ArchiveContext* context, CreateArchive* writer, ZuArchiveItem* entry)
{
    unsigned int const flags = entry->getFlags();
    ZuStat stat;
    entry->getStat(stat, ZuStatMode::fullName, nullptr);
    if (flags & ZuItemFlag::virtualFolder)
        stat.setUsageMask(ZuStatField::name);
    if ((flags & ZuItemFlag::unchanged) && !(flags & ZuItemFlag::virtualFolder))
        writer->copyItem(context, source_, entry, nullptr, &stat, nullptr);
    else
        addChangedFolder(context, writer, entry, stat, nullptr);
}

unsigned int DelayArchive::saveDelayItem(ArchiveContext* context, DelayArchiveItem* item, CreateArchive* writer,
                                         ZuArchiveFolder* folder, ZuStat* stat, ZuArchiveItem** out)
{
    *out = nullptr;
    ZuStat record = stat ? *stat : item->getRecord();
    DelayItemOptions& options = item->getOptions();
    ZuDataLink* const link = item->getDataLink();
    if (!link) {
        if (item->getFlags() & ZuItemFlag::folder)
            *out = writer->addFolder(context, record, folder, &options);
        return 0;
    }

    bool const mayRemove = (item->getFlags() & ZuItemFlag::removeSource) || options.getSaveActions() != 0;
    if (auto* const file = mayRemove ? interfaceOf<DataLinkFile>(link) : nullptr)
        file->rememberVersion();
    ZuString const name = record.getName();
    auto* const toFile = interfaceOf<DataLinkEx>(link);
    unsigned int const result = toFile ? toFile->processLinkEx(context, writer, record, folder, &options,
                                                               item->getFlags() & ZuItemFlag::present, out)
                                       : link->processLink(context, writer, record, folder, &options, out);
    if (endsTheArchive(result) || mayPass(result))
        return result;
    if (result != 0) {
        item->setFlags(0, sourceFlags);
        if (reportSource(context, item, link, result) == ZuStatus::cancelled)
            return ZuStatus::cancelled;
        return saveOriginal(context, item, writer, folder, name, result, out);
    }
    if (!*out) {
        // A save that fails for its sake leaves the mark: the next one would destroy the file.
        if (!mayRemove || !writer->protectLeftOutFile())
            item->setFlags(0, sourceFlags);
        return 0;
    }
    copyAlternateStreams(context, *item, writer, **out);
    if (options.getSaveActions() & ZuSaveAction::removeEncryptedSource) {
        bool const encrypted = (*out)->getFlags() & ZuItemFlag::encrypted;
        item->setFlags(encrypted ? ZuItemFlag::removeSource : 0, ZuItemFlag::removeSource);
    }
    return 0;
}

unsigned int DelayArchive::reportSource(ArchiveContext* context, DelayArchiveItem* item, ZuDataLink* link,
                                        unsigned int result)
{
    ZuString name;
    link->getName(name);
    return context->notifyProgressResult(this, item, ZU_PROGRESS_SOURCE_FAILED, name, result);
}

namespace {

// For one attempt. A cancelled one leaves them as they were, too: the next save is to do what was asked.
class OtherOptionFlags {
public:
    OtherOptionFlags(ZuItemOptions& options, unsigned short flags) : options_(options), kept_(options.getOptionFlags())
    {
        options.setOptionFlags(flags);
    }
    ~OtherOptionFlags() { options_.setOptionFlags(kept_); }
    OtherOptionFlags(OtherOptionFlags const&) = delete;
    OtherOptionFlags& operator=(OtherOptionFlags const&) = delete;

private:
    ZuItemOptions& options_;
    unsigned short const kept_;
};

} // namespace

bool DelayArchive::isInSource(ZuDataLink& link)
{
    // A reader may stand in an object that adds more to it.
    return source_ && link.getType() == ZuDataLink::archiveItem &&
           interfaceOf<ZuExtractArchive>(&link) == interfaceOf<ZuExtractArchive>(&*source_);
}

// Whether the data come from another entry of the old archive, which may be deleted in the new one.
bool DelayArchive::mayHoldLastData(DelayArchiveItem& item)
{
    ZuDataLink* const link = item.getDataLink();
    ZuDataLink* const original = item.getOriginalDataLink();
    return link && isInSource(*link) &&
           !(original && interfaceOf<ZuArchiveItem>(link) == interfaceOf<ZuArchiveItem>(original));
}

// The new data can't be had: the entry stays what it was. Answers failure for an entry that wasn't there before.
unsigned int DelayArchive::saveOriginal(ArchiveContext* context, DelayArchiveItem* item, CreateArchive* writer,
                                        ZuArchiveFolder* folder, wchar_t const* name, unsigned int failure,
                                        ZuArchiveItem** out)
{
    constexpr unsigned short forCopies = ~0x7FF;

    DelayItemOptions& options = item->getOptions();
    ZuDataLink* const original = item->getOriginalDataLink();
    unsigned short const optionFlags = options.getOptionFlags();
    if (!original || (original == item->getDataLink() && !(optionFlags & forCopies)) ||
        (replacing_ && mayHoldLastData(*item)))
        return failure;
    if (isSourceBusy_ && isInSource(*original)) {
        waitingFiles_.push_back(item);
        return 0;
    }
    // The new file's size, dates and kind don't fit the old data.
    ZuStat record;
    if (auto* const old = interfaceOf<ZuArchiveItem>(original))
        old->getStat(record, 0, nullptr);
    else
        record = item->getRecord();
    record.setName(name);
    OtherOptionFlags const asStored(options, optionFlags & ~forCopies);
    unsigned int const result = original->processLink(context, writer, record, folder, &options, out);
    if (result != 0 && result != ZuStatus::cancelled)
        reportSource(context, item, original, result);
    return result;
}
