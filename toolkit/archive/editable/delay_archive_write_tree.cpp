// Writes the entries of an editable archive into a new one. What hasn't changed is copied out of the old archive;
// everything else comes from where its link says. When the new data of an entry can't be read, the old ones stay. When
// there are none the entry is left out, and the save goes on; but nothing that the old archive holds may get lost in
// this way, so there a failure ends the save. A hard link whose file isn't written yet waits until all others are.

#include "archive/editable/delay_archive_tree_writer.h"
#include "archive/factory/format_table.h"
#include "archive/item_failure.h"
#include "archive/links/file_link.h"
#include "archive/links/link_result.h"
#include "archive/progress_report.h"
#include "archive/tree/archive_folder_item.h"

#include <Brimcore/archive/items/alternate_streams.h>

#include <algorithm>

namespace {

constexpr unsigned int sourceFlags = ZuItemFlag::clearSourceAttribute | ZuItemFlag::removeSource;

ZuStat nameOnly(wchar_t const* name)
{
    return ZuStat(name, ZuStatField::name);
}

// The item, and all that is missing without it.
std::vector<DelayArchiveItem*> changedItems(ZuArchiveItem* item)
{
    std::vector<DelayArchiveItem*> changed = {interfaceOf<DelayArchiveItem>(item)};
    if (interfaceOf<ZuArchiveFolderItem>(item)) {
        ZuPtr<ZuIterator> const items =
            interfaceOf<ZuArchiveFolder>(item)->itemIterator(ZuItemFlag::any, true, ZU_SORT_NONE, 0);
        while (ZuArchiveItem* const below = items->next())
            changed.push_back(interfaceOf<DelayArchiveItem>(below));
    }
    std::erase(changed, nullptr);
    return changed;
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

DelayArchive::TreeWriter::TreeWriter(DelayArchive& archive, ArchiveContext* context, CreateArchive* writer,
                                     bool replacing)
    : archive_(archive), context_(context), writer_(writer), replacing_(replacing),
      changedLinks_(archive.hardLinks_.findChanges(archive.source_ &&
                                                   writer->copiesLinkedFiles(*archive.source_, *archive.itemOptions_)))
{
}

void DelayArchive::TreeWriter::run(ZU_ITEM_SORT sort, unsigned int threads)
{
    if (archive_.isSolid())
        saveSolid();
    else if ((writer_->getArchiveFlags() & ZuArchiveFlag::threaded) &&
             formatOf(writer_->getArchiveType()).createThreadedWriter)
        saveTreeMT(threads);
    else if (sort == ZU_SORT_NONE)
        saveTree(nullptr, nullptr);
    else
        saveTreeSort(sort);
    writer_->setInsertFlags(ZuAddItem::asIs);
    saveFiles(postponedLinks_);
}

bool DelayArchive::TreeWriter::endsTheSave(ZuArchiveItem* item, ZuException const& failure)
{
    auto const mayBeLast = [&](DelayArchiveItem* changed) { return mayHoldLastData(*changed); };
    // Where all is encrypted as one, what is wrong with one item is wrong with the others.
    return !mayLeaveItemOut(failure) || formatOf(archive_.archiveType_).encryption == ArchiveEncryption::everything ||
           (replacing_ && (isInOldArchive(item) || std::ranges::any_of(changedItems(item), mayBeLast)));
}

unsigned int DelayArchive::TreeWriter::orLeaveOut(ZuArchiveItem* item, std::function<void()> const& save)
{
    try {
        save();
        return 0;
    } catch (ZuException const& failure) {
        if (endsTheSave(item, failure))
            throw;
        // What isn't in the new archive must stay where it came from.
        for (DelayArchiveItem* const changed : changedItems(item))
            changed->setFlags(0, sourceFlags);
        return failure.getStatus();
    }
}

bool DelayArchive::TreeWriter::saveEntry(ZuArchiveItem* item, unsigned long long size,
                                         std::function<void()> const& write)
{
    ZuString name;
    if (context_->getProgressListenerCount() != 0)
        item->getFullName(name, nullptr, true);
    ProgressReport const report{context_, &archive_, item, ZU_PROGRESS_SAVE_ITEM, name};
    unsigned int const result = report.during([&] {
        return orLeaveOut(item, [&] {
            report.begin(size);
            write();
        });
    });
    throwIfCancelled(archive_.saveIncrement(context_, item));
    return result == 0;
}

void DelayArchive::TreeWriter::saveTree(ZuArchiveFolder* sourceFolder, ZuArchiveFolder* targetFolder)
{
    // The entries come as they stand in a tree: in order, and none twice.
    if (!sourceFolder && !targetFolder)
        writer_->setInsertFlags(ZuAddItem::append | ZuAddItem::asIs);
    ZuArchiveFolder* const from = sourceFolder ? sourceFolder : &archive_.rootFolder_;

    ZuPtr<ZuIterator> const folders = from->itemIterator(ZuItemFlag::folder, false, ZU_SORT_NONE, 0);
    while (ZuArchiveItem* const entry = folders->next()) {
        if (isGone(entry))
            continue;
        ZuArchiveFolder* written = nullptr;
        bool const saved = saveEntry(entry, 0, [&] {
            written = interfaceOf<ZuArchiveFolder>(saveFolder(entry, targetFolder));
            // Its contents would land beside it.
            if (!written)
                throw ZuException(ZuStatus::emptyObject);
        });
        if (saved)
            saveTree(interfaceOf<ZuArchiveFolder>(entry), written);
    }

    constexpr unsigned int files = ZuItemFlag::file | ZuItemFlag::unchanged | ZuItemFlag::added | ZuItemFlag::modified;
    ZuPtr<ZuIterator> const items = from->itemIterator(files, false, ZU_SORT_NONE, ZuItemFlag::deleted);
    while (ZuArchiveItem* const item = items->next()) {
        if (!postponeLink(item) && saveEntry(item, item->getSize(), [&] { saveFile(item, targetFolder, nullptr); }))
            rememberFile(item);
    }
}

void DelayArchive::TreeWriter::rememberFile(ZuArchiveItem* item)
{
    if (archive_.hardLinks_.isEmpty())
        return;
    // Where the tree has given up the file, the others lead to the link that takes over its data.
    ZuArchiveItem* const file = archive_.hardLinks_.fileOf(item);
    writtenFiles_.insert(file ? file : item);
}

// Whoever extracts an archive front to back can link only to what is there already.
bool DelayArchive::TreeWriter::postponeLink(ZuArchiveItem* item)
{
    auto const change = changedLinks_.find(item);
    bool const takesOverData = change != changedLinks_.end() && change->second.data;
    ZuArchiveItem* const file = archive_.hardLinks_.fileOf(item);
    if (takesOverData || !file || writtenFiles_.contains(file))
        return false;
    postponedLinks_.push_back(item);
    return true;
}

void DelayArchive::TreeWriter::saveFiles(std::vector<ZuArchiveItem*> const& files)
{
    for (ZuArchiveItem* const item : files) {
        if (saveEntry(item, item->getSize(), [&] {
                ZuStat stat;
                item->getStat(stat, ZuStatMode::fullName, nullptr);
                saveFile(item, nullptr, &stat);
            }))
            rememberFile(item);
    }
}

ZuArchiveItem* DelayArchive::TreeWriter::saveFolder(ZuArchiveItem* entry, ZuArchiveFolder* targetFolder)
{
    unsigned int const flags = entry->getFlags();
    if (flags & (ZuItemFlag::virtualFolder | ZuItemFlag::deleted)) {
        ZuStat stat = nameOnly(entry->getName());
        return writer_->addFolder(context_, stat, targetFolder, nullptr);
    }
    auto* const folder = interfaceOf<ArchiveFolderItem>(entry);
    ZuArchiveItemUpdate* const real = folder ? folder->getRealItem() : nullptr;
    if ((flags & ZuItemFlag::unchanged) && real)
        return writer_->copyItem(context_, archive_.source_, real, targetFolder, nullptr, nullptr);
    ZuStat stat;
    entry->getStat(stat, 0, nullptr);
    return addChangedFolder(entry, stat, targetFolder);
}

ZuArchiveItem* DelayArchive::TreeWriter::addChangedFolder(ZuArchiveItem* entry, ZuStat& stat,
                                                          ZuArchiveFolder* targetFolder)
{
    ZuArchiveItem* const written = writer_->addFolder(context_, stat, targetFolder, nullptr);
    auto* const changed = interfaceOf<DelayArchiveItem>(entry);
    if (changed && written)
        copyAlternateStreams(context_, *changed, writer_, *written);
    return written;
}

void DelayArchive::TreeWriter::saveFile(ZuArchiveItem* item, ZuArchiveFolder* folder, ZuStat* stat)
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
        if (!writer_->copyItem(context_, archive_.source_, item, folder, stat, nullptr))
            throw ZuException(ZuStatus::emptyObject);
        return;
    }
    auto* const changed = interfaceOf<DelayArchiveItem>(item);
    if (!changed)
        throw ZuException(ZuStatus::emptyObject);
    saveDelayItem(changed, folder, stat);
}

