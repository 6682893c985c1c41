#include "codecs/kvd_streams/kvd_compress_stream.h"

#include "codecs/record_step.h"

namespace {

constexpr std::int32_t moreFollows = 0, inputComplete = 2;

} // namespace

ZuPtr<ZuCompressStream> KVDCompressStream::create(ZuStream* stream, ZU_COMPRESS_METHOD method, unsigned short level,
                                                  unsigned short options, unsigned int bufferSize)
{
    if (!stream || (method != ZU_METHOD_DEFLATE && method != ZU_METHOD_DEFLATE64))
        throw ZuException(ZuStatus::invalidArgument);
    ZuPtr<KVDCompressStream> const result = makeObject<KVDCompressStream>(method, bufferSize);
    result->reset(stream, level, options);
    return result;
}

void KVDCompressStream::algorithmStart()
{
    if (zuDeflateStreamInit(&record_, usableLevel(), method_ == ZU_METHOD_DEFLATE) != 0)
        throw ZuException(ZuStatus::codecNotStarted);
    CompressStream::algorithmStart();
}

void KVDCompressStream::algorithmEnd()
{
    zuDeflateStreamEnd(&record_);
    CompressStream::algorithmEnd();
}

KVDCompressStream::Step KVDCompressStream::compress(std::span<unsigned char const>& input,
                                                    std::span<unsigned char>& output, bool isLast)
{
    std::int32_t const result = stepOnRecord(
        record_, input, output, [&] { return zuDeflateStream(&record_, isLast ? inputComplete : moreFollows); });
    return result < 0 ? Step::failed : result == 1 ? Step::complete : Step::goesOn;
}
