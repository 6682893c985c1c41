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
    // The lists know whole seconds: a second save within this one would look like the first.
    bool const mayBeSavedUnseen = time() >= began_;
    return stateFields(time() - (isSavedSince() || mayBeSavedUnseen ? 1 : 0), hash_);
}

} // namespace Daxel
