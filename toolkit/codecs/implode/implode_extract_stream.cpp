/*
 * Expands imploded data of two methods. extractAll decodes everything in one run with callbacks,
 * while read serves the KVD method piece by piece through an inner stream made at the first call.
 * From then on that stream holds the position in the data, so copyTo goes through it too, until
 * algorithmEnd drops it.
 */
#include "codecs/implode/implode_extract_stream.h"

#include "codecs/kvd_streams/kvd_extract_stream.h"

#include <Brimcore/codecs/codec_library.h>

ZuPtr<ZuCompressStream> KVDImplodeExtractStream::create(ZuStream* stream, ZU_COMPRESS_METHOD method,
                                                        unsigned short zipFlags)
{
    if (!stream || (method != ZU_METHOD_IMPLODE && method != ZU_METHOD_KVD_IMPLODE))
        throw ZuException(ZuStatus::invalidArgument);
    ZuPtr<KVDImplodeExtractStream> const result = makeObject<KVDImplodeExtractStream>(method, zipFlags);
    result->reset(stream, noLevel, 0);
    return result;
}

void KVDImplodeExtractStream::algorithmEnd()
{
    readStream_ = nullptr;
    WholeExtractStream::algorithmEnd();
}

unsigned int KVDImplodeExtractStream::read(void* buffer, unsigned int size)
{
    requireOpen();
    if (method_ != ZU_METHOD_KVD_IMPLODE)
        return WholeExtractStream::read(buffer, size);
    if (!readStream_)
        readStream_ = KVDExtractStream::create(stream_, method_, 0);
    unsigned int const count = readStream_->read(buffer, size);
    compressBytes_ = readStream_->getCompressBytes();
    normalBytes_ = readStream_->getNormalBytes();
    // Fewer bytes than asked for mean the end. Once set, this has to stay: a later read of size 0
    // gives 0 < 0, which is false and must not clear it.
    isOver_ |= count < size;
    return count;
}

void KVDImplodeExtractStream::copyTo(ZuStream* target, unsigned long long size, unsigned long long* bytesRead,
                                     unsigned long long* bytesWritten)
{
    if (readStream_)
        zuStreamCopyTo(this, target, size, bytesRead, bytesWritten);
    else
        WholeExtractStream::copyTo(target, size, bytesRead, bytesWritten);
}

unsigned int KVDImplodeExtractStream::extractAll()
{
    // The callbacks get a void pointer, so the conversion to the base class has to happen before
    // the type is lost.
    CompressStream* const parameter = this;
    ZuBuffer workArea;
    workArea.allocate(zuGetBufferSize(0x8000 + method_));
    std::int32_t const result = method_ == ZU_METHOD_IMPLODE
                                    ? zuexpl(readCompressed, writeExtracted, workArea, parameter, zipFlags_)
                                    : zuexplode(readCompressed, writeExtracted, workArea, parameter);
    switch (result) {
    // zuexpl also answers 0 when the data break off within a repetition, because nothing marks
    // their end.
    case 0:
        return 0;
    case 3: {
        // Too short for the decoder, but that is what nothing looks like.
        constexpr unsigned int emptyDataSize = 4;
        return compressBytes_ == emptyDataSize && normalBytes_ == 0 ? 0 : ZuStatus::damagedData;
    }
    case 5:
        return ZuStatus::damagedData;
    default:
        return ZuStatus::codecFailed;
    }
}

unsigned int KVDImplodeExtractStream::getStat(ZuStat* stat)
{
    return WholeExtractStream::getStat(stat) | (method_ == ZU_METHOD_KVD_IMPLODE ? ZuStreamState::readable : 0);
}
