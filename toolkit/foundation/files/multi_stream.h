// The base of streams over an archive that is cut into several files. It goes from one to the next; what the files are
// called, and where they lie, is the derived class's business.

#pragma once

#include <Brimcore/archive/split_archive_listener.h>
#include <Brimcore/foundation/multi_stream.h>

#include <map>

class MultiStream : public ZuCounted<ZuMultiStream, ZuSpecifyContext> {
public:
    enum Flag : unsigned short {
        writing = 0x01,
        // There may be more segments than are known.
        openEnd = 0x20,
        // Reads and writes stay in the segment in which they began.
        oneSegment = 0x40,
        exclusive = 0x80,
    };

    void* getInterface(unsigned int id) override;

    unsigned int read(void* buffer, unsigned int size) override;
    unsigned int write(void const* buffer, unsigned int size) override;
    void flush() override;
    // Positions count from the start of their segment.
    unsigned long long seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment) override;
    unsigned int getSegment() override { return currentSegment_; }
    unsigned int getSegmentCount() override { return segmentCount_; }
    bool isOpen() override { return current_; }
    void close() override;
    bool setSize(unsigned long long size) override;
    unsigned int getStat(ZuStat* stat) override;
    bool reserve(unsigned int size, unsigned int flags) override;

    unsigned long long getSegmentSize() const override { return segmentSize_; }
    void setSegmentCount(unsigned int count) override { segmentCount_ = count; }
    wchar_t const* getStreamName() const override { return streamName_; }
    wchar_t const* getSegmentName(unsigned int segment) const override;
    void setSegmentName(unsigned int segment, wchar_t const* name) override;
    void clearSegmentNames() override { segmentNames_.clear(); }

    void specifyContext(ZuArchiveContext* context) override;
    virtual unsigned short getFlags() const { return flags_; }

    // While this lives, reads end with the segment. Without a stream it does nothing.
    class StayInSegment {
    public:
        explicit StayInSegment(MultiStream* stream)
            : stream_(stream), stayedBefore_(stream && (stream->flags_ & oneSegment))
        {
            if (stream_)
                stream_->flags_ |= oneSegment;
        }
        ~StayInSegment()
        {
            if (stream_ && !stayedBefore_)
                stream_->flags_ &= ~oneSegment;
        }
        StayInSegment(StayInSegment const&) = delete;
        StayInSegment& operator=(StayInSegment const&) = delete;

    private:
        MultiStream* const stream_;
        bool const stayedBefore_;
    };

    ZuSplitArchiveListener* getListener() const { return listener_; }
    void setListener(ZuSplitArchiveListener* listener);

protected:
    static constexpr unsigned int noSegment = ~0U;

    // The file whose name these parts make, for reading; empty when it can't be opened.
    ZuPtr<ZuStream> openFile(wchar_t const* folder, wchar_t const* name, wchar_t const* extension);
    // Goes on with this stream as the current segment. An openSegment that finds one ends with this.
    void setCurrent(ZuStream* stream, unsigned int segment);

    ZuPtr<ZuStream> current_;
    unsigned int currentSegment_ = 0;
    unsigned long long segmentSize_ = ~0ULL;
    unsigned int segmentCount_ = 1;
    ZuString streamName_;
    // The path of the last file that openFile tried.
    ZuString fileName_;
    unsigned short flags_ = 0;
    ZuPtr<ZuSplitArchiveListener> listener_;

private:
    std::map<unsigned int, ZuString> segmentNames_;
};
