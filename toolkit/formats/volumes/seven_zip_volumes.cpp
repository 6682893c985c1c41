/*
 * Makes the numbered files look like one long stream by keeping a running total of their sizes in
 * ends_. A segment begins where the one before it ends, so a position becomes a file and an offset
 * by walking that list. findEnds fills it in order and only as far as asked; mayExist and seek
 * call it before they use startOf.
 */
#include "formats/volumes/seven_zip_volumes.h"

#include "foundation/files/segment_names.h"

#include <algorithm>

ZuString SevenZipMultiStream::extensionOf(unsigned int segment) const
{
    return numbered(L".%03u", segment + 1);
}

// All files are as long as the first, until one is shorter: that is the last.
bool SevenZipMultiStream::mayExist(unsigned int segment)
{
    // With files of 100, 100 and 40 bytes, segment 3 is ruled out, as segment 2 holds 40 and
    // startOf(1) is 100.
    return findEnds(segment) && (segment == 0 || startOf(segment) - startOf(segment - 1) >= startOf(1));
}

bool SevenZipMultiStream::findEnds(std::size_t count)
{
    while (ends_.size() < count) {
        unsigned int const segment = ends_.size();
        ZuPtr<ZuStream> const file = current_ && segment == currentSegment_ ? current_ : loadSplitSegment(segment);
        if (!file)
            return false;
        ZuStat stat(nullptr, ZuStatField::size);
        file->getStat(&stat);
        ends_.push_back(startOf(segment) + stat.getSize());
        segmentCount_ = std::max(segmentCount_, segment + 1);
    }
    return true;
}

unsigned long long SevenZipMultiStream::seek(long long offset, ZU_SEEK_DIR origin, unsigned int)
{
    unsigned long long position = 0;
    if (current_ && findEnds(currentSegment_))
        position = startOf(currentSegment_) + current_->tell();
    unsigned long long base = origin == ZU_SEEK_CURRENT ? position : 0;
    if (origin == ZU_SEEK_END) {
        // No count of files gets this far, so the loop runs until one is missing.
        findEnds(~0U);
        base = startOf(ends_.size());
    }
    long long target;
    if (__builtin_add_overflow(base, offset, &target) || target < 0)
        throw ZuException(ZuStatus::cannotSeek);
    if (static_cast<unsigned long long>(target) == position)
        return position;

    // A target on a border stays in the earlier file, which keeps the very end of the archive
    // reachable: with files of 100, 100 and 40 bytes, 240 is offset 40 of segment 2, and 150 is
    // offset 50 of segment 1.
    unsigned int segment = 0;
    while (findEnds(segment + 1) && ends_[segment] < static_cast<unsigned long long>(target))
        ++segment;
    if (!openSegment(segment))
        throw ZuException(ZuStatus::cannotSeek);
    current_->seek(target - startOf(segment), ZU_SEEK_BEGIN);
    return target;
}

ZuPtr<ZuStream> SevenZipMultiStream::clone()
{
    ZuPtr<SevenZipMultiStream> const copy = makeObject<SevenZipMultiStream>(listener_, streamName_);
    // The copy knows where the segments lie, so that nobody is asked twice.
    for (unsigned int segment = 0; segment < segmentCount_; ++segment) {
        if (wchar_t const* const name = getSegmentName(segment))
            copy->setSegmentName(segment, name);
    }
    return copy;
}

ZuPtr<ZuStream> openSevenZipVolumes(SegmentRequest const& request)
{
    return ZuString(request.path).endsWith(L".001") ? openVolumes<SevenZipMultiStream>(request) : nullptr;
}
