#pragma once

#include <Brimcore/foundation/exception.h>

// Only a request for no bytes at all may come without memory for them.
inline void requireBuffer(void const* buffer, unsigned int size)
{
    if (!buffer && size != 0)
        throw ZuException(ZuStatus::invalidArgument);
}
