// Whether the medium in the drive can take the next segment of a spanned archive.

#pragma once

#include <Brimcore/archive/options/archive_options.h>
#include <Brimcore/archive/split_archive_listener.h>
#include <Brimcore/foundation/date.h>

// The volumes of a spanned archive are labelled with this and their number.
inline constexpr wchar_t const* spannedVolumeLabel = L"DAVOVO";

class CheckFormat {
public:
    ZuArchiveContext* context;
    ZuSplitArchiveListener* listener;
    ZuArchiveRootFolder* rootFolder;
    ZU_DISK_FMT formatOption;

    enum Result : unsigned int { usable = 0, anotherWanted = 3 };

    // lastWritten is the date of the segment before, by which its medium is recognised. The listener may set
    // overwriteAll, so that it isn't asked again about media in use.
    unsigned int doCheck(wchar_t const* segmentPath, bool& overwriteAll, ZuDate const& lastWritten) const;

private:
    bool isInUse(wchar_t const* segmentPath, ZuString const& label, bool lacksSpace, bool& overwriteAll,
                 ZuDate const& lastWritten) const;
};
