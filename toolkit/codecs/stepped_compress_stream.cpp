#include "codecs/stepped_compress_stream.h"

SteppedCompressStream::SteppedCompressStream(unsigned int bufferSize) : CompressStream(true)
{
    constexpr unsigned int usualSize = 32 * 1024;
    buffer_.allocate(bufferSize == 0 ? usualSize : bufferSize);
}

SteppedCompressStream::Step SteppedCompressStream::compressPiece(std::span<unsigned char const>& input, bool isLast)
{
    std::span<unsigned char> room(buffer_.bytes(), buffer_.size());
    Step const step = compress(input, room, isLast);
    CompressStream* const parameter = this;
    if (room.size() < buffer_.size())
        writeCompressed(buffer_, buffer_.size() - room.size(), parameter);
    if (step == Step::failed)
        keepFailure([&] { throw ZuException(isLast ? ZuStatus::codecNotFinished : ZuStatus::codecFailed); });
    throwKeptFailure();
    return step;
}

unsigned int SteppedCompressStream::write(void const* buffer, unsigned int size)
{
    requireOpen();
    if (!buffer)
        throw ZuException(ZuStatus::invalidArgument);
    throwKeptFailure();
    if (!running_)
        throw ZuException(ZuStatus::wrongState);
    std::span input(static_cast<unsigned char const*>(buffer), size);
    while (!input.empty())
        compressPiece(input, false);
    normalBytes_ += size;
    return size;
}

void SteppedCompressStream::flush()
{
    requireOpen();
    throwKeptFailure();
}

void SteppedCompressStream::finish()
{
    throwKeptFailure();
    // Some codecs want a valid pointer even where nothing is left to read.
    std::span<unsigned char const> none(buffer_.bytes(), 0);
    while (compressPiece(none, true) != Step::complete)
        ;
}

void SteppedCompressStream::close()
{
    try {
        if (running_)
            finish();
    } catch (...) {
        letGo();
        throw;
    }
    letGo();
}
