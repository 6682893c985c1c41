/*
 * Maps each compression method to the functions that open its streams, its version, its
 * capabilities and its work area sizes. The constant array fixes the size of the exported host
 * table at compile time, and is copied at the first use into a list that can grow. Lookups and the
 * list of offered methods go through that list, so codecs added by registerCodec show up there,
 * but not in the exported table.
 */
#include "codecs/codec_table.h"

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
#include "codecs/wavpack/wavpack_extract_stream.h"
#include "codecs/zos/cmpsc_extract_stream.h"

#include <Brimcore/codecs/codec_library.h>

#include <algorithm>
#include <array>
#include <list>

namespace {

// Asks for the streams that are built on the codecs' records.
constexpr unsigned short onRecords = 0x2;

using Request = CodecRequest const&;
using Stream = ZuPtr<ZuCompressStream>;

// Deflate and Deflate64 share this function, so the method goes along to the stream. Options 3
// contain the bit 2 and lead to the record stream, options 1 don't.
Stream deflate(Request request)
{
    if (request.options & onRecords)
        return KVDCompressStream::create(request.stream, request.method, request.level, 0, 0);
    return DeflateCompressStream::create(request.stream, request.method, request.level);
}

Stream inflate(Request request)
{
    return DeflateExtractStream::create(request.stream, request.method, request.options & onRecords);
}

Stream implode(Request request)
{
    // Unlike deflate, this hands all the options on to the record stream; the other stream gets
    // only the text bit.
    if (request.options & onRecords)
        return KVDCompressStream::create(request.stream, request.method, request.level, request.options, 0);
    return KVDImplodeCompressStream::create(request.stream, request.level, request.options & kvd::textOption);
}

Stream explode(Request request)
{
    // Both implode methods come here. ZU_METHOD_IMPLODE takes the path below even with the bit
    // set, and with it the general flags of the entry, which KVDExtractStream isn't given.
    if (request.method == ZU_METHOD_KVD_IMPLODE && (request.options & onRecords))
        return KVDExtractStream::create(request.stream, request.method, 0);
    return KVDImplodeExtractStream::create(request.stream, request.method, request.generalFlags);
}

// The order of the lines is the order in which hosts see the methods. Capabilities are bits: 15
// contains Codec::directory (4), 3 and 2 don't, and 0 keeps a method such as Store from being
// offered, although its streams can be made. A lambda converts to the function pointer only if it
// returns exactly Stream, so one whose create yields another pointer type has to state the return
// type.
constexpr Codec codecs[] = {
    {.method = ZU_METHOD_STORE,
     .name = L"Store",
     .version = 10,
     .compress = [](Request request) { return CompressStream::create(request.stream, true); },
     .extract = [](Request request) { return CompressStream::create(request.stream, false); }},
    {.method = ZU_METHOD_SHRINK,
     .name = L"Shrunk",
     .extract = [](Request request) { return ShrunkExtractStream::create(request.stream); },
     .extractArea = zuGetShrunkBufferSize},
    {.method = static_cast<ZU_COMPRESS_METHOD>(2), .name = L"Reduce"},
    {.method = static_cast<ZU_COMPRESS_METHOD>(3), .name = L"Reduce"},
    {.method = static_cast<ZU_COMPRESS_METHOD>(4), .name = L"Reduce"},
    {.method = static_cast<ZU_COMPRESS_METHOD>(5), .name = L"Reduce"},
    {.method = ZU_METHOD_IMPLODE,
     .name = L"Implode",
     .version = 10,
     .capabilities = 2,
     .extract = explode,
     .extractArea = zuGetExplBufferSize},
    {.method = static_cast<ZU_COMPRESS_METHOD>(7), .name = L"Tokenize"},
    {.method = ZU_METHOD_DEFLATE,
     .name = L"Deflate",
     .version = 20,
     .capabilities = 15,
     .compress = deflate,
     .extract = inflate,
     .compressArea = zuGetDeflateBufferSize,
     .extractArea = zuGetInflateBufferSize},
    {.method = ZU_METHOD_DEFLATE64,
     .name = L"Deflate64",
     .version = 21,
     .capabilities = 15,
     .compress = deflate,
     .extract = inflate,
     .compressArea = zuGetDeflateBufferSize,
     .extractArea = zuGetInflateBufferSize},
    {.method = ZU_METHOD_KVD_IMPLODE,
     .name = L"KVD Implode",
     .version = 25,
     .capabilities = 15,
     .compress = implode,
     .extract = explode,
     .compressArea = zuGetImplodeBufferSize,
     .extractArea = zuGetExplodeBufferSize},
    {.method = ZU_METHOD_BZIP2,
     .name = L"BZip2",
     .version = 46,
     .capabilities = 15,
     .compress =
         [](Request request) { return BZip2CompressStream::create(request.stream, request.level, request.bufferSize); },
     .extract = [](Request request) { return BZip2ExtractStream::create(request.stream, request.bufferSize); },
     .compressArea = zuGetBzip2BufferSize,
     .extractArea = zuGetBunzip2BufferSize},
    {.method = ZU_METHOD_LZMA,
     .name = L"LZMA",
     .version = 63,
     .capabilities = 3,
     .compress =
         [](Request request) { return LZMACompressStream::create(request.stream, request.level, request.options); },
     .extract = [](Request request) { return LZMAExtractStream::create(request.stream, request.size); }},
    {.method = ZU_METHOD_CMPSC,
     .name = L"IBMCMPSC",
     .version = 64,
     .extract = [](Request request) -> Stream { return ZOS_CMPSCExtractStream::create(request.stream, request.size); },
     .needsSize = true,
     .extractArea = zuGetZOSCMPSCBufferSize},
    {.method = ZU_METHOD_WAVPACK,
     .name = L"WavPack",
     .version = 63,
     .extract = [](Request request) -> Stream { return WavPackExtractStream::create(request.stream, request.size); },
     .needsSize = true},
    {.method = ZU_METHOD_PPMD,
     .name = L"PPMd",
     .version = 63,
     .capabilities = 3,
     .compress =
         [](Request request) { return PPMdCompressStream::create(request.stream, request.level, request.options); },
     .extract = [](Request request) { return PPMdExtractStream::create(request.stream); }},
    {.method = ZU_METHOD_COMPRESS,
     .name = L"Unknown",
     .extract = [](Request request) { return CompressLZWExtractStream::create(request.stream); }},
};

constexpr bool isOffered(Codec const& codec)
{
    return codec.capabilities != 0;
}

// Keeps a codec together with a ready-made ZuCompressMethod, so that offeredMethods can give out
// pointers to it and nobody has to own the objects.
struct Line {
    explicit Line(Codec const& description) : codec(description), method(description.method) {}

