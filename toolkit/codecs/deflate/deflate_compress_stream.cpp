/*
 * Fits the work area functions to a push stream: starting resets the encoder in workArea_, data
 * are passed on as they come, and finishing flushes it. An answer other than 0 becomes a
 * ZuException.
 */
#include "codecs/deflate/deflate_compress_stream.h"

#include <Brimcore/codecs/codec_library.h>

ZuPtr<ZuCompressStream> DeflateCompressStream::create(ZuStream* stream, ZU_COMPRESS_METHOD method, unsigned short level)
{
    if (!stream || (method != ZU_METHOD_DEFLATE && method != ZU_METHOD_DEFLATE64))
        throw ZuException(ZuStatus::invalidArgument);
    ZuPtr<DeflateCompressStream> const result = makeObject<DeflateCompressStream>(method);
    result->reset(stream, level, 0);
    return result;
}

void DeflateCompressStream::algorithmStart()
{
    std::uint32_t const size = zuGetBufferSize(method_);
    if (workArea_.size() != size)
        workArea_.allocate(size);
    // The callback gets this back as a plain void pointer, so it has to be converted to the base
    // class before that, not after.
    CompressStream* const parameter = this;
    if (zudeflate_reset(writeCompressed, workArea_, parameter, usableLevel(), method_ == ZU_METHOD_DEFLATE) != 0)
        throw ZuException(ZuStatus::codecNotStarted);
    CompressStream::algorithmStart();
}

void DeflateCompressStream::compressData(std::span<unsigned char const> data)
{
    if (zudeflate_write(workArea_, data.data(), data.size()) != 0)
        throw ZuException(ZuStatus::codecFailed);
}

void DeflateCompressStream::finishData()
{
    if (zudeflate_flush(workArea_) != 0)
        throw ZuException(ZuStatus::codecNotFinished);
}
