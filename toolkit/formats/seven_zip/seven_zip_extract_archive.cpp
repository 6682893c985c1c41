/*
 * Has the 7-Zip plug-in list an archive or image, builds the item tree from that listing, and
 * later takes data out by the plug-in's own index. The handle and items_ tie these steps together:
 * loadDirectory must have opened the handle and filled the slots before items are extracted or
 * looked up by index. Extraction runs through callback objects that also deal with passwords.
 * Failures of the plug-in are turned into statuses and thrown.
 */
#include "formats/seven_zip/seven_zip_extract_archive.h"

#include "archive/progress_report.h"
#include "codecs/seven_zip/archive_details.h"
#include "formats/seven_zip/seven_zip_callbacks.h"
#include "foundation/streams/extract_item_stream.h"

#include <sys/stat.h>

#include <bit>

namespace {

// The plug-in's general failure is told as a cancellation, and every other status that comes here
// as 1425.
unsigned int statusOfFailure(int pluginStatus)
{
    return pluginStatus == ZuSevenZipStatus::failed ? +ZuStatus::cancelled : SevenZipStatus::failed;
}

// What starts the computer from a CD. It lies outside the image's folders, and comes last.
bool isBootImage(std::wstring_view path)
{
    return path.starts_with(L"[BOOT]/") || path.starts_with(L"[BOOT]\\");
}

void takeAttributes(SevenZipArchiveItem& item, _zuSevenZipFileProperties const& properties)
{
    // For a folder this is only a first value, replaced below.
    item.setAttributes(properties.attributes);
    if (!(properties.flags & properties.folder)) {
        bool const isEncrypted = properties.flags & properties.encrypted;
        item.setFlags(ZuItemFlag::file | (isEncrypted ? ZuItemFlag::encrypted : 0), ZuItemFlag::any);
        return;
    }
    // A folder that was closed to others stays so. Without its type, the mode is made up.
    bool const hasMode = S_ISDIR(properties.attributes >> 16);
    // The upper 16 bits hold the Unix mode. With 0x41C00010 the shift gives 0x41C0, a directory
    // with mode 0700, and 0x41C00000 is kept; with 0x00000010 there is no type, and only the
    // folder attribute is set.
    item.setAttributes(ZuAttribute::folder | (hasMode ? properties.attributes & 0xFFFF0000 : 0));
}

ZuPtr<SevenZipArchiveItem> itemOf(void* handle, unsigned int index, _zuSevenZipFileProperties const& properties)
{
    // The caller uses one properties block for all entries, so a field counts only when its bit in
    // valid is set. Otherwise the item keeps the value it was created with.
    auto const has = [&](std::uint32_t field) { return (properties.valid & field) != 0; };
    ZuPtr<SevenZipArchiveItem> const item = SevenZipArchiveItem::create(index);
    takeAttributes(*item, properties);
    if (has(ZuSevenZipField::size))
        item->setSize(properties.size);
    if (has(ZuSevenZipField::packedSize))
        item->setCompressSize(properties.packedSize);
    if (has(ZuSevenZipField::modificationTime))
        item->setDate(std::bit_cast<_FILETIME>(properties.modificationTime), ZU_DATE_MODIFY);
    if (has(ZuSevenZipField::checkSum))
        item->setCheckSum(properties.checkSum);
    if (has(ZuSevenZipField::method))
        item->setMethod(properties.method);
    // Reads the mode back from the item, so takeAttributes must have run before.
    if (S_ISLNK(item->getAttributes() >> 16))
        item->setLinkName(sevenZipLinkTarget(handle, index).c_str());
    return item;
}

} // namespace

ZuPtr<SevenZipExtractArchive> SevenZipExtractArchive::create(ZU_ARCHIVE_TYPE type)
{
    return makeObject<SevenZipExtractArchive>(type);
}

SevenZipExtractArchive::SevenZipExtractArchive(ZU_ARCHIVE_TYPE type) : type_(type)
{
    if (zuSevenZipOpen(&handle_) == ZuSevenZipStatus::ok)
        return;
    // The destructor doesn't run when a constructor throws, so the handle has to be closed here.
    zuSevenZipClose(&handle_);
    throw ZuException(ZuStatus::emptyObject, L"7z.so");
}

SevenZipExtractArchive::~SevenZipExtractArchive()
{
    zuSevenZipClose(&handle_);
}

void* SevenZipExtractArchive::getInterface(unsigned int id)
{
    void* const part = partOf<SevenZipExtractArchive>(this, id);
    return part ? part : ExtractArchive::getInterface(id);
}

unsigned int SevenZipExtractArchive::getArchiveFlags()
{
    bool const isSplit = archiveStream_ && archiveStream_->getSegmentCount() >= 2;
    return ExtractArchive::getArchiveFlags() | (isSplit ? ZuArchiveFlag::segmented : 0);
}

unsigned int SevenZipExtractArchive::getSegmentCount()
{
    // A count above 1 from the base class wins; otherwise the stream, if there is one, knows its
    // own volumes.
    unsigned int const count = ExtractArchive::getSegmentCount();
    return count > 1 || !archiveStream_ ? count : archiveStream_->getSegmentCount();
}

bool SevenZipExtractArchive::loadDirectory(ZuArchiveContext* context)
{
    archiveFlags_ |= ZuArchiveFlag::solid;
    if (!archiveStream_)
        throw ZuException(ZuStatus::missingObject);
    unsigned int count = 0;
    // Opened before the report because begin needs the count. A failure is kept in status and
    // thrown only inside the report.
    unsigned int const status = openArchive(context, count);
    ArchiveContext* const own = ownContext(context);
    ProgressReport const report{own, this, nullptr, ZU_PROGRESS_LOAD_DIRECTORY, nullptr};
    report.during([&] {
        report.begin(count);
        if (status != 0)
            throw ZuException(status);
        listItems(own, count);
        // A bad loadStatus_ goes to the report alone; the items that could be listed stay, and the
        // function still answers true.
        return loadStatus_;
    });
    return true;
}

