// Data that carry their own checksum or digest: behind them in the same stream, or in a second one.

#pragma once

#include "foundation/streams/filtered_stream.h"

#include <Brimcore/archive/session.h>
#include <Brimcore/crypto/hash.h>

class StreamWithHash : public FilteredStream {
public:
    // Both streams may be the same. Writing appends the value; reading compares it at the end of the data, and throws
    // 1002 when it is another, but leaves that to checkHash when the value comes in the same stream.
    static ZuPtr<StreamWithHash> create(ZuStream* dataStream, ZuStream* valueStream, ZU_HASH_ALG algorithm,
                                        ZuSession* session, bool writing);

    StreamWithHash(ZuStream* dataStream, ZuStream* valueStream, ZuHash* hash, ZuSession* session, bool writing);

    void* getInterface(unsigned int id) override;

    // In one stream the value is delivered, too, but not hashed.
    unsigned int read(void* buffer, unsigned int size) override;
    unsigned int write(void const* buffer, unsigned int size) override;
    // The first call writes the value; no data can follow.
    void flush() override;
    ZuPtr<ZuStream> clone() override;
    void close() override;

    virtual bool checkHash();
    void getHash(ZuBuffer& value) { hash_->getHashValue(value); }

protected:
    ~StreamWithHash() override;

private:
    bool inOneStream() const { return valueStream_ == parent_; }
    void calculateAllButLast(unsigned char const* data, unsigned int size);
    void compareStoredValue();

    ZuPtr<ZuStream> valueStream_;
    ZuPtr<ZuHash> hash_;
    ZuPtr<ZuSession> session_;
    bool const writing_;
    // Writing: the value is written. Reading: it was compared.
    bool finished_ = false;
    // The last bytes read, which may be the value.
    ZuBuffer window_;
    unsigned int held_ = 0;
};
