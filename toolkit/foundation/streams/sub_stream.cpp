/*
 * Lets a stretch of a parent stream, which begins at startPosition_, be used as a stream with
 * positions of its own from 0. The real work is done on the parent, and position_ follows what
 * came of it. Because others may use the same parent, a read first puts it back to where this
 * stretch stands. Limits are applied by shortening the request, not by an error, while seeks
 * before the start throw.
 */
#include "foundation/streams/sub_stream.h"

#include <algorithm>

ZuPtr<SubStream> SubStream::create(ZuStream* parent, unsigned long long length)
{
    if (!parent || !parent->isOpen())
        throw ZuException(ZuStatus::invalidArgument);
    return makeObject<SubStream>(parent, length);
}

unsigned int SubStream::fitting(unsigned int size) const
{
    // At position 90 of 100 a request for 20 gives 10. The comparison comes first because a seek
    // may have gone behind the end, where the unsigned difference would wrap round to a huge
    // number.
    return position_ < length_ ? std::min<unsigned long long>(size, length_ - position_) : 0;
}

void SubStream::takeBackParent(ZuStream& parent) const
{
    unsigned long long const place = startPosition_ + position_;
    // In several segments the places begin anew, and a pipe can't go back: there the parent is where it has to be.
    if (parent.tell() != place && parent.getSegmentCount() == 1 && (parent.getStat(nullptr) & ZuStreamState::canSeek))
        parent.seek(place, ZU_SEEK_BEGIN, startSegment_);
}

unsigned int SubStream::read(void* buffer, unsigned int size)
{
    ZuStream& parent = openParent();
    if (!buffer)
        throw ZuException(ZuStatus::invalidArgument);
    size = fitting(size);
    // With nothing left the parent is neither moved nor asked.
    if (size == 0)
        return 0;
    takeBackParent(parent);
    unsigned int const count = parent.read(buffer, size);
    // The parent may deliver less than was asked, so only what came is counted.
    position_ += count;
    return count;
}

unsigned int SubStream::write(void const* buffer, unsigned int size)
{
    openParent();
    if (!buffer)
        throw ZuException(ZuStatus::invalidArgument);
    size = fitting(size);
    if (size)
        writeAll(buffer, size);
    // Reached only when writeAll has returned: an exception from it leaves the position as it was.
    position_ += size;
    return size;
}

unsigned long long SubStream::seek(long long offset, ZU_SEEK_DIR origin, unsigned int)
{
    ZuStream& parent = openParent();
    // Without a limit only the parent knows the end. Its answer is turned into an own position:
    // with the start at 100 and the parent's end at 500, offset 0 gives 400.
    if (origin == ZU_SEEK_END && length_ == noLimit) {
        unsigned long long const target = parent.seek(offset, ZU_SEEK_END, startSegment_);
        // The parent has already moved by now, so it is put back before the exception.
        if (target < startPosition_) {
            parent.seek(startPosition_ + position_, ZU_SEEK_BEGIN, startSegment_);
            throw ZuException(ZuStatus::cannotSeek);
        }
        return position_ = target - startPosition_;
    }

    long long base = 0;
    if (origin == ZU_SEEK_CURRENT)
        base = position_;
    else if (origin == ZU_SEEK_END)
        base = length_;
    else if (origin != ZU_SEEK_BEGIN)
        return position_;
    // Position 10 with offset -20 gives -10 and throws here, before the parent was touched.
    long long target;
    if (__builtin_add_overflow(base, offset, &target) || target < 0)
        throw ZuException(ZuStatus::cannotSeek);

    // A parent that reads a pipe can step back by some bytes, but not go to an absolute position.
    if (origin == ZU_SEEK_CURRENT && offset != 0) {
        // A relative step counts from where the parent stands, so that has to be the right place
        // first.
        takeBackParent(parent);
        parent.seek(offset, ZU_SEEK_CURRENT, zuCurrentSegment);
    } else if (origin == ZU_SEEK_END || static_cast<unsigned long long>(target) != position_) {
        // Going to the position already held isn't passed on; the next read puts the parent right
        // anyway.
        parent.seek(startPosition_ + target, ZU_SEEK_BEGIN, startSegment_);
    }
    return position_ = target;
}

ZuPtr<ZuStream> SubStream::clone()
{
    ZuPtr<ZuStream> const parent = openParent().clone();
    if (!parent)
        return {};
    // The new stretch starts where its parent stands, so the copied parent goes to the start
    // before the copy is made, and the copy to position_ after that.
    parent->seek(startPosition_, ZU_SEEK_BEGIN, startSegment_);
    ZuPtr<SubStream> const copy = makeObject<SubStream>(parent, length_);
    copy->seek(position_, ZU_SEEK_BEGIN, zuCurrentSegment);
    return copy;
}

bool SubStream::setSize(unsigned long long size)
{
    ZuStream& parent = openParent();
    // The size counts from the start of the stretch: start 100 and size 50 make the parent 150
    // long.
    if (length_ != noLimit || !parent.setSize(startPosition_ + size))
        return false;
    position_ = size;
    return true;
}

unsigned int SubStream::getStat(ZuStat* stat)
{
    unsigned int const state = openParent().getStat(stat);
    if (!stat)
        return state;
    // A part of a file doesn't go by the file's name: whoever saved it there would lose the rest.
    bool const isWhole = startPosition_ == 0 && length_ >= stat->getSize();
    if (!isWhole)
        stat->setUsageMask(0, ZuStatField::name);
    // The size behind the start is what is left: 100 with a start at 30 gives 70. The minimum
    // keeps a start behind the end at 0 instead of wrapping round.
    if (length_ != noLimit)
        stat->setSize(length_);
    else if (stat->knows(ZuStatField::size))
        stat->setSize(stat->getSize() - std::min(stat->getSize(), startPosition_));
    return state;
}
