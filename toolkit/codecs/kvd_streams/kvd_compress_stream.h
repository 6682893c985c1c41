// Compresses with the codecs that work on a record: deflate, deflate64 and the implode of ZIP's method 10.

#pragma once

#include "codecs/kvd_streams/codec_allocator.h"
#include "codecs/stepped_compress_stream.h"

class KVDCompressStream final : public SteppedCompressStream {
public:
    // Imploding, the level is the size of the dictionary, and option 1 suits text.
    static ZuPtr<ZuCompressStream> create(ZuStream* stream, ZU_COMPRESS_METHOD method, unsigned short level,
                                          unsigned short options, unsigned int bufferSize);

    KVDCompressStream(ZU_COMPRESS_METHOD method, unsigned int bufferSize)
        : SteppedCompressStream(bufferSize), method_(method)
    {
    }

    ZU_COMPRESS_METHOD getCompressMethodID() override { return method_; }

private:
    ~KVDCompressStream() override { closeQuietly(); }

    void algorithmStart() override;
    void algorithmEnd() override;
    Step compress(std::span<unsigned char const>& input, std::span<unsigned char>& output, bool isLast) override;

    bool implodes() const { return method_ == ZU_METHOD_KVD_IMPLODE; }

    ZU_COMPRESS_METHOD const method_;
    zu_stream record_ = makeCodecRecord();
};
