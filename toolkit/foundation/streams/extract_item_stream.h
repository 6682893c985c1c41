// The data of one archive item, as readers hand it out. It keeps the streams alive that the data come through, and
// tells the framework how the extraction was asked for.

#pragma once

#include <Brimcore/archive/items/archive_item.h>
#include <Brimcore/foundation/stream.h>

class ExtractArchiveItemStream : public ZuCounted<ZuStream> {
public:
    // Every stream may be null. The item is borrowed: it must outlive the stream.
    static ZuPtr<ExtractArchiveItemStream> create(ZuStream* stream, ZuArchiveItem* item, unsigned int flags,
                                                  ZuStream* firstHeld, ZuStream* secondHeld, ZuStream* progress);

    ExtractArchiveItemStream(ZuStream* stream, ZuArchiveItem* item, unsigned int flags, ZuStream* firstHeld,
                             ZuStream* secondHeld, ZuStream* progress)
        : stream_(stream), item_(item), flags_(flags), firstHeld_(firstHeld), secondHeld_(secondHeld),
          progress_(progress)
    {
    }

    // What neither this stream nor the data stream knows is asked of the item.
    void* getInterface(unsigned int id) override;

    unsigned int getExtractFlags() const { return flags_; }
    ZuArchiveItem* getItem() const { return item_; }
    ZuStream* getFirstHeldStream() const { return firstHeld_; }
    ZuStream* getSecondHeldStream() const { return secondHeld_; }
    ZuStream* getProgressStream() const { return progress_; }

    unsigned int read(void* buffer, unsigned int size) override { return stream_->read(buffer, size); }
    unsigned int write(void const* buffer, unsigned int size) override { return stream_->write(buffer, size); }
    void flush() override { stream_->flush(); }
    unsigned long long seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment) override
    {
        return stream_->seek(offset, origin, segment);
    }
    unsigned long long tell() override { return stream_->tell(); }
    unsigned int getSegment() override { return stream_->getSegment(); }
    unsigned int getSegmentCount() override { return stream_->getSegmentCount(); }
    bool isOpen() override { return stream_ && stream_->isOpen(); }
    void close() override
    {
        if (stream_)
            stream_->close();
    }
    bool setSize(unsigned long long size) override { return stream_->setSize(size); }
    // The name is that of the archive's file, and doesn't count as known: these data have no file of their own.
    unsigned int getStat(ZuStat* stat) override
    {
        unsigned int const state = stream_->getStat(stat);
        if (stat)
            stat->setUsageMask(0, ZuStatField::name);
        return state;
    }
    bool reserve(unsigned int size, unsigned int flags) override { return stream_->reserve(size, flags); }
    void copyTo(ZuStream* target, unsigned long long size, unsigned long long* bytesRead,
                unsigned long long* bytesWritten) override
    {
        stream_->copyTo(target, size, bytesRead, bytesWritten);
    }

private:
    ZuPtr<ZuStream> stream_;
    ZuArchiveItem* item_;
    unsigned int flags_;
    ZuPtr<ZuStream> firstHeld_;
    ZuPtr<ZuStream> secondHeld_;
    ZuPtr<ZuStream> progress_;
};
