/*
 * Pushes what is written to the stream through the library's imploder, which hands its output to
 * writeCompressed. algorithmStart prepares the work area that the imploder works in, so it has to
 * come before compressData and finishData.
 */
#include "codecs/implode/implode_compress_stream.h"

#include "codecs/implode/kvd_codes.h"

#include <Brimcore/codecs/codec_library.h>

ZuPtr<ZuCompressStream> KVDImplodeCompressStream::create(ZuStream* stream, unsigned short level, bool isText)
{
    if (!stream || (level != 1024 && level != 2048 && level != 4096))
        throw ZuException(ZuStatus::invalidArgument);
    ZuPtr<KVDImplodeCompressStream> const result = makeObject<KVDImplodeCompressStream>();
    result->reset(stream, level, isText);
    return result;
}

void KVDImplodeCompressStream::algorithmStart()
{
    // A work area that already has the right size is kept, so starting again only resets it.
    std::uint32_t const size = zuGetImplodeBufferSize();
    if (workArea_.size() != size)
        workArea_.allocate(size);
    CompressStream* const parameter = this;
    if (zuimplode_reset(writeCompressed, workArea_, parameter, options_ & kvd::textOption, level_) != 0)
        throw ZuException(ZuStatus::codecNotStarted);
    PushCompressStream::algorithmStart();
}

void KVDImplodeCompressStream::compressData(std::span<unsigned char const> data)
{
    zuimplode_write(workArea_, data.data(), data.size());
}

void KVDImplodeCompressStream::finishData()
{
    zuimplode_flush(workArea_);
}
