/*
 * Explodes in steps for a caller who hands over input and takes output through a zu_stream. Init
 * builds the decoder in the stream's state, each step goes on where the last one stopped, and End
 * gives the memory back.
 */
#include "codecs/decoder_steps.h"
#include "codecs/flush_mode.h"
#include "codecs/implode/kvd_decoder.h"

#include <new>

namespace {

using Stop = KvdDecoder::Stop;

class ExplodeSteps {
public:
    std::int32_t step(zu_stream& stream, bool isInputComplete);

private:
    KvdDecoder decoder_;
    Stop stop_ = Stop::needsInput;
};

constexpr std::uint32_t stateSize = 12'604;
static_assert(sizeof(ExplodeSteps) <= stateSize);

std::int32_t ExplodeSteps::step(zu_stream& stream, bool isInputComplete)
{
    // The call that finds the bad header answers -27 or -28, and those after it -2.
    if (stop_ == Stop::badDictionary || stop_ == Stop::badLiteralMode)
        return -2;
    // Output goes out before more is decoded, so the end is told only once deliver has answered
    // true for the last of it; until then the answer is 0.
    while (deliver(decoder_, stream)) {
        if (stop_ == Stop::finished)
            return 1;
        stop_ = decode(decoder_, stream);
        if (stop_ == Stop::badDictionary)
            return -27;
        if (stop_ == Stop::badLiteralMode)
            return -28;
        // Data that were cut off end like others; who extracts them knows their size.
        if (stop_ == Stop::needsInput && deliver(decoder_, stream))
            return isInputComplete;
    }
    return 0;
}

} // namespace

std::uint32_t zuGetExplodeStreamBufferSize()
{
    return stateSize;
}

std::int32_t zuExplodeStreamInit(zu_stream* stream)
{
    if (!stream)
        return -1;
    if (!stream->zalloc || !stream->zfree)
        return -3;
    // A state that is already there is built anew in place, so the field must be null or point to
    // enough memory.
    if (!stream->state)
        stream->state = stream->zalloc(stream->opaque, 1, sizeof(ExplodeSteps));
    if (!stream->state)
        return -3;
    new (stream->state) ExplodeSteps;
    return 0;
}

std::int32_t zuExplodeStream(zu_stream* stream, std::int32_t flush)
{
    if (!stream || !stream->next_in)
        return -1;
    if (!stream->state)
        return -2;
    return static_cast<ExplodeSteps*>(stream->state)->step(*stream, flush == FlushMode::inputComplete);
}

std::int32_t zuExplodeStreamEnd(zu_stream* stream)
{
    if (stream && stream->state) {
        stream->zfree(stream->opaque, stream->state);
        stream->state = nullptr;
    }
    return 0;
}
