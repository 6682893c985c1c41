#include "engine/copy_origin.h"

#include "engine/recorded_files.h"
#include "engine/tree.h"
#include "support/clock.h"

#include <utility>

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
    return {timeToRecord(version_, began_), hash_};
}

StateEntry CopyOrigin::stateEntryOfCopy(Tree const& tree, std::wstring const& copy) const
{
    std::time_t const recorded = timeToRecord(version_, began_);
    std::wstring hash = tree.generateFileHash(copy);
    if (version_.kind == ItemKind::folder)
        return {recorded, hash.empty() ? L"+" : std::move(hash)};
    // Somebody may have saved over it already. Many disks round the fractions, which say little unless all happened
    // within one second.
    timespec const now = ItemVersion::at(copy).time;
    bool const isCopy = recorded == time() ? now.tv_sec <= time() : isSameTime(now, version_.time);
    return {recorded, isCopy ? std::move(hash) : std::wstring()};
}

} // namespace Daxel