    Codec codec;
    // With its usual settings, for hosts.
    ZuCompressMethod method;
};

// Made at the first use, which may come while the library is loaded, and never destroyed: other threads may still pack
// something when the process ends.
std::list<Line>& table()
{
    // A list doesn't move its elements when it grows, so references from codecOf and pointers from
    // offeredMethods outlast a later registerCodec. A vector would break them.
    static auto* const all = new std::list<Line>(std::begin(codecs), std::end(codecs));
    return *all;
}

} // namespace

// The offered ones up to an end mark. For hosts only: another library of the process may export the name, too.
constexpr std::size_t offeredCount = std::ranges::count_if(codecs, isOffered);
using HostTable = std::array<ZuCompressMethod, offeredCount + 1>;
// Without this declaration the const object below would have internal linkage and hosts couldn't
// find it.
extern BRIMCORE_API HostTable const gCmpMethods;
HostTable const gCmpMethods = [] {
    HostTable methods;
    auto next = methods.begin();
    // Goes through the constant array, not table(), since the number of elements is fixed at
    // compile time: seven lines have capabilities, which makes eight with the end mark.
    for (Codec const& codec : codecs) {
        if (isOffered(codec))
            *next++ = ZuCompressMethod(codec.method);
    }
    *next = ZuCompressMethod(ZU_METHOD_END);
    return methods;
}();

// The first line with the method wins, so a codec registered for a method that is already listed
// doesn't replace the earlier one. The fallback is static, so a reference to it stays valid as
// well.
Codec const& codecOf(ZU_COMPRESS_METHOD method)
{
    static constexpr Codec unknown{.method = ZU_METHOD_END, .name = L"Unknown"};
    auto const found = std::ranges::find(table(), method, [](Line const& line) { return line.codec.method; });
    return found == table().end() ? unknown : found->codec;
}

std::vector<ZuCompressMethod const*> offeredMethods()
{
    // A snapshot that belongs to the caller: codecs registered later appear only in the result of
    // a new call.
    std::vector<ZuCompressMethod const*> offered;
    for (Line const& line : table()) {
        if (isOffered(line.codec))
            offered.push_back(&line.method);
    }
    return offered;
}

bool registerCodec(Codec const& codec)
{
    // The Codec is copied, but its name is only a pointer, so the text must last as long as the
    // process.
    table().emplace_back(codec);
    return true;
}

// An id is a method, plus 0x8000 for extraction. So 0x8002 asks for the extractor of method 2,
// whose line has no extractArea, and the answer is the size for inflate. Unlisted methods end in
// the same fallback.
std::uint32_t zuGetBufferSize(std::int32_t id)
{
    constexpr std::int32_t decompressor = 0x8000;

    bool const extracts = id >= decompressor;
    Codec const& codec = codecOf(static_cast<ZU_COMPRESS_METHOD>(extracts ? id - decompressor : id));
    auto* const size = extracts ? codec.extractArea : codec.compressArea;
    return size ? size() : zuGetInflateBufferSize();
}
