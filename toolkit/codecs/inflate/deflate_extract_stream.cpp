/*
 * Offers deflate and deflate64 data as a stream on top of the zuinflate functions, which keep
 * their state in workArea_. algorithmStart prepares that state and read takes pieces from it,
 * while extractAll runs from start to end in one call. Either way the compressed bytes come in
 * through the readCompressed callback, which gets the stream as its parameter.
 */
#include "codecs/inflate/deflate_extract_stream.h"

#include <Brimcore/codecs/codec_library.h>

ZuPtr<ZuCompressStream> DeflateExtractStream::create(ZuStream* stream, ZU_COMPRESS_METHOD method, bool usesRead)
{
    if (!stream || (method != ZU_METHOD_DEFLATE && method != ZU_METHOD_DEFLATE64))
        throw ZuException(ZuStatus::invalidArgument);
    ZuPtr<DeflateExtractStream> const result = makeObject<DeflateExtractStream>(method, usesRead);
    result->reset(stream, noLevel, 0);
    return result;
}

void DeflateExtractStream::algorithmStart()
{
    std::uint32_t const size = zuGetInflateBufferSize();
    if (workArea_.size() != size)
        workArea_.allocate(size);
    // A void* keeps no type, so the conversion to the base class has to happen before; its address
    // may differ from that of the whole object.
    CompressStream* const parameter = this;
    zuinflate_reset(readCompressed, workArea_, parameter, isDeflate());
    gaveBack_ = false;
    CompressStream::algorithmStart();
}

unsigned int DeflateExtractStream::read(void* buffer, unsigned int size)
{
    requireOpen();
    if (!buffer)
        throw ZuException(ZuStatus::invalidArgument);
    usesRead_ = true;
    unsigned int const count = zuinflate_read(workArea_, buffer, size);
    // Data that couldn't be read look damaged to the decoder.
    throwKeptFailure();
    if (zuinflate_error(workArea_) != 0)
        throw ZuException(ZuStatus::codecFailed);
    normalBytes_ += count;
    // With faults ruled out above, only the end of the data makes a read fall short. A size of 0
    // never shows it.
    isOver_ |= count < size;
    keepFailure([&] { giveBackUnused(); });
    throwKeptFailure();
    return count;
}

void DeflateExtractStream::giveBackUnused()
{
    // The decoder would report the same bytes again on a later read, and they must be given back
    // just once.
    std::int32_t const unused = gaveBack_ ? 0 : zuinflate_unused(workArea_, nullptr);
    giveBack(unused);
    gaveBack_ |= unused != 0;
}

void DeflateExtractStream::copyTo(ZuStream* target, unsigned long long size, unsigned long long* bytesRead,
                                  unsigned long long* bytesWritten)
{
    // Extracting at once builds a new decoder in the work area, which would lose the place that
    // read has reached.
    if (usesRead_)
        zuStreamCopyTo(this, target, size, bytesRead, bytesWritten);
    else
        WholeExtractStream::copyTo(target, size, bytesRead, bytesWritten);
}

unsigned int DeflateExtractStream::extractAll()
{
    CompressStream* const parameter = this;
    std::int32_t const result = zuinflate(readCompressed, writeExtracted, workArea_, parameter, isDeflate());
    return result == 0 ? 0 : result == 7 ? ZuStatus::truncatedData : ZuStatus::damagedData;
}

unsigned int DeflateExtractStream::getStat(ZuStat* stat)
{
    return WholeExtractStream::getStat(stat) | ZuStreamState::readable;
}