void DelayArchive::TreeWriter::saveTreeSort(ZU_ITEM_SORT sort)
{
    constexpr unsigned int entries = ZuItemFlag::any | ZuItemFlag::unchanged | ZuItemFlag::added | ZuItemFlag::modified;

    ZuPtr<ZuIterator> const items = archive_.rootFolder_.itemIterator(entries, true, sort, ZuItemFlag::deleted);
    while (ZuArchiveItem* const item = items->next()) {
        if (item->getFlags() & ZuItemFlag::folder)
            saveEntry(item, item->getSize(), [&] { saveFolderByPath(item); });
        else if (!postponeLink(item))
            saveFiles({item});
    }
}

void DelayArchive::TreeWriter::saveFolderByPath(ZuArchiveItem* entry)
{
    unsigned int const flags = entry->getFlags();
    ZuStat stat;
    entry->getStat(stat, ZuStatMode::fullName, nullptr);
    if (flags & ZuItemFlag::virtualFolder)
        stat.setUsageMask(ZuStatField::name);
    if ((flags & ZuItemFlag::unchanged) && !(flags & ZuItemFlag::virtualFolder))
        writer_->copyItem(context_, archive_.source_, entry, nullptr, &stat, nullptr);
    else
        addChangedFolder(entry, stat, nullptr);
}

