// Gathers small reads and writes, so that the parent sees whole buffers.

#pragma once

#include "foundation/streams/filtered_stream.h"

#include <span>

class BufferedStream : public FilteredStream {
public:
    static ZuPtr<BufferedStream> create(ZuStream* parent, unsigned int size);

    BufferedStream(ZuStream* parent, unsigned int size) : FilteredStream(parent) { initialize(size); }

    // Starts empty with a buffer of this size.
    void initialize(unsigned int size);

    void* getInterface(unsigned int id) override;

    // Short only at the end of the data.
    unsigned int read(void* buffer, unsigned int size) override;
    // After reading, seek first: the parent stands behind the bytes that were read ahead, and writing goes on there.
    unsigned int write(void const* buffer, unsigned int size) override;
    // Hands pending bytes to the parent, which isn't flushed itself.
    void flush() override;
    unsigned long long seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment) override;
    void close() override;
    // Closes the stream without writing what is pending.
    void letGo() { FilteredStream::close(); }
    bool setSize(unsigned long long size) override;
    unsigned int getStat(ZuStat* stat) override;

    // What comes next, without taking it: at least so many bytes, or all that is left. The buffer must have the room.
    std::span<unsigned char const> lookAhead(unsigned int least);
    // Takes bytes that lookAhead has shown.
    void skip(unsigned int size) { current_ += size; }

protected:
    ~BufferedStream() override;

private:
    void writePending();
    unsigned int unread() const { return writing_ ? 0 : end_ - current_; }
    void dropUnread() { current_ = end_ = 0; }

    ZuBuffer buffer_;
    // Reading: the next byte, and the end of what the parent gave. Writing: the end of the pending bytes, and of the
    // buffer.
    unsigned int current_ = 0;
    unsigned int end_ = 0;
    bool writing_ = false;
};
