/*
 * Runs zextract over the whole inner stream in one call, with the base class's callbacks for
 * reading and writing; any answer but 0 becomes damagedData.
 */
#include "codecs/lzw/compress_lzw_extract_stream.h"

#include <Brimcore/codecs/codec_library.h>

ZuPtr<ZuCompressStream> CompressLZWExtractStream::create(ZuStream* stream)
{
    ZuPtr<CompressLZWExtractStream> const result = makeObject<CompressLZWExtractStream>();
    result->reset(stream, noLevel, 0);
    return result;
}

unsigned int CompressLZWExtractStream::extractAll()
{
    CompressStream* const parameter = this;
    bool const isGood = zextract(readCompressed, writeExtracted, parameter, 0) == 0;
    return isGood ? 0 : ZuStatus::damagedData;
}
