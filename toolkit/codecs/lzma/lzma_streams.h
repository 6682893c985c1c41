#pragma once

#include "codecs/whole_extract_stream.h"

// LZMA looks far back, and sets itself up for the size of its input: it takes all data at once.
class LZMACompressStream final : public CompressStream, public ZuCompressStreamCopyFrom {
public:
    // An odd level compresses better, an even one faster. With option 1 the data get no end mark, so that a reader has
    // to know their size.
    static ZuPtr<ZuCompressStream> create(ZuStream* stream, unsigned short level, unsigned short options);

    LZMACompressStream() : CompressStream(true) {}

    void* getInterface(unsigned int id) override;
    unsigned int write(void const* buffer, unsigned int size) override;
    ZU_COMPRESS_METHOD getCompressMethodID() override { return ZU_METHOD_LZMA; }

    // The size is a hint: the source is read to its end.
    void copyFrom(ZuStream* source, unsigned long long size, unsigned long long* bytesRead,
                  unsigned long long* bytesWritten) override;

private:
    static std::uint32_t readSource(void* buffer, std::uint32_t size, void* compressStream);

    ZuStream* source_ = nullptr;
};

class LZMAExtractStream final : public WholeExtractStream {
public:
    // Without a size, which is all ones then, the data have to end with a mark.
    static ZuPtr<ZuCompressStream> create(ZuStream* stream, unsigned long long size);

    explicit LZMAExtractStream(unsigned long long size) : size_(size) {}

    void* getInterface(unsigned int id) override;
    ZU_COMPRESS_METHOD getCompressMethodID() override { return ZU_METHOD_LZMA; }

private:
    unsigned int extractAll() override;

    unsigned long long const size_;
};
