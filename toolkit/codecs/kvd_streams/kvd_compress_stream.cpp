/*
 * Drives either the implode or the deflate codec through one record, chosen by the method given to
 * create(). The codec is started before the base class and ended before it too; in between,
 * compress() passes pieces of input on and turns the codec's number into a Step.
 */
#include "codecs/kvd_streams/kvd_compress_stream.h"

#include "codecs/flush_mode.h"
#include "codecs/implode/kvd_codes.h"
#include "codecs/record_step.h"

ZuPtr<ZuCompressStream> KVDCompressStream::create(ZuStream* stream, ZU_COMPRESS_METHOD method, unsigned short level,
                                                  unsigned short options, unsigned int bufferSize)
{
    if (!stream || (method != ZU_METHOD_DEFLATE && method != ZU_METHOD_DEFLATE64 && method != ZU_METHOD_KVD_IMPLODE))
        throw ZuException(ZuStatus::invalidArgument);
    ZuPtr<KVDCompressStream> const result = makeObject<KVDCompressStream>(method, bufferSize);
    result->reset(stream, level, options);
    return result;
}

void KVDCompressStream::algorithmStart()
{
    // For deflate the last argument tells the two variants apart: true is deflate, false
    // deflate64.
    std::int32_t const result = implodes() ? zuImplodeStreamInit(&record_, options_ & kvd::textOption, usableLevel())
                                           : zuDeflateStreamInit(&record_, usableLevel(), method_ == ZU_METHOD_DEFLATE);
    // Thrown before the base class starts, so that it never runs without a codec behind it.
    if (result != 0)
        throw ZuException(ZuStatus::codecNotStarted);
    SteppedCompressStream::algorithmStart();
}

void KVDCompressStream::algorithmEnd()
{
    implodes() ? zuImplodeStreamEnd(&record_) : zuDeflateStreamEnd(&record_);
    SteppedCompressStream::algorithmEnd();
}

KVDCompressStream::Step KVDCompressStream::compress(std::span<unsigned char const>& input,
                                                    std::span<unsigned char>& output, bool isLast)
{
    auto* const codec = implodes() ? zuImplodeStream : zuDeflateStream;
    std::int32_t const result = stepOnRecord(record_, input, output, [&] {
        return codec(&record_, isLast ? FlushMode::inputComplete : FlushMode::moreFollows);
    });
    // Negative is a failure and 1 the end of the compressed data; with anything else the codec
    // wants to be called again.
    return result < 0 ? Step::failed : result == 1 ? Step::complete : Step::goesOn;
}
