// What an item was like when its copy began. That is what the state lists get to know: a save during the copy has to
// look new to the next scan, and so has one after it.

#pragma once

#include "support/disk_items.h"

#include <ctime>
#include <string>
#include <vector>

namespace Daxel {

class SyncPair;

class CopyOrigin {
public:
    CopyOrigin(SyncPair& pair, std::wstring const& path);

    ItemVersion const& version() const { return version_; }
    std::time_t time() const { return version_.time.tv_sec; }

    bool isSavedSince() const;

    // The item's own state entry once it has been carried over.
    std::vector<std::wstring> stateEntry() const;
    // That of its copy, which bears the same time.
    std::vector<std::wstring> stateEntryOfCopy(SyncPair& pair, std::wstring const& copy) const;

private:
    std::wstring const path_;
    std::time_t const began_;
    ItemVersion const version_;
    std::wstring const hash_;
};

} // namespace Daxel
