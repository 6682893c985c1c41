// What the framework wants of some formats only. An object that offers it derives from the class of that topic, and the
// framework finds it by dynamic_cast; where it is missing, the step is left out.

#pragma once

#include <Brimcore/archive/items/archive_item.h>
#include <Brimcore/foundation/stream.h>

#include <vector>

class ArchiveOptions;

// Of an alternate stream, which an item lists under the interface ZuItemCollection.
class AlternateStreamItem {
public:
    virtual unsigned int getStreamKind() = 0;
    virtual wchar_t const* getStreamName() = 0;

protected:
    ~AlternateStreamItem() = default;
};

// Of an item: the 32 bytes that another system's file manager keeps for a file. Empty when there are none.
class FinderInformation {
public:
    virtual std::vector<unsigned char> getFinderInformation() = 0;

protected:
    ~FinderInformation() = default;
};

// Of the output stream of an archive in several files.
class SegmentFiles {
public:
    // Closes the finished segments; without reopen the answer is empty.
    virtual ZuPtr<ZuStream> reopenForReading(bool reopen, ArchiveOptions* options) = 0;
    // 0 when all are gone.
    virtual unsigned int deleteSegments() = 0;

protected:
    ~SegmentFiles() = default;
};
