/*
 * Drives either the explode or the inflate decoder through one record, chosen by the method given
 * to create(). The record is set up in algorithmStart(), carries the decoder's state from one
 * extract() to the next, and is released in algorithmEnd(). Failures of the codec leave as
 * exceptions, not as results.
 */
#include "codecs/kvd_streams/kvd_extract_stream.h"

#include "codecs/flush_mode.h"
#include "codecs/record_step.h"

ZuPtr<ZuCompressStream> KVDExtractStream::create(ZuStream* stream, ZU_COMPRESS_METHOD method, unsigned int bufferSize)
{
    if (!stream || (method != ZU_METHOD_DEFLATE && method != ZU_METHOD_DEFLATE64 && method != ZU_METHOD_KVD_IMPLODE))
        throw ZuException(ZuStatus::invalidArgument);
    ZuPtr<KVDExtractStream> const result = makeObject<KVDExtractStream>(method, bufferSize);
    result->reset(stream, noLevel, 0);
    return result;
}

void KVDExtractStream::algorithmStart()
{
    std::int32_t const result =
        explodes() ? zuExplodeStreamInit(&record_) : zuInflateStreamInit(&record_, method_ == ZU_METHOD_DEFLATE);
    if (result != 0)
        throw ZuException(ZuStatus::codecNotStarted);
    SteppedExtractStream::algorithmStart();
}

void KVDExtractStream::algorithmEnd()
{
    explodes() ? zuExplodeStreamEnd(&record_) : zuInflateStreamEnd(&record_);
    SteppedExtractStream::algorithmEnd();
}

bool KVDExtractStream::extract(std::span<unsigned char const>& input, std::span<unsigned char>& output, bool isLast)
{
    auto* const codec = explodes() ? zuExplodeStream : zuInflateStream;
    std::int32_t const result = stepOnRecord(record_, input, output, [&] {
        return codec(&record_, isLast ? FlushMode::inputComplete : FlushMode::moreFollows);
    });
    if (result < 0)
        throw ZuException(ZuStatus::codecFailed);
    // True once the codec has met the end of its data; 0 gives false, which asks for another call
    // with more input or more room.
    return result == 1;
}
