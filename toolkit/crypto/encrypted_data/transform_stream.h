// A cipher as a stream: what is written goes through it to the parent, or what is read comes through it from there.
// The last block of the data reaches the cipher as such, since that is where padding goes.

#pragma once

#include "foundation/streams/filtered_stream.h"

#include <Brimcore/crypto/data_transform.h>

class TransformStream : public FilteredStream {
public:
    // What is written when no data came at all: nothing, or the block of padding that readers of ZIP expect.
    enum class Empty { nothing, padding };

    static ZuPtr<TransformStream> create(ZuDataTransform* transform, ZuStream* stream, unsigned int bufferSize,
                                         Empty empty = Empty::nothing);

    TransformStream(ZuDataTransform* transform, ZuStream* stream, unsigned int bufferSize, Empty empty);
    ~TransformStream() override;

    unsigned int read(void* buffer, unsigned int size) override;
    // Size 0 ends the data.
    unsigned int write(void const* buffer, unsigned int size) override;
    // Ends the data that were written.
    void flush() override;
    // Only tells the position, in plain bytes.
    unsigned long long seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment) override;
    void close() override;
    bool setSize(unsigned long long) override { return false; }
    unsigned int getStat(ZuStat* stat) override;

private:
    unsigned int readChunk(unsigned char* out, unsigned int capacity);
    void writeChunk(unsigned char const* data, unsigned int size, bool final);
    void finish();

    ZuPtr<ZuDataTransform> transform_;
    // A reader holds this much back until it knows whether more follows; 0 for stream ciphers.
    unsigned int heldBlock_;
    unsigned int chunkSize_;
    ZuBuffer input_;
    ZuBuffer output_;
    // Reading: the bytes held back. Writing: those that wait for their chunk.
    unsigned int pending_ = 0;
    unsigned int outputOffset_ = 0;
    unsigned int outputAvailable_ = 0;
    bool reading_ = false;
    bool atEnd_ = false;
    Empty const empty_;
    unsigned long long position_ = 0;
};
