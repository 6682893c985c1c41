/*
 * Fills an editable archive from an open one, or sets it up empty, and answers for its state and
 * locks. create builds the object, load empties it and takes over the source's tree, flags and
 * options, and the caller's archive options go in last. The tree takes in the source's own items
 * rather than copies, and source_ answers what the editable archive can't. delayFlags_ holds what
 * load allows, while delaySnapshot_ is the answer given out, renewed by getDelayFlags. Shared and
 * stream locks go to the source when there is one.
 */
#include "archive/editable/delay_archive.h"
#include "archive/editable/replace_archive_file.h"
#include "archive/extract_archive.h"
#include "archive/factory/format_table.h"
#include "archive/format_extras.h"
#include "archive/tree/archive_folder_item.h"
#include "archive/tree/sh_link.h"
#include "foundation/files/file_system.h"

ZuPtr<DelayArchive> DelayArchive::create(ZuSession* session, ZU_ARCHIVE_TYPE type, ZuExtractArchive* source,
                                         ZuArchiveOptions* options)
{
    auto archive = makeObject<DelayArchive>(session, type, source);
    archive->load(source);
    // Comes after load, which may change archiveType_ to the source's own; for null options the
    // defaults are then made for that type.
    archive->setOptions(options);
    return archive;
}

DelayArchive::DelayArchive(ZuSession* session, ZU_ARCHIVE_TYPE type, ZuExtractArchive* source)
    : source_(source), archiveType_(type), session_(session)
{
    rootFolder_.setOwner(this);
}

DelayArchive::~DelayArchive()
{
    // The check calls back into this object, and the reader may live longer, so it is withdrawn
    // first.
    offerChangeCheck({});
    rootFolder_.removeAll();
}

// The source is asked last, so a request for ZuExtractArchive gets the editable archive and not
// the one it was read from.
void* DelayArchive::getInterface(unsigned int id)
{
    if (id == zuInterfaceNumber<ArchiveFolder>)
        return &rootFolder_;
    if (id == zuInterfaceNumber<ZuSession> && session_)
        return session_->getInterface(id);
    void* const part = partOf<ZuArchiveFolder, ZuArchiveRootFolder, ZuDelayArchive, ZuExtractArchive,
                              ZuExtractArchiveFile, DelayArchive>(this, id);
    return part || !source_ ? part : source_->getInterface(id);
}

// An empty function takes an earlier check away. Nothing happens for a reader that isn't a
// SignatureReport.
void DelayArchive::offerChangeCheck(std::function<bool()> isChanged)
{
    auto* const reader = interfaceOf<ExtractArchive>(static_cast<ZuExtractArchive*>(source_));
    if (auto* const report = dynamic_cast<SignatureReport*>(reader))
        report->setChangeCheck(std::move(isChanged));
}

void DelayArchive::clear()
{
    // Finds the reader through source_, so it has to run before that is reset. The tree is emptied
    // first too, as it refers to items of the source.
    offerChangeCheck({});
    rootFolder_.removeAll();
    source_ = nullptr;
    directory_ = nullptr;
    hardLinks_.clear();
    numberedNames_.clear();
    comment_.truncate(0);
}

void DelayArchive::setOptions(ZuArchiveOptions* options)
{
    archiveOptions_ = options ? ZuPtr(options) : zuCreateArchiveOptions(archiveType_);
}

void DelayArchive::load(ZuExtractArchive* source)
{
    // The caller may pass the archive that source_ holds already, and clear lets go of it. This
    // reference keeps it alive until source_ takes it again.
    ZuPtr<ZuExtractArchive> const held = source;
    clear();
    source_ = source;
    // This value lasts only without a source; otherwise the source's own flags replace it below.
    archiveFlags_ = ZuArchiveFlag::caseSensitive;
    delayFlags_ = ZuDelayFlag::editable | ZuDelayFlag::savable | ZuDelayFlag::copyable;
    archiveName_.truncate(0);
    archivePath_.truncate(0);
    archiveFile_.reset();
    if (source) {
        // Null when the reader has no DirectoryProperties; getDirectoryEncryption then answers
        // ZU_ENCRYPT_NONE.
        directory_ = dynamic_cast<DirectoryProperties*>(interfaceOf<ExtractArchive>(source));
        archiveFlags_ = source->getArchiveFlags();
        archiveType_ = source->getArchiveType();
        comment_ = source->getComment();
        setOptions(source->getArchiveOptions());
        itemOptions_ = source->getItemOptions();
        // copyTree gathers the hard links across all folders, and they are added once the whole
        // tree stands.
        std::vector<ZuArchiveItem*> hardLinks;
        copyTree(interfaceOf<ZuArchiveFolder>(source), rootFolder_, hardLinks);
        for (ZuArchiveItem* const link : hardLinks)
            hardLinks_.add(link);
        rememberArchiveFile();
        offerChangeCheck([this] { return isChanged(); });
        // An archive in several segments can't be saved in place of itself: 1 segment passes, 2
        // lose the savable flag.
        if (source->getSegmentCount() >= 2)
            delayFlags_ &= ~ZuDelayFlag::savable;
        // Read front to back, an archive isn't listed before: a save would write it without its entries.
        if ((archiveFlags_ & ZuArchiveFlag::sequential) && rootFolder_.itemCount(ZuItemFlag::any, false) == 0)
            delayFlags_ &= ~(ZuDelayFlag::savable | ZuDelayFlag::copyable);
    } else {
        delayFlags_ &= ~ZuDelayFlag::savable;
        itemOptions_ = zuCreateItemOptions(archiveType_);
        // Tells callers that the format holds one item at most.
        if (formatOf(archiveType_).mostItems == 1)
            archiveFlags_ |= ZuArchiveFlag::singleItem;
    }
    // A format may be readable and have no writer. This applies with or without a source, so it
    // follows both branches.
    if (!formatOf(innerArchiveType(archiveType_)).createWriter)
        delayFlags_ &= ~ZuDelayFlag::savable;
    // Makes getDelayFlags(false) answer for the new content before the first recompute.
    delaySnapshot_ = delayFlags_;
}

