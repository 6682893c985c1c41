// Writes a ZIP archive from several threads. Whoever adds an item compresses it into a buffer. Finished items are
// written in the order in which they come, by whichever thread finds the output free. Entries of other archives are
// copied straight to the output by the thread that adds them, one at a time.

#pragma once

#include "archive/event_queue.h"
#include "zip/writer/zip_create_archive.h"

#include <atomic>
#include <map>
#include <mutex>
#include <thread>

class ZipCreateArchiveMT : public ZipCreateArchive {
public:
    static ZuPtr<ZipCreateArchiveMT> create() { return makeObject<ZipCreateArchiveMT>(); }

    void initialize(ZuSession* session, ZuArchiveContext* context, ZuStream* stream, ZuArchiveOptions* options,
                    unsigned int flags) override;
    ZuArchiveItem* copyItem(ZuArchiveContext* context, ZuExtractArchive* source, ZuArchiveItem* item,
                            ZuArchiveFolder* folder, ZuStat* stat, ZuItemOptions* options) override;
    ZuArchiveItem* addExistingItemAltStream(ZuArchiveContext* context, ZuExtractArchive* source,
                                            ZuArchiveItem* sourceStream, ZuArchiveItem* item, wchar_t const* name,
                                            unsigned int kind, ZuItemOptions* options, unsigned int flags) override;
    // Data that arrive bit by bit can't be written beside others: nothing is added.
    ZuArchiveItem* addItemBeginEx(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                                  ZuPtr<ZuStream>& out, ZuItemOptions* options, unsigned int addFlags) override;
    ZuArchiveItem* addItemEnd(ZuArchiveContext*, bool) override { return nullptr; }
    unsigned int abort(ZuArchiveContext* context) override;
    // Throws the status that has kept an item from being written.
    ZuPtr<ZuExtractArchive> save(ZuArchiveContext* context) override;

protected:
    std::unique_lock<std::recursive_mutex> lockShared() override { return std::unique_lock(sharedMutex_); }
    void itemFailed(ZipCreateItemData& data, unsigned int status) override;
    void rollbackItem(ZipCreateItemData& data) override;
    void requireOutput() override;
    Output chooseOutput(ZipCreateItemData const&) const override { return Output::buffered; }
    ZuPtr<CompressStream>& cachedCodec() override;

    // threaded_writer_output.cpp
    void openBuffer(ZipCreateItemData& data) override;
    void writeItem(ZipCreateItemData& data) override;
    void withOutput(ZipCreateItemData& data, std::function<void()> const& write) override;

private:
    using BufferPool = CZuEventQueue<ZuPtr<ZuStream>, false>;
    class BufferLoan;

    // threaded_writer_output.cpp
    void fillPool();
    void writeFinishedItems();
    void writeFinished(ZipCreateItemData& data);
    // The first failure stays.
    void fail(unsigned int status);

    // Held by whoever copies an entry: all may come from one archive, which has one place to read at.
    std::mutex copyMutex_;
    std::recursive_mutex sharedMutex_;
    // Held by whoever writes to the output.
    std::mutex outputMutex_;
    BufferPool buffers_;
    CZuEventQueue<ZuPtr<ZipCreateItemData>, true> finishedItems_;
    std::mutex codecsMutex_;
    std::map<std::thread::id, ZuPtr<CompressStream>> codecs_;
    std::atomic<unsigned int> status_ = 0;
    bool aborted_ = false;
    unsigned int abortResult_ = 0;
};
