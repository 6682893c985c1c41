// What counts as newer. Scans, renames, deletions and copies all go by the same rules:
//
// - A file that isn't as the state lists or the scans know it has been saved since. It is never replaced or deleted
//   before the next scan has seen it.
// - Of two changes of one item the later one wins. A save is as late as the file's time, a deletion as the first scan
//   that missed the item. What has vanished while the engine didn't run can have been deleted at any time, so there any
//   save wins. A deletion that meets a save which no scan has seen is forgotten.
// - A file that was moved over a known one, or to a name that is new on both sides, has brought its own, older time
//   along, and can have come at any moment. It is newer than a deletion; beside a save both are kept.
// - What has got another name wasn't deleted. So any save under the old name is newer.
// - What only one state list knows, neither knows.

#pragma once

#include "engine/state_list.h"
#include "support/disk_items.h"

#include <ctime>
#include <string>

namespace Daxel {

// The lists know whole seconds, and another save within the second of the first would look like it. So a file that was
// read before its second was over is recorded with one second less, and then its content decides.
std::time_t timeToRecord(ItemVersion const& file, std::time_t readAt);

bool isAsRecorded(std::wstring const& path, ItemVersion const& now, StateEntry const& entry);

// Whether a file can be a copy of the other. Many programs and disks keep whole seconds only; but two fractions that
// differ are two saves in one second.
bool isSameTime(timespec const& a, timespec const& b);

} // namespace Daxel
