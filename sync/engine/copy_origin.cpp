#include "engine/copy_origin.h"

#include "engine/recorded_files.h"
#include "engine/tree.h"
#include "support/clock.h"

namespace Daxel {

CopyOrigin::CopyOrigin(Tree const& tree, std::wstring const& path)
    : path_(path), began_(Clock::now()), version_(ItemVersion::at(path)), hash_(tree.generateFileHash(path))
{
}

bool CopyOrigin::isSavedSince() const
{
    ItemVersion const now = ItemVersion::at(path_);
    return now && now != version_;
}

StateEntry CopyOrigin::stateEntry() const
{
    // Else nobody knows whether it was this text that was copied, or how much of it. One that has gone can have been
    // saved before.
    if (version_.kind == ItemKind::file && ItemVersion::at(path_) != version_)
        return {};
    StateEntry entry{.hash = hash_};
    noteLook(entry, version_, began_);
    return entry;
}

StateEntry CopyOrigin::stateEntryOfCopy(Tree const& tree, std::wstring const& copy) const
{
    StateEntry entry;
    noteLook(entry, version_, began_);
    ItemVersion const now = ItemVersion::at(copy);
    entry.hash = tree.generateFileHash(copy);
    if (version_.kind == ItemKind::folder) {
        if (entry.hash.empty())
            entry.hash = L"+";
        return entry;
    }
    // Somebody may have saved over it already. Many disks round the fractions, which say little unless all happened
    // within one second.
    bool const isCopy = entry.seen ? now.time.tv_sec <= time() : isSameTime(now.time, version_.time);
    if (!isCopy)
        entry.hash.clear();
    if (entry.seen)
        entry.seen = now;
    return entry;
}

} // namespace Daxel
