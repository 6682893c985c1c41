/*
 * Passes a forward-only source through and remembers its last bytes, so that a reader can step
 * back a little. read first serves bytes that were stepped back over, then takes the rest from the
 * parent and hands it to keep, which stores it in buffer_. seek moves next_ back within those
 * bytes, while going forward means reading and dropping. The position is parentCount_, all that
 * came from the parent, less what is still to be read again.
 */
#include "foundation/streams/buffer_window_stream.h"

#include "foundation/streams/caller_buffer.h"

#include <algorithm>
#include <cstring>

ZuPtr<BufferWindowStream> BufferWindowStream::create(ZuStream* parent, unsigned int size)
{
    if (!parent)
        throw ZuException(ZuStatus::notOpen);
    return makeObject<BufferWindowStream>(parent, size);
}

void BufferWindowStream::initialize(unsigned int size)
{
    // Keeps size * 2 within 32 bits: 2147483647 doubles to 4294967294.
    if (size > UINT32_MAX / 2)
        throw ZuException(ZuStatus::outOfMemory);
    buffer_.allocate(size * 2);
    size_ = size;
    next_ = end_ = 0;
    parentCount_ = 0;
}

unsigned int BufferWindowStream::read(void* buffer, unsigned int size)
{
    ZuStream& parent = openParent();
    requireBuffer(buffer, size);
    auto* const to = static_cast<unsigned char*>(buffer);
    unsigned int const held = std::min(size, end_ - next_);
    std::memcpy(to, buffer_.bytes() + next_, held);
    next_ += held;
    if (held == size)
        return size;
    unsigned int const count = parent.read(to + held, size - held);
    keep({to + held, count});
    parentCount_ += count;
    return held + count;
}

void BufferWindowStream::keep(std::span<unsigned char const> fresh)
{
    if (fresh.size() >= size_) {
        fresh = fresh.last(size_);
        end_ = 0;
    } else if (fresh.size() > buffer_.size() - end_) {
        // With a window of 4, a buffer of 8, end_ at 7 and 2 fresh bytes, kept is 2: bytes 5 and 6
        // move to the front, and the fresh ones land at 2 and 3.
        unsigned int const kept = size_ - fresh.size();
        std::memmove(buffer_, buffer_.bytes() + end_ - kept, kept);
        end_ = kept;
    }
    std::ranges::copy(fresh, buffer_.bytes() + end_);
    next_ = end_ += fresh.size();
}

unsigned int BufferWindowStream::write(void const*, unsigned int)
{
    throw ZuException(ZuStatus::cannotWrite);
}

unsigned long long BufferWindowStream::seek(long long offset, ZU_SEEK_DIR origin, unsigned int)
{
    openParent();
    if (origin == ZU_SEEK_BEGIN)
        throw ZuException(ZuStatus::cannotSeek);
    // Reads through this stream, so the window then holds the last bytes and a negative offset
    // counts back from the end.
    if (origin == ZU_SEEK_END)
        zuStreamCopyTo(this, nullptr, zuCopyAll);

    if (offset < 0) {
        // The buffer may hold more than the window, but only size_ bytes count: with size_ 4 and
        // end_ 7, start is 3.
        unsigned int const start = end_ - std::min(end_, size_);
        if (offset < -static_cast<long long>(next_ - start))
            throw ZuException(ZuStatus::cannotSeek);
        next_ += offset;
    } else if (offset > 0) {
        zuStreamCopyTo(this, nullptr, offset);
    }
    return parentCount_ - (end_ - next_);
}

void BufferWindowStream::close()
{
    FilteredStream::close();
    buffer_.release();
    next_ = end_ = 0;
}

unsigned int BufferWindowStream::getStat(ZuStat* stat)
{
    if (parent_ && stat)
        parent_->getStat(stat);
    return ZuStreamState::readable | ZuStreamState::canSeek | ZuStreamState::readAccess;
}
