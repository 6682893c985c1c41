/*
 * Creates the packing or unpacking stream for a method by looking up its codec in a table. Both
 * free functions end in CompressStream::create(), which checks the arguments and passes them on to
 * the codec's own function as one set.
 */
#include "codecs/codec_table.h"
#include "codecs/compress_stream.h"

ZuPtr<ZuCompressStream> CompressStream::create(ZuSession* session, ZuStream* stream, bool compress,
                                               ZU_COMPRESS_METHOD method, unsigned short level, unsigned short options,
                                               unsigned int bufferSize)
{
    // No codec needs the session, but without one the toolkit has not been set up.
    if (!session || !stream)
        throw ZuException(ZuStatus::invalidArgument);
    Codec const& codec = codecOf(method);
    // A decoder that needs the size is refused, since there is no parameter here to pass one.
    // Packing with the same codec is still possible.
    auto* const create = compress ? codec.compress : codec.needsSize ? nullptr : codec.extract;
    // Also reached when the table has no function for this direction.
    if (!create)
        throw ZuException(ZuStatus::invalidArgument);
    return create({stream, method, level, options, bufferSize});
}

ZuPtr<ZuCompressStream> zuCreateCompressStream(ZuSession* session, ZuStream* stream, bool compress,
                                               ZuCompressMethod const& method, unsigned int bufferSize)
{
    unsigned short options = method.getOptions();
    // PPMd gets 0x100 in place of missing options. zuCreateCompressStreamEx() makes no such change
    // and passes a 0 on.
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
