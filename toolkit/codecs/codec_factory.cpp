#include "codecs/bzip2/bzip2_compress_stream.h"
#include "codecs/bzip2/bzip2_extract_stream.h"
#include "codecs/compress_stream.h"
#include "codecs/deflate/deflate_compress_stream.h"
#include "codecs/implode/implode_compress_stream.h"
#include "codecs/implode/implode_extract_stream.h"
#include "codecs/implode/kvd_codes.h"
#include "codecs/inflate/deflate_extract_stream.h"
#include "codecs/kvd_streams/kvd_compress_stream.h"
#include "codecs/kvd_streams/kvd_extract_stream.h"
#include "codecs/lzma/lzma_streams.h"
#include "codecs/lzw/compress_lzw_extract_stream.h"
#include "codecs/lzw/shrunk_extract_stream.h"
#include "codecs/ppmd/ppmd_streams.h"

#include <algorithm>

namespace {

struct Wanted {
    ZuStream* stream;
    ZU_COMPRESS_METHOD method;
    unsigned short level, options;
    unsigned int bufferSize;
};

struct Codec {
    bool compresses;
    ZU_COMPRESS_METHOD method;
    ZuPtr<ZuCompressStream> (*create)(Wanted const& wanted);
};

// Asks for the streams that are built on the codecs' records.
constexpr unsigned short onRecords = 0x2;

constexpr unsigned long long unknownSize = ~0ULL;

ZuPtr<ZuCompressStream> createDeflate(Wanted const& wanted)
{
    if (wanted.options & onRecords)
        return KVDCompressStream::create(wanted.stream, wanted.method, wanted.level, 0, 0);
    return DeflateCompressStream::create(wanted.stream, wanted.method, wanted.level);
}

ZuPtr<ZuCompressStream> createInflate(Wanted const& wanted)
{
    return DeflateExtractStream::create(wanted.stream, wanted.method, wanted.options & onRecords);
}

ZuPtr<ZuCompressStream> createImplode(Wanted const& wanted)
{
    if (wanted.options & onRecords)
        return KVDCompressStream::create(wanted.stream, wanted.method, wanted.level, wanted.options, 0);
    return KVDImplodeCompressStream::create(wanted.stream, wanted.level, wanted.options & kvd::textOption);
}

ZuPtr<ZuCompressStream> createExplode(Wanted const& wanted)
{
    if (wanted.method == ZU_METHOD_KVD_IMPLODE && (wanted.options & onRecords))
        return KVDExtractStream::create(wanted.stream, wanted.method, 0);
    return KVDImplodeExtractStream::create(wanted.stream, wanted.method, 0);
}

constexpr Codec codecs[] = {
    {true, ZU_METHOD_STORE, [](auto& wanted) { return CompressStream::create(wanted.stream, true); }},
    {true, ZU_METHOD_DEFLATE, createDeflate},
    {true, ZU_METHOD_DEFLATE64, createDeflate},
    {true, ZU_METHOD_KVD_IMPLODE, createImplode},
    {true, ZU_METHOD_BZIP2,
     [](auto& wanted) { return BZip2CompressStream::create(wanted.stream, wanted.level, wanted.bufferSize); }},
    {true, ZU_METHOD_LZMA,
     [](auto& wanted) { return LZMACompressStream::create(wanted.stream, wanted.level, wanted.options); }},
    {true, ZU_METHOD_PPMD,
     [](auto& wanted) { return PPMdCompressStream::create(wanted.stream, wanted.level, wanted.options); }},
    {false, ZU_METHOD_STORE, [](auto& wanted) { return CompressStream::create(wanted.stream, false); }},
    {false, ZU_METHOD_SHRINK, [](auto& wanted) { return ShrunkExtractStream::create(wanted.stream); }},
    {false, ZU_METHOD_IMPLODE, createExplode},
    {false, ZU_METHOD_DEFLATE, createInflate},
    {false, ZU_METHOD_DEFLATE64, createInflate},
    {false, ZU_METHOD_KVD_IMPLODE, createExplode},
    {false, ZU_METHOD_BZIP2, [](auto& wanted) { return BZip2ExtractStream::create(wanted.stream, wanted.bufferSize); }},
    {false, ZU_METHOD_LZMA, [](auto& wanted) { return LZMAExtractStream::create(wanted.stream, unknownSize); }},
    {false, ZU_METHOD_COMPRESS, [](auto& wanted) { return CompressLZWExtractStream::create(wanted.stream); }},
    {false, ZU_METHOD_PPMD, [](auto& wanted) { return PPMdExtractStream::create(wanted.stream); }},
};

} // namespace

ZuPtr<ZuCompressStream> CompressStream::create(ZuSession* session, ZuStream* stream, bool compress,
                                               ZU_COMPRESS_METHOD method, unsigned short level, unsigned short options,
                                               unsigned int bufferSize)
{
    // No codec needs the session, but without one the toolkit has not been set up.
    if (!session || !stream)
        throw ZuException(ZuStatus::invalidArgument);
    auto const codec = std::ranges::find_if(
        codecs, [=](Codec const& codec) { return codec.compresses == compress && codec.method == method; });
    if (codec == std::end(codecs))
        throw ZuException(ZuStatus::invalidArgument);
    return codec->create({stream, method, level, options, bufferSize});
}

ZuPtr<ZuCompressStream> zuCreateCompressStream(ZuSession* session, ZuStream* stream, bool compress,
                                               ZuCompressMethod const& method, unsigned int bufferSize)
{
    unsigned short options = method.getOptions();
    if (method.getMethodID() == ZU_METHOD_PPMD && options == 0)
        options = 0x100;
    return CompressStream::create(session, stream, compress, method.getMethodID(), method.getLevel(), options,
                                  bufferSize);
}

ZuPtr<ZuCompressStream> zuCreateCompressStreamEx(ZuSession* session, ZuStream* stream, bool compress,
                                                 ZU_COMPRESS_METHOD method, unsigned short level,
                                                 unsigned short options, unsigned int bufferSize)
{
    return CompressStream::create(session, stream, compress, method, level, options, bufferSize);
}
