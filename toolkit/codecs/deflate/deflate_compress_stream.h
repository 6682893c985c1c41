// Compresses what is written to it with deflate or deflate64.

#pragma once

#include "codecs/compress_stream.h"

class DeflateCompressStream final : public CompressStream {
public:
    // Levels go from 1 to 9; 0 means 5, here and in reset.
    static ZuPtr<ZuCompressStream> create(ZuStream* stream, ZU_COMPRESS_METHOD method, unsigned short level);

    explicit DeflateCompressStream(ZU_COMPRESS_METHOD method) : CompressStream(true), method_(method) {}

    unsigned int write(void const* buffer, unsigned int size) override;
    // Ends the compressed data: nothing can be written from then on until reset.
    void flush() override;
    void close() override;
    ZU_COMPRESS_METHOD getCompressMethodID() override { return method_; }

private:
    ~DeflateCompressStream() override { closeQuietly(); }

    void algorithmStart() override;

    ZU_COMPRESS_METHOD const method_;
    ZuBuffer workArea_;
};
