// What has appeared in a tree and what has vanished from it, by hash: an item of each with the same hash may be one
// that got another name.

#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace Daxel {

class RenameCandidates {
public:
    struct HashNamePair {
        std::wstring hash;
        std::wstring name; // full path
    };

    // When several items have one hash, the last one counts. Those that nothing tells apart are left out.
    void putRenameHashAdd(std::wstring const& hash, std::wstring const& path) { put(added_, hash, path); }
    void putRenameHashDel(std::wstring const& hash, std::wstring const& path) { put(deleted_, hash, path); }

    // Empty when nothing with that hash has appeared.
    std::wstring getRenameHashAdd(std::wstring const& hash) const;

    bool isAnythingDeleted() const { return !deleted_.empty(); }
    // In the order in which renames are carried over: a folder before everything below it.
    std::vector<HashNamePair> deletions() const;
    void purgeDeletionsByPrefix(std::wstring_view folder);

private:
    using HashToPath = std::map<std::wstring, std::wstring>;
    static void put(HashToPath& map, std::wstring const& hash, std::wstring const& path);

    HashToPath added_, deleted_;
};

} // namespace Daxel
