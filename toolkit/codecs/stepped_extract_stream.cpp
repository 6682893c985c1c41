/*
 * Lets a codec decode straight into the caller's memory. read offers extract the unread input and
 * the free room, and calls readMore only when extract has left room. input_ is a view into buffer_
 * that lasts from one read to the next, so bytes the codec has not used yet are not lost.
 */
#include "codecs/stepped_extract_stream.h"

#include "codecs/decoder_buffer.h"

#include <algorithm>

SteppedExtractStream::SteppedExtractStream(unsigned int bufferSize) : CompressStream(false)
{
    // Room for what a codec leaves until it has seen more.
    constexpr unsigned int smallest = 16;
    buffer_.allocate(bufferSize == 0 ? decoderBufferSize : std::max(bufferSize, smallest));
}

void SteppedExtractStream::algorithmStart()
{
    input_ = buffer_.span().first(0);
    CompressStream::algorithmStart();
}

void SteppedExtractStream::readMore()
{
    // A codec that wants more than everything has met the end too early.
    if (inputDone_)
        throw ZuException(ZuStatus::truncatedData);
    std::size_t const kept = input_.size();
    // The unused tail moves to the front first, since new data have to follow it without a gap.
    std::ranges::copy(input_, buffer_.bytes());
    CompressStream* const parameter = this;
    std::uint32_t const count = readCompressed(buffer_.bytes() + kept, buffer_.size() - kept, parameter);
    input_ = buffer_.span().first(kept + count);
}

unsigned int SteppedExtractStream::read(void* buffer, unsigned int size)
{
    requireOpen();
    if (!buffer)
        throw ZuException(ZuStatus::invalidArgument);
    throwKeptFailure();
    std::span output(static_cast<unsigned char*>(buffer), size);
    while (!output.empty() && !isOver_) {
        keepFailure([&] {
            isOver_ = extract(input_, output, inputDone_);
            if (isOver_) {
                // Input behind the end of the data does not count as read: of 500 bytes with 20
                // unused, 480 remain.
                compressBytes_ -= input_.size();
                giveBack(input_.size());
            } else if (!output.empty()) {
                readMore();
            }
        });
        throwKeptFailure();
    }
    size -= output.size();
    normalBytes_ += size;
    return size;
}
