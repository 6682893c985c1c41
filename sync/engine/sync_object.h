// One detected change of one path.

#pragma once

#include "support/disk_items.h"

#include <ctime>
#include <string>

namespace Daxel {

struct SyncObject {
    bool deletion = false;
    // When the item was last saved; for a deletion, when a scan first missed it.
    std::time_t timestamp = 0;
    std::wstring fullPath;
    std::wstring hash; // of a deleted item only
    bool isFolder = false;
    // As a scan saw the item. For a deletion, the time that was recorded: the state list may by now know something else
    // under the name.
    ItemVersion version{};
    // Moved here with its own, older time: it can have come at any moment since the last scan.
    bool isUndated = false;
};

} // namespace Daxel
