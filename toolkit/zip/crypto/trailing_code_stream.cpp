/*
 * Holds back as many of the newest bytes as the code is long, since any of them may turn out to be
 * the code. The constructor fills that store, reading data swaps new bytes against the oldest held
 * ones, and at the parent's end the store is the code. A read that returns 0 separates the two,
 * and later reads hand out the code.
 */
#include "zip/crypto/trailing_code_stream.h"

#include <algorithm>

TrailingCodeStream::TrailingCodeStream(ZuStream* parent, unsigned int codeSize)
    : FilteredStream(parent), held_(codeSize)
{
    unsigned int const count = readFully(parent, held_.data(), codeSize);
    if (count == codeSize)
        return;
    // The parent holds less than a code.
    held_.resize(count);
    part_ = Part::end;
}

unsigned int TrailingCodeStream::read(void* buffer, unsigned int size)
{
    auto* const to = static_cast<unsigned char*>(buffer);
    switch (part_) {
    case Part::data:
        return readData(to, size);
    case Part::end:
        part_ = Part::code;
        return 0;
    default:
        return readCode(to, size);
    }
}

// Each byte takes the place of the oldest one, which by then can't belong to the code any more.
unsigned int TrailingCodeStream::readData(unsigned char* to, unsigned int size)
{
    // With a code of 10 and 25 bytes in all, 10 are held from the start. A read of 20 gets the
    // other 15 and gives out the first 15, and oldest_ ends at 5.
    unsigned int const count = readFully(&openParent(), to, size);
    for (unsigned int i = 0; i < count; ++i) {
        std::swap(to[i], held_[oldest_]);
        oldest_ = oldest_ + 1 == held_.size() ? 0 : oldest_ + 1;
    }
    position_ += count;
    if (count < size) {
        // Brings the ring into stream order, which readCode() relies on.
        std::rotate(held_.begin(), held_.begin() + oldest_, held_.end());
        // A count of 0 already tells the caller that the data end. After a short count the next
        // read has to say so.
        part_ = count == 0 ? Part::code : Part::end;
    }
    return count;
}

unsigned int TrailingCodeStream::readCode(unsigned char* to, unsigned int size)
{
    unsigned int const count = std::min<std::size_t>(size, held_.size());
    std::copy_n(held_.begin(), count, to);
    held_.erase(held_.begin(), held_.begin() + count);
    return count;
}

unsigned long long TrailingCodeStream::seek(long long offset, ZU_SEEK_DIR origin, unsigned int)
{
    if (offset != 0 || origin != ZU_SEEK_CURRENT)
        throw ZuException(ZuStatus::cannotSeek);
    return position_;
}

unsigned int TrailingCodeStream::getStat(ZuStat* stat)
{
    constexpr unsigned int lost = ZuStreamState::writable | ZuStreamState::canRewind | ZuStreamState::canSeek |
                                  ZuStreamState::resizable | ZuStreamState::atEnd;
    return openParent().getStat(stat) & ~lost;
}
