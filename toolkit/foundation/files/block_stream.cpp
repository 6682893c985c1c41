/*
 * Cuts reads and writes of any size into transfers of blockSize_ bytes. Reading keeps the unused
 * rest of a block in held_, writing collects a partial block in pending_, and seek corrects the
 * device's position by whichever applies. Only close sends out a partial block, so the last bytes
 * aren't written before it has run.
 */
#include "foundation/files/block_stream.h"

#include <algorithm>
#include <cstring>

ZuPtr<BlockStream> BlockStream::create(int descriptor, unsigned short blockSize, unsigned short timeout, bool owns)
{
    // With a block size of 0 the loops in read and write would never get any further.
    if (blockSize == 0)
        throw ZuException(ZuStatus::invalidArgument);
    return makeObject<BlockStream>(descriptor, blockSize, timeout, owns);
}

BlockStream::BlockStream(int descriptor, unsigned short blockSize, unsigned short timeout, bool owns)
    : SelectStream(descriptor, timeout, false, false, owns), blockSize_(blockSize), held_(blockSize),
      pending_(std::make_unique_for_overwrite<unsigned char[]>(blockSize))
{
}

BlockStream::~BlockStream()
{
    try {
        BlockStream::close();
    } catch (...) {
        // Whoever needs to know has closed the stream.
    }
}

void* BlockStream::getInterface(unsigned int id)
{
    return partOf<ZuStream, BlockStream>(this, id);
}

unsigned int BlockStream::read(void* buffer, unsigned int size)
{
    requireOpen();
    if (!buffer)
        throw ZuException(ZuStatus::invalidArgument);
    auto* const bytes = static_cast<unsigned char*>(buffer);
    unsigned int total = held_.take(bytes, size);
    // With blocks of 512, 100 bytes held and 1300 wanted, two blocks go straight to the caller and
    // a third gives the last 176; its other 336 stay held.
    while (size - total >= blockSize_) {
        unsigned int const count = SelectStream::read(bytes + total, blockSize_);
        total += count;
        if (count < blockSize_)
            return total;
    }
    if (total < size) {
        held_.refill([this](void* to, unsigned int room) { return SelectStream::read(to, room); });
        total += held_.take(bytes + total, size - total);
    }
    return total;
}

unsigned int BlockStream::write(void const* buffer, unsigned int size)
{
    requireOpen();
    if (size == 0)
        return 0;
    if (!buffer)
        throw ZuException(ZuStatus::invalidArgument);
    auto const* from = static_cast<unsigned char const*>(buffer);
    for (unsigned int left = size; left > 0;) {
        unsigned int const count = std::min(left, blockSize_ - pendingSize_);
        std::memcpy(pending_.get() + pendingSize_, from, count);
        pendingSize_ += count;
        from += count;
        left -= count;
        if (pendingSize_ == blockSize_) {
            // Reset before the transfer: should it throw, close doesn't send the same block again.
            pendingSize_ = 0;
            SelectStream::write(pending_.get(), blockSize_);
        }
    }
    return size;
}

unsigned long long BlockStream::seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment)
{
    unsigned long long const moved = SelectStream::seek(offset, origin, segment);
    // The device is ahead of the caller by what is held, and behind by what is pending.
    return pendingSize_ ? moved + pendingSize_ : moved - held_.size();
}

void BlockStream::close()
{
    unsigned int const size = std::exchange(pendingSize_, 0);
    try {
        std::memset(pending_.get() + size, 0, blockSize_ - size);
        if (size)
            SelectStream::write(pending_.get(), blockSize_);
    } catch (...) {
        // The base is closed even when the last block can't be written; the error goes on to the
        // caller afterwards.
        SelectStream::close();
        throw;
    }
    SelectStream::close();
}
