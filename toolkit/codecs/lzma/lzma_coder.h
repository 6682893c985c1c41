// liblzma's coders behind a callback, and what ZIP puts in front of their data: a version, and the properties that the
// decoder needs.

#pragma once

#include <Brimcore/codecs/codec_library.h>

#include <lzma.h>

#include <array>
#include <span>

// What the plain functions answer.
enum class LzmaResult : std::int32_t { success = 0, refused = 2, failed = 3, noHead = 7, noMemory = 8 };

class LzmaCoder {
public:
    LzmaCoder(zu_write_func* write, void* parameter) : write_(write), parameter_(parameter) {}
    LzmaCoder(LzmaCoder const&) = delete;
    LzmaCoder& operator=(LzmaCoder const&) = delete;
    ~LzmaCoder() { lzma_end(&stream_); }

protected:
    // Uses up input, and writes what comes out of it, up to limit bytes.
    lzma_ret step(std::span<std::uint8_t const>& input, lzma_action action, std::uint64_t limit = UINT64_MAX);
    void write(std::span<std::uint8_t const> data) { write_(data.data(), data.size(), parameter_); }

    // Set up anew, it goes on with the memory that it has.
    lzma_stream stream_ = LZMA_STREAM_INIT;

private:
    zu_write_func* const write_;
    void* const parameter_;
    std::array<std::uint8_t, 32 * 1024> output_;
};

class LzmaEncoder : private LzmaCoder {
public:
    using LzmaCoder::LzmaCoder;

    // Level and option are those of zuLZMA.
    LzmaResult start(std::uint32_t level, std::uint32_t option, std::uint32_t dictionarySize);
    LzmaResult encode(std::span<std::uint8_t const> data);
    LzmaResult finish();
};

class LzmaDecoder : private LzmaCoder {
public:
    using LzmaCoder::LzmaCoder;

    // The size is all ones when only the mark tells where the data end.
    LzmaResult decode(zu_read_func* read, void* parameter, std::uint64_t size);

private:
    LzmaResult start(zu_read_func* read, void* parameter, std::uint64_t size);
};
