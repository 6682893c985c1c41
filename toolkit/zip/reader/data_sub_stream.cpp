#include "zip/reader/data_sub_stream.h"

#include "foundation/values/byte_order.h"
#include "zip/item/header_flags.h"

#include <algorithm>
#include <cstring>

ZuPtr<ZipDataSubStream> ZipDataSubStream::create(ZuStream* parent, bool zip64, bool blankAllowed)
{
    return makeObject<ZipDataSubStream>(parent, zip64, blankAllowed);
}

void ZipDataSubStream::fill()
{
    std::memmove(window_.data(), window_.data() + start_, end_ - start_);
    end_ -= start_;
    start_ = 0;
    while (!parentEnded_ && end_ <= lookAhead) {
        unsigned int const count = parent_->read(window_.data() + end_, windowSize - end_);
        end_ += count;
        parentEnded_ = count == 0;
    }
}

// A size that fits could be chance. So a descriptor without signature only counts with the next record behind it, or
// nothing more.
bool ZipDataSubStream::isDescriptor(unsigned int at, bool hasSignature) const
{
    unsigned int const sizeAt = at + (hasSignature ? 8 : 4);
    unsigned int const behind = sizeAt + (zip64_ ? 16 : 8);
    if (behind > end_)
        return false;
    unsigned long long const count = delivered_ + at - start_;
    unsigned char const* const size = window_.data() + sizeAt;
    if (zip64_ ? loadLittleEndian<std::uint64_t>(size) != count
               : loadLittleEndian<std::uint32_t>(size) != static_cast<std::uint32_t>(count))
        return false;
    return hasSignature || (behind + 2 <= end_ && window_[behind] == 'P' && window_[behind + 1] == 'K') ||
           (behind == end_ && parentEnded_);
}

bool ZipDataSubStream::isBlankDescriptor(unsigned int at) const
{
    if (!zip64_ || !blankAllowed_ || at + lookAhead > end_)
        return false;
    auto const next = loadLittleEndian<std::uint32_t>(window_.data() + at + 20);
    return (next == zipCentralSignature || next == zipLocalSignature) &&
           std::all_of(window_.data() + at, window_.data() + at + 20, [](unsigned char c) { return c == 0; });
}

// Every end has a record's "PK" at its start or behind it.
std::optional<unsigned int> ZipDataSubStream::findDescriptor() const
{
    unsigned int const bare = zip64_ ? 20 : 12;
    unsigned char const* const end = window_.data() + end_;
    for (unsigned char const* p = window_.data() + start_;
         (p = static_cast<unsigned char const*>(std::memchr(p, 'P', end - p))); ++p) {
        unsigned int const at = p - window_.data();
        if (at + 1 < end_ && p[1] != 'K')
            continue;
        if (at >= start_ + bare && (isDescriptor(at - bare, false) || isBlankDescriptor(at - bare)))
            return at - bare;
        if (at + 4 <= end_ && loadLittleEndian<std::uint32_t>(p) == zipDescriptorSignature && isDescriptor(at, true))
            return at;
    }
    if (parentEnded_ && end_ >= start_ + bare && isDescriptor(end_ - bare, false))
        return end_ - bare;
    return {};
}

void ZipDataSubStream::search()
{
    std::optional<unsigned int> const found = findDescriptor();
    endFound_ = found.has_value();
    safe_ = found ? *found : parentEnded_ ? end_ : end_ - lookAhead;
}

unsigned int ZipDataSubStream::read(void* buffer, unsigned int size)
{
    if (!parent_)
        throw ZuException(ZuStatus::missingObject);
    auto* const to = static_cast<unsigned char*>(buffer);
    unsigned int done = 0;
    while (done < size && !ended_) {
        if (start_ == safe_ && !endFound_) {
            fill();
            search();
        }
        unsigned int const count = std::min(size - done, safe_ - start_);
        std::memcpy(to + done, window_.data() + start_, count);
        start_ += count;
        delivered_ += count;
        done += count;
        if (start_ != safe_ || !(endFound_ || parentEnded_))
            continue;
        ended_ = true;
        if (end_ != start_)
            parent_->seek(-static_cast<long long>(end_ - start_), ZU_SEEK_CURRENT, zuCurrentSegment);
    }
    return done;
}

unsigned long long ZipDataSubStream::seek(long long offset, ZU_SEEK_DIR origin, unsigned int)
{
    if (offset != 0 || origin != ZU_SEEK_CURRENT)
        throw ZuException(ZuStatus::cannotSeek);
    return delivered_;
}

unsigned int ZipDataSubStream::getStat(ZuStat* stat)
{
    constexpr unsigned int lost = ZuStreamState::canRewind | ZuStreamState::canSeek | ZuStreamState::writable |
                                  ZuStreamState::resizable | ZuStreamState::atEnd;
    unsigned int const state = openParent().getStat(stat) & ~lost;
    if (stat)
        stat->setUsageMask(0, ZuStatField::size);
    return state | (ended_ ? ZuStreamState::atEnd : 0);
}
