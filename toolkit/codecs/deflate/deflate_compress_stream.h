// Compresses what is written to it with deflate or deflate64.

#pragma once

#include "codecs/push_compress_stream.h"

class DeflateCompressStream final : public PushCompressStream {
public:
    // Levels go from 1 to 9; 0 means 5, here and in reset.
    static ZuPtr<ZuCompressStream> create(ZuStream* stream, ZU_COMPRESS_METHOD method, unsigned short level);

    explicit DeflateCompressStream(ZU_COMPRESS_METHOD method) : method_(method) {}

    void flush() override { finish(); }
    ZU_COMPRESS_METHOD getCompressMethodID() override { return method_; }

private:
    ~DeflateCompressStream() override { closeQuietly(); }

    void algorithmStart() override;
    void compressData(std::span<unsigned char const> data) override;
    void finishData() override;

    ZU_COMPRESS_METHOD const method_;
    ZuBuffer workArea_;
};
