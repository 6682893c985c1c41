#include "zip/writer/threaded_writer.h"

ZipCreateArchiveMT::~ZipCreateArchiveMT()
{
    fail(ZuStatus::cancelled);
    joinOutput();
}

void ZipCreateArchiveMT::initialize(ZuSession* session, ZuArchiveContext* context, ZuStream* stream,
                                    ZuArchiveOptions* options, unsigned int flags)
{
    ZipCreateArchive::initialize(session, context, stream, options, flags | ZuArchiveFlag::threaded);
    startOutput();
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
    // The caller may never come to save: what failed on the output's thread ends the archive here, as it would have in
    // this one.
    abort(nullptr);
    throw ZuException(status);
}

ZuArchiveItem* ZipCreateArchiveMT::insertItem(ZipArchiveItem* source, ZuStat* stat, ZuArchiveFolder* folder,
                                              ZuItemOptions* options, unsigned int addFlags, ZipCreateItemData& data)
{
    std::lock_guard const lock(writerMutex_);
    return ZipCreateArchive::insertItem(source, stat, folder, options, addFlags, data);
}

void ZipCreateArchiveMT::countItem(ZipCreateItemData& data)
{
    std::lock_guard const lock(writerMutex_);
    ZipCreateArchive::countItem(data);
}

void ZipCreateArchiveMT::rollbackItem(ZipCreateItemData& data)
{
    if (data.handedOver) {
        abort(data.context);
        return;
    }
    std::lock_guard const lock(writerMutex_);
    ZipCreateArchive::rollbackItem(data);
}

void ZipCreateArchiveMT::setEncryptMethod(ZuItemOptions* options, ZipCreateItemData& data)
{
    // The first item asks for the password, the others find it.
    std::lock_guard const lock(writerMutex_);
    ZipCreateArchive::setEncryptMethod(options, data);
}

ZuPtr<CompressStream>& ZipCreateArchiveMT::cachedCodec()
{
    std::lock_guard const lock(writerMutex_);
    return codecs_[std::this_thread::get_id()];
}

unsigned int ZipCreateArchiveMT::abort(ZuArchiveContext* context)
{
    fail(ZuStatus::cancelled);
    std::lock_guard const end(endMutex_);
    if (!aborted_) {
        output_.join();
        std::lock_guard const lock(outputMutex_);
        aborted_ = true;
        abortResult_ = ZipCreateArchive::abort(context);
    }
    return abortResult_;
}

ZuPtr<ZuExtractArchive> ZipCreateArchiveMT::save(ZuArchiveContext* context)
{
    outputQueue_.finish();
    joinOutput();
    if (unsigned int const status = status_) {
        abort(context);
        throw ZuException(status);
    }
    return ZipCreateArchive::save(context);
}
