/*
 * Decides whether an archive item may go to its path on disk, and opens what takes its data. The
 * constructor settles the context, item options and stat flags that later calls rely on.
 * checkTargetFile answers 0 to go on or a reason to leave the item out; checkTargetFolder calls it
 * first and then deals with what stands in the folder's way. With ZU_PROCESS_ALL, most conflicts
 * over files wait for openTargetFile, which asks the listener through resolveConflict. Path and
 * stat go by reference, so a caller has to continue with the changed values.
 */
#include "archive/extract/extract_file.h"

#include "archive/disk/special_file.h"
#include "archive/writer/stored_name.h"
#include "foundation/files/file_system.h"

#include <sys/stat.h>

namespace {

bool replacesAlways(ZU_OVERWRITE rule)
{
    return rule == ZU_OVERWRITE_ALWAYS || rule == ZU_OVERWRITE_ALWAYS_3;
}

bool keepsAlways(ZU_OVERWRITE rule)
{
    return rule == ZU_OVERWRITE_NEVER || rule == ZU_OVERWRITE_NEVER_1;
}

} // namespace

ExtractFile::ExtractFile(ZuArchiveContext* context, ZuExtractArchive* archive, ZuItemOptions* itemOptions)
    : context_(ownContext(context)), archive_(archive), itemOptions_(itemOptions)
{
    if (!archive)
        throw ZuException(ZuStatus::invalidArgument);
    if (!itemOptions_)
        itemOptions_ = zuCreateItemOptions(archive->getArchiveType());
    // Readers report what their checks say to a context: without one nobody would learn of damaged data.
    if (!context_ && archive->getSession())
        context_ = ArchiveContext::create(archive->getSession());
    if (context_) {
        context_->forgetAbandoned();
        filterListener_ = context_->getFilterListener();
    }

    if (!(itemOptions_->getOptionFlags() & ZuItemOption::keepDates))
        statFlags_ |= ZuStatMode::localTime;
    ZuArchiveOptions* const archiveOptions = archive->getArchiveOptions();
    if (archiveOptions && !(archiveOptions->getExtraData() & ZuExtraData::fromDisk))
        statFlags_ |= ZuStatMode::dosOnly;
}

// The order matters: the stat is cut down to what the options restore before the listener sees it,
// and the disk is looked at last, under the path that the listener may have changed.
unsigned int ExtractFile::checkTargetFile(ZuArchiveItem* item, ZuString& path, ZuStat& stat)
{
    constexpr unsigned int volumeLabelAttribute = 0x08;
    if (!item || path.empty())
        throw ZuException(ZuStatus::invalidArgument);
    if (stat.getAttributes() & volumeLabelAttribute)
        return ZuItemResult::volumeLabel;

    // Kept before the mask below can drop the date and the listener can change the stat: the
    // comparison at the end needs it even when dates aren't restored.
    ZuDate const itemDate = stat.knows(ZuStatField::modifyDate) ? stat.getModifyDate() : ZuDate();
    unsigned short const optionFlags = itemOptions_->getOptionFlags();
    stat.setAttributes(storedAttributes(stat, itemOptions_));
    unsigned short dropped = 0;
    unsigned short const dates = itemOptions_->getTimeMask();
    // A date type's bit moved up by two places is the stat's bit for the same date. With
    // ZU_DATE_MODIFY alone in the time mask, the access and creation dates are dropped and the
    // modification date stays.
    for (ZU_DATE_TYPE const type : {ZU_DATE_ACCESS, ZU_DATE_MODIFY, ZU_DATE_CREATE})
        dropped |= (dates & type) ? 0 : type << 2;
    if (!(optionFlags & ZuItemOption::restoreOwner))
        dropped |= ZuStatField::userId;
    if (!(optionFlags & ZuItemOption::restoreGroup))
        dropped |= ZuStatField::groupId;
    stat.setUsageMask(0, dropped);

    if (filterListener_) {
        unsigned int answer = 0;
        if (auto* const second =
                interfaceOf<ZuItemFilterListener2>(static_cast<ZuItemFilterListener*>(filterListener_))) {
            // The listener gets the path by reference. The copy tells whether it chose another
            // one, and only such a path goes to trust; a name straight from the archive must not.
            ZuString const before = path;
            answer = second->filterItemPath(archive_, path, stat, ZuItemFilterListener::extracting);
            if (!(path == before))
                targetFolder().trust(path);
        } else {
            answer = filterListener_->filterItem(archive_, path, stat, ZuItemFilterListener::extracting);
        }
        if (answer != ZuItemFilterListener::accept)
            return answer == ZuItemFilterListener::cancel ? ZuItemResult::cancelled : ZuItemResult::filtered;
    }

    ZU_PROCESS_MODE const mode = itemOptions_->getProcessMode();
    // Here a conflict stays open: openTargetFile tries to make the file first and asks about an
    // existing one only when that fails, which spares a look at the disk.
    if (mode == ZU_PROCESS_ALL && !keepsAlways(itemOptions_->getOverwrite()))
        return 0;
    struct stat status;
    bool const exists = targetFolder().getStat(status, path);
    // A pipe or device that takes the data isn't replaced, so neither the keep rules nor the
    // comparison of dates apply to it.
    if (exists && takesData(stat, status))
        return 0;
    if (mode == ZU_PROCESS_ALL)
        return exists ? ZuItemResult::targetKept : 0;
    if (!exists)
        return mode == ZU_PROCESS_FRESHEN ? ZuItemResult::targetMissing : 0;
    // With an existing file from 12:00, an item from 12:00 gives targetSameAge, one from 11:00
    // gives targetNewer, and one from 13:00 gives 0 and is extracted.
    ZuStat const existing(status);
    if (existing.getModifyDate() == itemDate)
        return ZuItemResult::targetSameAge;
    return existing.getModifyDate() > itemDate ? ZuItemResult::targetNewer : 0;
}

