#include "engine/recorded_files.h"

#include "engine/content_hashes.h"
#include "support/clock.h"
#include "support/md5_helper.h"
#include "support/path_relations.h"

#include <Brimcore/foundation/text_conversion.h>

namespace Daxel {

bool isSettled(ItemVersion const& file, std::time_t readAt)
{
    std::time_t const time = file.time.tv_sec;
    // A date further ahead comes from a clock that was wrong, and would be looked at again for ever.
    return time < readAt || time > Clock::now() + 1;
}

void noteLook(StateEntry& entry, ItemVersion const& file, std::time_t readAt)
{
    entry.time = file.time.tv_sec;
    entry.seen = file;
    if (isSettled(file, readAt))
        return;
    // No file is like that, so the next look reads the text. The lists know whole seconds, and without what was seen
    // one second less has to do.
    --entry.time;
    entry.seen.inode = 0;
    entry.seen.statusTime = {};
}

bool isHashedInPart(std::wstring const& path, ItemVersion const& file)
{
    return file.size > Md5Helper::MaxHashReadSize() && !path.ends_with(containerExtension);
}

bool isAsRecorded(std::wstring const& path, ItemVersion const& now, StateEntry const& entry)
{
    // Nobody knows which text had that time.
    if (entry.hash.empty())
        return false;
    std::time_t const time = now.time.tv_sec;
    bool const doesTimeTell = !entry.seen && entry.hasOnlyTime;
    if ((entry.seen && isUntouched(now, entry.seen)) || (doesTimeTell && time == entry.time))
        return true;
    if (entry.seen && now.size != entry.seen.size)
        return false;
    std::string const file = nativeFromWide(path);
    if (hashOfFile(file) != entry.hash)
        return false;
    if (!isHashedInPart(path, now))
        return true;
    if (entry.checkSum)
        return checkSumOfFile(file) == entry.checkSum;
    // Notes of an older run know nothing but the time, and disks round that down. Beside a date that lies ahead,
    // whatever is saved today looks old.
    return doesTimeTell && time < entry.time && entry.time <= Clock::now() + 1;
}

bool isSameTime(timespec const& a, timespec const& b)
{
    return a.tv_sec == b.tv_sec && (a.tv_nsec == b.tv_nsec || a.tv_nsec == 0 || b.tv_nsec == 0);
}

} // namespace Daxel
