// The base of all streams that lie over another one, their parent, and change what passes through.

#pragma once

#include <Brimcore/foundation/stream.h>

class FilteredStream : public ZuCounted<ZuStream> {
public:
    // Without a parent the filter is closed from the start.
    explicit FilteredStream(ZuStream* parent);

    void* getInterface(unsigned int id) override;

    void flush() override { openParent().flush(); }
    unsigned long long seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment) override;
    unsigned int getSegment() override { return parent_ ? parent_->getSegment() : 0; }
    unsigned int getSegmentCount() override { return parent_ ? parent_->getSegmentCount() : 1; }
    bool isOpen() override { return parent_; }
    // Lets the parent go, which stays open for whoever made it. A filter that still has to write something does so
    // first.
    void close() override { parent_ = nullptr; }
    bool setSize(unsigned long long size) override { return openParent().setSize(size); }
    unsigned int getStat(ZuStat* stat) override { return openParent().getStat(stat); }

protected:
    // Throws 201 once the filter is closed.
    ZuStream& openParent() const;
    // Throws 202 when the parent takes less.
    void writeAll(void const* data, unsigned int size);

    ZuPtr<ZuStream> parent_;
    // Where the parent stood when the filter was made.
    unsigned long long startPosition_ = 0;
    unsigned int startSegment_ = 0;
};
