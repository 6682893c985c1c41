/*
 * Runs zuunshrink over the whole inner stream in one call, in a work area of the size that
 * zuGetShrunkBufferSize names; any answer but 0 becomes codecFailed.
 */
#include "codecs/lzw/shrunk_extract_stream.h"

#include <Brimcore/codecs/codec_library.h>

ZuPtr<ZuCompressStream> ShrunkExtractStream::create(ZuStream* stream)
{
    ZuPtr<ShrunkExtractStream> const result = makeObject<ShrunkExtractStream>();
    result->reset(stream, noLevel, 0);
    return result;
}

unsigned int ShrunkExtractStream::extractAll()
{
    ZuBuffer workArea;
    workArea.allocate(zuGetShrunkBufferSize());
    CompressStream* const parameter = this;
    bool const isGood = zuunshrink(readCompressed, writeExtracted, workArea, parameter) == 0;
    return isGood ? 0 : ZuStatus::codecFailed;
}
