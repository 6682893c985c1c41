#include "formats/tar/tar_extract_archive.h"

#include "archive/factory/tar_check_sum.h"
#include "archive/tree/archive_folder_item.h"
#include "codecs/compress_stream.h"
#include "foundation/files/file_stream.h"
#include "foundation/streams/extract_item_stream.h"
#include "foundation/streams/sub_stream.h"

#include <Brimcore/codecs/compress_stream.h>

#include <algorithm>
#include <array>

namespace {

constexpr wchar_t const* temporaryCopyName = L"tar-temp-extract-stream";

bool canSeek(ZuStream* stream)
{
    return stream->getStat(nullptr) & ZuStreamState::canSeek;
}

bool isTarStatus(unsigned int status)
{
    return status >= TarStatus::unreadableCheckSum && status <= TarStatus::missingData;
}

// With which status the codec has failed, or 0. Where a header can't be read, it may be to blame, and tells that
// further on.
unsigned int codecFailure(ZuStream* archive, unsigned int status)
try {
    if (!isTarStatus(status))
        return status;
    zuStreamCopyTo(archive, nullptr, zuCopyAll);
    return 0;
} catch (ZuException const& failure) {
    return failure.getStatus();
}

ZuArchiveItem* itemAt(ArchiveRootFolder& tree, wchar_t const* path)
{
    Links links;
    return zuFindLinkedItem(links, &tree, path);
}

} // namespace

void* TarExtractArchive::getInterface(unsigned int id)
{
    void* const part = partOf<TarExtractArchive>(this, id);
    return part ? part : ExtractArchive::getInterface(id);
}

ZU_ARCHIVE_TYPE TarExtractArchive::getArchiveType()
{
    auto* const codec = interfaceOf<ZuCompressStream>(static_cast<ZuStream*>(archiveStream_));
    switch (codec ? codec->getCompressMethodID() : ZU_METHOD_STORE) {
    case ZU_METHOD_DEFLATE:
        return ZU_ARCHIVE_TAR_GZIP;
    case ZU_METHOD_BZIP2:
        return ZU_ARCHIVE_TAR_BZIP2;
    default:
        return ZU_ARCHIVE_TAR;
    }
}

void TarExtractArchive::initialize(ZuSession* session, ZuArchiveOptions* archiveOptions, ZuItemOptions* itemOptions,
                                   ZuStream* stream, ArchiveRootFolder* rootFolder)
{
    ExtractArchive::initialize(session, archiveOptions, itemOptions, stream, rootFolder);
    if (!stream)
        return;
    // The writer's tree isn't loaded again.
    establishLink(~0U);
    fileCount_ = itemCount(ZuItemFlag::file, true);
}

struct TarExtractArchive::Loading {
    ArchiveContext* context;
    unsigned long long count = 0;
    unsigned int linkCount = 0;
    // An entry that has no place in the tree would be lost when the archive is saved.
    unsigned int status = 0;
    // Whoever only reads the files misses nothing. Saved again, the archive may have lost something.
    bool mayHoldMore = false;
    // Where the last good header ends.
    unsigned long long headersEnd = 0;
};

bool TarExtractArchive::loadDirectory(ZuArchiveContext* context)
{
    Loading loading{ownContext(context)};
    if (!archiveStream_)
        throw ZuException(ZuStatus::missingObject);
    if (!canSeek(archiveStream_))
        archiveFlags_ |= ZuArchiveFlag::solid;
    auto const end = [&](unsigned int status) {
        if (loading.context)
            loading.context->notifyProgressEnd(this, nullptr, ZU_PROGRESS_LOAD_DIRECTORY, nullptr, status);
    };
    try {
        if (loading.context)
            throwIfCancelled(
                loading.context->notifyProgressBegin(this, nullptr, ZU_PROGRESS_LOAD_DIRECTORY, nullptr, 0));
        loadItems(loading);
    } catch (ZuException const& failure) {
        loading.status = failure.getStatus();
        if (loading.status == ZuStatus::cancelled) {
            end(loading.status);
            throw;
        }
        bool const solid = archiveFlags_ & ZuArchiveFlag::solid;
        if (unsigned int const damage = solid ? codecFailure(archiveStream_, loading.status) : 0) {
            soundEnd_ = soundSize(loading, damage);
            loading.status = damage;
        }
    } catch (...) {
        end(ZuStatus::foreignException);
        throw;
    }
    // What stands in front of the damage can be had, with its links.
    establishLink(loading.linkCount);
    fileCount_ = itemCount(ZuItemFlag::file, true);
    loadStatus_ = loading.status == 0 && loading.mayHoldMore ? +ZuStatus::invalidTarget : loading.status;
    end(loading.status);
    return true;
}

