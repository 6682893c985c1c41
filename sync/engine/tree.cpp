#include "engine/tree.h"

#include "engine/recorded_files.h"
#include "support/clock.h"
#include "support/path_relations.h"

#include <Brimcore/foundation/text_conversion.h>

#include <climits>

namespace Daxel {

std::wstring Tree::pathFor(std::wstring_view key, bool isFolder) const
{
    std::wstring path = folder;
    path += key;
    if (path.ends_with(L'/'))
        path.pop_back();
    if (isEncrypted && !isFolder)
        path += containerExtension;
    return path;
}

bool Tree::isStray(SyncObject const& change) const
{
    return isEncrypted && !change.isFolder && !change.fullPath.ends_with(containerExtension);
}

std::wstring Tree::changeKey(std::wstring_view path, bool isFolder) const
{
    std::wstring key = keyBelow(folder, path, isFolder);
    if (isFolder)
        key += L'/';
    return key;
}

bool Tree::lacks(std::wstring const& path, bool isFolder) const
{
    // A folder above has got a longer name: the item is there, but no path leads to it any more.
    if (nativeFromWide(path).size() >= PATH_MAX)
        return false;
    ItemVersion const now = ItemVersion::at(path);
    bool const isOtherKind = now.kind == (isFolder ? ItemKind::file : ItemKind::folder);
    return (!now || isOtherKind || isSpelledOtherwise(nativeFromWide(path))) && !passesThroughLink(folder, path);
}

bool Tree::isBack(SyncObject const& change) const
{
    return change.deletion && !lacks(change.fullPath, change.isFolder);
}

void Tree::noteReturn(SyncObject const& change) const
{
    if (!change.isFolder)
        states[change.fullPath] = stateFields(isBack(change) ? Clock::now() + 1 : 0, {});
}

bool Tree::isAsKnown(std::wstring const& path, ItemVersion const& now) const
{
    if (SyncObject const* const change = changeOf(path))
        return now == change->version;
    auto const state = states.find(path);
    return state != states.end() && isAsRecorded(path, now, state->second);
}

SyncObject const* Tree::changeOf(std::wstring const& path) const
{
    auto const change = changes.find(changeKey(path, false));
    bool const isFound = change != changes.end() && !change->second.deletion && change->second.fullPath == path;
    return isFound ? &change->second : nullptr;
}

} // namespace Daxel
