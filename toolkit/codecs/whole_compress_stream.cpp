/*
 * Holds back compression until the size is announced: expectData starts the codec, and before that
 * write throws. copyFrom goes the whole way, from expectData through copying the source into this
 * stream to finish.
 */
#include "codecs/whole_compress_stream.h"

void* WholeCompressStream::getInterface(unsigned int id)
{
    void* const part = partOf<ZuCompressStreamCopyFrom>(this, id);
    return part ? part : PushCompressStream::getInterface(id);
}

unsigned int WholeCompressStream::write(void const* buffer, unsigned int size)
{
    if (!running_)
        throw ZuException(ZuStatus::cannotWrite);
    return PushCompressStream::write(buffer, size);
}

void WholeCompressStream::expectData(unsigned long long size)
{
    requireOpen();
    throwKeptFailure();
    start(size);
    // Set only after start has returned, so that write stays refused if start throws.
    running_ = true;
}

void WholeCompressStream::copyFrom(ZuStream* source, unsigned long long size, unsigned long long* bytesRead,
                                   unsigned long long* bytesWritten)
{
    if (!source || !stream_)
        throw ZuException(ZuStatus::invalidArgument);
    expectData(size);
    // A failure is kept here instead of thrown, so that finish still runs.
    keepFailure([&] { zuStreamCopyTo(source, this, zuCopyAll); });
    finish();
    if (bytesRead)
        *bytesRead = normalBytes_;
    if (bytesWritten)
        *bytesWritten = compressBytes_;
}
