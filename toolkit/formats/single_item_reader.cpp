/*
 * Reads archives that hold a single item, with the format's details left to newItem, readItem and
 * newDecoder. Loading reads the head and puts the item into the tree; extractStream sets the
 * archive to the item's data and puts a decoder on it. A pass through the whole archive reads the
 * head anew and then uses extractStream. A sequential archive can't go back, so there the data
 * must be fetched right after readItem.
 */
#include "formats/single_item_reader.h"

#include "archive/extract/extraction_pass.h"
#include "archive/progress_stream.h"
#include "foundation/streams/extract_item_stream.h"

bool SingleItemReader::loadDirectory(ZuArchiveContext* context)
{
    ArchiveContext* const own = ownContext(context);
    auto const end = [&](ZuArchiveItem* item, unsigned int status) {
        if (own)
            own->notifyProgressEnd(this, item, ZU_PROGRESS_LOAD_DIRECTORY, nullptr, status);
    };
    try {
        if (own)
            throwIfCancelled(own->notifyProgressBegin(this, nullptr, ZU_PROGRESS_LOAD_DIRECTORY, nullptr, 1));
        ZuPtr<BaseArchiveItem> const item = newItem();
        unsigned int const status = readItem(&*archiveStream_, *item);
        // An archive of another format leaves the tree empty and gives false, not an exception.
        if (status == 0)
            rootFolder_->addItem(item, 0);
        if (own)
            throwIfCancelled(own->notifyProgress(this, item, ZU_PROGRESS_LOAD_DIRECTORY, nullptr, 1, 1));
        end(item, status != 0 ? status : loadStatus_);
        return status == 0;
    } catch (ZuException const& failure) {
        end(nullptr, failure.getStatus());
        throw;
    } catch (...) {
        end(nullptr, ZuStatus::foreignException);
        throw;
    }
}

ZuPtr<ZuStream> SingleItemReader::extractStream(ZuArchiveContext* context, ZuArchiveItem* item, unsigned int flags)
{
    ZuPtr<ZuStream> const archive = streamFor(context);
    if (!item && flags == ZuExtractFlag::raw)
        return archive;
    if (!item)
        throw ZuException(ZuStatus::invalidArgument);
    if (!archive)
        throw ZuException(ZuStatus::missingObject);
    // A sequential archive already stands at the data, where readItem left it.
    if (!(archiveFlags_ & ZuArchiveFlag::sequential))
        archive->seek(item->getStreamOffset(0), ZU_SEEK_BEGIN);
    if (flags & ZuExtractFlag::raw)
        return ExtractArchiveItemStream::create(archive, item, flags, nullptr, nullptr, nullptr);
    // Without a packed size there is no total to measure progress against.
    if (!ownContext(context) || item->getCompressSize() == 0)
        return ExtractArchiveItemStream::create(newDecoder(archive), item, flags, nullptr, nullptr, nullptr);
    ZuPtr<ProgressStream> const progress = ProgressStream::create(context, this);
    // Progress lies below the decoder and so counts packed bytes, matching the total given here.
    progress->reset(archive, item, ZU_PROGRESS_EXTRACT_DATA, item->getCompressSize(), nullptr);
    return ExtractArchiveItemStream::create(newDecoder(progress), item, flags, nullptr, nullptr, progress);
}

unsigned int SingleItemReader::extractArchive(ZuArchiveContext* context, ZuExtractCallback* callback, void* userData,
                                              unsigned int flags)
{
    if (!callback)
        throw ZuException(ZuStatus::invalidArgument);
    ZuPtr<ZuStream> const archive = streamFor(context);
    if (!archive)
        throw ZuException(ZuStatus::missingObject);
    bool const sequential = archiveFlags_ & ZuArchiveFlag::sequential;
    // An earlier load or extraction may have moved the stream, and readItem expects the start.
    if (!sequential)
        archive->seek(0, ZU_SEEK_BEGIN);
    ZuPtr<BaseArchiveItem> const item = newItem();
    if (unsigned int const status = readItem(archive, *item))
        throw ZuException(status);

    ZuPtr<ZuStream> target;
    ExtractionPass pass{context, callback, userData};
    // An answer other than 0 to the offer leaves the item out, and the count stays 0. Such an
    // answer to the beginning skips the data but is passed on with the end.
    if (pass.ask(item, ExtractionPass::offered, target, 0) == 0) {
        unsigned int result = pass.ask(item, ExtractionPass::begins, target, 0);
        if (result == 0) {
            try {
                extractVerify(context, item,
                              extractStream(context, item, (flags & ~ZuExtractFlag::raw) | extractDecoded), target);
                // Reached only when the data came through whole. A ZuException leaves the count at
                // 0 and goes to the caller's function as the result, instead of being thrown.
                pass.count = 1;
            } catch (ZuException const& failure) {
                result = failure.getStatus();
            }
        }
        pass.ask(item, ExtractionPass::ended, target, result);
    }
    // Whoever writes into a pipe wants to get rid of the rest.
    if (sequential)
        zuStreamCopyTo(archive, nullptr, zuCopyAll);
    return pass.count;
}
