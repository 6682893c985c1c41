// An archive in several files, of which all but the first have their number in the extension. They lie side by side, or
// where the split listener says.

#pragma once

#include "archive/factory/format_table.h"
#include "foundation/files/multi_stream.h"

class NumberedVolumeStream : public MultiStream {
public:
    bool openSegment(unsigned int segment) override;

protected:
    // The number takes the place of the first file's extension, when that is one of these.
    NumberedVolumeStream(ZuSplitArchiveListener* listener, wchar_t const* name,
                         std::initializer_list<wchar_t const*> extensions);

    // The extension of a file behind the first, such as L".a01".
    virtual ZuString extensionOf(unsigned int segment) const = 0;
    // Whether the listener is worth asking for a segment that isn't there.
    virtual bool mayExist(unsigned int /*segment*/) { return true; }

    // Finds the segment; empty when nobody has it. What was behind the last one then won't be looked for again.
    ZuPtr<ZuStream> loadSplitSegment(unsigned int segment);

    // For a set of the type Volumes. Once several files are in use, there is no single stream that could be copied.
    template <class Volumes>
    ZuPtr<ZuStream> cloneSingleFile()
    {
        if (segmentCount_ != 1 || !openSegment(0) || !current_->clone())
            return {};
        return makeObject<Volumes>(listener_, streamName_);
    }

private:
    ZuPtr<ZuStream> findFile(unsigned int segment, ZuString const& folder);
    bool askForFolder(unsigned int segment, ZuString& folder);

    ZuString folder_;
    ZuString name_;
    ZuString baseName_;
};

// False for pipes and devices: whoever opened one twice would miss what came first.
bool mayHaveVolumes(wchar_t const* path);

// For the format table. Empty when the first file can't be opened: the plain file then tells why.
template <class Volumes>
ZuPtr<ZuStream> openVolumes(SegmentRequest const& request)
{
    if (request.create || !mayHaveVolumes(request.path))
        return {};
    ZuPtr<ZuSplitArchiveListener> const listener = request.context ? request.context->getSplitListener() : nullptr;
    ZuPtr<Volumes> const volumes = makeObject<Volumes>(listener, request.path);
    return volumes->openSegment(0) ? ZuPtr<ZuStream>(volumes) : nullptr;
}
