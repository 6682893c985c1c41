// The codecs as plain functions. Buffer codecs pull and push their data through two callbacks and keep all their state
// in a work area of the caller's; stream codecs work on a record of input and output pointers. Codecs that run side by
// side need nothing but a work area or a record each.

#pragma once

#include <Brimcore/export.h>

#include <cstdint>

// Delivers up to size bytes; 0 says that the input has ended.
typedef std::uint32_t zu_read_func(void* buffer, std::uint32_t size, void* parameter);

// Has to take all the bytes: what it returns is not looked at. A failure is kept by the caller's side until the codec
// is done, because no exception may pass through a codec.
typedef std::uint32_t zu_write_func(void const* data, std::uint32_t size, void* parameter);

struct zu_stream {
    std::uint8_t const* next_in;
    std::uint32_t avail_in;
    std::uint64_t total_in;
    std::uint8_t* next_out;
    std::uint32_t avail_out;
    std::uint64_t total_out;
    char const* msg;
    void* state;
    void* (*zalloc)(void* opaque, std::uint32_t items, std::uint32_t size);
    void (*zfree)(void* opaque, void* block);
    void* opaque;
};

// The work area that a buffer codec needs: ZIP's method number for a compressor, 0x8000 more for a decompressor.
BRIMCORE_FUNCTION std::uint32_t zuGetBufferSize(std::int32_t id);
