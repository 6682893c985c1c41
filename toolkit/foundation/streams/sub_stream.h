// A stretch of another stream as a stream of its own: the data of an archive entry, the body of a packet. It moves the
// parent. Several can be read in turn where the parent can seek.

#pragma once

#include "foundation/streams/filtered_stream.h"

class SubStream : public FilteredStream {
public:
    // Everything up to the parent's end.
    static constexpr unsigned long long noLimit = ~0ULL;

    // Starts where the parent stands.
    static ZuPtr<SubStream> create(ZuStream* parent, unsigned long long length);

    SubStream(ZuStream* parent, unsigned long long length) : FilteredStream(parent), length_(length) {}

    unsigned int read(void* buffer, unsigned int size) override;
    // Writes what fits; at the end of the stretch that is nothing.
    unsigned int write(void const* buffer, unsigned int size) override;
    // Positions behind the end are allowed, and nothing can be read there.
    unsigned long long seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment) override;
    ZuPtr<ZuStream> clone() override;
    // Only a stretch without limit can change its size: the parent's other data begin at the end of any other.
    bool setSize(unsigned long long size) override;
    unsigned int getStat(ZuStat* stat) override;

private:
    unsigned int fitting(unsigned int size) const;
    // Somebody else may have moved it meanwhile, such as the reader of another entry.
    void takeBackParent(ZuStream& parent) const;

    unsigned long long position_ = 0;
    unsigned long long length_;
};
