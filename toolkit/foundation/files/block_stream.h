// A device that moves whole blocks only.

#pragma once

#include "foundation/files/select_stream.h"

class BlockStream : public SelectStream {
public:
    static ZuPtr<BlockStream> create(int descriptor, unsigned short blockSize, unsigned short timeout, bool owns);

    BlockStream(int descriptor, unsigned short blockSize, unsigned short timeout, bool owns);
    ~BlockStream() override;

    void* getInterface(unsigned int id) override;

    unsigned int read(void* buffer, unsigned int size) override;
    // What doesn't fill a block waits for more.
    unsigned int write(void const* buffer, unsigned int size) override;
    unsigned long long seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment) override;
    // Fills the last block with zeros.
    void close() override;

private:
    unsigned int const blockSize_;
    HeldBytes held_;
    std::unique_ptr<unsigned char[]> const pending_;
    unsigned int pendingSize_ = 0;
};
