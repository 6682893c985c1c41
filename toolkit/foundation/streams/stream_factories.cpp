/*
 * Offers the streams through plain functions that return a ZuStream, so that callers need none of
 * the concrete classes. All but the buffered one leave the checking of arguments to the class.
 */
#include "foundation/streams/buffered_stream.h"
#include "foundation/streams/memory_stream.h"
#include "foundation/streams/sub_stream.h"
#include "foundation/text_streams/decode_stream.h"
#include "foundation/text_streams/encode_stream.h"

ZuPtr<ZuStream> zuCreateBufferedStream(ZuStream* parent, unsigned int bufferSize)
{
    // With no room at all, BufferedStream::write would loop forever, as nothing could be put into
    // the buffer.
    if (!parent || bufferSize == 0)
        throw ZuException(ZuStatus::invalidArgument);
    return BufferedStream::create(parent, bufferSize);
}

ZuPtr<ZuStream> zuCreateDecodeStream(ZuStream* parent, ZU_ENCODE_TYPE type, unsigned int size)
{
    return DecodeStream::create(parent, type, size);
}

ZuPtr<ZuStream> zuCreateEncodeStream(ZuStream* parent, ZU_ENCODE_TYPE type, ZU_EOL eol, unsigned int size)
{
    return EncodeStream::create(parent, type, eol, size);
}

ZuPtr<ZuStream> zuCreateMemoryStream(unsigned char* block, unsigned int size)
{
    return MemoryStream::create(block, size);
}

ZuPtr<ZuStream> zuCreateSubStream(ZuStream* parent, unsigned long long length)
{
    return SubStream::create(parent, length);
}
