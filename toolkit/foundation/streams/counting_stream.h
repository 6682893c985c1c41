// For outputs that can't be gone back in, like the inside of a codec, whose own position is that of its compressed
// bytes. After a write that failed nobody knows where the output stands, so nothing may follow.

#pragma once

#include "foundation/streams/filtered_stream.h"

#include <utility>

class CountingStream : public FilteredStream {
public:
    using FilteredStream::FilteredStream;

    unsigned int write(void const* buffer, unsigned int size) override
    {
        if (std::exchange(isBroken_, true))
            throw ZuException(ZuStatus::writingFailed);
        writeAll(buffer, size);
        isBroken_ = false;
        count_ += size;
        return size;
    }
    // Codecs and packets end with it. Whoever writes one of the things in them can't know that.
    void flush() override { openParent(); }
    unsigned int read(void*, unsigned int) override { throw ZuException(ZuStatus::cannotRead); }
    unsigned long long seek(long long offset, ZU_SEEK_DIR origin, unsigned int) override
    {
        if (offset != 0 || origin != ZU_SEEK_CURRENT)
            throw ZuException(ZuStatus::cannotSeek);
        return count_;
    }

private:
    unsigned long long count_ = 0;
    bool isBroken_ = false;
};
