/*
 * Puts a hash between the cipher and the stream, so that the digest covers the encrypted bytes in
 * both directions. Writing goes through the cipher and the hash, and flush() then puts the digest
 * behind the data, past both of them. Reading takes the same path back until the cipher delivers
 * less than was asked for, and then the stored digest is fetched from the raw stream. Only after
 * that can isValid() compare the two.
 */
#include "zip/crypto/transform_stream_with_hash.h"

#include "foundation/streams/hash_stream.h"
#include "foundation/streams/sub_stream.h"
#include "foundation/values/byte_order.h"
#include "zip/crypto/trailing_code_stream.h"

#include <array>
#include <cstring>

namespace {

constexpr std::uint32_t signature = 0x03014B50;
// Four bytes of signature and two for the digest's size, both little-endian.
constexpr unsigned int prefixSize = 6;
constexpr unsigned int longestValue = 64;

unsigned int trailerSize(ZuHash* hash)
{
    // A keyed hash has the same digest size as the plain one, so the bit is masked out. SHA-256
    // gives 6 + 32 = 38 either way.
    constexpr unsigned int keyed = 0x0200;
    switch (hash->getAlgorithmID() & ~keyed) {
    case ZU_HASH_SHA1:
        return prefixSize + 20;
    case ZU_HASH_SHA256:
        return prefixSize + 32;
    case ZU_HASH_SHA384:
        return prefixSize + 48;
    case ZU_HASH_SHA512:
        return prefixSize + 64;
    default:
        throw ZuException(ZuStatus::unknownAlgorithm);
    }
}

bool knowsItsSize(ZuStream* stream)
{
    ZuStat stat(nullptr, 0);
    stream->getStat(&stat);
    // A size of 0 or of all ones counts as unknown, and the end is then found by reading.
    return stat.knows(ZuStatField::size) && stat.getSize() != 0 && stat.getSize() != ~0ULL;
}

// The encrypted bytes alone; empty when the stream hasn't even room for the digest.
ZuPtr<ZuStream> encryptedPart(ZuStream* stream, ZuHash* hash)
{
    ZuStat stat(nullptr, 0);
    stream->getStat(&stat);
    unsigned long long const position = stream->tell();
    unsigned int const trailer = trailerSize(hash);
    // Compared in this order, the subtractions can't wrap. With a size of 1000, a position of 100
    // and SHA-1, 1000 - 100 - 26 = 874 encrypted bytes remain.
    if (stat.getSize() < position || stat.getSize() - position < trailer)
        return {};
    return SubStream::create(stream, stat.getSize() - position - trailer);
}

} // namespace

unsigned int zuGetSizeHMAC(ZuHash* hash)
{
    return hash ? trailerSize(hash) : 0;
}

ZuPtr<TransformStreamWithHash> TransformStreamWithHash::create(bool encrypting, ZuHash* hash, ZuSession* session,
                                                               ZuDataTransform* transform, ZuStream* stream,
                                                               unsigned int bufferSize)
{
    if (!hash || !transform || !stream || bufferSize == 0)
        throw ZuException(ZuStatus::invalidArgument);
    // raw is where the digest is written or read, encrypted is what the cipher may touch. With a
    // known size the second is limited to the data. Otherwise both are the stream that holds the
    // trailer back, as the trailer comes out of it after the data.
    ZuPtr<ZuStream> raw = stream, encrypted = stream;
    if (!encrypting && knowsItsSize(stream))
        encrypted = encryptedPart(stream, hash);
    else if (!encrypting)
        raw = encrypted = makeObject<TrailingCodeStream>(stream, trailerSize(hash));
    // Without room for a digest nothing is decrypted. Marked as finished, the stream reads as
    // empty, and isValid() answers false because no digest was stored.
    if (!encrypted) {
        ZuPtr<TransformStreamWithHash> empty = makeObject<TransformStreamWithHash>(encrypting, hash, stream, stream);
        empty->finished_ = true;
        return empty;
    }
    ZuPtr<HashStream> const hashing = HashStream::create(session, encrypted, ZU_HASH_NONE);
    hashing->addHash(hash);
    ZuPtr<TransformStream> const cipher = TransformStream::create(
        transform, hashing, bufferSize, encrypting ? TransformStream::Empty::padding : TransformStream::Empty::nothing);
    return makeObject<TransformStreamWithHash>(encrypting, hash, cipher, raw);
}

