// One detected change of one path.

#pragma once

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
};

} // namespace Daxel
