#include "engine/rename_candidates.h"

#include "engine/engine_log.h"
#include "support/path_relations.h"

#include <algorithm>

namespace Daxel {

void RenameCandidates::put(HashToPath& map, std::wstring const& hash, std::wstring const& path)
{
    SYNCPAIR_DEBUG("putRenameHash() %s, %s", nativeFromWide(path).c_str(), nativeFromWide(hash).c_str());
    // All folders without an id would look alike, and so would all files that can't be read.
    if (hash.empty() || hash == L"+") {
        SYNCPAIR_DEBUG("putRenameHash() nothing tells it from others, so it can't count as renamed");
        return;
    }
    std::wstring& known = map[hash];
    if (!known.empty() && known != path)
        SYNCPAIR_DEBUG("putRenameHash() counts in place of %s, which is alike", nativeFromWide(known).c_str());
    known = path;
}

std::wstring RenameCandidates::getRenameHashAdd(std::wstring const& hash) const
{
    auto const entry = added_.find(hash);
    return entry == added_.end() ? std::wstring() : entry->second;
}

std::vector<RenameCandidates::HashNamePair> RenameCandidates::deletions() const
{
    std::vector<HashNamePair> pairs;
    for (auto const& [hash, path] : deleted_)
        pairs.push_back({hash, path});
    std::ranges::sort(pairs, {}, &HashNamePair::name);
    return pairs;
}

void RenameCandidates::purgeDeletionsByPrefix(std::wstring_view folder)
{
    SYNCPAIR_DEBUG("purgeFileRenameListByPrefix() prefix=%s", nativeFromWide(folder).c_str());
    std::erase_if(deleted_, [&](auto const& entry) {
        auto const& [hash, path] = entry;
        SYNCPAIR_DEBUG("purgeFileRenameListByPrefix() it->first=%s", nativeFromWide(hash).c_str());
        SYNCPAIR_DEBUG("purgeFileRenameListByPrefix() it->second=%s", nativeFromWide(path).c_str());
        if (!liesIn(folder, path))
            return false;
        SYNCPAIR_DEBUG("purgeFileRenameListByPrefix() delete from rename list: %s", nativeFromWide(path).c_str());
        return true;
    });
}

} // namespace Daxel
