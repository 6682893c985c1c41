// Asked when an archive of several files lacks one, or when the next removable medium isn't fit to be written.

#pragma once

#include <Brimcore/foundation/object.h>

class BRIMCORE_API ZuSplitArchiveListener : public ZuObject {
public:
    void* getInterface(unsigned int id) override { return partOf<ZuSplitArchiveListener>(this, id); }

    enum Problem : unsigned int { noSpace = 0, sameMedium = 1, notWritable = 2, noMedium = 3, notErasable = 5 };

    // The segment (all ones: the last) isn't in folder, which the listener may replace, also by a file's path. 0 tries
    // again, 4 cancels, any other answer gives up. Mode 1: it is to be written.
    virtual unsigned int onNeedSegment(unsigned int segment, unsigned int mode, wchar_t const* fileName,
                                       ZuString& folder) = 0;
    virtual unsigned int onMediaProblem(unsigned int problem) = 0;
    // The medium holds a segment already; 0 writes over it.
    virtual unsigned int onMediaInUse(wchar_t const* label, bool& overwriteAll) = 0;

protected:
    ~ZuSplitArchiveListener() = default;
};
