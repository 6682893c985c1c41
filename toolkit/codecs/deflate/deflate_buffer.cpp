#include "codecs/deflate/deflate_encoder.h"

#include <algorithm>
#include <new>

namespace {

constexpr std::uint32_t workAreaSize = 506'028;

// Work areas may begin anywhere.
constexpr std::size_t alignment = alignof(DeflateEncoder);
static_assert(sizeof(DeflateEncoder) + alignment - 1 <= workAreaSize);

void* encoderPlace(void* workArea)
{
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
    DeflateEncoder& encoder = encoderIn(workArea);
    // A short answer isn't the end yet: pipes and sockets deliver what they have.
    while (std::uint32_t const count = read(encoder.room().data(), encoder.room().size(), parameter)) {
        encoder.addInput(count);
        if (encoder.room().empty())
            while (encoder.compress()) {
            }
    }
    return zudeflate_flush(workArea);
}

std::int32_t zudeflate_reset(zu_write_func* write, void* workArea, void* parameter, std::uint32_t level,
                             std::int32_t isDeflate)
{
    new (encoderPlace(workArea))
        DeflateEncoder(level, isDeflate ? DeflateMethod::deflate : DeflateMethod::deflate64, write, parameter);
    return 0;
}

std::int32_t zudeflate_write(void* workArea, void const* data, std::uint32_t size)
{
    DeflateEncoder& encoder = encoderIn(workArea);
    for (std::span rest(static_cast<std::uint8_t const*>(data), size); !rest.empty();) {
        std::size_t const count = std::min(rest.size(), encoder.room().size());
        std::copy_n(rest.data(), count, encoder.room().data());
        encoder.addInput(count);
        rest = rest.subspan(count);
        if (encoder.room().empty())
            while (encoder.compress()) {
            }
    }
    return 0;
}

std::int32_t zudeflate_flush(void* workArea)
{
    DeflateEncoder& encoder = encoderIn(workArea);
    while (encoder.finish()) {
    }
    encoder.output().handOverRest();
    return 0;
}
