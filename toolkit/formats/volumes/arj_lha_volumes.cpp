/*
 * Builds the extensions with at least two digits: segment 7 gives .a07 or .l07, segment 100 .a100
 * or .l100.
 */
#include "formats/volumes/arj_lha_volumes.h"

#include "foundation/files/segment_names.h"

ZuString ArjMultiStream::extensionOf(unsigned int segment) const
{
    return numbered(L".a%02u", segment);
}

ZuString LhaMultiStream::extensionOf(unsigned int segment) const
{
    return numbered(L".l%02u", segment);
}
