// What an item was like when the engine read it. That is what the state lists get to know: whatever is saved later
// looks new beside it.

#pragma once

#include "engine/state_list.h"
#include "support/disk_items.h"

#include <cstdint>
#include <ctime>
#include <optional>
#include <string>

namespace Daxel {

class ISyncCopyHandler;
struct Tree;

struct Reading {
    Reading(Tree const& tree, std::wstring path, ISyncCopyHandler& handler);

    // Not by the date alone: a file that was saved can have got its old text back, and the old date with it.
    bool isSavedSince() const;
    StateEntry stateEntry() const;
    // These two read a large plain file to its end.
    std::optional<std::uint32_t> checkSumOfAll() const;
    bool hasTextOf(Reading const& other) const;

    std::wstring path;
    std::time_t began;
    ItemVersion version;
    std::optional<std::uint32_t> checkSum; // CRC-32 of the text, which a container holds; not for a large plain file
    std::wstring hash;
};

} // namespace Daxel