TransformStreamWithHash::~TransformStreamWithHash()
{
    try {
        if (encrypting_ && parent_)
            flush();
    } catch (...) {
        // Whoever needs to know closes the stream.
    }
}

unsigned int TransformStreamWithHash::write(void const* buffer, unsigned int size)
{
    ZuStream& cipher = openParent();
    if (!encrypting_)
        throw ZuException(ZuStatus::cannotWrite);
    return finished_ || size == 0 ? 0 : cipher.write(buffer, size);
}

void TransformStreamWithHash::flush()
{
    if (!encrypting_)
        throw ZuException(ZuStatus::cannotWrite);
    if (finished_ || !parent_)
        return;
    // The cipher must write its last block first, since that block belongs to the digest too.
    parent_->flush();
    hash_->getHashValue(storedValue_);
    // Set before the trailer is written, so that a later flush(), also the one from close() or the
    // destructor, doesn't write a second one, even if this one fails.
    finished_ = true;
    unsigned int const size = storedValue_.size();
    if (size == 0)
        return;
    if (size > longestValue)
        throw ZuException(ZuStatus::invalidArgument);
    std::array<unsigned char, prefixSize + longestValue> trailer;
    unsigned char* const value = storeLittleEndian<std::uint16_t>(storeLittleEndian(trailer.data(), signature), size);
    std::memcpy(value, storedValue_.bytes(), size);
    // Goes to the raw stream, as the trailer is neither encrypted nor hashed.
    if (rawStream_->write(trailer.data(), prefixSize + size) != prefixSize + size)
        throw ZuException(ZuStatus::shortWrite);
}

void TransformStreamWithHash::close()
{
    // When this throws, both streams are kept.
    if (encrypting_)
        flush();
    parent_ = nullptr;
    rawStream_ = nullptr;
}

unsigned int TransformStreamWithHash::read(void* buffer, unsigned int size)
{
    ZuStream& cipher = openParent();
    if (encrypting_)
        throw ZuException(ZuStatus::cannotRead);
    if (finished_)
        return 0;
    unsigned int const count = cipher.read(buffer, size);
    // Only a short count shows the end. If the last read was filled exactly, the digest is fetched
    // by the next one, which returns 0.
    if (count < size)
        readStoredValue();
    return count;
}

// Throws nothing itself for a trailer that is missing, malformed or cut off: storedValue_ stays
// empty, and isValid() answers false.
void TransformStreamWithHash::readStoredValue()
{
    finished_ = true;
    std::array<unsigned char, prefixSize> prefix;
    if (readFully(rawStream_, prefix.data(), prefix.size()) != prefix.size() ||
        loadLittleEndian<std::uint32_t>(prefix.data()) != signature)
        return;
    unsigned int const size = loadLittleEndian<std::uint16_t>(prefix.data() + 4);
    if (size == 0 || size > longestValue)
        return;
    if (readFully(rawStream_, storedValue_.allocate(size), size) != size)
        storedValue_.release();
}

unsigned int TransformStreamWithHash::getStat(ZuStat* stat)
{
    // The cipher's state, less the direction that this stream refuses.
    unsigned int const state = openParent().getStat(stat);
    return state & ~(encrypting_ ? ZuStreamState::readable : ZuStreamState::writable);
}

bool TransformStreamWithHash::isValid()
{
    if (storedValue_.size() == 0)
        return false;
    ZuBuffer value;
    hash_->getHashValue(value);
    // The sizes are compared first, so that memcmp stays within both buffers.
    return value.size() == storedValue_.size() && std::memcmp(value.bytes(), storedValue_.bytes(), value.size()) == 0;
}
