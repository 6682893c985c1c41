// Extracts deflate and deflate64 data from its inner stream.

#pragma once

#include "codecs/whole_extract_stream.h"

class DeflateExtractStream final : public WholeExtractStream {
public:
    // copyTo normally extracts everything at once, whatever size it is given. With usesRead it goes through read and
    // keeps to the size; so it does once read was called.
    static ZuPtr<ZuCompressStream> create(ZuStream* stream, ZU_COMPRESS_METHOD method, bool usesRead);

    DeflateExtractStream(ZU_COMPRESS_METHOD method, bool usesRead) : method_(method), usesRead_(usesRead) {}

    // At the end of the data, an inner stream that can seek stands right behind them.
    unsigned int read(void* buffer, unsigned int size) override;
    void copyTo(ZuStream* target, unsigned long long size, unsigned long long* bytesRead,
                unsigned long long* bytesWritten) override;
    unsigned int getStat(ZuStat* stat) override;
    ZU_COMPRESS_METHOD getCompressMethodID() override { return method_; }

private:
    void algorithmStart() override;
    unsigned int extractAll() override;

    bool isDeflate() const { return method_ == ZU_METHOD_DEFLATE; }
    void giveBackUnused();

    ZU_COMPRESS_METHOD const method_;
    bool usesRead_;
    bool gaveBack_ = false;
    ZuBuffer workArea_;
};
