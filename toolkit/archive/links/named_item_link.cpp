/*
 * Reaches an item through two names, the path of its archive and the name inside, and opens the
 * archive when the data is wanted. getStream and processLink both go through the context's
 * openArchiveFile and then findItem; the first extracts the item as a stream, the second hands it
 * to the writer through addExistingItem. load and save keep just the two names, so a loaded link
 * finds its item anew at the next use.
 */
#include "archive/links/named_item_link.h"

#include "archive/editable/hard_links.h"
#include "archive/links/archive_item_link.h"
#include "archive/links/data_link_record.h"
#include "archive/links/link_result.h"
#include "archive/tree/sh_link.h"

#include <Brimcore/archive/create_archive.h>

ZuPtr<ZuDataLink> zuCreateDataLinkMoniker(wchar_t const* archiveName, wchar_t const* itemName)
{
    return DataLinkMoniker::create(archiveName, itemName);
}

ZuPtr<DataLinkMoniker> DataLinkMoniker::create(wchar_t const* archiveName, wchar_t const* itemName)
{
    // Refused here because the constructor takes both pointers as they are. A null item name
    // becomes empty text, which findItem takes as the first item.
    if (!archiveName)
        throw ZuException(ZuStatus::invalidArgument);
    return makeObject<DataLinkMoniker>(archiveName, itemName ? itemName : L"");
}

void* DataLinkMoniker::getInterface(unsigned int id)
{
    return partOf<ZuDataLink, ZuDataLink2, DataLinkMoniker, ZuPersistMemory>(this, id);
}

void DataLinkMoniker::getName(ZuString& out) const
{
    ZuString name = archiveName_;
    out = name.append(L"@").append(itemName_);
}

unsigned int DataLinkMoniker::getArchiveName(ZuString& out) const
{
    out = archiveName_;
    return 0;
}

ZuArchiveItem* DataLinkMoniker::findItem(ZuExtractArchive& archive) const
{
    return itemName_.empty() ? archive.getItem(0, ZuItemFlag::any) : archive.findItem(itemName_, ZuItemFlag::any);
}

ZuPtr<ZuStream> DataLinkMoniker::getStream(ZuArchiveContext* context, unsigned int flags)
{
    ArchiveContext* const own = ownContext(context);
    // Also covers a context that isn't an ArchiveContext, as openArchiveFile is called on that
    // type.
    if (!own)
        throw ZuException(ZuStatus::invalidArgument);
    ZuPtr<ZuExtractArchiveFile> const archive = own->openArchiveFile(archiveName_, ZU_ARCHIVE_DETECT);
    if (!archive)
        throw ZuFileException(ZuStatus::fileNotFound, archiveName_, 0);
    ZuArchiveItem* const item = findItem(*archive);
    if (!item)
        throw ZuException(ZuStatus::itemNotFound, itemName_);
    return archive->extractStream(context, item, flags);
}

namespace {

// While it lives, the archive can be read beside other threads.
class ReaderLock {
public:
    ReaderLock(ZuExtractArchive& archive, ZuArchiveContext* context)
        : archive_(archive), context_(context), held_(archive.lock(context, ZU_LOCK_OWN_STREAM))
    {
    }
    ~ReaderLock()
    {
        // An unlock without a lock of its own could end one that another holder took.
        if (held_)
            archive_.unlock(context_, ZU_LOCK_OWN_STREAM);
    }
    // A copy would unlock a second time.
    ReaderLock(ReaderLock const&) = delete;
    ReaderLock& operator=(ReaderLock const&) = delete;

    explicit operator bool() const { return held_; }

private:
    ZuExtractArchive& archive_;
    ZuArchiveContext* context_;
    bool held_;
};

} // namespace

unsigned int DataLinkMoniker::processLink(ZuArchiveContext* context, ZuCreateArchive* writer, ZuStat& stat,
                                          ZuArchiveFolder* folder, ZuItemOptions* options, ZuArchiveItem** item)
{
    // Returned as a status, not thrown, when the reader lock is refused.
    constexpr unsigned int archiveBusy = 1;

    ArchiveContext* const own = ownContext(context);
    if (!writer || !item || !own)
        throw ZuException(ZuStatus::invalidArgument);
    *item = nullptr;
    return linkResult([&]() -> unsigned int {
        ZuPtr<ZuExtractArchiveFile> const archive = own->openArchiveFile(archiveName_, ZU_ARCHIVE_DETECT);
        if (!archive)
            return ZuStatus::fileNotFound;
        // Declared after archive, so it is destroyed first and unlocks while the archive is still
        // held.
        ReaderLock const lock(*archive, context);
        if (!lock)
            return archiveBusy;
        ZuArchiveItem* source = findItem(*archive);
        // The file may not come along to where the link goes.
        if (source && linkKindOf(source) == ZU_LINK_HARD)
            source = fileOfHardLink(archive, source);
        // Catches both a name that isn't found and a hard link whose file isn't found.
        if (!source)
            return ZuStatus::itemNotFound;
        // The order counts: the source's stat is the base, the caller's is laid over it, and
        // describeData comes last so that what it takes from the source stands.
        ZuStat merged;
        source->getStat(merged, 0, nullptr);
        merged.copy(stat);
        describeData(merged, *source);
        *item = writer->addExistingItem(context, archive, source, folder, &merged, options);
        return 0;
    });
}

unsigned int DataLinkMoniker::sizeMax(unsigned int) const
{
    // The 1 is the kind byte that save puts before the two texts.
    return 1 + recordTextSize(archiveName_) + recordTextSize(itemName_);
}

unsigned int DataLinkMoniker::load(void const* data, unsigned int size, unsigned int)
{
    RecordReader record = openLinkRecord(data, size, namedItem);
    // Held in a local until the second text is read, so if that read throws, neither name has
    // changed.
    std::wstring const archiveName = record.takeText();
    itemName_ = record.takeText().c_str();
    archiveName_ = archiveName.c_str();
    return record.used();
}

unsigned int DataLinkMoniker::save(void* data, unsigned int size, unsigned int flags) const
{
    RecordWriter record(data, size, sizeMax(flags));
    record.put<unsigned char>(namedItem);
    record.putText(archiveName_);
    record.putText(itemName_);
    return record.used();
}
