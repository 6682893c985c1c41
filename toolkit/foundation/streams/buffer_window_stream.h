// Lets a reader step back on a source that can't seek, such as a pipe: the last bytes that were read stay at hand.

#pragma once

#include "foundation/streams/filtered_stream.h"

#include <span>

class BufferWindowStream : public FilteredStream {
public:
    static ZuPtr<BufferWindowStream> create(ZuStream* parent, unsigned int size);

    BufferWindowStream(ZuStream* parent, unsigned int size) : FilteredStream(parent) { initialize(size); }

    // Starts anew with a window of this size, counting the position from 0.
    void initialize(unsigned int size);

    unsigned int read(void* buffer, unsigned int size) override;
    unsigned int write(void const* buffer, unsigned int size) override;
    // Back by what the window holds, forward by reading. Going to the end reads all that is left.
    unsigned long long seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment) override;
    void close() override;
    unsigned int getStat(ZuStat* stat) override;

private:
    void keep(std::span<unsigned char const> fresh);

    // Twice as large as the window, which wanders through it: so old bytes are moved once in a while, not at each read.
    ZuBuffer buffer_;
    unsigned int size_ = 0;
    unsigned int next_ = 0;
    unsigned int end_ = 0;
    unsigned long long parentCount_ = 0;
};
