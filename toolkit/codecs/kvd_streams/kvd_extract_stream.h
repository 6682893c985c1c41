// Extracts with the decoders that work on a record: deflate and deflate64.

#pragma once

#include "codecs/kvd_streams/codec_allocator.h"
#include "codecs/stepped_extract_stream.h"

class KVDExtractStream final : public SteppedExtractStream {
public:
    static ZuPtr<ZuCompressStream> create(ZuStream* stream, ZU_COMPRESS_METHOD method, unsigned int bufferSize);

    KVDExtractStream(ZU_COMPRESS_METHOD method, unsigned int bufferSize)
        : SteppedExtractStream(bufferSize), method_(method)
    {
    }

    ZU_COMPRESS_METHOD getCompressMethodID() override { return method_; }

private:
    ~KVDExtractStream() override { letGo(); }

    void algorithmStart() override;
    void algorithmEnd() override;
    bool extract(std::span<unsigned char const>& input, std::span<unsigned char>& output, bool isLast) override;

    ZU_COMPRESS_METHOD const method_;
    zu_stream record_ = makeCodecRecord();
};
