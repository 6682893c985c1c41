#include "openpgp/reader/message_reader.h"

#include "foundation/streams/buffer_window_stream.h"
#include "foundation/streams/stream_with_hash.h"
#include "foundation/values/byte_order.h"

#include <Brimcore/codecs/compress_stream.h>

namespace {

constexpr unsigned int codecBufferSize = 32768;
constexpr unsigned int windowSize = 65536;
// Asks for codecs that are read piece by piece.
constexpr unsigned short readsInPieces = 2;

// RFC 4880, 9.3
enum Algorithm : unsigned char { stored = 0, deflated = 1, zlib = 2, bzip2 = 3 };

// RFC 1950, 2.2
void readZlibHeader(ZuStream* body)
{
    constexpr unsigned char deflateWith32K = 0x78;
    constexpr unsigned char presetDictionary = 0x20;

    unsigned char header[2];
    if (readFully(body, header, sizeof header) < sizeof header || loadBigEndian(header) % 31 != 0)
        throw ZuException(ZuStatus::invalidArgument);
    if (header[0] != deflateWith32K || (header[1] & presetDictionary))
        throw ZuException(ZuStatus::unknownMethod);
}

} // namespace

ZuPtr<ZuStream> PGPExtractArchive::getCompressed(ZuArchiveContext* context, ZuStream* body, ZuStream* outer)
{
    if (!body || !context)
        throw ZuException(ZuStatus::missingObject);
    unsigned char algorithm = 0;
    if (body->read(&algorithm, 1) == 0)
        throw ZuException(ZuStatus::notImplemented);
    auto const extract = [&](ZuStream* input, ZU_COMPRESS_METHOD method) {
        return zuCreateCompressStreamEx(context->getSession(), input, false, method, 0, readsInPieces, codecBufferSize);
    };
    switch (algorithm) {
    case stored:
        return body;
    case deflated:
        return extract(body, ZU_METHOD_DEFLATE);
    case bzip2:
        return extract(body, ZU_METHOD_BZIP2);
    case zlib: {
        readZlibHeader(body);
        // The decoder gives back what it has read beyond its data: there lies the checksum, and perhaps a packet more.
        bool const canStepBack =
            (body->getStat(nullptr) & ZuStreamState::canSeek) && dynamic_cast<BufferWindowStream*>(outer);
        ZuPtr<ZuStream> const input =
            canStepBack ? ZuPtr<ZuStream>(body) : ZuPtr<ZuStream>(BufferWindowStream::create(body, windowSize));
        return StreamWithHash::create(extract(input, ZU_METHOD_DEFLATE), input, ZU_HASH_ADLER32, session_, false);
    }
    default:
        throw ZuException(ZuStatus::unknownMethod);
    }
}
