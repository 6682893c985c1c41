// An archive cut into several files, seen as one stream. Segments count from 0.

#pragma once

#include <Brimcore/foundation/stream.h>

class BRIMCORE_API ZuMultiStream : public ZuStream {
public:
    // Finds the segment, or makes it when writing; false when it can't be had.
    virtual bool openSegment(unsigned int segment) = 0;
    virtual unsigned long long getSegmentSize() const = 0;
    virtual void setSegmentCount(unsigned int count) = 0;
    virtual wchar_t const* getStreamName() const = 0;
    // The file in which the segment was found or written; null when none is known.
    virtual wchar_t const* getSegmentName(unsigned int segment) const = 0;
    virtual void setSegmentName(unsigned int segment, wchar_t const* name) = 0;
    virtual void clearSegmentNames() = 0;
};

// Hands a stream the archive context that it works for.
class BRIMCORE_API ZuSpecifyContext : public ZuObject {
public:
    virtual void specifyContext(ZuArchiveContext* context) = 0;

protected:
    ~ZuSpecifyContext() = default;
};
