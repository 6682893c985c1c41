/*
 * Sets up codec records whose memory comes zeroed from calloc and goes back through free; the
 * opaque pointer isn't used.
 */
#include "codecs/kvd_streams/codec_allocator.h"

#include <cstdlib>

void* _ZuBrimcore_zalloc(void*, std::uint32_t items, std::uint32_t size)
{
    return std::calloc(items, size);
}

void _ZuBrimcore_zfree(void*, void* block)
{
    std::free(block);
}

zu_stream makeCodecRecord()
{
    zu_stream record = {};
    record.zalloc = _ZuBrimcore_zalloc;
    record.zfree = _ZuBrimcore_zfree;
    return record;
}
