// One detected change of one path.

#pragma once

#include "engine/state_list.h"
#include "support/disk_items.h"

#include <ctime>
#include <string>

namespace Daxel {

struct SyncObject {
    bool deletion = false;
    // When the item was last saved; for a deletion, when a scan first missed it.
    std::time_t timestamp = 0;
    std::wstring fullPath;
    bool isFolder = false;
    ItemVersion version{}; // as a scan saw the item
    // What was known of a deleted item. The state list may by now know something else under the name.
    StateEntry recorded{};
    // A new text without a newer date: it can have come at any moment since the last scan.
    bool isUndated = false;
};

} // namespace Daxel
