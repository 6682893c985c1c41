// When a file has changed, and what counts as newer. Scans, renames, deletions and copies all go by the same rules:
//
// - A file is unchanged as long as its text is. While the disk says of it all that it said when the text was last read,
//   nobody needs to read it again; else the text decides, whatever the file's date. So a date that was changed by a
//   cloud client, a backup or a disk means nothing, and a new text under the old date is a save.
// - A file that isn't as the state lists or the scans know it has been saved since. It is never replaced or deleted
//   before the next scan has seen it. That is checked right before the act, so no earlier step has to rescue a save: it
//   only says how old a change is.
// - Of two changes of one item the later one wins. A save is as late as the file's time, or as its container says; a
//   deletion as the first scan that missed the item. What has vanished while the engine didn't run can have been
//   deleted at any time, so there any save wins. A deletion that meets a save which no scan has seen is forgotten.
// - A text that came without a newer date can have come at any moment: a file that was moved over a known one, or to a
//   name that is new on both sides, has brought its own time along. It is newer than a deletion; beside a save both are
//   kept.
// - What has got another name wasn't deleted. So any save under the old name is newer.
// - What only one state list knows, neither knows.
// - What was copied right before the engine was ended may have been saved over since, or never have come to its place.
//   Where the two sides differ then, both are kept.

#pragma once

#include "engine/state_list.h"
#include "support/disk_items.h"

#include <ctime>
#include <string>

namespace Daxel {

// Whether a later save will show in what the disk says of the file. Not in the second in which it was saved: many disks
// count no smaller steps. Until that is over, its text decides.
bool isSettled(ItemVersion const& file, std::time_t readAt);

// Records what the file was like when its text was read.
void noteLook(StateEntry& entry, ItemVersion const& file, std::time_t readAt);

bool isAsRecorded(std::wstring const& path, ItemVersion const& now, StateEntry const& entry);

// Whether a hash of the file covers only its beginning, and another text can begin in the same way. A container can't:
// it's encrypted anew each time.
bool isHashedInPart(std::wstring const& path, ItemVersion const& file);

// Whether a file can be a copy of the other. Many programs and disks keep whole seconds only; but two fractions that
// differ are two saves in one second.
bool isSameTime(timespec const& a, timespec const& b);

} // namespace Daxel
