#include "openpgp/packets/segmented_stream.h"

#include "openpgp/packets/packet_header.h"

#include <algorithm>
#include <bit>

namespace {

// A first segment must have 512 bytes at least, and no length can tell more than 2^30.
unsigned long long segmentSize(unsigned long long wanted)
{
    return std::bit_floor(std::clamp<unsigned long long>(wanted, 512, 1 << 30));
}

} // namespace

ZuPtr<SegmentedStream> SegmentedStream::create(ZuStream* parent, unsigned long long size, bool writing)
{
    if (!parent || !parent->isOpen())
        throw ZuException(ZuStatus::invalidArgument);
    return makeObject<SegmentedStream>(parent, size, writing);
}

SegmentedStream::SegmentedStream(ZuStream* parent, unsigned long long size, bool writing)
    : FilteredStream(parent), writing_(writing), size_(writing ? segmentSize(size) : size), segmentEnd_(size)
{
    // The length of a full segment stands in front of it, so that both leave in one piece.
    if (writing)
        buffer_.allocate(1 + static_cast<unsigned int>(size_));
}

SegmentedStream::~SegmentedStream()
{
    try {
        close();
    } catch (...) {
    }
}

unsigned int SegmentedStream::read(void* buffer, unsigned int size)
{
    ZuStream& parent = openParent();
    if (!buffer)
        throw ZuException(ZuStatus::invalidArgument);
    if (writing_)
        throw ZuException(ZuStatus::cannotRead);
    auto* const to = static_cast<unsigned char*>(buffer);
    unsigned int total = 0;
    while (total < size) {
        auto const part = static_cast<unsigned int>(std::min<unsigned long long>(size - total, segmentEnd_ - count_));
        if (part) {
            unsigned int const count = readFully(&parent, to + total, part);
            count_ += count;
            total += count;
            if (count < part)
                break;
        } else {
            unsigned long long const next = last_ ? 0 : readNextLen();
            if (next == 0)
                break;
            segmentEnd_ += next;
        }
    }
    return total;
}

unsigned long long SegmentedStream::readNextLen()
{
    unsigned char scratch[5];
    unsigned int length = 0;
    bool definite = false;
    if (!zuGetPGPNewPacketSize(&openParent(), scratch, sizeof scratch, length, definite))
        return 0;
    last_ = definite;
    return length;
}

void SegmentedStream::requireWriting() const
{
    openParent();
    if (!writing_)
        throw ZuException(ZuStatus::cannotWrite);
}

unsigned int SegmentedStream::write(void const* buffer, unsigned int size)
{
    openParent();
    if (!buffer)
        throw ZuException(ZuStatus::invalidArgument);
    requireWriting();
    if (last_)
        throw ZuException(ZuStatus::shortWrite);
    auto const* from = static_cast<unsigned char const*>(buffer);
    for (unsigned int left = size; left > 0;) {
        // A full segment waits for more data: the last one needs a length of the other kind.
        if (buffered_ == size_)
            sendSegment();
        auto const part = static_cast<unsigned int>(std::min<unsigned long long>(left, size_ - buffered_));
        std::copy_n(from, part, buffer_.bytes() + 1 + buffered_);
        buffered_ += part;
        from += part;
        left -= part;
    }
    return size;
}

void SegmentedStream::sendSegment()
{
    buffer_.bytes()[0] = static_cast<unsigned char>(0xE0 | std::countr_zero(size_));
    writeAll(buffer_.bytes(), 1 + buffered_);
    count_ += buffered_;
    buffered_ = 0;
}

void SegmentedStream::flush()
{
    requireWriting();
    if (last_)
        return;
    unsigned char length[5];
    writeAll(length, zuMakePGPNewPacketSize(length, sizeof length, buffered_));
    if (buffered_)
        writeAll(buffer_.bytes() + 1, buffered_);
    buffered_ = 0;
    last_ = true;
}

unsigned long long SegmentedStream::seek(long long offset, ZU_SEEK_DIR origin, unsigned int)
{
    ZuStream& parent = openParent();
    if (offset != 0 || origin == ZU_SEEK_END)
        throw ZuException(ZuStatus::cannotSeek);
    bool const untouched = count_ == 0 && buffered_ == 0 && !last_ && (writing_ || segmentEnd_ == size_);
    if (origin == ZU_SEEK_BEGIN && !untouched) {
        // What has been written can't be taken back.
        if (writing_)
            throw ZuException(ZuStatus::cannotSeek);
        parent.seek(startPosition_, ZU_SEEK_BEGIN, startSegment_);
        count_ = 0;
        segmentEnd_ = size_;
        last_ = false;
    }
    return count_;
}

ZuPtr<ZuStream> SegmentedStream::clone()
{
    ZuPtr<ZuStream> const parent = openParent().clone();
    if (!parent)
        return {};
    ZuPtr<SegmentedStream> const copy = makeObject<SegmentedStream>(parent, size_, writing_);
    copy->count_ = count_;
    copy->segmentEnd_ = segmentEnd_;
    copy->last_ = last_;
    return copy;
}

void SegmentedStream::close()
{
    if (parent_ && writing_)
        flush();
}

unsigned int SegmentedStream::getStat(ZuStat* stat)
{
    constexpr unsigned int readingBits = 0x30B;
    constexpr unsigned int writingBits = 0x10D;
    unsigned int const state = openParent().getStat(stat);
    if (stat)
        stat->setSize(segmentEnd_);
    return state & (writing_ ? writingBits : readingBits);
}
