#include "engine/recorded_files.h"

#include "engine/content_hashes.h"
#include "support/clock.h"
#include "support/md5_helper.h"

#include <Brimcore/foundation/text_conversion.h>

namespace Daxel {

std::time_t timeToRecord(ItemVersion const& file, std::time_t readAt)
{
    std::time_t const time = file.time.tv_sec;
    // A date further ahead comes from a clock that was wrong, and would be looked at again for ever.
    bool const mayBeSavedUnseen = time >= readAt && time <= Clock::now() + 1;
    return time - (mayBeSavedUnseen ? 1 : 0);
}

bool isAsRecorded(std::wstring const& path, ItemVersion const& now, StateEntry const& entry)
{
    // Nobody knows which text had that time.
    if (entry.hash.empty())
        return false;
    std::time_t const recorded = entry.time, time = now.time.tv_sec;
    if (time == recorded || time > recorded + 1)
        return time == recorded;
    // An older time comes with a file that was moved here over the known one, but also from disks that round it down.
    if (hashOfFile(nativeFromWide(path)) != entry.hash)
        return false;
    // Only the beginning of a large file is known. Beside a date that lies ahead, whatever is saved today looks old.
    bool const isHashedWhole = now.size < Md5Helper::MaxHashReadSize();
    return isHashedWhole || (time < recorded && recorded <= Clock::now() + 1);
}

bool isSameTime(timespec const& a, timespec const& b)
{
    return a.tv_sec == b.tv_sec && (a.tv_nsec == b.tv_nsec || a.tv_nsec == 0 || b.tv_nsec == 0);
}

} // namespace Daxel
