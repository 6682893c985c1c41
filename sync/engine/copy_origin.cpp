#include "engine/copy_origin.h"

#include "engine/state_files.h"
#include "engine/sync_pair.h"
#include "support/clock.h"

namespace Daxel {

CopyOrigin::CopyOrigin(SyncPair& pair, std::wstring const& path)
    : path_(path), began_(Clock::now()), version_(ItemVersion::at(path)), hash_(pair.generateFileHash(path))
{
}

bool CopyOrigin::isSavedSince() const
{
    ItemVersion const now = ItemVersion::at(path_);
    return now && now != version_;
}

std::vector<std::wstring> CopyOrigin::stateEntry() const
{
    // The lists know whole seconds: a second save within this one would look like the first. A date further ahead comes
    // from a clock that was wrong, and would be looked at again for ever.
    bool const mayBeSavedUnseen = time() >= began_ && time() <= Clock::now() + 1;
    return stateFields(time() - (isSavedSince() || mayBeSavedUnseen ? 1 : 0), hash_);
}

} // namespace Daxel
