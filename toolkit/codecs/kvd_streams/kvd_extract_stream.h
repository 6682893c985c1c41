// Extracts with the decoders that work on a record: deflate, deflate64 and the implode of ZIP's method 10.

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
    // Has to happen here: in the destructor of a base class record_ is already gone, and virtual
    // calls no longer reach the overrides of this class.
    ~KVDExtractStream() override { letGo(); }

    void algorithmStart() override;
    void algorithmEnd() override;
    bool extract(std::span<unsigned char const>& input, std::span<unsigned char>& output, bool isLast) override;

    bool explodes() const { return method_ == ZU_METHOD_KVD_IMPLODE; }

    // Const because explodes() picks the functions for start, step and end anew each time, and all
    // three must belong to the codec that set up record_.
    ZU_COMPRESS_METHOD const method_;
    zu_stream record_ = makeCodecRecord();
};
