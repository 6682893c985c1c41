/*
 * Holds what filters share: they note where the parent stood at the start, and reach it through
 * openParent, which throws once close has dropped it.
 */
#include "foundation/streams/filtered_stream.h"

FilteredStream::FilteredStream(ZuStream* parent) : parent_(parent)
{
    if (parent) {
        startPosition_ = parent->tell();
        startSegment_ = parent->getSegment();
    }
}

void* FilteredStream::getInterface(unsigned int id)
{
    return partOf<ZuStream, FilteredStream>(this, id);
}

unsigned long long FilteredStream::seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment)
{
    return openParent().seek(offset, origin, segment);
}

ZuStream& FilteredStream::openParent() const
{
    if (!parent_)
        throw ZuException(ZuStatus::notOpen);
    return *parent_;
}

void FilteredStream::writeAll(void const* data, unsigned int size)
{
    // Writes once and doesn't try again: 60 of 100 bytes taken is a failure, with those 60 already
    // handed over.
    if (openParent().write(data, size) < size)
        throw ZuException(ZuStatus::shortWrite);
}
