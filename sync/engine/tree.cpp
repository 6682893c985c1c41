#include "engine/tree.h"

#include "engine/engine_log.h"
#include "engine/ignored_files.h"
#include "engine/reading.h"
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

std::wstring Tree::counterpartOf(Tree const& other, std::wstring_view path, bool isFolder) const
{
    return pathFor(keyBelow(other.folder, path, isFolder), isFolder);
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

bool Tree::isLeftAlone(std::wstring const& path, ItemKind kind) const
{
    return IgnoredFiles::isDropboxMetadata(nativeFromWide(lastComponent(path)), kind) ||
           passesThroughLink(folder, path);
}

bool Tree::isBack(SyncObject const& change) const
{
    return change.deletion && !lacks(change.fullPath, change.isFolder);
}

void Tree::noteReturn(SyncObject const& change)
{
    if (change.isFolder)
        return;
    // A save on the other side may be what the user goes on with, and seem newer than his next one by another clock.
    states[change.fullPath] =
        change.deletion ? StateEntry::dated(isBack(change) ? Clock::now() + 1 : 0) : StateEntry::undated();
}

bool Tree::isAsKnown(std::wstring const& path, ItemVersion const& now) const
{
    if (SyncObject const* const change = changeOf(path))
        return isUntouched(now, change->version);
    auto const state = states.find(path);
    // It takes a while to read a large file.
    return state != states.end() && isAsRecorded(path, now, state->second) && isUntouched(ItemVersion::at(path), now);
}

SyncObject const* Tree::changeOf(std::wstring const& path) const
{
    auto const change = changes.find(changeKey(path, false));
    bool const isFound = change != changes.end() && !change->second.deletion && change->second.fullPath == path;
    return isFound ? &change->second : nullptr;
}

bool Tree::isStuck(std::wstring const& key, SyncObject const& change) const
{
    auto const before = stuckBefore.find(key);
    return before != stuckBefore.end() && before->second.deletion == change.deletion &&
           before->second.version == change.version;
}

void Tree::purgeSyncListByPrefix(std::wstring const& parentKey)
{
    SYNCPAIR_DEBUG("purgeSyncListByPrefix() parentPath= %s", nativeFromWide(parentKey).c_str());
    std::erase_if(changes, [&](auto const& change) {
        std::wstring const& key = change.first;
        SYNCPAIR_DEBUG("purgeSyncListByPrefix() checkpath = %s", nativeFromWide(key).c_str());
        if (!liesIn(parentKey, key))
            return false;
        SYNCPAIR_DEBUG("purgeSyncListByPrefix() delete from syncList: %s", nativeFromWide(key).c_str());
        return true;
    });
}

bool Tree::records(std::wstring const& path, bool isFolder) const
{
    return states.contains(stateKey(path, isFolder));
}

std::pair<StateList::iterator, StateList::iterator> Tree::statesOf(std::wstring const& path, bool isFolder)
{
    std::wstring const key = stateKey(path, isFolder);
    auto const first = states.lower_bound(key);
    auto last = first;
    while (last != states.end() && (isFolder ? last->first.starts_with(key) : last->first == key))
        ++last;
    return {first, last};
}

std::vector<std::wstring> Tree::keptVersions(std::wstring const& path, Tree const& other) const
{
    std::wstring const stem = conflictStem(path), beginning = stem + L'.';
    std::vector<std::wstring> copies;
    for (auto state = states.lower_bound(beginning); state != states.end() && state->first.starts_with(beginning);
         ++state) {
        std::wstring const& copy = state->first;
        if (isSecondVersion(stem, copy) && ItemVersion::at(copy) &&
            !ItemVersion::at(other.counterpartOf(*this, copy, false)))
            copies.push_back(copy);
    }
    return copies;
}

void Tree::setState(Reading const& item)
{
    SYNCPAIR_DEBUG("setState() %s", nativeFromWide(item.path).c_str());
    states[stateKey(item.path, item.version.kind == ItemKind::folder)] = item.stateEntry();
}

void Tree::delState(std::wstring const& path, bool isFolder)
{
    SYNCPAIR_DEBUG("delState() %s", nativeFromWide(path).c_str());
    auto const [first, last] = statesOf(path, isFolder);
    if (first == last)
        SYNCPAIR_DEBUG("delState() couldn't find 'path', extension check: %s", nativeFromWide(path).c_str());
    states.erase(first, last);
}

void Tree::updateStateListByParent(std::wstring const& fromParent, std::wstring const& toParent, bool isFolder)
{
    SYNCPAIR_DEBUG("updateStateListByParent() fromParent = %s", nativeFromWide(fromParent).c_str());
    SYNCPAIR_DEBUG("updateStateListByParent() toParent = %s", nativeFromWide(toParent).c_str());
    std::vector<StateList::node_type> moved;
    for (auto [next, last] = statesOf(fromParent, isFolder); next != last;)
        moved.push_back(states.extract(next++));

    // In ascending order, so that each finds its place beside the one before.
    auto place = states.lower_bound(stateKey(toParent, isFolder));
    for (auto& item : moved) {
        SYNCPAIR_DEBUG("updateStateListByParent() parent swap. 'tmp' = %s", nativeFromWide(item.key()).c_str());
        item.key().replace(0, fromParent.size(), toParent);
        SYNCPAIR_DEBUG("updateStateListByParent() 'tmp' AFTER = %s", nativeFromWide(item.key()).c_str());
        place = states.insert(place, std::move(item));
        if (item) // an old entry has the name
            place->second = std::move(item.mapped());
        ++place;
    }
}

} // namespace Daxel
