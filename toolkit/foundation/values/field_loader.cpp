/*
 * Takes integers of one, two, four and eight bytes out of a raw record. The public functions
 * differ only in the width of the value; each hands over to load, which checks the bounds before
 * it touches anything of the caller's.
 */
#include "foundation/values/field_loader.h"

#include "foundation/values/byte_order.h"

#include <Brimcore/foundation/exception.h>

namespace {

template <class T>
unsigned char const* load(unsigned char const* cursor, unsigned int& remaining, T& value, bool littleEndian)
{
    // Stands before the first write: with 3 bytes remaining, a 4-byte field throws here.
    if (!cursor || remaining < sizeof(T))
        throw ZuException(ZuStatus::invalidArgument);
    value = littleEndian ? loadLittleEndian<T>(cursor) : loadBigEndian<T>(cursor);
    remaining -= sizeof(T);
    return cursor + sizeof(T);
}

} // namespace

unsigned char const* zuLoadVerifyBYTE(unsigned char const* cursor, unsigned int& remaining, unsigned char& value)
{
    // A single byte reads the same in either order, so the flag has no effect here.
    return load(cursor, remaining, value, true);
}

unsigned char const* zuLoadVerifyUINT16(unsigned char const* cursor, unsigned int& remaining, unsigned short& value,
                                        bool littleEndian)
{
    return load(cursor, remaining, value, littleEndian);
}

unsigned char const* zuLoadVerifyUINT32(unsigned char const* cursor, unsigned int& remaining, unsigned int& value,
                                        bool littleEndian)
{
    return load(cursor, remaining, value, littleEndian);
}

unsigned char const* zuLoadVerifyUINT64(unsigned char const* cursor, unsigned int& remaining, unsigned long long& value,
                                        bool littleEndian)
{
    return load(cursor, remaining, value, littleEndian);
}