void TarExtractArchive::loadItems(Loading& loading)
{
    unsigned long long dataEnd = 0;
    for (;;) {
        ZuPtr<TarArchiveItem> const item = TarArchiveItem::create();
        std::string archiveHeaders;
        bool const isEntry = item->readHeader(archiveStream_, &archiveHeaders);
        if (!archiveHeaders.empty()) {
            textSize_ += archiveHeaders.size();
            rootFolder_->getHeaders().push_back({dataEnd, std::move(archiveHeaders)});
        }
        if (!isEntry)
            break;
        dataEnd = item->getStreamOffset(0) + TarArchiveItem::paddedSize(item->getSize());
        ZuArchiveItem* const entry = addToTree(item);
        if (item->isAccessList())
            loading.mayHoldMore = true;
        else if (!entry && !ArchiveFolder::namesNothing(item->getName()))
            loading.status = ZuStatus::invalidTarget;
        if (entry) {
            ++loading.count;
            if (entry->getFlags() & ZuItemFlag::link)
                ++loading.linkCount;
            if (loading.context)
                throwIfCancelled(loading.context->notifyProgress(this, entry, ZU_PROGRESS_LOAD_DIRECTORY, nullptr,
                                                                 loading.count, 0));
        }
        loading.headersEnd = item->getStreamOffset(0);
        skipData(*item);
    }
    lookBehindEnd(loading);
    // Only at its end a codec can say whether all was well.
    bool const solid = archiveFlags_ & ZuArchiveFlag::solid;
    if (solid)
        zuStreamCopyTo(archiveStream_, nullptr, zuCopyAll);
    unsigned long long const archiveEnd = solid ? archiveStream_->tell() : archiveStream_->seek(0, ZU_SEEK_END);
    if (archiveEnd < dataEnd)
        loading.status = TarStatus::missingData;
}

void TarExtractArchive::skipData(TarArchiveItem& item)
{
    unsigned long long const size = item.getSize();
    unsigned long long const padded = TarArchiveItem::paddedSize(size);
    if (!(archiveFlags_ & ZuArchiveFlag::solid)) {
        if (size != 0)
            archiveStream_->seek(padded, ZU_SEEK_CURRENT);
        return;
    }
    // One after the other: a file is whole without its padding.
    zuStreamCopyTo(archiveStream_, nullptr, size);
    zuStreamCopyTo(archiveStream_, nullptr, padded - size);
}

// Zeros end an archive wherever they stand, also where archives were joined or a header was wiped out. The entries
// behind them aren't listed, so they would be lost when the archive is saved.
void TarExtractArchive::lookBehindEnd(Loading& loading)
{
    // Behind a small archive on a large device lies all that was there before.
    constexpr unsigned int farthest = 16 << 20;

    std::array<unsigned char, 64 * tarBlockSize> buffer;
    bool hasData = false;
    for (unsigned int looked = 0; looked < farthest; looked += buffer.size()) {
        unsigned int const size = readFully(archiveStream_, buffer.data(), buffer.size());
        for (unsigned int at = 0; at + tarBlockSize <= size; at += tarBlockSize) {
            if (isTarHeader(TarBlock(buffer.data() + at, tarBlockSize))) {
                loading.status = ZuStatus::invalidTarget;
                return;
            }
        }
        if (size < buffer.size())
            return;
        hasData = hasData || std::ranges::any_of(buffer, [](unsigned char byte) { return byte != 0; });
    }
    // It may be a long file whose header is gone, with others behind it.
    loading.mayHoldMore |= hasData;
}

ZuArchiveItem* TarExtractArchive::addToTree(TarArchiveItem* item)
{
    if (item->isAccessList())
        return nullptr;
    countMemory(*item);
    // Whoever appends to an archive adds the folder once more each time. What is said last counts.
    if (item->getFlags() & ZuItemFlag::folder) {
        auto* const known = interfaceOf<ArchiveFolderItem>(
            rootFolder_->findItem(item->getName(), ZuItemFlag::folder | ZuItemFlag::noLinks));
        if (known && known->getRealItem()) {
            item->setName(known->getName());
            known->setRealItem(item);
            return known;
        }
    }
    if (item->isLink() == ZU_LINK_HARD)
        leadToNewestFile(*item);
    ZuString const path = item->getName();
    ZuArchiveItem* const entry = rootFolder_->addItem(item, ZuAddItem::number | ZuAddItem::skipEmpty);
    bool const renamed = entry && (entry->getFlags() & ZuItemFlag::renamed);
    ZuArchiveItem* const older = renamed ? itemAt(*rootFolder_, path) : nullptr;
    if (older && !(entry->getFlags() & ZuItemFlag::folder))
        newestFiles_[older] = entry;
    return entry;
}

// A link knows its file by the name, which the tree has given to an older one.
void TarExtractArchive::leadToNewestFile(TarArchiveItem& link)
{
    ZuString path;
    link.getLinkInfo(path);
    auto const newest = newestFiles_.empty() ? newestFiles_.end() : newestFiles_.find(itemAt(*rootFolder_, path));
    if (newest == newestFiles_.end())
        return;
    newest->second->getFullName(path, nullptr, true);
    link.setLinkName(path);
}

