#pragma once

#include "codecs/stepped_extract_stream.h"

#include <bzlib.h>

// Data may consist of several bzip2 streams, as tools make them that compress on all processors: they are read as one.
class BZip2ExtractStream final : public SteppedExtractStream {
public:
    static ZuPtr<ZuCompressStream> create(ZuStream* stream, unsigned int bufferSize);

    explicit BZip2ExtractStream(unsigned int bufferSize) : SteppedExtractStream(bufferSize) {}

    ZU_COMPRESS_METHOD getCompressMethodID() override { return ZU_METHOD_BZIP2; }
    // Of a damaged block, any byte may be wrong.
    std::optional<unsigned long long> getCheckedBytes() override { return isOver_ ? normalBytes_ : checkedBytes_; }

private:
    ~BZip2ExtractStream() override { letGo(); }

    void algorithmStart() override;
    void algorithmEnd() override;
    bool extract(std::span<unsigned char const>& input, std::span<unsigned char>& output, bool isLast) override;

    void startDecoder();

    bz_stream record_ = {};
    bool isBetweenStreams_ = false;
    unsigned long long extractedBytes_ = 0;
    unsigned long long checkedBytes_ = 0;
};
