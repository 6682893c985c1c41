// A block of memory as a stream. It never grows: writing stops at its end, and seeking stays inside.

#pragma once

#include <Brimcore/foundation/stream.h>

class MemoryStream : public ZuCounted<ZuStream> {
public:
    // Over the caller's block, or without one over a block of its own.
    static ZuPtr<MemoryStream> create(unsigned char* block, unsigned int size);

    MemoryStream(unsigned char* block, unsigned int size);

    void* getInterface(unsigned int id) override;

    unsigned int read(void* buffer, unsigned int size) override;
    unsigned int write(void const* buffer, unsigned int size) override;
    void flush() override {}
    unsigned long long seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment) override;
    bool isOpen() override { return true; }
    void close() override {}
    // Moves to the new end and clears what lies behind it; the block keeps its size.
    bool setSize(unsigned long long size) override;
    unsigned int getStat(ZuStat* stat) override;

private:
    ZuBuffer owned_;
    unsigned char* block_;
    unsigned int size_;
    unsigned int position_ = 0;
};
