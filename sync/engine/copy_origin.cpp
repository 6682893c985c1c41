#include "engine/copy_origin.h"

#include "engine/content_hashes.h"
#include "engine/copy_handler_interface.h"
#include "engine/recorded_files.h"
#include "engine/tree.h"
#include "support/clock.h"
#include "support/path_relations.h"

#include <Brimcore/foundation/text_conversion.h>

namespace Daxel {

namespace {

std::wstring hashOf(Tree const& tree, std::wstring const& path, ItemVersion const& now,
                    std::optional<std::uint32_t>& checkSum)
{
    return now.kind == ItemKind::file && !path.ends_with(containerExtension)
               ? hashOfFile(nativeFromWide(path), &checkSum)
               : tree.generateFileHash(path, now);
}

} // namespace

std::optional<std::uint32_t> checkSumOfText(std::wstring const& path, ISyncCopyHandler& handler)
{
    return path.ends_with(containerExtension) ? handler.checkSumOf(path) : checkSumOfFile(nativeFromWide(path));
}

CopyOrigin::CopyOrigin(Tree const& tree, std::wstring const& path, ISyncCopyHandler& handler)
    : path_(path), began_(Clock::now()), version_(ItemVersion::at(path)), hash_(hashOf(tree, path, version_, checkSum_))
{
    // Now: a cloud client can replace or remove it right after the copy.
    if (version_.kind == ItemKind::file && path.ends_with(containerExtension))
        checkSum_ = handler.checkSumOf(path);
}

bool CopyOrigin::isSavedSince() const
{
    ItemVersion const now = ItemVersion::at(path_);
    // Not by the date alone: a file that was saved can have got its old text back, and the old date with it.
    return now && !isUntouched(now, version_);
}

StateEntry CopyOrigin::stateEntry() const
{
    // Else nobody knows whether it was this text that was copied, or how much of it. One that has gone can have been
    // saved before. But a cloud client may only have dated it anew.
    if (version_.kind == ItemKind::file && ItemVersion::at(path_) != version_ &&
        (isHashedInPart(path_, version_) || hashOfFile(nativeFromWide(path_)) != hash_))
        return {};
    StateEntry entry{.hash = hash_, .checkSum = checkSum_};
    noteLook(entry, version_, began_);
    return entry;
}

bool CopyOrigin::isCopiedTo(std::wstring const& copy, ItemVersion const& now, ISyncCopyHandler& handler) const
{
    bool const hasSameTime = now.time.tv_sec == version_.time.tv_sec && now.time.tv_nsec == version_.time.tv_nsec;
    // Many files share a whole second, and one of them may have been put in the copy's place.
    return (hasSameTime && version_.time.tv_nsec != 0 && isTimeCertain_) || hasTextOf(copy, handler);
}

bool CopyOrigin::hasTextOf(std::wstring const& copy, ISyncCopyHandler& handler) const
{
    // A large original may have been saved since.
    std::optional<std::uint32_t> const text = checkSum_ ? checkSum_ : checkSumOfText(path_, handler);
    return text && text == checkSumOfText(copy, handler);
}

StateEntry CopyOrigin::stateEntryOfCopy(Tree const& tree, std::wstring const& copy, ISyncCopyHandler& handler) const
{
    StateEntry entry;
    noteLook(entry, version_, began_);
    ItemVersion const now = ItemVersion::at(copy);
    entry.hash = hashOf(tree, copy, now, entry.checkSum);
    if (version_.kind == ItemKind::folder) {
        if (entry.hash.empty())
            entry.hash = L"+";
        return entry;
    }
    // Somebody may have saved over it already, and given it its old date back.
    bool const hasOtherText = checkSum_ && entry.checkSum && checkSum_ != entry.checkSum;
    if (hasOtherText || !isCopiedTo(copy, now, handler))
        entry.hash.clear();
    StateEntry look;
    noteLook(look, now, began_);
    entry.seen = look.seen;
    return entry;
}

} // namespace Daxel
