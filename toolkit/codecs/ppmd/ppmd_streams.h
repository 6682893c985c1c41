// ZIP method 98: two bytes with the model's parameters, and the PPMd data. The model wants all data in one go, so these
// streams have only copyFrom and copyTo. Damage shows in ZIP's checksum alone.

#pragma once

#include "codecs/compress_stream.h"

#include <Brimcore/codecs/codec_library.h>

#include <array>

// A stream for the coder, which wants single bytes: serves either get and read, or put.
class MyPPMDStream final : public PPMDStream {
public:
    explicit MyPPMDStream(ZuStream& stream) : stream_(stream) {}

    std::int32_t get() override
    {
        if (next_ == end_ && !refill())
            return -1;
        return buffer_[next_++];
    }
    void put(std::int32_t byte) override
    {
        if (next_ == buffer_.size())
            flush();
        buffer_[next_++] = static_cast<std::uint8_t>(byte);
    }
    std::int32_t read(void* buffer, std::int32_t size) override;

    // Hands over what was put.
    void flush();
    // Of the bytes that went through; those read ahead don't count.
    unsigned long long getCount() const { return before_ + next_; }

private:
    bool refill();

    ZuStream& stream_;
    unsigned long long before_ = 0;
    unsigned int next_ = 0;
    unsigned int end_ = 0;
    std::array<std::uint8_t, 32768> buffer_;
};

class PPMdCompressStream final : public CompressStream, public ZuCompressStreamCopyFrom {
public:
    // The level is the model's order, from 2 to 16, and the options its memory in MB, up to 256; 0 means 16.
    static ZuPtr<ZuCompressStream> create(ZuStream* stream, unsigned short level, unsigned short options);

    PPMdCompressStream() : CompressStream(true) {}

    void* getInterface(unsigned int id) override;
    unsigned int write(void const* buffer, unsigned int size) override;
    // Compresses all of the source, whatever size it is given.
    void copyFrom(ZuStream* source, unsigned long long size, unsigned long long* bytesRead,
                  unsigned long long* bytesWritten) override;
    ZU_COMPRESS_METHOD getCompressMethodID() override { return ZU_METHOD_PPMD; }
};

class PPMdExtractStream final : public CompressStream {
public:
    static ZuPtr<ZuCompressStream> create(ZuStream* stream);

    PPMdExtractStream() : CompressStream(false) {}

    void* getInterface(unsigned int id) override;
    unsigned int read(void* buffer, unsigned int size) override;
    // Extracts everything, whatever size it is given. The inner stream is left somewhere behind the data.
    void copyTo(ZuStream* target, unsigned long long size, unsigned long long* bytesRead,
                unsigned long long* bytesWritten) override;
    unsigned int getStat(ZuStat* stat) override;
    ZU_COMPRESS_METHOD getCompressMethodID() override { return ZU_METHOD_PPMD; }
};