unsigned int ExtractFile::checkTargetFolder(ZuArchiveItem* item, ZuString& path, ZuStat& stat, unsigned int flags)
{
    if (unsigned int const result = checkTargetFile(item, path, stat))
        return result;
    bool const asks = filterListener_ && !replacesAlways(itemOptions_->getOverwrite()) &&
                      itemOptions_->getProcessMode() == ZU_PROCESS_ALL &&
                      !(flags & (ZuExtractFileFlag::keepFolders | ZuExtractFileFlag::testOnly)) && !path.empty();
    if (!asks)
        return 0;
    // Lives outside the loop: after a renaming it equals path, so a listener that leaves it alone
    // in the next round agrees to the replacement.
    ZuString newName;
    ZuStat existing(nullptr, 0);
    while (targetFolder().getStat(existing, path)) {
        if (unsigned int const answer = filterListener_->resolveConflict(archive_, path, existing, stat,
                                                                         ZuItemFilterListener::extracting, newName))
            return answer;
        if (newName.empty() || newName == path) {
            if (existing.isFolder())
                return 0;
            return targetFolder().replaceByFolder(path) ? 0 : ZuStatus::archiveFileChanged;
        }
        path = newName;
        targetFolder().trust(path);
    }
    return 0;
}

unsigned int ExtractFile::nextFreeName(ZuString& path)
{
    constexpr int attempts = 1000;
    std::wstring_view const current = path.view();
    std::vector<wchar_t> name(current.begin(), current.end());
    // The added elements are zero: they end the string and leave room for the number that
    // zuFileNameIncrementName puts in.
    name.resize(current.size() + 12);
    struct stat status;
    for (int attempt = 0; attempt < attempts; ++attempt) {
        // Works on the name from the round before, so the numbers go on. The caller's path changes
        // only once a free name is found.
        zuFileNameIncrementName(name.data(), name.size(), ZU_NAME_LONG);
        if (!targetFolder().getStat(status, name.data())) {
            path = name.data();
            return 0;
        }
    }
    return ZuItemResult::noFreeName;
}

// Zero means go on, and replace tells whether the old file may go. Zero with replace false stands
// for another path, which openTargetFile has to look up again.
unsigned int ExtractFile::resolveConflict(ZuString& path, ZuStat const& existing, ZuStat const& stat, bool& replace)
{
    replace = false;
    if (!filterListener_)
        return ZuItemResult::targetKept;
    ZuString newName;
    unsigned int const answer =
        filterListener_->resolveConflict(archive_, path, existing, stat, ZuItemFilterListener::extracting, newName);
    switch (answer) {
    case ZuItemFilterListener::accept:
        if (newName.empty()) {
            replace = true;
        } else {
            path = newName;
            targetFolder().trust(path);
        }
        return 0;
    case ZuItemFilterListener::cancel:
        return ZuItemResult::cancelled;
    case ZuItemFilterListener::numberedName:
        return nextFreeName(path);
    default:
        return ZuItemResult::targetKept;
    }
}

// A pipe, device or socket that was there before takes the data of a regular item. One that this extraction made has
// nobody at its other end but whoever made the archive.
bool ExtractFile::takesData(ZuStat const& item, struct stat const& existing) const
{
    return (itemOptions_->getOptionFlags() & ZuItemOption::specialFiles) && isSpecialFile(existing.st_mode) &&
           !isSpecialFile(item.getMode()) && !madeNodes_.contains({existing.st_dev, existing.st_ino});
}

void ExtractFile::openTargetFile(Target& target, ZuString& path, ZuStat& stat)
{
    constexpr bool keepOld = true;

    // Mostly nothing stands there, and asking first takes nearly as long as making the file.
    try {
        target.file.emplace(targetFolder(), path, keepOld);
        return;
    } catch (ZuFileException const& failure) {
        if (failure.getStatus() != ZuStatus::alreadyExists)
            throw;
    }
    // In the other modes checkTargetFile has already compared the dates, so nobody is asked again.
    bool replace = replacesAlways(itemOptions_->getOverwrite()) || itemOptions_->getProcessMode() != ZU_PROCESS_ALL;
    struct stat status;
    while (targetFolder().getStat(status, path)) {
        if (takesData(stat, status)) {
            TargetFolder::Place const place = targetFolder().locate(path, false);
            target.node = openSpecialFile(place.widePath(), status.st_mode, ZuFileAccess::write, [&] {
                return context_ &&
                       context_->notifyProgress(archive_, nullptr, itemKind(0), path, 0, 0) == ZuItemResult::cancelled;
            });
            // The node keeps its own metadata.
            stat.setUsageMask(0);
            return;
        }
        if (replace)
            break;
        ZuStat existing(status);
        existing.setName(zuFileNameFindName(path));
        if (unsigned int const result = resolveConflict(path, existing, stat, replace))
            throw ZuException(result);
    }
    // If something has appeared meanwhile and nobody agreed to replace it, keepOld makes this fail
    // instead of overwriting it.
    target.file.emplace(targetFolder(), path, !replace);
}
