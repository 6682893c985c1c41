/*
 * Hands callers the compression methods on offer, and takes the system's page size at start-up.
 */
#include "archive/session/session.h"
#include "codecs/codec_table.h"

#include <unistd.h>

BRIMCORE_API unsigned int g_PageSize = ::sysconf(_SC_PAGESIZE);

ZuPtr<ZuObjectIterator<ZuCompressMethod const*>> Session::getCompressMethodIterator(unsigned int capabilities)
{
    auto iterator = makeObject<ObjectIterator<ZuCompressMethod const*>>();
    for (ZuCompressMethod const* const method : offeredMethods()) {
        // Zero asks for nothing in particular and lets each method through; otherwise one shared
        // bit is enough.
        if (capabilities == 0 || (method->getCapabilities() & capabilities))
            iterator->push_back(method);
    }
    return iterator;
}
