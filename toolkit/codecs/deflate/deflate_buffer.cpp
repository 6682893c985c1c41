/*
 * Runs a DeflateEncoder inside memory that the caller provides. A reset builds the encoder there,
 * writes feed it, and a flush ends the data; zudeflate does all three in one call, pulling its
 * input from a read callback. No pointer to the encoder is kept: each call works out its place
 * from workArea again, so the area must stay where it was at the reset.
 */
#include "codecs/deflate/deflate_encoder.h"
#include "codecs/encoder_interfaces.h"

#include <new>

namespace {

constexpr std::uint32_t workAreaSize = 506'028;

// Work areas may begin anywhere.
constexpr std::size_t alignment = alignof(DeflateEncoder);
static_assert(sizeof(DeflateEncoder) + alignment - 1 <= workAreaSize);

void* encoderPlace(void* workArea)
{
    // Rounds up to the alignment: with 8, address 0x1003 becomes 0x100A and then 0x1008.
    return reinterpret_cast<void*>((reinterpret_cast<std::uintptr_t>(workArea) + alignment - 1) & ~(alignment - 1));
}

DeflateEncoder& encoderIn(void* workArea)
{
    return *std::launder(static_cast<DeflateEncoder*>(encoderPlace(workArea)));
}

} // namespace

std::uint32_t zuGetDeflateBufferSize()
{
    return workAreaSize;
}

std::int32_t zudeflate(zu_read_func* read, zu_write_func* write, void* workArea, void* parameter, std::uint32_t level,
                       std::int32_t isDeflate)
{
    zudeflate_reset(write, workArea, parameter, level, isDeflate);
    compressAll(encoderIn(workArea), read, parameter);
    return zudeflate_flush(workArea);
}

std::int32_t zudeflate_reset(zu_write_func* write, void* workArea, void* parameter, std::uint32_t level,
                             std::int32_t isDeflate)
{
    // An encoder left from an earlier run is overwritten without its destructor being called.
    new (encoderPlace(workArea))
        DeflateEncoder(level, isDeflate ? DeflateMethod::deflate : DeflateMethod::deflate64, write, parameter);
    return 0;
}

std::int32_t zudeflate_write(void* workArea, void const* data, std::uint32_t size)
{
    compress(encoderIn(workArea), {static_cast<std::uint8_t const*>(data), size});
    return 0;
}

std::int32_t zudeflate_flush(void* workArea)
{
    finish(encoderIn(workArea));
    return 0;
}
