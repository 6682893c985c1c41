/*
 * Holds the archive extra data record as one buffer of blocks, which it edits, loads, saves and
 * moves to or from a stream. The work on single blocks is left to the zu functions for extra
 * fields, called with a size field of four bytes. length_ tells how much of data_ counts; the
 * buffer may be longer after a deletion.
 */
#include "zip/records/central_extra_data.h"

#include "foundation/values/byte_order.h"

#include <Brimcore/zip/extra_field.h>

#include <cstring>

namespace {

constexpr int sizeWidth = 4;

} // namespace

unsigned char const* ZipCentralExtraData::parseExtraField(unsigned char const* data, unsigned short& id,
                                                          unsigned int& size, unsigned int& remaining)
{
    return zuParseExtraField(data, id, size, remaining, sizeWidth);
}

// Drops the blocks that have this id and puts the new one last. The new buffer is complete before
// the old one is replaced, so data may point into the present blocks, and a failure leaves them as
// they were.
void ZipCentralExtraData::addExtraField(unsigned short id, unsigned char const* data, unsigned int size)
{
    unsigned int newLength = 0;
    unsigned char* const block = zuAddExtraField(data_.bytes(), length_, id, size, data, newLength, sizeWidth);
    if (!block)
        throw ZuException(ZuStatus::extraFieldsTooLarge);
    data_.assign(block, newLength, false);
    length_ = newLength;
}

// Blocks with the same id stay, unlike in addExtraField().
void ZipCentralExtraData::appendExtraField(unsigned short id, unsigned char const* data, unsigned int size)
{
    unsigned int newLength = 0;
    unsigned char* const block = zuAppendExtraField(data_.bytes(), length_, id, size, data, newLength, sizeWidth);
    if (!block)
        throw ZuException(ZuStatus::extraFieldsTooLarge);
    data_.assign(block, newLength, false);
    length_ = newLength;
}

void ZipCentralExtraData::delExtraField(unsigned short id)
{
    // The remaining blocks move together inside data_, which keeps its size; only length_ shrinks.
    length_ = zuDelExtraField(data_.bytes(), id, length_, sizeWidth);
}

unsigned int ZipCentralExtraData::load(void const* data, unsigned int size, unsigned int)
{
    data_.release();
    if (data && size != 0)
        data_.assign(data, size);
    length_ = data_.size();
    return size;
}

unsigned int ZipCentralExtraData::save(void* data, unsigned int size, unsigned int) const
{
    if (data && length_ != 0 && length_ <= size)
        std::memcpy(data, data_.bytes(), length_);
    return length_;
}

unsigned int ZipCentralExtraData::read(ZuStream* stream, unsigned int size)
{
    // A size of 0 is refused, as write() puts out no record for that.
    if (!stream || size == 0)
        throw ZuException(ZuStatus::invalidArgument);
    data_ = readExactly(stream, size, ZuStatus::damagedDirectory);
    length_ = data_.size();
    return length_;
}

unsigned int ZipCentralExtraData::write(ZuStream* stream)
{
    if (!stream)
        throw ZuException(ZuStatus::invalidArgument);
    if (length_ == 0)
        return 0;
    unsigned char header[8];
    storeLittleEndian(storeLittleEndian(header, signature), length_);
    return stream->write(header, sizeof header) + stream->write(data_.bytes(), length_);
}
