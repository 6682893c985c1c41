#include "engine/reading.h"

#include "engine/content_hashes.h"
#include "engine/copy_handler_interface.h"
#include "engine/recorded_files.h"
#include "engine/tree.h"
#include "support/clock.h"
#include "support/path_relations.h"

#include <Brimcore/foundation/text_conversion.h>

#include <utility>

namespace Daxel {

Reading::Reading(Tree const& tree, std::wstring itemPath, ISyncCopyHandler& handler)
    : path(std::move(itemPath)), began(Clock::now()), version(ItemVersion::at(path))
{
    if (version.kind != ItemKind::file) {
        hash = tree.generateFileHash(path, version);
        return;
    }
    bool const isContainer = path.ends_with(containerExtension);
    hash = hashOfFile(nativeFromWide(path), isContainer ? nullptr : &checkSum);
    if (isContainer)
        checkSum = handler.checkSumOf(path);
}

bool Reading::isSavedSince() const
{
    ItemVersion const now = ItemVersion::at(path);
    return now && !isUntouched(now, version);
}

std::optional<std::uint32_t> Reading::checkSumOfAll() const
{
    return checkSum || path.ends_with(containerExtension) ? checkSum : checkSumOfFile(nativeFromWide(path));
}

bool Reading::hasTextOf(Reading const& other) const
{
    std::optional<std::uint32_t> const text = checkSumOfAll();
    return text && text == other.checkSumOfAll();
}

StateEntry Reading::stateEntry() const
{
    StateEntry entry{.hash = hash, .checkSum = checkSum};
    noteLook(entry, version, began);
    return entry;
}

} // namespace Daxel
