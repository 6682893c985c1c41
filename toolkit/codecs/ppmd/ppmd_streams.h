// ZIP method 98: two bytes with the model's parameters, and the PPMd data. Damage shows in ZIP's checksum alone.

#pragma once

#include "codecs/ppmd/model.h"
#include "codecs/whole_compress_stream.h"
#include "codecs/whole_extract_stream.h"

#include <array>
#include <memory>
#include <optional>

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
    // How many bytes went through; those read ahead don't count.
    unsigned long long getCount() const { return before_ + next_; }

private:
    bool refill();

    ZuStream& stream_;
    unsigned long long before_ = 0;
    unsigned int next_ = 0;
    unsigned int end_ = 0;
    std::array<std::uint8_t, 32768> buffer_;
};

struct StopPpmdMemory {
    void operator()(MEM_CTX* memory) const { StopSubAllocator(memory); }
};
using PpmdMemory = std::unique_ptr<MEM_CTX, StopPpmdMemory>;

class PPMdCompressStream final : public WholeCompressStream {
public:
    // The level is the model's order, from 2 to 16, and the options its memory in MB, up to 256; 0 means 16.
    static ZuPtr<ZuCompressStream> create(ZuStream* stream, unsigned short level, unsigned short options);

    void* getInterface(unsigned int id) override;
    ZU_COMPRESS_METHOD getCompressMethodID() override { return ZU_METHOD_PPMD; }

private:
    void start(unsigned long long size) override;
    void compressData(std::span<unsigned char const> data) override;
    void finishData() override;

    // Kept for the next data: until a model has been in all of it, the system hands it out page by page.
    PpmdMemory memory_;
    std::uint32_t megabytes_ = 0;
    PPM_DATA model_;
    std::optional<MyPPMDStream> compressed_;
};

class PPMdExtractStream final : public WholeExtractStream {
public:
    static ZuPtr<ZuCompressStream> create(ZuStream* stream);

    void* getInterface(unsigned int id) override;
    // The inner stream is left somewhere behind the data.
    void copyTo(ZuStream* target, unsigned long long size, unsigned long long* bytesRead,
                unsigned long long* bytesWritten) override;
    ZU_COMPRESS_METHOD getCompressMethodID() override { return ZU_METHOD_PPMD; }

private:
    unsigned int extractAll() override;
};
