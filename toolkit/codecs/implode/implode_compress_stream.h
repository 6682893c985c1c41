// Compresses what is written to it for ZIP's method 10.

#pragma once

#include "codecs/push_compress_stream.h"

class KVDImplodeCompressStream final : public PushCompressStream {
public:
    // The level is the size of the dictionary: 1024, 2048 or 4096 bytes.
    static ZuPtr<ZuCompressStream> create(ZuStream* stream, unsigned short level, bool isText);

    ZU_COMPRESS_METHOD getCompressMethodID() override { return ZU_METHOD_KVD_IMPLODE; }

private:
    ~KVDImplodeCompressStream() override { closeQuietly(); }

    void algorithmStart() override;
    void compressData(std::span<unsigned char const> data) override;
    void finishData() override;

    ZuBuffer workArea_;
};
