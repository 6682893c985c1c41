// One detected change of one path.

#pragma once

#include "support/disk_items.h"

#include <ctime>
#include <string>

namespace Daxel {

struct SyncObject {
    bool deletion = false;
    // When the item was last saved; for a deletion, when a scan missed it.
    std::time_t timestamp = 0;
    std::wstring fullPath;
    std::wstring hash;
    bool isFolder = false;
    ItemVersion version{}; // as a scan saw the item; nothing for a deletion
};

} // namespace Daxel
