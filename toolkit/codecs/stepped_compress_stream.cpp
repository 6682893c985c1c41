/*
 * Drives a codec through one output buffer. Each step lets compress fill the buffer, passes on
 * what was filled, and only then reports a failure. compressData repeats the step until the input
 * is used up, finishData until the codec answers complete.
 */
#include "codecs/stepped_compress_stream.h"

SteppedCompressStream::SteppedCompressStream(unsigned int bufferSize)
{
    constexpr unsigned int usualSize = 32 * 1024;
    buffer_.allocate(bufferSize == 0 ? usualSize : bufferSize);
}

SteppedCompressStream::Step SteppedCompressStream::compressPiece(std::span<unsigned char const>& input, bool isLast)
{
    std::span<unsigned char> room(buffer_.bytes(), buffer_.size());
    Step const step = compress(input, room, isLast);
    CompressStream* const parameter = this;
    // compress shortens room from the front, so what is missing was filled: of 32768 bytes with
    // 30000 left, the first 2768 are written.
    if (room.size() < buffer_.size())
        writeCompressed(buffer_, buffer_.size() - room.size(), parameter);
    if (step == Step::failed)
        keepFailure([&] { throw ZuException(isLast ? ZuStatus::codecNotFinished : ZuStatus::codecFailed); });
    throwKeptFailure();
    return step;
}

void SteppedCompressStream::compressData(std::span<unsigned char const> data)
{
    while (!data.empty())
        compressPiece(data, false);
}

void SteppedCompressStream::finishData()
{
    // Some codecs want a valid pointer even where nothing is left to read.
    std::span<unsigned char const> none(buffer_.bytes(), 0);
    while (compressPiece(none, true) != Step::complete)
        ;
}

void SteppedCompressStream::flush()
{
    requireOpen();
    throwKeptFailure();
}