void DelayArchive::rememberArchiveFile()
{
    ZuStat stat;
    source_->getStat(&stat);
    if (stat.getName().empty())
        return;
    auto* const reader = interfaceOf<ExtractArchive>(static_cast<ZuExtractArchive*>(source_));
    // The file that the reader has open goes first, since another file may lie at the path by now.
    archiveFile_ = reader && reader->getFile() ? reader->getFile() : FileVersion::ofPath(stat.getName());
    // An archive that lies in another one may not take that one's place, but is still read from there.
    if (!stat.knows(ZuStatField::name))
        return;
    archiveName_ = stat.getName();
    g_pFileSystem->getFullPathNoResolveLinks(archivePath_, archiveName_);
}

// Fills one folder and calls itself for each subfolder. A null folder is an error, not an empty
// one.
void DelayArchive::copyTree(ZuArchiveFolder* from, ArchiveFolder& to, std::vector<ZuArchiveItem*>& hardLinks)
{
    if (!from)
        throw ZuException(ZuStatus::invalidArgument);
    // The archive's case rule is the default; a source folder that is an ArchiveFolder overrides
    // it with its own flags.
    to.setFolderFlags((archiveFlags_ & ZuArchiveFlag::caseSensitive) ? ArchiveFolder::caseSensitive : 0);
    if (auto* const folder = interfaceOf<ArchiveFolder>(from))
        to.setFolderFlags(folder->getFolderFlags());

    ZuPtr<ZuIterator> const folders = from->itemIterator(ZuItemFlag::folder, false, ZU_SORT_NONE, 0);
    while (ZuArchiveItem* const item = folders->next()) {
        auto* const original = interfaceOf<ArchiveFolderItem>(item);
        // A virtual folder, or one that isn't an ArchiveFolderItem, is made anew by its name
        // alone. The null test comes first, so getRealItem is called only where original is set.
        bool const isVirtual = !original || (item->getFlags() & ZuItemFlag::virtualFolder);
        ZuArchiveItemUpdate* const real = isVirtual ? nullptr : original->getRealItem();
        if (real)
            real->setFlags(0, ZuItemFlag::renamed);
        ZuPtr<ArchiveFolderItem> const entry =
            real ? ArchiveFolderItem::create(real) : ArchiveFolderItem::create(item->getName(), -1);
        to.insertFolder(entry, ZuAddItem::append);
        copyTree(interfaceOf<ZuArchiveFolder>(item), entry->getFolder(), hardLinks);
    }

    ZuPtr<ZuIterator> const files = from->itemIterator(ZuItemFlag::file, false, ZU_SORT_NONE, 0);
    while (ZuArchiveItem* const item = files->next()) {
        auto* const update = interfaceOf<ZuArchiveItemUpdate>(item);
        // Items that offer no ZuArchiveItemUpdate are left out of the editable tree.
        if (!update)
            continue;
        // Clears the mark on the source's own item, so that a freshly loaded entry doesn't count
        // as renamed.
        update->setFlags(0, ZuItemFlag::renamed);
        to.insertItem(update, ZuAddItem::append);
        if (linkKindOf(item) == ZU_LINK_HARD)
            hardLinks.push_back(item);
    }
}

void DelayArchive::setArchiveFlags(unsigned int flags)
{
    // With one CPU the threaded bit is dropped whatever the caller asks; the other bits pass
    // unchanged.
    archiveFlags_ = zuGetCPUCount() == 1 ? flags & ~ZuArchiveFlag::threaded : flags;
}

wchar_t const* DelayArchive::getComment()
{
    return comment_.empty() && source_ ? source_->getComment() : comment_.str();
}

unsigned long long DelayArchive::getSize()
{
    return sumOfItems(&rootFolder_, &ZuArchiveItem::getSize);
}

