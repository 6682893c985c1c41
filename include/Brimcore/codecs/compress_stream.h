// Streams that compress what is written to them into their inner stream, or extract what is read through them from it.

#pragma once

#include <Brimcore/codecs/compress_method.h>
#include <Brimcore/foundation/stream.h>

class BRIMCORE_API ZuCompressStream : public ZuStream {
public:
    // Starts anew on the stream, from its present position; what was compressed so far is left unfinished.
    virtual void reset(ZuStream* stream, unsigned short level, unsigned short options) = 0;
    virtual bool isCompressing() = 0;
    // Both counts start at the last reset. A compressor's grow in steps, and are final once it is closed.
    virtual unsigned long long getCompressBytes() = 0;
    virtual ZU_COMPRESS_METHOD getCompressMethodID() = 0;
    // How much was saved, in percent; not a number before the first byte.
    virtual float getCompressRatio() = 0;
    virtual unsigned long long getNormalBytes() = 0;
};

// Offered by compressors that need all their input at once. Who finds it uses it in place of write.
class ZuCompressStreamCopyFrom {
public:
    virtual void copyFrom(ZuStream* source, unsigned long long size, unsigned long long* bytesRead,
                          unsigned long long* bytesWritten) = 0;

protected:
    ~ZuCompressStreamCopyFrom() = default;
};

// A method that can't be had in this direction gives 104. Only bzip2 looks at bufferSize.
BRIMCORE_FUNCTION ZuPtr<ZuCompressStream> zuCreateCompressStream(ZuSession* session, ZuStream* stream, bool compress,
                                                                 ZuCompressMethod const& method,
                                                                 unsigned int bufferSize);
BRIMCORE_FUNCTION ZuPtr<ZuCompressStream> zuCreateCompressStreamEx(ZuSession* session, ZuStream* stream, bool compress,
                                                                   ZU_COMPRESS_METHOD method, unsigned short level,
                                                                   unsigned short options, unsigned int bufferSize);
