/*
 * Passes data through a transform in chunks, in either direction. Reading fills input_ from the
 * parent and transforms it into output_ or straight into the caller's buffer; writing gathers
 * plain bytes in input_ and sends the transformed chunks to the parent. Both directions share
 * input_ and pending_, so a stream is used for one of them only. A writer has to end its data with
 * flush, close or a write of size 0, since only then does the last chunk go out as final.
 */
#include "crypto/encrypted_data/transform_stream.h"

#include "foundation/streams/caller_buffer.h"

#include <algorithm>
#include <cstring>

namespace {

unsigned int blockSize(unsigned int size)
{
    // A block size of 0 counts as 1, which keeps the modulo in the constructor from dividing by
    // zero.
    return std::max(size, 1U);
}

} // namespace

ZuPtr<TransformStream> TransformStream::create(ZuDataTransform* transform, ZuStream* stream, unsigned int bufferSize,
                                               Empty empty)
{
    if (!transform || !stream || bufferSize == 0)
        throw ZuException(ZuStatus::invalidArgument);
    return makeObject<TransformStream>(transform, stream, bufferSize, empty);
}

TransformStream::TransformStream(ZuDataTransform* transform, ZuStream* stream, unsigned int bufferSize, Empty empty)
    : FilteredStream(stream), transform_(transform), empty_(empty)
{
    unsigned int const block = blockSize(transform->inputBlockSize());
    heldBlock_ = block > 1 ? block : 0;
    // Whole blocks only, and at least one: with blocks of 16, a buffer size of 1000 gives chunks
    // of 992, and 10 gives 16.
    chunkSize_ = std::max(bufferSize - bufferSize % block, block);
    input_.allocate(chunkSize_ + heldBlock_);
    // The cipher may add what it held before, and a block of padding.
    output_.allocate(chunkSize_ + heldBlock_ + 2 * blockSize(transform->outputBlockSize()));
}

TransformStream::~TransformStream()
{
    try {
        if (parent_ && pending_ != 0)
            finish();
    } catch (...) {
        // Whoever needs to know closes the stream.
    }
}

unsigned int TransformStream::readChunk(unsigned char* out, unsigned int capacity)
{
    // The first call asks for a chunk and the held block, later ones for a chunk only, as the held
    // block is already at the front.
    unsigned int const wanted = chunkSize_ + heldBlock_ - pending_;
    unsigned int const size = pending_ + readFully(&openParent(), input_.bytes() + pending_, wanted);
    pending_ = 0;
    // A short read is the proof that the data end here, so all that is left goes through as final.
    // With blocks of 16 and chunks of 992, 1008 bytes are not short: 992 are transformed, and the
    // last 16 become final in the next call.
    if (size < chunkSize_ + heldBlock_) {
        atEnd_ = true;
        return transform_->transform(input_, size, out, capacity, true);
    }
    unsigned int const written = transform_->transform(input_, chunkSize_, out, capacity, false);
    // The held block moves to the front, where the next read continues behind it.
    std::memmove(input_.bytes(), input_.bytes() + chunkSize_, heldBlock_);
    pending_ = heldBlock_;
    return written;
}

unsigned int TransformStream::read(void* buffer, unsigned int size)
{
    openParent();
    requireBuffer(buffer, size);
    reading_ = true;
    auto* const to = static_cast<unsigned char*>(buffer);
    unsigned int done = 0;
    while (done < size) {
        if (outputAvailable_ == 0) {
            if (atEnd_)
                break;
            // A request with room for the largest output of a chunk needs no detour through
            // output_. Smaller ones do, because a chunk may yield more than they can take.
            if (size - done >= output_.size()) {
                done += readChunk(to + done, size - done);
                continue;
            }
            outputOffset_ = 0;
            outputAvailable_ = readChunk(output_.bytes(), output_.size());
        }
        unsigned int const count = std::min(size - done, outputAvailable_);
        std::memcpy(to + done, output_.bytes() + outputOffset_, count);
        outputOffset_ += count;
        outputAvailable_ -= count;
        done += count;
    }
    position_ += done;
    return done;
}

void TransformStream::writeChunk(unsigned char const* data, unsigned int size, bool final)
{
    unsigned int const written = transform_->transform(data, size, output_, output_.size(), final);
    if (written != 0)
        writeAll(output_, written);
}

unsigned int TransformStream::write(void const* buffer, unsigned int size)
{
    openParent();
    if (size == 0) {
        finish();
        return 0;
    }
    requireBuffer(buffer, size);
    auto const* from = static_cast<unsigned char const*>(buffer);
    for (unsigned int left = size; left > 0;) {
        // A full chunk waits until more follows: it may be the last.
        if (pending_ == chunkSize_) {
            writeChunk(input_.bytes(), pending_, false);
            pending_ = 0;
        }
        // Only more than a chunk may skip input_, so that something is left for the final call.
        // With chunks of 992, a write of 2000 sends two directly and keeps 16 bytes; a write of
        // 1984 sends one and keeps 992.
        if (pending_ == 0 && left > chunkSize_) {
            writeChunk(from, chunkSize_, false);
            from += chunkSize_;
            left -= chunkSize_;
            continue;
        }
        unsigned int const count = std::min(left, chunkSize_ - pending_);
        std::memcpy(input_.bytes() + pending_, from, count);
        pending_ += count;
        from += count;
        left -= count;
    }
    position_ += size;
    return size;
}

void TransformStream::finish()
{
    // Without a transform the data have been ended before, and a second call must not write the
    // padding again.
    bool const padding = empty_ == Empty::padding && position_ == 0 && transform_;
    // Cleared before the write, so that a later call does not send the same bytes twice if this
    // one throws.
    unsigned int const size = std::exchange(pending_, 0);
    if (size != 0 || padding)
        writeChunk(input_.bytes(), size, true);
    transform_ = nullptr;
}

void TransformStream::flush()
{
    // A reader's pending bytes are input held back, which must not be written to the parent.
    if (parent_ && !reading_)
        finish();
}

void TransformStream::close()
{
    // Needs the parent for the last chunk, so it comes before the parent is let go.
    flush();
    parent_ = nullptr;
}

unsigned long long TransformStream::seek(long long offset, ZU_SEEK_DIR origin, unsigned int)
{
    if (offset != 0 || origin != ZU_SEEK_CURRENT)
        throw ZuException(ZuStatus::cannotSeek);
    return position_;
}

unsigned int TransformStream::getStat(ZuStat* stat)
{
    constexpr unsigned int lost = ZuStreamState::canRewind | ZuStreamState::canSeek | ZuStreamState::segmented |
                                  ZuStreamState::resizable | ZuStreamState::shared | ZuStreamState::atEnd;
    unsigned int const state = openParent().getStat(stat) & ~lost;
    // The parent counts the encrypted bytes.
    if (stat)
        stat->setUsageMask(0, ZuStatField::size);
    // The parent may be at its end while transformed bytes still wait in output_; the end is
    // reported once these are read.
    return state | (atEnd_ && outputAvailable_ == 0 ? ZuStreamState::atEnd : 0);
}
