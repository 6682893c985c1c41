// Turns WavPack data, ZIP's method 97, back into the audio file that they were made from: its header, the samples, and
// whatever followed them.

#pragma once

#include "codecs/compress_stream.h"

#include <wavpack/wavpack.h>

#include <memory>
#include <span>
#include <vector>

class WavPackExtractStream final : public CompressStream {
public:
    // Empty without a stream. The length is that of the audio file.
    static ZuPtr<WavPackExtractStream> create(ZuStream* stream, unsigned long long length);

    explicit WavPackExtractStream(unsigned long long length) : CompressStream(false), length_(length) {}

    void* getInterface(unsigned int id) override;
    unsigned int read(void* buffer, unsigned int size) override;
    // Goes on where the last call stopped.
    void copyTo(ZuStream* target, unsigned long long size, unsigned long long* bytesRead,
                unsigned long long* bytesWritten) override;
    unsigned int getStat(ZuStat* stat) override;
    ZU_COMPRESS_METHOD getCompressMethodID() override { return ZU_METHOD_WAVPACK; }

private:
    struct CloseDecoder {
        void operator()(WavpackContext* decoder) const { WavpackCloseFile(decoder); }
    };

    static WavpackStreamReader reader;

    void algorithmStart() override;

    void open();
    // Each makes the next bytes pending; false when there are none.
    bool produce();
    bool takeWrapper();
    bool takeSamples();
    // Chunks of sound files begin at even places. WavPack leaves out the bytes that fill up the samples.
    bool addPadding();
    std::int32_t readBytes(void* data, std::int32_t size);

    unsigned long long const length_;
    std::unique_ptr<WavpackContext, CloseDecoder> decoder_;
    unsigned int channels_ = 0;
    unsigned int sampleSize_ = 0;
    unsigned long long sampleBytes_ = 0;
    bool samplesDone_ = false;
    std::vector<std::int32_t> samples_;
    std::vector<std::uint8_t> output_;
    std::span<std::uint8_t const> pending_;
    int pushedBack_ = -1;
};
