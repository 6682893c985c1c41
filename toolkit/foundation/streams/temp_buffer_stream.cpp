/*
 * Keeps what is written in one block of memory until a write would pass the limit, then moves it
 * to a temporary file and hands reads, writes and seeks on to that. The flag spilled_ decides
 * which of the two holds the data. Closing returns to memory, but keeps the block and the emptied
 * file for the next filling.
 */
#include "foundation/streams/temp_buffer_stream.h"

#include "foundation/streams/caller_buffer.h"

#include <algorithm>
#include <cstring>

ZuPtr<TempBufferStream> TempBufferStream::create(wchar_t const* folder, unsigned int limit)
{
    if (!folder)
        throw ZuException(ZuStatus::invalidArgument);
    return makeObject<TempBufferStream>(folder, limit);
}

void* TempBufferStream::getInterface(unsigned int id)
{
    if (id == zuInterfaceNumber<FileStream>)
        return file_ ? file_->getInterface(id) : nullptr;
    return partOf<ZuStream>(this, id);
}

unsigned int TempBufferStream::read(void* buffer, unsigned int size)
{
    requireBuffer(buffer, size);
    if (spilled_)
        return file_->read(buffer, size);
    // Writing and seeking keep position_ at or below size_, so the difference can't wrap round.
    unsigned int const count = std::min(size, size_ - position_);
    if (count == 0)
        return 0;
    std::memcpy(buffer, memory_.bytes() + position_, count);
    position_ += count;
    return count;
}

unsigned int TempBufferStream::write(void const* buffer, unsigned int size)
{
    requireBuffer(buffer, size);
    // Added in 64 bits: in 32 bits position 4294967290 plus 10 would be 4 and seem to fit. Data
    // that fill the limit exactly stay in memory.
    if (!spilled_ && 1ULL * position_ + size > limit_)
        moveToFile();
    if (spilled_)
        return file_->write(buffer, size);
    if (size == 0)
        return 0;
    // The block gets its full size at once, so later writes never have to enlarge it.
    if (memory_.size() == 0)
        memory_.allocate(limit_);
    std::memcpy(memory_.bytes() + position_, buffer, size);
    position_ += size;
    size_ = std::max(size_, position_);
    return size;
}

// What lies behind the position is about to be overwritten: the data that don't fit reach beyond it.
void TempBufferStream::moveToFile()
{
    if (!file_)
        file_ = FileStream::createTemp(folder_, nullptr, ZuFileFlag::temporary);
    // A failed attempt may have written a part.
    file_->setSize(0);
    if (position_)
        file_->write(memory_, position_);
    // Changed last: when a step above throws, the data still count as being in memory.
    position_ = size_ = 0;
    spilled_ = true;
}

void TempBufferStream::flush()
{
    if (spilled_)
        file_->flush();
}

unsigned long long TempBufferStream::seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment)
{
    if (spilled_)
        return file_->seek(offset, origin, segment);
    long long const size = size_;
    if (origin == ZU_SEEK_BEGIN && offset >= 0)
        return position_ = std::min(offset, size);
    long long const base = origin == ZU_SEEK_CURRENT ? position_ : size;
    // The offset is compared with the room on both sides instead of being added first, so that an
    // extreme one can't overflow. At 40 of 100, offsets from -40 to 60 are allowed; only a seek
    // from the beginning is cut to the end.
    if (origin == ZU_SEEK_BEGIN || origin > ZU_SEEK_END || offset < -base || offset > size - base)
        throw ZuException(ZuStatus::cannotSeek);
    return position_ = base + offset;
}

void TempBufferStream::close()
{
    position_ = size_ = 0;
    spilled_ = false;
    // A file that can't be emptied is given up: its old data would stand behind the new ones.
    ZuPtr<FileStream> const file = std::exchange(file_, nullptr);
    if (file && file->setSize(0))
        file_ = file;
}