unsigned long long DelayArchive::getCompressSize()
{
    unsigned long long const sum = sumOfItems(&rootFolder_, &ZuArchiveItem::getCompressSize);
    // If the entries of a solid archive all report 0, the source's total stands in: a sum of 0
    // gives its 5000, while a sum of 300 stays 300.
    return sum == 0 && (archiveFlags_ & ZuArchiveFlag::solid) && source_ ? source_->getCompressSize() : sum;
}

unsigned int DelayArchive::getStat(ZuStat* stat)
{
    if (source_)
        return source_->getStat(stat);
    // Without a source there is nothing to describe, and the empty mask tells the caller that no
    // field is known.
    if (stat)
        stat->setUsageMask(0);
    return 0;
}

unsigned int DelayArchive::getDelayFlags(bool recompute)
{
    if (!recompute)
        return delaySnapshot_;
    // Starts from delayFlags_ and not from the last snapshot, so savable comes back once the
    // number of entries fits again.
    delaySnapshot_ = delayFlags_ | (isChanged() ? ZuDelayFlag::modified : 0);
    unsigned int count = 0;
    ZuPtr<ZuIterator> const items =
        rootFolder_.itemIterator(ZuItemFlag::any, true, ZU_SORT_NONE, ZuItemFlag::deleted | ZuItemFlag::virtualFolder);
    // Two are enough to tell none, one and several apart, so a large tree isn't walked to its end.
    // With mostItems 1, two entries give 2 > 1 and savable goes. A fewestItems above 2 could never
    // be met.
    while (count < 2 && items->next())
        ++count;
    ArchiveFormat const& format = formatOf(innerArchiveType(archiveType_));
    if (count < format.fewestItems || count > format.mostItems)
        delaySnapshot_ &= ~ZuDelayFlag::savable;
    return delaySnapshot_;
}

ZU_ENCRYPT_METHOD DelayArchive::getDirectoryEncryption(unsigned int* keyBits, unsigned int* flags) const
{
    return directory_ ? directory_->getDirectoryEncryption(keyBits, flags) : ZU_ENCRYPT_NONE;
}

void DelayArchive::requireEditable() const
{
    if (!(delayFlags_ & ZuDelayFlag::editable))
        throw ZuException(ZuStatus::notAllowed);
}

// The caller's options go before those of the archive. With neither it throws, so the reference
// never stands for null.
ZuItemOptions& DelayArchive::optionsOr(ZuItemOptions* options) const
{
    if (!options)
        options = itemOptions_;
    if (!options)
        throw ZuException(ZuStatus::emptyObject);
    return *options;
}

bool DelayArchive::lock(ZuArchiveContext* context, ZU_EXTRACT_LT type)
{
    if (!ownContext(context))
        throw ZuException(ZuStatus::invalidArgument);
    std::lock_guard const guard(lockMutex_);
    // An exclusive lock shuts out further requests of each type, so exclusiveLock_ is 0 or 1.
    if (exclusiveLock_ != 0)
        return false;
    if (type == ZU_LOCK_EXCLUSIVE)
        exclusiveLock_ = 1;
    else if (source_ && (type == ZU_LOCK_SHARED || type == ZU_LOCK_OWN_STREAM))
        return source_->lock(context, type);
    else if (type == ZU_LOCK_SHARED)
        ++sharedLocks_;
    else if (type == ZU_LOCK_OWN_STREAM)
        ++streamLocks_;
    return true;
}

bool DelayArchive::unlock(ZuArchiveContext* context, ZU_EXTRACT_LT type)
{
    if (!ownContext(context))
        throw ZuException(ZuStatus::invalidArgument);
    std::lock_guard const guard(lockMutex_);
    // Refuses at 0, so a surplus unlock can't wrap the unsigned count: 2 becomes 1 with true, 0
    // stays 0 with false.
    auto const drop = [](unsigned int& count) { return count != 0 && (--count, true); };
    switch (type) {
    case ZU_LOCK_SHARED:
        // The same choice as in lock, so a lock is given back where it was counted.
        return source_ ? source_->unlock(context, type) : drop(sharedLocks_);
    case ZU_LOCK_OWN_STREAM:
        return source_ ? source_->unlock(context, type) : drop(streamLocks_);
    case ZU_LOCK_EXCLUSIVE:
        return drop(exclusiveLock_);
    }
    return true;
}

unsigned int DelayArchive::queryLockCount(ZU_EXTRACT_LT type)
{
    std::lock_guard const guard(lockMutex_);
    switch (type) {
    case ZU_LOCK_SHARED:
        return source_ ? source_->queryLockCount(type) : sharedLocks_;
    case ZU_LOCK_OWN_STREAM:
        return source_ ? source_->queryLockCount(type) : streamLocks_;
    // Exclusive locks are counted here even when there is a source, which isn't told of them.
    case ZU_LOCK_EXCLUSIVE:
        return exclusiveLock_;
    }
    return 0;
}