void DelayArchive::TreeWriter::saveDelayItem(DelayArchiveItem* item, ZuArchiveFolder* folder, ZuStat* stat)
{
    ZuStat record = stat ? *stat : item->getRecord();
    DelayItemOptions& options = item->getOptions();
    ZuDataLink* const link = item->getDataLink();
    if (!link) {
        if (item->getFlags() & ZuItemFlag::folder)
            writer_->addFolder(context_, record, folder, &options);
        return;
    }

    bool const mayRemove = (item->getFlags() & ZuItemFlag::removeSource) || options.getSaveActions() != 0;
    if (auto* const file = mayRemove ? interfaceOf<DataLinkFile>(link) : nullptr)
        file->rememberVersion();
    ZuString const name = record.getName();
    auto* const toFile = interfaceOf<DataLinkEx>(link);
    ZuArchiveItem* written = nullptr;
    // A host's link may throw what others answer.
    unsigned int const result = linkResult([&] {
        return toFile ? toFile->processLinkEx(context_, writer_, record, folder, &options,
                                              item->getFlags() & ZuItemFlag::present, &written)
                      : link->processLink(context_, writer_, record, folder, &options, &written);
    });
    if (result != 0) {
        // The new data are there: the old ones must not take their place.
        if (!mayLeaveItemOut(ZuException(result)))
            throw ZuException(result);
        item->setFlags(0, sourceFlags);
        throwIfCancelled(reportSource(item, link, result));
        saveOriginal(item, folder, name, result);
        return;
    }
    if (!written) {
        // A save that fails for its sake leaves the mark: the next one would destroy the file.
        if (!mayRemove || !writer_->protectLeftOutFile())
            item->setFlags(0, sourceFlags);
        return;
    }
    copyAlternateStreams(context_, *item, writer_, *written);
    if (options.getSaveActions() & ZuSaveAction::removeEncryptedSource) {
        bool const encrypted = written->getFlags() & ZuItemFlag::encrypted;
        item->setFlags(encrypted ? ZuItemFlag::removeSource : 0, ZuItemFlag::removeSource);
    }
}

unsigned int DelayArchive::TreeWriter::reportSource(DelayArchiveItem* item, ZuDataLink* link, unsigned int result)
{
    ZuString name;
    link->getName(name);
    return context_->notifyProgressResult(&archive_, item, ZU_PROGRESS_SOURCE_FAILED, name, result);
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

bool DelayArchive::TreeWriter::isInSource(ZuDataLink& link)
{
    // A reader may stand in an object that adds more to it.
    return archive_.source_ && link.getType() == ZuDataLink::archiveItem &&
           interfaceOf<ZuExtractArchive>(&link) == interfaceOf<ZuExtractArchive>(&*archive_.source_);
}

// Whether the data come from another entry of the old archive, which may be deleted in the new one.
bool DelayArchive::TreeWriter::mayHoldLastData(DelayArchiveItem& item)
{
    ZuDataLink* const link = item.getDataLink();
    ZuDataLink* const original = item.getOriginalDataLink();
    return link && isInSource(*link) &&
           !(original && interfaceOf<ZuArchiveItem>(link) == interfaceOf<ZuArchiveItem>(original));
}

// The new data can't be had: the entry stays what it was. Throws failure for an entry that wasn't there before.
void DelayArchive::TreeWriter::saveOriginal(DelayArchiveItem* item, ZuArchiveFolder* folder, wchar_t const* name,
                                            unsigned int failure)
{
    constexpr unsigned short forCopies = ~0x7FF;

    DelayItemOptions& options = item->getOptions();
    ZuDataLink* const original = item->getOriginalDataLink();
    unsigned short const optionFlags = options.getOptionFlags();
    if (!original || (original == item->getDataLink() && !(optionFlags & forCopies)) ||
        (replacing_ && mayHoldLastData(*item)))
        throw ZuException(failure);
    if (isSourceBusy_ && isInSource(*original)) {
        waitingFiles_.push_back(item);
        return;
    }
    // The new file's size, dates and kind don't fit the old data.
    ZuStat record;
    if (auto* const old = interfaceOf<ZuArchiveItem>(original))
        old->getStat(record, 0, nullptr);
    else
        record = item->getRecord();
    record.setName(name);
    OtherOptionFlags const asStored(options, optionFlags & ~forCopies);
    ZuArchiveItem* written = nullptr;
    if (unsigned int const result = original->processLink(context_, writer_, record, folder, &options, &written)) {
        if (result != ZuStatus::cancelled)
            reportSource(item, original, result);
        throw ZuException(result);
    }
}
