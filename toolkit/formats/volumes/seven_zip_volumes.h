// A 7z archive that was cut into archive.7z.001, archive.7z.002 and so on. Together the files are the archive, so
// positions count from the start of the first one.

#pragma once

#include "formats/volumes/numbered_volume_stream.h"

#include <vector>

class SevenZipMultiStream : public NumberedVolumeStream {
public:
    SevenZipMultiStream(ZuSplitArchiveListener* listener, wchar_t const* name)
        : NumberedVolumeStream(listener, name, {L".001"})
    {
    }

    unsigned long long seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment) override;
    ZuPtr<ZuStream> clone() override;

private:
    ZuString extensionOf(unsigned int segment) const override;
    bool mayExist(unsigned int segment) override;

    unsigned long long startOf(unsigned int segment) const { return segment == 0 ? 0 : ends_[segment - 1]; }
    // Finds out where the next files end, up to so many; false when there are fewer.
    bool findEnds(std::size_t count);

    // Where each file ends, as far as they were met.
    std::vector<unsigned long long> ends_;
};

// For the format table. Empty for an archive in one file.
ZuPtr<ZuStream> openSevenZipVolumes(SegmentRequest const& request);
