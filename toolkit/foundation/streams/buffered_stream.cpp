/*
 * Puts one buffer between the caller and the parent and uses it either for reading ahead or for
 * gathering writes, as writing_ tells. read and lookAhead flush pending bytes before they fill it,
 * while write turns it over to writing and drops what was read ahead. The parent's position
 * therefore differs from the caller's, which seek makes up for. Pending bytes go out when room is
 * needed or through flush, which seek, setSize, close and the destructor call too.
 */
#include "foundation/streams/buffered_stream.h"

#include "foundation/streams/caller_buffer.h"

#include <algorithm>
#include <cstring>
#include <utility>

ZuPtr<BufferedStream> BufferedStream::create(ZuStream* parent, unsigned int size)
{
    if (!parent)
        throw ZuException(ZuStatus::notOpen);
    return makeObject<BufferedStream>(parent, size);
}

BufferedStream::~BufferedStream()
{
    // After close or letGo there is no parent, so nothing is written here.
    if (!isOpen())
        return;
    try {
        BufferedStream::flush();
    } catch (...) {
        // Whoever needs to know calls close.
    }
}

void BufferedStream::initialize(unsigned int size)
{
    buffer_.allocate(size);
    dropUnread();
    writing_ = false;
}

void* BufferedStream::getInterface(unsigned int id)
{
    void* const part = partOf<BufferedStream>(this, id);
    return part ? part : FilteredStream::getInterface(id);
}

unsigned int BufferedStream::read(void* buffer, unsigned int size)
{
    requireBuffer(buffer, size);
    auto* const to = static_cast<unsigned char*>(buffer);
    // Format readers take many fields byte by byte.
    if (size == 1 && unread()) {
        *to = buffer_.bytes()[current_++];
        return 1;
    }

    ZuStream& parent = openParent();
    if (writing_)
        flush();
    unsigned int total = 0;
    // A short read of the parent doesn't end the loop, only one of 0 bytes does.
    while (total < size) {
        if (current_ == end_) {
            dropUnread();
            end_ = parent.read(buffer_, buffer_.size());
            if (end_ == 0)
                break;
        }
        unsigned int const count = std::min(size - total, end_ - current_);
        std::memcpy(to + total, buffer_.bytes() + current_, count);
        current_ += count;
        total += count;
    }
    return total;
}

std::span<unsigned char const> BufferedStream::lookAhead(unsigned int least)
{
    ZuStream& parent = openParent();
    if (writing_)
        flush();
    // With a buffer of 16, current_ 12 and end_ 16, a call for 8 moves the 4 unread bytes to the
    // front, which leaves room for 12 more.
    if (unread() < least) {
        std::memmove(buffer_, buffer_.bytes() + current_, unread());
        end_ -= std::exchange(current_, 0);
    }
    while (unread() < least) {
        unsigned int const count = parent.read(buffer_.bytes() + end_, buffer_.size() - end_);
        if (count == 0)
            break;
        end_ += count;
    }
    // Points into buffer_, so the next call that refills it or moves its bytes makes the view
    // stale.
    return buffer_.span().subspan(current_, unread());
}

unsigned int BufferedStream::write(void const* buffer, unsigned int size)
{
    requireBuffer(buffer, size);
    auto const* const from = static_cast<unsigned char const*>(buffer);
    if (size == 1 && writing_ && current_ < end_) {
        buffer_.bytes()[current_++] = *from;
        return 1;
    }

    openParent();
    if (!writing_) {
        writing_ = true;
        current_ = 0;
        end_ = buffer_.size();
    }
    unsigned int total = 0;
    while (total < size) {
        // A full buffer waits until another byte comes. writePending then leaves current_ at 0 or
        // throws, so the loop gets on.
        if (current_ == end_)
            writePending();
        unsigned int const count = std::min(size - total, end_ - current_);
        std::memcpy(buffer_.bytes() + current_, from + total, count);
        current_ += count;
        total += count;
    }
    return size;
}

void BufferedStream::writePending()
{
    unsigned int const taken = current_ ? openParent().write(buffer_, current_) : 0;
    // Whoever makes room and tries again must not write the same bytes twice.
    current_ -= taken;
    // If 6 of 10 pending bytes were taken, the other 4 move to the front and stay pending for the
    // next try.
    if (current_) {
        std::memmove(buffer_, buffer_.bytes() + taken, current_);
        throw ZuException(ZuStatus::shortWrite);
    }
}

void BufferedStream::flush()
{
    openParent();
    if (!writing_)
        return;
    writePending();
    // Only after success: a short write leaves the stream writing, with the rest still pending.
    writing_ = false;
    end_ = 0;
}

unsigned long long BufferedStream::seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment)
{
    ZuStream& parent = openParent();
    // Asking for the position disturbs nothing. With the parent at 4096 and 96 bytes unread it is
    // 4000.
    if (origin == ZU_SEEK_CURRENT && offset == 0)
        return writing_ ? parent.tell() + current_ : parent.tell() - unread();
    flush();
    // The parent is ahead by the unread bytes: 10 forward with 96 unread means 86 back for it.
    if (origin == ZU_SEEK_CURRENT)
        offset -= unread();
    unsigned long long const position = parent.seek(offset, origin, segment);
    // Not before: a parent that can't go there stays where it is, and reading goes on.
    dropUnread();
    return position;
}

void BufferedStream::close()
{
    if (!isOpen())
        return;
    // If this throws, the stream stays open and keeps what is pending.
    flush();
    FilteredStream::close();
    buffer_.release();
    dropUnread();
}

bool BufferedStream::setSize(unsigned long long size)
{
    flush();
    dropUnread();
    return FilteredStream::setSize(size);
}

unsigned int BufferedStream::getStat(ZuStat* stat)
{
    unsigned int const state = FilteredStream::getStat(stat);
    // The parent may be at its end while bytes read ahead still wait here.
    return unread() ? state & ~ZuStreamState::atEnd : state;
}
