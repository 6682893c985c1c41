#pragma once

#include "codecs/bzip2/kept_memory.h"
#include "codecs/stepped_compress_stream.h"

#include <bzlib.h>

class BZip2CompressStream final : public SteppedCompressStream {
public:
    // The level is the size of a block in 100,000 bytes; what is no digit from 1 to 9 means 9.
    static ZuPtr<ZuCompressStream> create(ZuStream* stream, unsigned short level, unsigned int bufferSize);

    explicit BZip2CompressStream(unsigned int bufferSize);

    ZU_COMPRESS_METHOD getCompressMethodID() override { return ZU_METHOD_BZIP2; }

private:
    ~BZip2CompressStream() override { closeQuietly(); }

    void algorithmStart() override;
    void algorithmEnd() override;
    Step compress(std::span<unsigned char const>& input, std::span<unsigned char>& output, bool isLast) override;

    KeptMemory memory_;
    bz_stream record_ = {};
};
