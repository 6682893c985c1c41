/*
 * Answers how large a work area a codec needs, by looking up its id in a table and calling the
 * size function found there.
 */
#include <Brimcore/codecs/codec_library.h>
#include <Brimcore/codecs/compress_method.h>

#include <algorithm>

namespace {

// Added to a method's number to mark its decompressor, so that one table serves both directions.
constexpr std::int32_t decompressor = 0x8000;

constexpr struct {
    std::int32_t id;
    std::uint32_t (*size)();
} codecs[] = {
    {ZU_METHOD_DEFLATE, zuGetDeflateBufferSize},
    {ZU_METHOD_DEFLATE64, zuGetDeflateBufferSize},
    {ZU_METHOD_KVD_IMPLODE, zuGetImplodeBufferSize},
    {ZU_METHOD_BZIP2, zuGetBzip2BufferSize},
    {decompressor + ZU_METHOD_SHRINK, zuGetShrunkBufferSize},
    {decompressor + ZU_METHOD_IMPLODE, zuGetExplBufferSize},
    {decompressor + ZU_METHOD_DEFLATE, zuGetInflateBufferSize},
    {decompressor + ZU_METHOD_DEFLATE64, zuGetInflateBufferSize},
    {decompressor + ZU_METHOD_KVD_IMPLODE, zuGetExplodeBufferSize},
    {decompressor + ZU_METHOD_BZIP2, zuGetBunzip2BufferSize},
    {decompressor + ZU_METHOD_CMPSC, zuGetZOSCMPSCBufferSize},
};

} // namespace

std::uint32_t zuGetBufferSize(std::int32_t id)
{
    // An id that is not in the table is no failure: it gets the size for inflating.
    auto const codec = std::ranges::find_if(codecs, [id](auto const& codec) { return codec.id == id; });
    return codec == std::end(codecs) ? zuGetInflateBufferSize() : codec->size();
}
