// What an item was like when its copy began. That is what the state lists get to know: a save during the copy has to
// look new to the next scan, and so has one after it.

#pragma once

#include "engine/state_list.h"
#include "support/disk_items.h"

#include <ctime>
#include <string>

namespace Daxel {

struct Tree;

class CopyOrigin {
public:
    CopyOrigin(Tree const& tree, std::wstring const& path);

    ItemVersion const& version() const { return version_; }
    std::time_t time() const { return version_.time.tv_sec; }

    bool isSavedSince() const;

    // The item's own state entry once it has been carried over.
    StateEntry stateEntry() const;
    // That of its copy, which bears the same time.
    StateEntry stateEntryOfCopy(Tree const& tree, std::wstring const& copy) const;

private:
    std::wstring const path_;
    std::time_t const began_;
    ItemVersion const version_;
    std::wstring const hash_;
};

} // namespace Daxel
