// What both directions of traditional encryption have in common.

#pragma once

#include "foundation/streams/filtered_stream.h"

#include <array>

using ZipCipherKeys = std::array<std::uint32_t, 3>;

inline constexpr unsigned int zipCipherHeaderSize = 12;

class ZipCipherStream : public FilteredStream {
public:
    // Tells the position, and goes back to the start where the parent can.
    unsigned long long seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment) override;
    unsigned int getSegment() override { return 0; }
    ZuPtr<ZuStream> clone() override { return {}; }

protected:
    ZipCipherStream(ZuStream* parent, unsigned int bufferSize) : FilteredStream(parent)
    {
        buffer_.allocate(bufferSize);
    }
    ~ZipCipherStream() override;

    ZuBuffer buffer_;
    // As they are when the data begin.
    ZipCipherKeys savedKeys_;
    ZipCipherKeys keys_;
    unsigned long long count_ = 0;
};
