// One side of the pair, and all that the engine knows of it.

#pragma once

#include "engine/rename_candidates.h"
#include "engine/state_list.h"
#include "engine/sync_object.h"
#include "support/disk_items.h"

#include <cstdint>
#include <ctime>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <tuple>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

namespace Daxel {

struct Reading;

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
    // The numbers of the files that had those, and when each was last changed there. One that was saved before it got
    // another name is known by nothing else.
    std::unordered_map<std::uint64_t, timespec> numbers{};
    // Files that have come from another place, or gone to one, and couldn't be carried over yet. A renaming keeps the
    // time, and no scan after the next one could tell that there was any.
    std::set<MovedFile> movedFiles{};
};

struct Tree {
    explicit Tree(bool isEncrypted) : isEncrypted(isEncrypted) {}
    Tree(Tree const&) = delete;
    Tree& operator=(Tree const&) = delete;

    bool const isEncrypted;
    std::wstring folder;
    SyncList changes; // since the last cycle
    StateList states; // at its end
    // What couldn't be carried over in this cycle, and in the last one. Nobody is at work there: the scans don't wait
    // for it once more.
    SyncList stuck, stuckBefore;
    MissedItems missed;
    RenameCandidates fileRenames;
    RenameCandidates folderRenames; // stays empty in the encrypted tree: no id would survive the renaming of a folder

    // All but the content hashes is in tree.cpp.

    // Names.
    std::wstring pathFor(std::wstring_view key, bool isFolder) const;
    // Where an item of the other tree belongs in this one.
    std::wstring counterpartOf(Tree const& other, std::wstring_view path, bool isFolder) const;
    // A key that ends in a slash for a folder: one that takes a deleted file's name is a second change.
    std::wstring changeKey(std::wstring_view path, bool isFolder) const;

    // What is there.

    // Whether the item was deleted. A link in its place, or in place of a folder above it, leads out of the pair: what
    // is behind it may only be out of reach.
    bool lacks(std::wstring const& path, bool isFolder) const;
    // Links, whatever lies behind one, and the cloud client's files.
    bool isLeftAlone(std::wstring const& path, ItemKind kind) const;
    // Nobody has saved the file since a scan, or else the last cycle, saw it. Only such a one may be replaced or
    // deleted; the others wait for the next scan.
    bool isAsKnown(std::wstring const& path, ItemVersion const& now) const;

    // content_hashes.cpp. That of a folder begins with "+"; a plain folder takes its own along when it is renamed.
    std::wstring generateFileHash(std::wstring const& path) const;
    std::wstring generateFileHash(std::wstring const& path, ItemVersion const& now) const;
    bool setFolderRenameId(std::wstring const& folder) const;
    std::wstring getFolderRenameId(std::wstring const& folder) const;

    // Changes.

    // A plain file in the encrypted tree. The copy handler moves it to its place.
    bool isStray(SyncObject const& change) const;
    // A name that was missed is taken again.
    bool isBack(SyncObject const& change) const;
    // Then it may be by another file that was moved there with its own time, at any moment until now. Beside the entry
    // that is left here the next scan sees that.
    void noteReturn(SyncObject const& change);
    // What the scans found out about a file that is there: null when it hasn't changed.
    SyncObject const* changeOf(std::wstring const& path) const;
    bool isStuck(std::wstring const& key, SyncObject const& change) const;
    void purgeSyncListByPrefix(std::wstring const& parentKey);

    // States.

    bool records(std::wstring const& path, bool isFolder) const;
    // The item's entry, and with a folder those of all below it.
    std::pair<StateList::iterator, StateList::iterator> statesOf(std::wstring const& path, bool isFolder);
    // After a conflict each tree has its own version of the file, and a copy of the other one's beside it. The copies
    // that the other tree lacks: nobody looks for a plain file in the encrypted one.
    std::vector<std::wstring> keptVersions(std::wstring const& path, Tree const& other) const;
    void setState(Reading const& item);
    // With a folder goes all that is recorded below it; so it does in the next one.
    void delState(std::wstring const& path, bool isFolder);
    void updateStateListByParent(std::wstring const& fromParent, std::wstring const& toParent, bool isFolder);
};

} // namespace Daxel
