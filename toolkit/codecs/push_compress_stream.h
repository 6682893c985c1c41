// What compressors share that take their data as they are written.

#pragma once

#include "codecs/compress_stream.h"

#include <span>

class PushCompressStream : public CompressStream {
public:
    unsigned int write(void const* buffer, unsigned int size) override;
    void close() override;

protected:
    PushCompressStream() : CompressStream(true) {}

    // Ends the compressed data: nothing can be written from then on until reset.
    void finish();

    // What they can't write may be left to throwKeptFailure.
    virtual void compressData(std::span<unsigned char const> data) = 0;
    virtual void finishData() = 0;
};
