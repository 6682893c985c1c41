// The body of a packet whose length isn't known when it is written: a chain of segments, each with its length in front.
// Only the last length may be any number.

#pragma once

#include "foundation/streams/filtered_stream.h"

class SegmentedStream : public FilteredStream {
public:
    // For reading, size is the first segment's length, which the packet's header held. For writing, all segments get
    // that length, brought down to a power of 2.
    static ZuPtr<SegmentedStream> create(ZuStream* parent, unsigned long long size, bool writing);

    SegmentedStream(ZuStream* parent, unsigned long long size, bool writing);
    ~SegmentedStream() override;

    unsigned int read(void* buffer, unsigned int size) override;
    unsigned int write(void const* buffer, unsigned int size) override;
    // Writes the last segment; nothing can follow.
    void flush() override;
    // Can only tell the position, or start anew.
    unsigned long long seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment) override;
    unsigned int getSegment() override { return 0; }
    ZuPtr<ZuStream> clone() override;
    void close() override;
    unsigned int getStat(ZuStat* stat) override;

    // Whether everything up to the end of the last segment was there, and was read.
    bool isWhole() const { return last_ && count_ == segmentEnd_; }

protected:
    // Answers the next segment's length, and 0 when there is none.
    virtual unsigned long long readNextLen();

private:
    void requireWriting() const;
    void sendSegment();

    bool const writing_;
    unsigned long long const size_;
    // How many bytes were delivered or, for writing, handed on in whole segments.
    unsigned long long count_ = 0;
    unsigned long long segmentEnd_;
    bool last_ = false;
    ZuBuffer buffer_;
    unsigned int buffered_ = 0;
};
