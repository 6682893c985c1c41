/*
 * Implodes between callbacks, with the encoder built in memory that the caller provides. zuimplode
 * does it all in one call; otherwise zuimplode_reset comes first, then any number of
 * zuimplode_write, and zuimplode_flush ends the data. The later calls find the encoder through the
 * work area alone.
 */
#include "codecs/encoder_interfaces.h"
#include "codecs/implode/kvd_encoder.h"

#include <new>

namespace {

constexpr std::uint32_t workAreaSize = 36'330;
static_assert(sizeof(KvdEncoder) <= workAreaSize);

KvdEncoder& encoderIn(void* workArea)
{
    return *std::launder(static_cast<KvdEncoder*>(workArea));
}

} // namespace

std::uint32_t zuGetImplodeBufferSize()
{
    return workAreaSize;
}

std::int32_t zuimplode(zu_read_func* read, zu_write_func* write, void* workArea, void* parameter,
                       std::uint32_t literalMode, std::uint32_t dictionarySize)
{
    if (std::int32_t const fault = zuimplode_reset(write, workArea, parameter, literalMode, dictionarySize))
        return fault;
    compressAll(encoderIn(workArea), read, parameter);
    return zuimplode_flush(workArea);
}

std::int32_t zuimplode_reset(zu_write_func* write, void* workArea, void* parameter, std::uint32_t literalMode,
                             std::uint32_t dictionarySize)
{
    // Only 1024, 2048 and 4096 are taken: 2048 is 64 << 5 and so gives 5. As this is checked
    // first, the answer is 1 even when the literal mode is wrong too.
    auto const dictionaryBits = kvd::dictionaryBitsOf(dictionarySize);
    if (!dictionaryBits)
        return 1;
    if (literalMode > 1)
        return 2;
    new (workArea) KvdEncoder(literalMode, *dictionaryBits, write, parameter);
    return 0;
}

std::int32_t zuimplode_write(void* workArea, void const* data, std::uint32_t size)
{
    compress(encoderIn(workArea), {static_cast<std::uint8_t const*>(data), size});
    return 0;
}

std::int32_t zuimplode_flush(void* workArea)
{
    finish(encoderIn(workArea));
    return 0;
}
