// Computes checksums and digests of all that passes through to its parent, or of what is written to it without one.

#pragma once

#include <Brimcore/foundation/stream.h>

enum ZU_CONTENT_TYPE : int { ZU_CONTENT_TEXT = 0, ZU_CONTENT_BINARY = 1, ZU_CONTENT_DETECT = 2 };

class BRIMCORE_API ZuHashStream : public ZuStream {
public:
    // The value of a 2- or 4-byte checksum; 0 when the stream doesn't compute it.
    virtual unsigned int getCheckSum(unsigned short algorithm) = 0;
    // Does nothing when a hash of that algorithm is there already.
    virtual void addHash(ZuHash* hash) = 0;
    virtual ZuPtr<ZuHash> createHash(unsigned short algorithm) = 0;
    virtual ZuPtr<ZuHash> getHash(unsigned short algorithm) = 0;
    // Starts all hashes anew, and the detection of text.
    virtual void reset() = 0;
};

// Session and stream may be null; algorithm 0 adds no hash yet.
BRIMCORE_FUNCTION ZuPtr<ZuHashStream> zuCreateHashStream(ZuSession* session, ZuStream* stream,
                                                         unsigned short algorithm);
