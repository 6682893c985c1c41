/*
 * Declares a stream that hashes what is read or written through it, on the way to a parent or with
 * no parent at all. The hashes sit in hashes_, and calculate feeds them all. The search for binary
 * content runs beside them and is off until setContentType or reset turns it on.
 */
#pragma once

#include <Brimcore/archive/session.h>
#include <Brimcore/crypto/hash.h>
#include <Brimcore/foundation/hash_stream.h>

#include <vector>

class HashStream : public ZuCounted<ZuHashStream> {
public:
    static ZuPtr<HashStream> create(ZuSession* session, ZuStream* stream, unsigned short algorithm);

    HashStream(ZuSession* session, ZuStream* parent) : session_(session), parent_(parent) {}

    void* getInterface(unsigned int id) override { return partOf<ZuStream, ZuHashStream, HashStream>(this, id); }

    unsigned int read(void* buffer, unsigned int size) override;
    unsigned int write(void const* buffer, unsigned int size) override;
    void flush() override { openParent().flush(); }
    // The hashes go on as if nothing had happened.
    unsigned long long seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment) override;
    unsigned int getSegment() override { return parent_ ? parent_->getSegment() : 0; }
    unsigned int getSegmentCount() override { return parent_ ? parent_->getSegmentCount() : 1; }
    // False without a parent, although write still takes data for the hashes then.
    bool isOpen() override { return parent_; }
    void close() override;
    bool setSize(unsigned long long size) override;
    unsigned int getStat(ZuStat* stat) override;
    bool reserve(unsigned int size, unsigned int flags) override { return openParent().reserve(size, flags); }

    unsigned int getCheckSum(unsigned short algorithm) override;
    void addHash(ZuHash* hash) override;
    ZuPtr<ZuHash> createHash(unsigned short algorithm) override;
    ZuPtr<ZuHash> getHash(unsigned short algorithm) override;
    void reset() override;

    // Data that end before anything binary shows are text.
    ZU_CONTENT_TYPE getContentType() const { return content_ == ZU_CONTENT_DETECT ? ZU_CONTENT_TEXT : content_; }
    // ZU_CONTENT_DETECT looks at the data that follow.
    void setContentType(ZU_CONTENT_TYPE type) { content_ = type; }

private:
    // Throws when there is no parent. Methods that can do without one test parent_ themselves.
    ZuStream& openParent() const;
    void calculate(void const* data, unsigned int size);
    void detectContent(unsigned char const* data, unsigned int size);

    // createHash makes further hashes with it.
    ZuPtr<ZuSession> session_;
    ZuPtr<ZuStream> parent_;
    // At most one per algorithm, which addHash sees to.
    std::vector<ZuPtr<ZuHash>> hashes_;
    // Starting as binary means that nothing is examined.
    ZU_CONTENT_TYPE content_ = ZU_CONTENT_BINARY;
    // How many bytes were found to be text so far, up to 8192.
    unsigned int textCount_ = 0;
};