// A codec makes next to nothing of long texts and of data. So the headers are the measure: no two of them are alike.
void TarExtractArchive::countMemory(TarArchiveItem const& item)
{
    constexpr unsigned long long anyArchive = 128 << 20;
    constexpr unsigned int usualTexts = 4096;

    ++headerCount_;
    textSize_ += item.textSize();
    if (textSize_ > anyArchive + headerCount_ * usualTexts || hasTooManyFolders(headerCount_))
        throw ZuException(TarStatus::unreadableHeader);
}

unsigned long long TarExtractArchive::soundSize(Loading const& loading, unsigned int damage)
{
    // In front of a cut, all that came. Where a header was wrong before, there is more than a cut.
    if (loading.status == ZuStatus::truncatedData)
        return archiveStream_->tell();
    // BZip2 tells damage block by block: all is right in front of the damaged one, and any byte of that may be wrong.
    auto* const codec = interfaceOf<CompressStream>(static_cast<ZuStream*>(archiveStream_));
    if (auto const checked = codec ? codec->getCheckedBytes() : std::nullopt)
        return *checked;
    // A codec that couldn't go on would have spoilt the headers behind the damage. Where only a sum at the end is
    // wrong, any file may be.
    return damage == ZuStatus::wrongCheckValue ? 0 : loading.headersEnd;
}

unsigned int TarExtractArchive::codecDamageOf(TarArchiveItem& item) const
{
    bool const isDoubtful = soundEnd_ && item.getSize() != 0 && item.getStreamOffset(0) + item.getSize() > *soundEnd_;
    return isDoubtful ? loadStatus_ : 0;
}

ZuPtr<ZuStream> TarExtractArchive::extractStream(ZuArchiveContext* context, ZuArchiveItem* item, unsigned int flags)
{
    // An archive with fewer files isn't worth a copy: each is had sooner by reading up to it.
    constexpr unsigned long long worthCopy = 6;

    ZuPtr<ZuStream> stream = streamFor(context);
    if (!item) {
        if (flags != ZuExtractFlag::raw)
            throw ZuException(ZuStatus::invalidArgument);
        return stream;
    }
    if (item->getFlags() & ZuItemFlag::folder)
        return {};
    auto* const entry = interfaceOf<TarArchiveItem>(item);
    if (!entry)
        throw ZuException(ZuStatus::invalidArgument);
    if (entry->isPartial())
        throw ZuException(ZuStatus::notImplemented);
    if (!stream)
        throw ZuException(ZuStatus::missingObject);
    unsigned long long const offset = entry->getStreamOffset(0);
    bool const solid = archiveFlags_ & ZuArchiveFlag::solid;
    if (unsigned int const damage = codecDamageOf(*entry))
        throw ZuException(damage);
    bool const inCopy = solid && mayCopy_ && fileCount_ >= worthCopy;
    if (inCopy)
        stream = temporaryCopy(context, stream);
    if (solid && !inCopy) {
        stream->seek(0, ZU_SEEK_BEGIN);
        zuStreamCopyTo(stream, nullptr, offset);
    } else {
        stream->seek(offset, ZU_SEEK_BEGIN);
    }
    return ExtractArchiveItemStream::create(SubStream::create(stream, entry->getSize()), entry, flags, nullptr, nullptr,
                                            nullptr);
}

ZuPtr<ZuStream> TarExtractArchive::temporaryCopy(ZuArchiveContext* context, ZuStream* archive)
{
    ArchiveContext* const own = ownContext(context);
    ZuPtr<ZuObject> const kept = own ? own->getArchiveObject(this, temporaryCopyName) : ZuPtr<ZuObject>(temporaryCopy_);
    if (auto* const copy = interfaceOf<ZuStream>(static_cast<ZuObject*>(kept)))
        return copy;
    ZuPtr<ZuStream> const copy = FileStream::createTemp(archiveOptions_->getTempPath(), nullptr, ZuFileFlag::temporary);
    archive->seek(0, ZU_SEEK_BEGIN);
    archive->copyTo(copy, soundEnd_.value_or(zuCopyAll), nullptr, nullptr);
    // A copy that finds no room isn't kept: there may be some the next time.
    copy->flush();
    if (own)
        own->setArchiveObject(this, temporaryCopyName, copy);
    else
        temporaryCopy_ = copy;
    return copy;
}

unsigned long long TarExtractArchive::extractVerify(ZuArchiveContext*, ZuArchiveItem* item, ZuStream* source,
                                                    ZuStream* target)
{
    if (!item)
        throw ZuException(ZuStatus::invalidArgument);
    auto* const itemStream = interfaceOf<ExtractArchiveItemStream>(source);
    ZuPtr<ZuStream> const out = prepareExtractTarget(target, itemStream ? itemStream->getExtractFlags() : 0);
    unsigned long long read = 0;
    unsigned long long written = 0;
    if (source)
        source->copyTo(out, item->getSize(), &read, &written);
    if (out)
        out->close();
    // A folder has no stream; whatever GNU's incremental archives say of its contents is nobody's data.
    if (source && read < item->getSize())
        throw ZuException(TarStatus::missingData);
    return written;
}
