// What decoders share that extract everything in one run, into the target of copyTo.

#pragma once

#include "codecs/compress_stream.h"

class WholeExtractStream : public CompressStream {
public:
    unsigned int read(void* buffer, unsigned int size) override;
    // Extracts all that is left, whatever size it is given; nothing the next time. Without a target the bytes are only
    // counted.
    void copyTo(ZuStream* target, unsigned long long size, unsigned long long* bytesRead,
                unsigned long long* bytesWritten) override;
    unsigned int getStat(ZuStat* stat) override;

protected:
    WholeExtractStream() : CompressStream(false) {}

    // Runs the codec from readCompressed to writeExtracted, and answers the status of a failure or 0.
    virtual unsigned int extractAll() = 0;
    // For codecs that write to a stream themselves; may be null.
    ZuStream* target() const { return target_; }

    // A callback as those of CompressStream.
    static std::uint32_t writeExtracted(void const* data, std::uint32_t size, void* compressStream);

private:
    ZuStream* target_ = nullptr;
};
