// The files of an ARJ or LHA archive: set.arj, set.a01, set.a02; set.lzh, set.l01, set.l02.

#pragma once

#include "formats/volumes/numbered_volume_stream.h"

// Adds only the first file's extension and the pattern for the others; the base class does the
// searching.
class ArjMultiStream : public NumberedVolumeStream {
public:
    ArjMultiStream(ZuSplitArchiveListener* listener, wchar_t const* name)
        : NumberedVolumeStream(listener, name, {L".arj"})
    {
    }

    ZuPtr<ZuStream> clone() override { return cloneSingleFile<ArjMultiStream>(); }

private:
    ZuString extensionOf(unsigned int segment) const override;
};

class LhaMultiStream : public NumberedVolumeStream {
public:
    // The first file may have either extension. Both are taken off before a number is added, so
    // set.lzh and set.lha alike go on with set.l01.
    LhaMultiStream(ZuSplitArchiveListener* listener, wchar_t const* name)
        : NumberedVolumeStream(listener, name, {L".lzh", L".lha"})
    {
    }

    ZuPtr<ZuStream> clone() override { return cloneSingleFile<LhaMultiStream>(); }

private:
    ZuString extensionOf(unsigned int segment) const override;
};