unsigned int SevenZipExtractArchive::openArchive(ZuArchiveContext* context, unsigned int& count)
{
    openStream_ = archiveStream_;
    SevenZipOpenCallback callback(*this, context, openStream_);
    int const status = zuSevenZipLoadDirectory(handle_, &count, type_, &callback);
    if (status == ZuSevenZipStatus::ok)
        return 0;
    // This status covers two cases, a foreign format and a password that wasn't given. Only the
    // callback can tell them apart.
    if (status == ZuSevenZipStatus::notThisFormat)
        return callback.lacksPassword() ? ZuStatus::passwordNeeded : ZuStatus::unsupportedFormat;
    return statusOfFailure(status);
}

void SevenZipExtractArchive::listItems(ArchiveContext* context, unsigned int count)
{
    // One empty slot for each entry of the plug-in. An entry skipped below leaves its slot null,
    // so the others don't shift: if entry 1 of 3 can't be read, index 2 still finds the last item.
    items_.assign(count, nullptr);
    if (!isSevenZipArchiveWhole(handle_))
        loadStatus_ = ZuStatus::missingData;
    auto const properties = std::make_unique<_zuSevenZipFileProperties>();
    for (unsigned int i = 0; i < count; ++i) {
        if (zuSevenZipGetFileProperties(handle_, i, properties.get()) != ZuSevenZipStatus::ok)
            continue;
        std::wstring const path = sevenZipPath(handle_, i);
        // Only the last entry is left out; an item with such a path further in front is listed as
        // usual.
        if (i + 1 == count && isBootImage(path))
            continue;
        ZuPtr<SevenZipArchiveItem> const item = itemOf(handle_, i, *properties);
        item->setName(path.c_str());
        if (!rootFolder_->addItem(item, ZuAddItem::number | ZuAddItem::skipEmpty)) {
            // An entry without a place in the tree would be lost when the archive is saved.
            if (!ArchiveFolder::namesNothing(path.c_str()))
                loadStatus_ = ZuStatus::invalidTarget;
            continue;
        }
        items_[i] = item;
        // The sum is 64 bits wide and can't wrap. After the break the items listed so far stay,
        // and the remaining slots are null.
        if (hasTooManyFolders(i + 1ULL)) {
            loadStatus_ = ZuStatus::damagedDirectory;
            break;
        }
        if (context)
            throwIfCancelled(context->notifyProgress(this, item, ZU_PROGRESS_LOAD_DIRECTORY, nullptr, i, 0));
    }
}

SevenZipArchiveItem* SevenZipExtractArchive::getItemByIndex(unsigned int index)
{
    // Before the directory is loaded items_ is empty, and every index gives null.
    return index < items_.size() ? static_cast<SevenZipArchiveItem*>(items_[index]) : nullptr;
}

ZuPtr<ZuStream> SevenZipExtractArchive::extractStream(ZuArchiveContext* context, ZuArchiveItem* item,
                                                      unsigned int flags)
{
    // Without an item, only the raw flag alone is accepted, and it gives the archive itself.
    if (!item && flags == ZuExtractFlag::raw)
        return streamFor(context);
    if (!item)
        throw ZuException(ZuStatus::invalidArgument);
    if (item->getFlags() & ZuItemFlag::folder)
        return {};
    auto* const entry = interfaceOf<SevenZipArchiveItem>(item);
    if (!entry)
        throw ZuException(ZuStatus::invalidArgument);
    // Held over all attempts. The decoded item then stands in a temporary file, so the returned
    // stream can be read after the lock is gone.
    std::lock_guard const lock(singleItemMutex_);
    SevenZipPassword password(*this, context);
    for (;;) {
        // A new callback for each attempt brings a fresh result, while password lives on and knows
        // what was tried. When a remembered password is wrong, reject lets the loop run again to
        // ask the user; once the user has been asked, the item's status is thrown.
        SevenZipExtractSingleCallback callback(*this, *entry, password);
        if (int const status = zuSevenZipExtractStream(handle_, entry->getIndex(), &callback))
            throw ZuException(statusOfFailure(status));
        if (callback.getResult() == 0) {
            password.accept();
            return ExtractArchiveItemStream::create(callback.getData(), item, flags, nullptr, nullptr, nullptr);
        }
        // The password that opened one item may not be that of another.
        if (!password.reject())
            throw ZuException(callback.getResult());
    }
}

unsigned int SevenZipExtractArchive::extractArchive(ZuArchiveContext* context, ZuExtractCallback* callback,
                                                    void* userData, unsigned int)
{
    if (!callback)
        throw ZuException(ZuStatus::invalidArgument);
    // Declared outside the try block so that the handlers can still end an item that was begun.
    SevenZipExtractCallback pass(*this, context, callback, userData);
    try {
        int const status = zuSevenZipExtract(handle_, &pass);
        // When the caller's function stopped the pass, the plug-in's status is no failure, and the
        // count so far is returned.
        if (status != ZuSevenZipStatus::ok && !pass.isFinished())
            throw ZuException(statusOfFailure(status));
        pass.abandonItem(SevenZipStatus::failed);
    } catch (ZuException const& failure) {
        pass.abandonItem(failure.getStatus());
        throw;
    } catch (...) {
        pass.abandonItem(ZuStatus::foreignException);
        throw;
    }
    return pass.getCount();
}
