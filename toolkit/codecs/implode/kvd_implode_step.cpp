/*
 * Implodes in steps for a caller who hands over input and takes output through a zu_stream. Wrong
 * settings don't make zuImplodeStreamInit fail: a bad literal mode is remembered in isUsable, and
 * zuImplodeStream then answers 2.
 */
#include "codecs/encoder_interfaces.h"
#include "codecs/implode/kvd_encoder.h"

#include <new>

namespace {

struct ImplodeSteps {
    EncoderSteps<KvdEncoder> steps;
    bool isUsable;
};

constexpr std::uint32_t stateSize = 36'326;
static_assert(sizeof(ImplodeSteps) <= stateSize);

} // namespace

std::uint32_t zuGetImplodeStreamBufferSize()
{
    return stateSize;
}

std::int32_t zuImplodeStreamInit(zu_stream* stream, std::uint32_t literalMode, std::uint32_t dictionarySize)
{
    if (!stream)
        return -1;
    if (!stream->zalloc || !stream->zfree)
        return -3;
    if (!stream->state)
        stream->state = stream->zalloc(stream->opaque, 1, sizeof(ImplodeSteps));
    if (!stream->state)
        return -3;
    // A size that the format can't name falls back to the smallest dictionary: 3000 gives 4, which
    // stands for 1024 bytes.
    unsigned const dictionaryBits = kvd::dictionaryBitsOf(dictionarySize).value_or(kvd::smallestDictionaryBits);
    new (stream->state) ImplodeSteps{EncoderSteps<KvdEncoder>(literalMode == 1, dictionaryBits), literalMode <= 1};
    return 0;
}

std::int32_t zuImplodeStream(zu_stream* stream, std::int32_t flush)
{
    if (!stream || !stream->next_in)
        return -1;
    if (!stream->state)
        return -2;
    auto& [steps, isUsable] = *static_cast<ImplodeSteps*>(stream->state);
    return isUsable ? steps.step(*stream, flush != 0) : 2;
}

std::int32_t zuImplodeStreamEnd(zu_stream* stream)
{
    // The state goes to zfree even when the caller had put it there before zuImplodeStreamInit.
    // Clearing it makes a second call do nothing.
    if (stream && stream->state) {
        stream->zfree(stream->opaque, stream->state);
        stream->state = nullptr;
    }
    return 0;
}
