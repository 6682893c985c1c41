/*
 * Hashes data on their way through, and checks the result against a stored value or writes it to
 * valueStream_. In reading, if the value has a stream of its own, the first read that comes short
 * compares the two and throws when they differ. If inOneStream() holds, the value is the tail of
 * the data: the last bytes stay in window_, out of the hash, until checkHash is asked to compare
 * them. In writing, flush puts out the value and so ends the data; close and the destructor call
 * it.
 */
#include "foundation/streams/stream_with_hash.h"

#include <algorithm>
#include <cstring>

ZuPtr<StreamWithHash> StreamWithHash::create(ZuStream* dataStream, ZuStream* valueStream, ZU_HASH_ALG algorithm,
                                             ZuSession* session, bool writing)
{
    if (!dataStream || !dataStream->isOpen() || !valueStream || !valueStream->isOpen())
        throw ZuException(ZuStatus::invalidArgument);
    ZuPtr<ZuHash> const hash = zuCreateHash(session, algorithm);
    if (!hash)
        throw ZuException(ZuStatus::invalidArgument);
    return makeObject<StreamWithHash>(dataStream, valueStream, hash, session, writing);
}

StreamWithHash::StreamWithHash(ZuStream* dataStream, ZuStream* valueStream, ZuHash* hash, ZuSession* session,
                               bool writing)
    : FilteredStream(dataStream), valueStream_(valueStream), hash_(hash), session_(session), writing_(writing)
{
    if (writing || !inOneStream())
        return;
    // The value of no data tells how long it is.
    hash->getHashValue(window_);
    hash->reset();
    // Otherwise checkHash would agree for a stream that gave no bytes, as the window would still
    // hold the value of no data.
    window_.zeroMemory();
}

StreamWithHash::~StreamWithHash()
{
    if (!writing_ || !isOpen())
        return;
    try {
        StreamWithHash::flush();
    } catch (...) {
        // Whoever needs to know calls close.
    }
}

void* StreamWithHash::getInterface(unsigned int id)
{
    void* const part = partOf<StreamWithHash>(this, id);
    return part ? part : FilteredStream::getInterface(id);
}

unsigned int StreamWithHash::read(void* buffer, unsigned int size)
{
    ZuStream& parent = openParent();
    if (!buffer)
        throw ZuException(ZuStatus::invalidArgument);
    if (writing_)
        throw ZuException(ZuStatus::cannotRead);
    // Less than was asked for then means the end.
    unsigned int const count = readFully(&parent, buffer, size);
    if (inOneStream()) {
        calculateAllButLast(static_cast<unsigned char const*>(buffer), count);
        return count;
    }
    hash_->calculate(buffer, count);
    // A read that ends exactly with the data isn't short, so the comparison waits for the next
    // one, which gets 0 bytes. finished_ keeps it from being repeated.
    if (count < size && !finished_) {
        compareStoredValue();
        finished_ = true;
    }
    return count;
}

void StreamWithHash::calculateAllButLast(unsigned char const* data, unsigned int size)
{
    std::size_t const total = std::size_t{held_} + size;
    // With a full window of 20 and 5 new bytes, the 5 oldest are hashed and the new ones are added
    // at the end. With 50 new bytes, the 20 held ones and then the first 30 new ones are hashed,
    // and the last 20 stay.
    std::size_t const excess = total - std::min<std::size_t>(total, window_.size());
    unsigned int const fromWindow = std::min<std::size_t>(excess, held_);
    unsigned int const fromData = excess - fromWindow;
    hash_->calculate(window_, fromWindow);
    hash_->calculate(data, fromData);
    held_ -= fromWindow;
    std::memmove(window_, window_.bytes() + fromWindow, held_);
    std::copy_n(data + fromData, size - fromData, window_.bytes() + held_);
    held_ += size - fromData;
}

void StreamWithHash::compareStoredValue()
{
    ZuBuffer computed;
    hash_->getHashValue(computed);
    ZuBuffer stored;
    stored.allocate(computed.size());
    if (readFully(valueStream_, stored, stored.size()) < stored.size()) {
        // A decoder may have read on to the end of the stream.
        valueStream_->seek(-static_cast<long long>(stored.size()), ZU_SEEK_CURRENT, zuCurrentSegment);
        if (readFully(valueStream_, stored, stored.size()) < stored.size())
            throw ZuException(ZuStatus::wrongCheckValue);
    }
    if (!std::ranges::equal(stored.span(), computed.span()))
        throw ZuException(ZuStatus::wrongCheckValue);
}

bool StreamWithHash::checkHash()
{
    ZuBuffer value;
    hash_->getHashValue(value);
    return std::ranges::equal(window_.span(), value.span());
}

unsigned int StreamWithHash::write(void const* buffer, unsigned int size)
{
    openParent();
    if (!buffer)
        throw ZuException(ZuStatus::invalidArgument);
    if (!writing_)
        throw ZuException(ZuStatus::cannotWrite);
    // The value has already gone out, and it wouldn't cover data that follow.
    if (finished_)
        throw ZuException(ZuStatus::shortWrite);
    hash_->calculate(buffer, size);
    writeAll(buffer, size);
    return size;
}

void StreamWithHash::flush()
{
    openParent();
    if (!writing_)
        throw ZuException(ZuStatus::cannotWrite);
    if (finished_)
        return;
    ZuBuffer value;
    hash_->getHashValue(value);
    if (valueStream_->write(value, value.size()) < value.size())
        throw ZuException(ZuStatus::shortWrite);
    // Set only once the whole value is out. Later calls of flush then do nothing, so close may
    // follow a flush.
    finished_ = true;
}

void StreamWithHash::close()
{
    // Must come before both streams are let go, since it writes the value.
    if (writing_ && isOpen())
        flush();
    FilteredStream::close();
    valueStream_ = nullptr;
}

ZuPtr<ZuStream> StreamWithHash::clone()
{
    ZuPtr<ZuStream> const dataStream = openParent().clone();
    ZuPtr<ZuStream> const valueStream = valueStream_->clone();
    ZuPtr<ZuHash> const hash = zuCreateHash(session_, hash_->getAlgorithmID());
    if (!dataStream || !valueStream || !hash)
        return {};
    ZuPtr<StreamWithHash> const copy = makeObject<StreamWithHash>(dataStream, valueStream, hash, session_, writing_);
    // If the value was already compared or written here, the copy doesn't do it again.
    copy->finished_ = finished_;
    return copy;
}
