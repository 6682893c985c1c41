/*
 * Feeds the data that pass through it, in either direction, to a set of hashes, and can judge on
 * the way whether they are text. read and write both go through calculate, which serves the hashes
 * and, while content_ is ZU_CONTENT_DETECT, detectContent. A parent is optional: without one,
 * write only hashes, while read and flush throw. Results are fetched by algorithm with getCheckSum
 * or getHash, also after close.
 */
#include "foundation/streams/hash_stream.h"

#include "foundation/streams/caller_buffer.h"

#include "foundation/values/byte_order.h"
#include "foundation/values/text_bytes.h"

#include <algorithm>

namespace {

// So much text in a row is not followed by binary data.
constexpr unsigned int enoughText = 8192;

} // namespace

ZuPtr<ZuHashStream> zuCreateHashStream(ZuSession* session, ZuStream* stream, unsigned short algorithm)
{
    return HashStream::create(session, stream, algorithm);
}

ZuPtr<HashStream> HashStream::create(ZuSession* session, ZuStream* stream, unsigned short algorithm)
{
    ZuPtr<HashStream> const hashing = makeObject<HashStream>(session, stream);
    if (algorithm != ZU_HASH_NONE)
        hashing->createHash(algorithm);
    return hashing;
}

ZuStream& HashStream::openParent() const
{
    if (!parent_)
        throw ZuException(ZuStatus::notOpen);
    return *parent_;
}

unsigned int HashStream::read(void* buffer, unsigned int size)
{
    unsigned int const count = openParent().read(buffer, size);
    calculate(buffer, count);
    return count;
}

unsigned int HashStream::write(void const* buffer, unsigned int size)
{
    requireBuffer(buffer, size);
    // Comes first, so after a short write the hashes cover the whole piece, not just the part that
    // the parent took.
    calculate(buffer, size);
    if (parent_ && size && parent_->write(buffer, size) < size)
        throw ZuException(ZuStatus::shortWrite);
    return size;
}

void HashStream::calculate(void const* data, unsigned int size)
{
    if (size == 0)
        return;
    for (ZuHash* const hash : hashes_)
        hash->calculate(data, size);
    if (content_ == ZU_CONTENT_DETECT)
        detectContent(static_cast<unsigned char const*>(data), size);
}

void HashStream::detectContent(unsigned char const* data, unsigned int size)
{
    // With 8000 bytes of text seen, only the first 192 of a further 500 are looked at. If they are
    // text too, the count reaches 8192 and the matter is settled.
    size = std::min(size, enoughText - textCount_);
    if (!isText(data, size))
        content_ = ZU_CONTENT_BINARY;
    else if ((textCount_ += size) == enoughText)
        content_ = ZU_CONTENT_TEXT;
}

unsigned long long HashStream::seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment)
{
    return parent_ ? parent_->seek(offset, origin, segment) : 0;
}

void HashStream::close()
{
    if (!parent_)
        return;
    // If this throws, the parent is kept, and close can be called again.
    flush();
    parent_ = nullptr;
}

bool HashStream::setSize(unsigned long long size)
{
    // Throws without a parent, which is why parent_ needs no check below.
    flush();
    return parent_->setSize(size);
}

unsigned int HashStream::getStat(ZuStat* stat)
{
    using namespace ZuStreamState;
    if (!parent_)
        return writable | canRewind;
    // Seeking and resizing are passed on but not announced, as the hashes don't follow them.
    return parent_->getStat(stat) & ~(canSeek | segmented | resizable | shared);
}

unsigned int HashStream::getCheckSum(unsigned short algorithm)
{
    ZuPtr<ZuHash> const hash = getHash(algorithm);
    if (!hash)
        return 0;
    ZuBuffer value;
    hash->getHashValue(value);
    unsigned char const* const bytes = value.bytes();
    // The bytes 78 56 34 12 give 0x12345678. A value of any length but 4 or 2 gives 0, as does an
    // algorithm that has no hash here.
    if (value.size() == 4)
        return loadLittleEndian<std::uint32_t>(bytes);
    return value.size() == 2 ? loadLittleEndian<std::uint16_t>(bytes) : 0;
}

void HashStream::addHash(ZuHash* hash)
{
    if (!hash)
        throw ZuException(ZuStatus::invalidArgument);
    // One hash per algorithm: a second one is dropped silently and gets no data from here.
    if (getHash(hash->getAlgorithmID()))
        return;
    try {
        hashes_.emplace_back(hash);
    } catch (std::bad_alloc const&) {
        throw ZuException(ZuStatus::outOfMemory);
    }
}

ZuPtr<ZuHash> HashStream::createHash(unsigned short algorithm)
{
    if (ZuPtr<ZuHash> const known = getHash(algorithm))
        return known;
    ZuPtr<ZuHash> const hash = zuCreateHash(session_, algorithm);
    // Refuses null, so a hash that couldn't be made ends in an exception.
    addHash(hash);
    return hash;
}

ZuPtr<ZuHash> HashStream::getHash(unsigned short algorithm)
{
    auto const found = std::ranges::find(hashes_, algorithm, [](ZuHash* hash) { return hash->getAlgorithmID(); });
    return found == hashes_.end() ? ZuPtr<ZuHash>() : *found;
}

void HashStream::reset()
{
    for (ZuHash* const hash : hashes_)
        hash->reset();
    // Turns detection on even if it was off before.
    content_ = ZU_CONTENT_DETECT;
    textCount_ = 0;
}
