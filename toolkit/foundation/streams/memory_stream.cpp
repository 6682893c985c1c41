/*
 * Reads and writes a block of fixed size through position_. Both directions take what fits before
 * the end and report a short count instead of throwing. They rely on position_ never passing
 * size_, since the unsigned difference of the two would wrap; seek and setSize keep to that.
 */
#include "foundation/streams/memory_stream.h"

#include <algorithm>
#include <cstring>

ZuPtr<MemoryStream> MemoryStream::create(unsigned char* block, unsigned int size)
{
    if (size == 0)
        throw ZuException(ZuStatus::invalidArgument);
    return makeObject<MemoryStream>(block, size);
}

MemoryStream::MemoryStream(unsigned char* block, unsigned int size) : block_(block), size_(size)
{
    // block_ then points into owned_, which lives as long as the stream. A caller's block is only
    // borrowed and must outlive it.
    if (!block)
        block_ = static_cast<unsigned char*>(owned_.allocate(size));
}

void* MemoryStream::getInterface(unsigned int id)
{
    return partOf<ZuStream, MemoryStream>(this, id);
}

unsigned int MemoryStream::read(void* buffer, unsigned int size)
{
    if (!buffer || size == 0)
        throw ZuException(ZuStatus::invalidArgument);
    unsigned int const count = std::min(size, size_ - position_);
    std::memcpy(buffer, block_ + position_, count);
    position_ += count;
    return count;
}

unsigned int MemoryStream::write(void const* buffer, unsigned int size)
{
    if (!buffer)
        throw ZuException(ZuStatus::invalidArgument);
    unsigned int const count = std::min(size, size_ - position_);
    std::memcpy(block_ + position_, buffer, count);
    position_ += count;
    return count;
}

unsigned long long MemoryStream::seek(long long offset, ZU_SEEK_DIR origin, unsigned int)
{
    long long const size = size_;
    // Clamped first, so that no offset overflows the sum.
    offset = std::clamp(offset, -size, size);
    long long target = 0;
    if (origin == ZU_SEEK_BEGIN)
        target = offset;
    else if (origin == ZU_SEEK_CURRENT)
        target = position_ + offset;
    else if (origin == ZU_SEEK_END)
        target = size + offset;
    // In a block of 100 at position 40, going back 60 gives -20, which becomes 0.
    position_ = std::clamp(target, 0LL, size);
    return position_;
}

bool MemoryStream::setSize(unsigned long long size)
{
    if (size > UINT32_MAX)
        throw ZuException(ZuStatus::invalidArgument);
    if (size > size_)
        return false;
    position_ = size;
    // Cutting 100 bytes to 30 puts the position at 30 and clears the 70 behind it. size_ remains
    // 100, so writing can go on there.
    std::memset(block_ + position_, 0, size_ - position_);
    return true;
}

unsigned int MemoryStream::getStat(ZuStat* stat)
{
    using namespace ZuStreamState;
    if (stat) {
        // The size of the whole block, however much of it was written.
        stat->setSize(size_);
        stat->setUsageMask(ZuStatField::size);
    }
    return readable | writable | canRewind | canSeek | resizable | readAccess | (position_ == size_ ? atEnd : 0);
}
