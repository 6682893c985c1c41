#include "zip/writer/threaded_writer.h"

#include "archive/item_failure.h"

void ZipCreateArchiveMT::initialize(ZuSession* session, ZuArchiveContext* context, ZuStream* stream,
                                    ZuArchiveOptions* options, unsigned int flags)
{
    ZipCreateArchive::initialize(session, context, stream, options, flags | ZuArchiveFlag::threaded);
    fillPool();
}

ZuArchiveItem* ZipCreateArchiveMT::copyItem(ZuArchiveContext* context, ZuExtractArchive* source, ZuArchiveItem* item,
                                            ZuArchiveFolder* folder, ZuStat* stat, ZuItemOptions* options)
{
    std::lock_guard const lock(copyMutex_);
    return ZipCreateArchive::copyItem(context, source, item, folder, stat, options);
}

ZuArchiveItem* ZipCreateArchiveMT::addExistingItemAltStream(ZuArchiveContext* context, ZuExtractArchive* source,
                                                            ZuArchiveItem* sourceStream, ZuArchiveItem* item,
                                                            wchar_t const* name, unsigned int kind,
                                                            ZuItemOptions* options, unsigned int flags)
{
    std::lock_guard const lock(copyMutex_);
    return ZipCreateArchive::addExistingItemAltStream(context, source, sourceStream, item, name, kind, options, flags);
}

ZuArchiveItem* ZipCreateArchiveMT::addItemBeginEx(ZuArchiveContext*, ZuStat&, ZuArchiveFolder*, ZuPtr<ZuStream>& out,
                                                  ZuItemOptions*, unsigned int)
{
    out = nullptr;
    return nullptr;
}

void ZipCreateArchiveMT::requireOutput()
{
    unsigned int const status = status_;
    if (status == 0)
        return;
    // The caller may never come to save: what failed while another thread wrote this one's items ends the archive here.
    abort(nullptr);
    throw ZuException(status);
}

void ZipCreateArchiveMT::itemFailed(ZipCreateItemData& data, unsigned int status)
{
    // The other threads fail with the archive. They are to say why.
    if (!canArchiveGoOn(status) || data.handedOver)
        fail(status);
    ZipCreateArchive::itemFailed(data, status);
}

void ZipCreateArchiveMT::rollbackItem(ZipCreateItemData& data)
{
    if (data.handedOver) {
        abort(data.context);
        return;
    }
    auto const lock = lockShared();
    ZipCreateArchive::rollbackItem(data);
}

ZuPtr<CompressStream>& ZipCreateArchiveMT::cachedCodec()
{
    std::lock_guard const lock(codecsMutex_);
    return codecs_[std::this_thread::get_id()];
}

unsigned int ZipCreateArchiveMT::abort(ZuArchiveContext* context)
{
    fail(ZuStatus::cancelled);
    std::lock_guard const output(outputMutex_);
    // Whoever puts a path together comes by the stream, too: the archive at the top of the tree answers for it.
    auto const shared = lockShared();
    if (!std::exchange(aborted_, true))
        abortResult_ = ZipCreateArchive::abort(context);
    return abortResult_;
}

ZuPtr<ZuExtractArchive> ZipCreateArchiveMT::save(ZuArchiveContext* context)
{
    if (unsigned int const status = status_) {
        abort(context);
        throw ZuException(status);
    }
    {
        // The codecs go before the directory is written: some hold hundreds of megabytes.
        std::lock_guard const lock(codecsMutex_);
        codecs_.clear();
    }
    return ZipCreateArchive::save(context);
}
