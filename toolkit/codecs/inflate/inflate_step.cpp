/*
 * Decodes deflate and deflate64 for callers that bring a record with their input and output
 * buffers. Init builds the decoder in memory from the record's own allocator, each step alternates
 * between delivering finished bytes and decoding more, and End gives the memory back. A step
 * answers 0 to go on, 1 at the end of the data, and a negative number on failure.
 */
#include "codecs/decoder_steps.h"
#include "codecs/flush_mode.h"
#include "codecs/inflate/inflate_decoder.h"

#include <new>

namespace {

using Stop = InflateDecoder::Stop;

class InflateSteps {
public:
    explicit InflateSteps(bool isDeflate) { decoder_.start(!isDeflate); }

    std::int32_t step(zu_stream& stream, bool isInputComplete);

private:
    std::int32_t fail(InflateDecoder::Damage damage);

    // Kept between calls: when the output fills up before a stop is dealt with, the next call
    // delivers the rest and then acts on it.
    Stop stop_ = Stop::needsInput;
    bool isOver_ = false;
    InflateDecoder decoder_;
};

std::int32_t InflateSteps::fail(InflateDecoder::Damage damage)
{
    isOver_ = true;
    // Damage::sizes (5) gives -29, for example, and Damage::code (7) gives -31.
    return -24 - static_cast<std::int32_t>(damage);
}

std::int32_t InflateSteps::step(zu_stream& stream, bool isInputComplete)
{
    while (!isOver_) {
        // The decoder may be ahead of the caller, who gets all that is good before he hears of a fault.
        if (!deliver(decoder_, stream))
            return 0;
        if (stop_ == Stop::damaged)
            return fail(decoder_.damage());
        if (stop_ == Stop::finished)
            break;
        stop_ = decode(decoder_, stream);
        if (stop_ != Stop::needsInput)
            continue;
        if (!deliver(decoder_, stream) || !isInputComplete)
            return 0;
        // The input is complete, yet the decoder wants more: data that had begun are cut off,
        // while an empty input counts as a good end.
        if (stream.total_in > 0)
            return fail(InflateDecoder::Damage::code);
        break; // no data at all
    }
    isOver_ = true;
    return 1;
}

} // namespace

std::int32_t zuInflateStreamInit(zu_stream* stream, std::uint8_t isDeflate)
{
    if (!stream)
        return -1;
    // Cleared before the checks, so that after a failed start zuInflateStreamEnd finds no state
    // and answers -1 instead of freeing a stray pointer.
    stream->msg = nullptr;
    stream->state = nullptr;
    if (!stream->zalloc || !stream->zfree)
        return -3;
    void* const memory = stream->zalloc(stream->opaque, 1, sizeof(InflateSteps));
    if (!memory)
        return -10;
    stream->state = new (memory) InflateSteps(isDeflate);
    stream->total_in = 0;
    stream->total_out = 0;
    return 0;
}

std::int32_t zuInflateStream(zu_stream* stream, std::int32_t flush)
{
    if (!stream || !stream->next_in)
        return -1;
    if (!stream->state)
        return -2;
    return static_cast<InflateSteps*>(stream->state)->step(*stream, flush == FlushMode::inputComplete);
}

std::int32_t zuInflateStreamEnd(zu_stream* stream)
{
    if (!stream || !stream->state || !stream->zfree)
        return -1;
    stream->zfree(stream->opaque, stream->state);
    stream->state = nullptr;
    return 0;
}
