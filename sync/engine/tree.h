// One side of the pair, as the steps of a cycle work on it.

#pragma once

#include "engine/state_files.h"
#include "engine/sync_object.h"
#include "support/disk_items.h"

#include <ctime>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <tuple>
#include <unordered_map>
#include <unordered_set>

namespace Daxel {

// What the scans found, by the names that changeKey gives.
using SyncList = std::map<std::wstring, SyncObject>;

// What stays the same when a file gets another name: its time, with the fraction, and its size.
using MovedFile = std::tuple<std::time_t, long, std::uintmax_t>;

// Known items that the last scan missed, and when one first did.
struct MissedItems {
    std::unordered_map<std::wstring, std::time_t> since;
    // The state was read, and no scan has looked yet: what is missing can have been deleted at any time.
    bool isFirstLook = false;
    // Hashes of the texts that aren't in their places any more, whether the files are missing or changed.
    std::unordered_set<std::wstring> texts{};
    // Files that have come from another place, or gone to one, and couldn't be carried over yet. A renaming keeps the
    // time, and no scan after the next one could tell that there was any.
    std::set<MovedFile> movedFiles{};
};

struct Tree {
    std::wstring const& folder;
    SyncList& changes;
    StateList& states;
    MissedItems& missed;
    bool isEncrypted;

    std::wstring pathFor(std::wstring_view key, bool isFolder) const;

    // A plain file in the encrypted tree. The copy handler moves it to its place.
    bool isStray(SyncObject const& change) const;

    // A key that ends in a slash for a folder: one that takes a deleted file's name is a second change.
    std::wstring changeKey(std::wstring_view path, bool isFolder) const;

    // Whether the item was deleted. A link in its place, or in place of a folder above it, leads out of the pair: what
    // is behind it may only be out of reach.
    bool lacks(std::wstring const& path, bool isFolder) const;

    // A name that was missed is taken again.
    bool isBack(SyncObject const& change) const;

    // Then it may be by another file that was moved there with its own time, at any moment until now. Beside the entry
    // that is left here the next scan sees that.
    void noteReturn(SyncObject const& change) const;

    // Nobody has saved the file since a scan, or else the last cycle, saw it. Only such a one may be replaced or
    // deleted; the others wait for the next scan.
    bool isAsKnown(std::wstring const& path, ItemVersion const& now) const;

    // What the scans found out about a file that is there: null when it hasn't changed.
    SyncObject const* changeOf(std::wstring const& path) const;
};

} // namespace Daxel
