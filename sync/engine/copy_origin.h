// What an item was like when its copy began. That is what the state lists get to know: a save during the copy has to
// look new to the next scan, and so has one after it.

#pragma once

#include "engine/state_list.h"
#include "support/disk_items.h"

#include <ctime>
#include <string>

namespace Daxel {

class ISyncCopyHandler;
struct Tree;

// The CRC-32 of all that the file holds, or that the container does.
std::optional<std::uint32_t> checkSumOfText(std::wstring const& path, ISyncCopyHandler& handler);

class CopyOrigin {
public:
    CopyOrigin(Tree const& tree, std::wstring const& path, ISyncCopyHandler& handler);

    std::wstring const& path() const { return path_; }
    ItemVersion const& version() const { return version_; }
    std::time_t time() const { return version_.time.tv_sec; }
    // Of the text, which a container holds; nothing for a large plain file.
    std::optional<std::uint32_t> const& checkSum() const { return checkSum_; }

    bool isSavedSince() const;
    // Whether a file in the other tree still is the copy that was made of this one. Disks and cloud clients round
    // dates, and beside one from a clock that is ahead a new save looks old: where the dates differ at all, the texts
    // tell.
    bool isCopiedTo(std::wstring const& copy, ItemVersion const& now, ISyncCopyHandler& handler) const;
    bool hasTextOf(std::wstring const& copy, ISyncCopyHandler& handler) const;

    // The item's own state entry once it has been carried over.
    StateEntry stateEntry() const;
    // That of its copy, which bears the same time.
    StateEntry stateEntryOfCopy(Tree const& tree, std::wstring const& copy, ISyncCopyHandler& handler) const;

private:
    std::wstring const path_;
    std::time_t const began_;
    ItemVersion const version_;
    std::optional<std::uint32_t> checkSum_;
    std::wstring const hash_;
};

} // namespace Daxel
