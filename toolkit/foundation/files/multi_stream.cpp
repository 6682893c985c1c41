#include "foundation/files/multi_stream.h"

#include "foundation/files/file_stream.h"

#include <Brimcore/archive/archive_context.h>

#include <algorithm>

void* MultiStream::getInterface(unsigned int id)
{
    return partOf<ZuStream, ZuMultiStream, MultiStream, ZuSpecifyContext>(this, id);
}

void MultiStream::setCurrent(ZuStream* stream, unsigned int segment)
{
    current_ = stream;
    currentSegment_ = segment;
    segmentCount_ = std::max(segmentCount_, segment + 1);
}

unsigned int MultiStream::read(void* buffer, unsigned int size)
{
    if (!openSegment(currentSegment_))
        return 0;
    unsigned int total = 0;
    while (total < size) {
        unsigned int const count = current_->read(static_cast<char*>(buffer) + total, size - total);
        total += count;
        if (flags_ & oneSegment)
            break;
        if (count != 0)
            continue;
        bool const isLast = !(flags_ & openEnd) && currentSegment_ + 1 >= segmentCount_;
        if (isLast || currentSegment_ == noSegment || !openSegment(currentSegment_ + 1))
            break;
        current_->seek(0, ZU_SEEK_BEGIN);
    }
    return total;
}

unsigned int MultiStream::write(void const* buffer, unsigned int size)
{
    if (size == 0)
        return 0;
    if (!openSegment(currentSegment_))
        throw ZuException(ZuStatus::notOpen);
    unsigned int total = 0;
    while (total < size) {
        unsigned long long const position = current_->tell();
        unsigned long long const room = segmentSize_ - std::min(position, segmentSize_);
        unsigned int const piece = std::min<unsigned long long>(size - total, room);
        unsigned int const count = piece == 0 ? 0 : current_->write(static_cast<char const*>(buffer) + total, piece);
        total += count;
        if (flags_ & oneSegment)
            break;
        bool const full = position + count == segmentSize_ || count < piece || piece == 0;
        if (full && !openSegment(currentSegment_ + 1))
            break;
    }
    return total;
}

void MultiStream::flush()
{
    if (current_)
        current_->flush();
}

unsigned long long MultiStream::seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment)
{
    if (!openSegment(segment))
        throw ZuException(ZuStatus::missingSegment);
    return current_->seek(offset, origin);
}

void MultiStream::close()
{
    ZuPtr<ZuStream> const last = std::exchange(current_, {});
    if (last)
        last->close();
}

bool MultiStream::setSize(unsigned long long size)
{
    if (!current_)
        openSegment(currentSegment_);
    return current_->setSize(size);
}

bool MultiStream::reserve(unsigned int size, unsigned int flags)
{
    if (size > segmentSize_)
        throw ZuException(ZuStatus::invalidArgument);
    if (!openSegment(currentSegment_))
        return false;
    if (current_->tell() + size < segmentSize_ && current_->reserve(size, 0))
        return true;
    return (flags & 1) && openSegment(currentSegment_ + 1) && current_->reserve(size, 0);
}

unsigned int MultiStream::getStat(ZuStat* stat)
{
    using namespace ZuStreamState;

    if (stat) {
        if (current_)
            current_->getStat(stat);
        else
            stat->setUsageMask(0);
        // The size of one segment says nothing.
        if (segmentCount_ > 1) {
            stat->setSize(0);
            stat->setUsageMask(0, ZuStatField::size);
        }
        stat->setName(streamName_);
    }
    constexpr unsigned int reading = readable | canRewind | canSeek | segmented;
    if (flags_ & writing)
        return reading | writable | resizable | readAccess;
    return segmentCount_ == 1 ? reading | shared : reading;
}

wchar_t const* MultiStream::getSegmentName(unsigned int segment) const
{
    auto const found = segmentNames_.find(segment);
    return found == segmentNames_.end() ? nullptr : found->second.str();
}

void MultiStream::setSegmentName(unsigned int segment, wchar_t const* name)
{
    if (segment == zuCurrentSegment)
        segment = currentSegment_;
    if (segment != noSegment)
        segmentNames_[segment] = name;
}

void MultiStream::setListener(ZuSplitArchiveListener* listener)
{
    if (!listener)
        throw ZuException(ZuStatus::invalidArgument);
    listener_ = listener;
}

void MultiStream::specifyContext(ZuArchiveContext* context)
{
    if (!context)
        throw ZuException(ZuStatus::invalidArgument);
    setListener(context->getSplitListener());
}

ZuPtr<ZuStream> MultiStream::openFile(wchar_t const* folder, wchar_t const* name, wchar_t const* extension)
{
    constexpr unsigned int inUse = 308;

    fileName_ = ZuString();
    for (wchar_t const* const part : {folder, name, extension}) {
        if (part)
            fileName_.append(part);
    }
    unsigned int status = 0;
    unsigned int const share = (flags_ & exclusive) ? 0 : 1;
    ZuPtr<ZuStream> const file =
        FileStream::create(fileName_, ZuFileAccess::read, share, ZuFileDisposition::openExisting, &status, nullptr, 0);
    if (status == inUse)
        throw ZuFileException(inUse, fileName_, 0);
    return file;
}
