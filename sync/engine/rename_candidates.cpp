#include "engine/rename_candidates.h"

#include "engine/engine_log.h"
#include "engine/sync_pair.h"
#include "support/path_relations.h"

#include <algorithm>

namespace Daxel {

namespace {

enum Change { added, deleted };

// Folders of the encrypted tree carry no id that would survive a renaming, so their maps stay empty.
HashToPath& hashes(SyncPair& pair, bool isSource, bool isFile, Change change)
{
    static constexpr HashToPath SyncPair::*maps[2][2][2] = {
        {{&SyncPair::destFolderRenameHashAdd, &SyncPair::destFolderRenameHashDel},
         {&SyncPair::destFileRenameHashAdd, &SyncPair::destFileRenameHashDel}},
        {{&SyncPair::srcFolderRenameHashAdd, &SyncPair::srcFolderRenameHashDel},
         {&SyncPair::srcFileRenameHashAdd, &SyncPair::srcFileRenameHashDel}},
    };
    return pair.*maps[isSource][isFile][change];
}

void putHash(SyncPair& pair, bool isFile, Change change, std::wstring const& hash, std::wstring const& path)
{
    bool const isSource = pair.isSrcFolder(path);
    SYNCPAIR_DEBUG("%s %s, %s", change == added ? "putRenameHashAdd()" : "putRenameHashDel()",
                   nativeFromWide(path).c_str(), nativeFromWide(hash).c_str());
    // All folders without an id would look alike, and so would all files that can't be read.
    bool const tellsApart = !hash.empty() && hash != L"+";
    if (tellsApart && (isFile || isSource))
        hashes(pair, isSource, isFile, change)[hash] = path;
}

} // namespace

bool HashNamePairComparator(HashNamePair const& a, HashNamePair const& b)
{
    return a.name < b.name;
}

void convertMapToSortedVector(HashToPathRange range, std::vector<HashNamePair>& pairs)
{
    for (auto entry = range.first; entry != range.second; ++entry)
        pairs.push_back({entry->first, entry->second});
    std::ranges::sort(pairs, HashNamePairComparator);
}

void SyncPair::putRenameHashAdd(bool isFile, std::wstring const& fileHash, std::wstring const& path)
{
    putHash(*this, isFile, added, fileHash, path);
}

void SyncPair::putRenameHashDel(bool isFile, std::wstring const& fileHash, std::wstring const& path)
{
    putHash(*this, isFile, deleted, fileHash, path);
}

std::wstring SyncPair::getRenameHashAdd(bool isFile, std::wstring const& hash, std::wstring const& syncFolder)
{
    HashToPath const& map = hashes(*this, syncFolder == sourceFolder, isFile, added);
    auto const entry = map.find(hash);
    return entry == map.end() ? std::wstring() : entry->second;
}

HashToPathRange SyncPair::renameHashDelIter(bool isFile, std::wstring const& syncFolder)
{
    HashToPath& map = hashes(*this, syncFolder == sourceFolder, isFile, deleted);
    return {map.begin(), map.end()};
}

void SyncPair::renameHashesClear(std::wstring const& syncFolder)
{
    for (bool const isFile : {false, true})
        for (Change const change : {added, deleted})
            hashes(*this, syncFolder == sourceFolder, isFile, change).clear();
}

void SyncPair::purgeFileRenameListByPrefix(std::wstring const& prefix, std::wstring const& syncFolder)
{
    if (isSrcFolder(syncFolder))
        std::erase_if(srcFileRenameHashDel, [&](auto const& entry) { return liesIn(prefix, entry.second); });
}

} // namespace Daxel
