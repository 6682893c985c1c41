/*
 * Walks, searches, copies and rebuilds lists of extra field blocks, each an id of two bytes, a
 * size field of two or four and the data. All of it rests on zuParseExtraField(), which checks one
 * block against the bytes that remain; everyBlock() repeats that until a block doesn't fit or the
 * visitor has enough. Adding makes a new buffer, while deleting works in place.
 */
#include <Brimcore/zip/extra_field.h>

#include "foundation/values/byte_order.h"

#include <Brimcore/foundation/exception.h>

#include <cstdlib>
#include <cstring>

namespace {

unsigned int headerSize(int width)
{
    return 2 + width;
}

bool knownWidth(int width)
{
    return width == 2 || width == 4;
}

unsigned char* putHeader(unsigned char* to, unsigned short id, unsigned int size, int width)
{
    to = storeLittleEndian(to, id);
    return width == 2 ? storeLittleEndian(to, static_cast<std::uint16_t>(size)) : storeLittleEndian(to, size);
}

// The blocks of a buffer, one after the other, as long as they fit.
template <class Visit>
void everyBlock(unsigned char const* buffer, unsigned int length, int width, Visit const& visit)
{
    // length is this function's own copy. The parser takes the header off it and the loop the
    // data, so it matches the bytes from block on.
    unsigned short id = 0;
    unsigned int size = 0;
    for (unsigned char const* block = buffer;;) {
        unsigned char const* const data = zuParseExtraField(block, id, size, length, width);
        if (!data || !visit(id, data, size))
            return;
        block = data + size;
        length -= size;
    }
}

// The kept blocks with one more behind them.
unsigned char* build(unsigned char const* buffer, unsigned short const* skipId, unsigned int length, unsigned short id,
                     unsigned int size, unsigned char const* data, unsigned int& newLength, int width)
{
    if (!data || !knownWidth(width) || (width == 2 && size > UINT16_MAX))
        return nullptr;
    // Measured before allocating, and with the same walk as the copy, so that the kept blocks fill
    // exactly this many bytes. A broken tail isn't counted and gets lost.
    unsigned int const kept = zuGetExtraFieldSize(buffer, skipId, length, width);
    // In 64 bits the sum can't wrap. With width 2, kept blocks of 65,530 bytes and 2 bytes of data
    // give 65,536, one too many, and the answer is null.
    std::uint64_t const total = std::uint64_t{kept} + headerSize(width) + size;
    if (total > (width == 2 ? UINT16_MAX : UINT32_MAX))
        return nullptr;
    // The caller gets a block from malloc and owns it; the old buffer is left alone.
    auto* const block = static_cast<unsigned char*>(std::malloc(total));
    if (!block)
        throw ZuException(ZuStatus::outOfMemory);
    zuCopyExtraField(block, buffer, skipId, kept, length, width);
    std::memcpy(putHeader(block + kept, id, size, width), data, size);
    newLength = total;
    return block;
}

} // namespace

// Takes only the header off remaining; the caller subtracts size before it goes on. With width 2
// and 10 bytes remaining, a size of 6 just fits and 7 gives null, though id, size and remaining
// have changed by then.
unsigned char const* zuParseExtraField(unsigned char const* block, unsigned short& id, unsigned int& size,
                                       unsigned int& remaining, int width)
{
    if (!block || !knownWidth(width) || remaining < headerSize(width))
        return nullptr;
    remaining -= headerSize(width);
    id = loadLittleEndian<std::uint16_t>(block);
    size = width == 2 ? loadLittleEndian<std::uint16_t>(block + 2) : loadLittleEndian<std::uint32_t>(block + 2);
    return size > remaining ? nullptr : block + headerSize(width);
}

// After the last block the answer points to the end with remaining at 0, and the next call gives
// null.
unsigned char const* zuGetNextExtraField(unsigned char const* block, unsigned int& remaining, int width)
{
    unsigned short id = 0;
    unsigned int size = 0;
    unsigned char const* const data = zuParseExtraField(block, id, size, remaining, width);
    if (!data)
        return nullptr;
    remaining -= size;
    return data + size;
}

// The first block with the id wins. An empty block gives a pointer and size 0; without a match the
// answer is null and size stays untouched.
unsigned char const* zuGetExtraFieldData(unsigned short id, unsigned int& size, unsigned char const* buffer,
                                         unsigned int length, int width)
{
    unsigned char const* found = nullptr;
    everyBlock(buffer, length, width, [&](unsigned short blockId, unsigned char const* data, unsigned int blockSize) {
        if (blockId != id)
            return true;
        found = data;
        size = blockSize;
        return false;
    });
    return found;
}

// A null skipId counts all blocks. The total is smaller than length when the last bytes form no
// whole block.
unsigned int zuGetExtraFieldSize(unsigned char const* buffer, unsigned short const* skipId, unsigned int length,
                                 int width)
{
    unsigned int total = 0;
    everyBlock(buffer, length, width, [&](unsigned short id, unsigned char const*, unsigned int size) {
        if (!skipId || id != *skipId)
            total += headerSize(width) + size;
        return true;
    });
    return total;
}

unsigned int zuCopyExtraField(unsigned char* target, unsigned char const* source, unsigned short const* skipId,
                              unsigned int capacity, unsigned int length, int width)
{
    if (!target)
        return 0;
    unsigned int written = 0;
    everyBlock(source, length, width, [&](unsigned short id, unsigned char const* data, unsigned int size) {
        if (skipId && id == *skipId)
            return true;
        unsigned int const whole = headerSize(width) + size;
        // written never exceeds capacity, so the difference can't wrap. The first block without
        // room ends the copy, even if a later one would fit.
        if (whole > capacity - written)
            return false;
        // Source and target are the same buffer when blocks are deleted.
        std::memmove(target + written, data - headerSize(width), whole);
        // It never runs ahead of the reading, so blocks not yet visited stay intact in a shared
        // buffer. With blocks of 8, 10 and 12 bytes, deleting the second moves the third from 18
        // to 8 and gives 20.
        written += whole;
        return true;
    });
    return written;
}

unsigned char* zuAddExtraField(unsigned char const* buffer, unsigned int length, unsigned short id, unsigned int size,
                               unsigned char const* data, unsigned int& newLength, int width)
{
    // The id serves as skipId as well, so the new block replaces its namesakes and comes last.
    return build(buffer, &id, length, id, size, data, newLength, width);
}

unsigned char* zuAppendExtraField(unsigned char const* buffer, unsigned int length, unsigned short id,
                                  unsigned int size, unsigned char const* data, unsigned int& newLength, int width)
{
    return build(buffer, nullptr, length, id, size, data, newLength, width);
}

unsigned int zuDelExtraField(unsigned char* buffer, unsigned short id, unsigned int length, int width)
{
    // The result can't outgrow the source, so length is enough as capacity.
    return zuCopyExtraField(buffer, buffer, &id, length, length, width);
}
