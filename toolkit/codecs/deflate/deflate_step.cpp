/*
 * Offers the encoder through a stream structure that the caller steps. Init places the encoder's
 * state in memory from the caller's zalloc, each step works on it, and End gives it back through
 * zfree.
 */
#include "codecs/deflate/deflate_encoder.h"
#include "codecs/encoder_interfaces.h"
#include "codecs/flush_mode.h"

#include <new>

namespace {

using DeflateSteps = EncoderSteps<DeflateEncoder>;

} // namespace

std::int32_t zuDeflateStreamInit(zu_stream* stream, std::uint32_t level, std::int8_t isDeflate)
{
    if (!stream)
        return -1;
    if (!stream->zalloc || !stream->zfree)
        return -3;
    stream->state = stream->zalloc(stream->opaque, 1, sizeof(DeflateSteps));
    if (!stream->state)
        return -3;
    new (stream->state) DeflateSteps(level, isDeflate ? DeflateMethod::deflate : DeflateMethod::deflate64);
    return 0;
}

std::int32_t zuDeflateStream(zu_stream* stream, std::int32_t flush)
{
    if (!stream || !stream->next_in)
        return -1;
    if (!stream->state)
        return -2;
    return static_cast<DeflateSteps*>(stream->state)->step(*stream, flush == FlushMode::inputComplete);
}

std::int32_t zuDeflateStreamEnd(zu_stream* stream)
{
    if (!stream)
        return -1;
    if (stream->state)
        stream->zfree(stream->opaque, stream->state);
    // A second End then frees nothing, and a later step answers -2 instead of using freed memory.
    stream->state = nullptr;
    return 0;
}
