/*
 * Hands written data straight to compressData, and throws a failure that was kept on the way both
 * before new work and right after it.
 */
#include "codecs/push_compress_stream.h"

unsigned int PushCompressStream::write(void const* buffer, unsigned int size)
{
    requireOpen();
    if (!buffer)
        throw ZuException(ZuStatus::invalidArgument);
    throwKeptFailure();
    if (!running_)
        throw ZuException(ZuStatus::wrongState);
    compressData({static_cast<unsigned char const*>(buffer), size});
    throwKeptFailure();
    // Reached only when no failure was kept, so a failed write adds nothing.
    normalBytes_ += size;
    return size;
}

void PushCompressStream::finish()
{
    if (!stream_)
        return;
    throwKeptFailure();
    if (!running_)
        return;
    finishData();
    throwKeptFailure();
    algorithmEnd();
}

void PushCompressStream::close()
{
    try {
        finish();
    } catch (...) {
        letGo();
        throw;
    }
    letGo();
}
