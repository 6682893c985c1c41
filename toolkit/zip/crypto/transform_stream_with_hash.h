// Encrypted data that are authenticated: a keyed digest of the encrypted bytes stands behind them.

#pragma once

#include "crypto/encrypted_data/transform_stream.h"

#include <Brimcore/archive/session.h>
#include <Brimcore/crypto/hash.h>

class TransformStreamWithHash : public FilteredStream {
public:
    // Decrypting, the data reach up to the digest at the stream's end.
    static ZuPtr<TransformStreamWithHash> create(bool encrypting, ZuHash* hash, ZuSession* session,
                                                 ZuDataTransform* transform, ZuStream* stream, unsigned int bufferSize);

    TransformStreamWithHash(bool encrypting, ZuHash* hash, ZuStream* cipher, ZuStream* raw)
        : FilteredStream(cipher), hash_(hash), rawStream_(raw), encrypting_(encrypting)
    {
    }
    ~TransformStreamWithHash() override;

    unsigned int read(void* buffer, unsigned int size) override;
    unsigned int write(void const* buffer, unsigned int size) override;
    // Ends the data and writes the digest.
    void flush() override;
    void close() override;
    unsigned int getStat(ZuStat* stat) override;

    ZuPtr<ZuHash> getHash() { return hash_; }
    // Whether the digest is right; to be asked when the data were read to their end.
    bool isValid();

private:
    void readStoredValue();

    ZuPtr<ZuHash> hash_;
    ZuBuffer storedValue_;
    ZuPtr<ZuStream> rawStream_;
    bool const encrypting_;
    // The digest was written, or looked for.
    bool finished_ = false;
};

// The bytes that a digest takes behind the data; 0 without one.
unsigned int zuGetSizeHMAC(ZuHash* hash);
