/*
 * Brings one item from the archive to its place on the disk. extractItem fixes the destination and
 * tracks nesting; extractResolved follows links, works out path and metadata, and branches to
 * extractFolder or extractFile. The latter wraps performFileExtract in progress messages and
 * decides which failures end the call, while copyData moves and verifies the bytes. Path and stat
 * are passed by reference, because a step may choose another name that the later ones have to use.
 */
#include "archive/extract/extract_file.h"

#include "archive/editable/hard_links.h"
#include "archive/extract/extraction_pass.h"
#include "archive/format_extras.h"
#include "archive/item_failure.h"
#include "archive/progress_stream.h"
#include "archive/tree/sh_link.h"
#include "foundation/files/file_system.h"
#include "foundation/streams/extract_item_stream.h"

#include <Brimcore/archive/items/alternate_streams.h>

#include <sys/stat.h>

#include <algorithm>

namespace {

// Both ends belong to the range: 400 and 405 say yes, 399 and 406 no. performFileExtract passes
// the answer to the target file when it abandons it.
bool keepsPartialFile(unsigned int status)
{
    return status >= 400 && status <= 405;
}

} // namespace

void ExtractFile::setDestination(wchar_t const* destination)
{
    // An unchanged destination keeps its TargetFolder. A new one would know nothing of a trial
    // that tryExtraction has begun on the old.
    if (targetFolder_ && destination_ == destination)
        return;
    destination_ = destination;
    targetFolder_.emplace(destination, itemOptions_->getOptionFlags() & ZuItemOption::restoreOwner);
}

void ExtractFile::tryExtraction(std::function<void()> const& extract)
{
    auto const takeBack = [&] {
        // Folders that were there before keep their metadata.
        folderStats_.clear();
        targetFolder().takeBackWritten();
    };
    // Needs a target folder, so setDestination must have run before.
    targetFolder().beginTrial();
    try {
        extract();
        targetFolder().keepWritten();
    } catch (ZuException const& failure) {
        if (failure.getStatus() == ZuStatus::cancelled)
            targetFolder().keepWritten();
        else
            takeBack();
        throw;
    } catch (...) {
        takeBack();
        throw;
    }
}

ZU_PROGRESS ExtractFile::itemKind(unsigned int flags) const
{
    unsigned int const test = (flags & ZuExtractFileFlag::testOnly) ? unsigned{ZU_PROGRESS_TEST_ONLY} : 0;
    return static_cast<ZU_PROGRESS>(ZU_PROGRESS_EXTRACT_ITEM | test);
}

ZuString ExtractFile::itemTargetPath(ZuString const& name, wchar_t const* folder)
{
    unsigned short const optionFlags = itemOptions_->getOptionFlags();
    ZuString converted = name;
    // Lower case wins when both options are set. Just the name from the archive is converted:
    // Docs/A.TXT for the folder /Out becomes docs/a.txt, and /Out stays.
    if (optionFlags & ZuItemOption::lowerCase)
        converted.toLower();
    else if (optionFlags & ZuItemOption::upperCase)
        converted.toUpper();
    if (!folder || !*folder)
        return converted;
    // Happens for a folder whose path isn't kept: its contents then go right into the destination.
    if (converted.empty())
        return folder;
    ZuString path;
    zuFileNameMakePath(path, folder, converted);
    return path;
}

unsigned int ExtractFile::extractItem(ZuArchiveItem* item, wchar_t const* destination, ZuArchiveFolder* base,
                                      ZuItemFilter* filter, unsigned int flags)
{
    if (!item)
        throw ZuException(ZuStatus::invalidArgument);
    // Nested calls pass a path inside the destination. Taking that as the new one would replace
    // the target folder in the middle of the work.
    if (depth_ == 0)
        setDestination(destination);
    ++depth_;
    try {
        unsigned int const count = extractResolved(item, destination, base, filter, flags);
        if (--depth_ == 0)
            applyFolderStats();
        return count;
    } catch (...) {
        // The folders are there: without their metadata a cancelled extraction would leave them open to nobody else.
        if (--depth_ == 0)
            applyFolderStats();
        throw;
    }
}

// A link back to a folder on the way has no end, and a few folders full of links to each other would fill any disk.
bool ExtractFile::mayCopy(ZuArchiveItem* folder)
{
    // Paths on a disk don't have more components than this.
    constexpr std::size_t maxDepth = 2048;
    constexpr unsigned long long maxGrowth = 100;

    // Worked out at the first folder copy and kept: an archive of 50 items allows 5000 visits.
    // visited_ counts ordinary items as well, but going over the limit stops just the copying of
    // folders.
    if (visitLimit_ == 0)
        visitLimit_ = maxGrowth * archive_->itemCount(ZuItemFlag::any, true);
    return visited_ <= visitLimit_ && inside_.size() < maxDepth && std::ranges::find(inside_, folder) == inside_.end();
}

unsigned int ExtractFile::extractResolved(ZuArchiveItem* item, wchar_t const* destination, ZuArchiveFolder* base,
                                          ZuItemFilter* filter, unsigned int flags)
{
    unsigned short const optionFlags = itemOptions_->getOptionFlags();
    bool const isHardLink = linkKindOf(item) == ZU_LINK_HARD;
    ZuArchiveItem* source = isHardLink ? fileOfHardLink(archive_, item) : item;
    // With this option a hard link is extracted as a file of its own instead of a link.
    bool copies = isHardLink && (optionFlags & ZuItemOption::hardLinks);
    // Tests source and not item, so a hard link that names a symbolic link is followed too.
    if (source && (optionFlags & ZuItemOption::followLinks) && linkKindOf(source) == ZU_LINK_SYMBOLIC) {
        source = interfaceOf<ZuSHLink>(source)->getLinkedItem(0);
        copies = true;
    }
    bool const copiesFolder = copies && source && (source->getFlags() & ZuItemFlag::folder);
    ++visited_;
    // A link without a target and a copy that mayCopy refuses are reported and count as 0. They
    // don't stop the items after them.
    if (!source || (copiesFolder && !mayCopy(source))) {
        if (context_)
            context_->notifyProgressResult(archive_, item, ZU_PROGRESS_LINK_MISSING, nullptr, linkMissing);
        return 0;
    }
    // Where the items come one by one, nobody else brings what is in the copy.
    if (copiesFolder && insideCopies_) {
        flags |= ZuExtractFileFlag::recurse;
        filter = *insideCopies_;
    }
    // From here on source gives data, flags and metadata, while item gives the name. For a
    // followed link that means the target's contents under the link's own name.
    unsigned int const itemFlags = source->getFlags();
    bool const isFolder = (itemFlags & ZuItemFlag::folder) != 0;
    ZuString name;
    bool const isWholePath = item->getFullName(name, base, true);
    ZuString const own = (flags & ZuExtractFileFlag::keepPaths) ? name
                         : isFolder                             ? ZuString()
                                                                : ZuString(item->getName());
    ZuString target = itemTargetPath(own, destination);

    // Whichever of a file's names comes first gets the data, the others become links to it.
    bool const isLinkTarget = (itemFlags & ZuItemFlag::linkTarget) && !(optionFlags & ZuItemOption::hardLinks);
    // For two names x and y of one file, x finds nothing written, gets the data and has its path
    // kept. y then finds that path and can be linked to it. Copies stay out of this, as they are
    // to have their own data.
    bool const linked = !isFolder && !copies && (isHardLink || isLinkTarget);
    ZuString const written = linked ? writtenPath(source, target) : ZuString();
    ZuStat stat;
    source->getStat(stat, statFlags_, nullptr);
    // A filter goes by whole paths, wherever the extraction began.
    if (!isWholePath)
        item->getFullName(name, nullptr, true);
    stat.setName(name);
    setHardLink(stat, written);

    unsigned int const count = isFolder ? extractFolder(source, target, stat, filter, flags)
                                        : extractFile(source, target, stat, filter, flags);
    // Kept only now, as target may have been changed during extraction and a later link needs the
    // name that was really used. A test writes no file to link to.
    if (linked && count > 0 && written.empty() && !(flags & ZuExtractFileFlag::testOnly))
        keepWrittenPath(source, target);
    return count;
}

bool ExtractFile::extractFile(ZuArchiveItem* item, ZuString& path, ZuStat& stat, ZuItemFilter* filter,
                              unsigned int flags)
{
    unsigned int answer = 0;
    // Serves both the normal end and the rethrow below, so an item that was begun also gets its
    // end message. The answer of reportItem is kept apart from the result, since it can cancel
    // after an item that went well.
    auto const end = [&](unsigned int result) {
        if (context_) {
            context_->notifyProgressEnd(archive_, item, itemKind(flags), path, result);
            answer = reportItem(item, path, flags);
        }
        return result;
    };
    unsigned int result = 0;
    try {
        // The exception lands in the handler below, so the end message is sent for a cancelled
        // start too.
        if (context_ && context_->notifyProgressBegin(archive_, item, itemKind(flags), path, item->getSize()) ==
                            ZuItemResult::cancelled)
            throw ZuException(ZuStatus::cancelled);
        result = performFileExtract(item, path, stat, filter, flags);
    } catch (ZuException const& failure) {
        // Statuses after which the archive can go on become this item's result, and the caller
        // proceeds to the next. Others are reported first and then thrown.
        result = failure.getStatus();
        // Memory that one item has used up is there again for the next.
        if (!canArchiveGoOn(result) && result != ZuStatus::foreignException) {
            end(result);
            throw;
        }
    } catch (std::exception const&) {
        result = ZuStatus::foreignException;
    }
    end(result);
    if (result == ZuItemResult::cancelled || answer == ZuItemResult::cancelled)
        throw ZuException(ZuStatus::cancelled);
    // Comes after the main file, because the streams are named after its final path and are of no
    // use without it.
    if (result == 0 && (item->getFlags() & ZuItemFlag::alternateStreams))
        extractFileAltStream(item, path, flags);
    return result == 0;
}

void ExtractFile::copyData(ZuArchiveItem* item, ZuStream* source, ZuStream* target, wchar_t const* path)
{
    // Drops what an earlier item may have left, or the check at the end would blame this one for
    // it.
    takeCheckResult();
    // A source that already counts its bytes is used directly. Wrapping the target as well would
    // report the same data twice.
    if (auto* const counting = interfaceOf<ProgressStream>(source)) {
        counting->setName(path);
        archive_->extractVerify(context_, item, source, target);
        counting->close();
    } else if (context_) {
        ZuPtr<ProgressStream> const progress = ProgressStream::create(context_, archive_);
        progress->reset(target, item, ZU_PROGRESS_EXTRACT_DATA, item->getSize(), path);
        archive_->extractVerify(context_, item, source, progress);
        progress->close();
    } else {
        archive_->extractVerify(context_, item, source, target);
    }
    // Thrown rather than returned, so that performFileExtract abandons the file instead of
    // finishing it.
    if (unsigned int const damaged = takeCheckResult())
        throw ZuException(damaged);
}

unsigned int ExtractFile::performFileExtract(ZuArchiveItem* item, ZuString& path, ZuStat& stat, ZuItemFilter* filter,
                                             unsigned int flags)
{
    if (!(item->getFlags() & ZuItemFlag::file))
        throw ZuException(ZuStatus::invalidArgument);
    // Comes before the look at the target, so a rejected item can't raise a question about a file
    // that exists.
    if (filter && !filter->isMatch(stat))
        return ZuItemResult::filtered;
    if (unsigned int const result = checkTargetFile(item, path, stat))
        return result;
    // Must come before a stream is opened, since links and special files have no data to copy.
    if (isNode(stat))
        return makeNode(item, path, stat, flags);

    unsigned int const eol = static_cast<unsigned int>(itemOptions_->getEOLMode()) << ZuExtractFlag::eolShift;
    // The upper bits of flags are meant for the reader and are shifted down to their place there.
    // The shift binds tighter than the |, so it applies to flags alone.
    ZuPtr<ZuStream> const source =
        archive_->extractStream(context_, item, extractDecoded | eol | flags >> ZuExtractFileFlag::readerShift);
    if (!source)
        return ZuStatus::missingObject;
    Target target;
    // In a test, or without a path, target stays empty and getStream answers null: the data are
    // still read and verified, but written nowhere.
    if (!path.empty() && !(flags & ZuExtractFileFlag::testOnly))
        openTargetFile(target, path, stat);
    try {
        copyData(item, source, target.getStream(), path);
        // Closing and finishing belong inside the try, as a disk may report a failed write only
        // then. The metadata come last, since writing data would change the date again.
        if (target.node)
            target.node->close();
        if (target.file)
            target.file->finish(stat);
    } catch (ZuException const& failure) {
        if (target.file)
            target.file->abandon(keepsPartialFile(failure.getStatus()));
        throw;
    }
    // Null unless a regular file was written, so special nodes and tests are left out. The path is
    // located afresh because openTargetFile may have changed it.
    if (auto* const finder = target.file ? dynamic_cast<FinderInformation*>(item) : nullptr) {
        constexpr unsigned int noFollow = 1;
        std::vector<unsigned char> const data = finder->getFinderInformation();
        if (!data.empty())
            g_pFileSystem->setMacCmnFinderData(targetFolder().locate(path, false).widePath(), data.data(), data.size(),
                                               noFollow);
    }
    return 0;
}

void ExtractFile::extractFileAltStream(ZuArchiveItem* item, wchar_t const* path, unsigned int flags)
{
    auto* const streams = interfaceOf<ZuItemCollection>(item);
    if (!streams || !(flags & (ZuExtractFileFlag::resourceForks | ZuExtractFileFlag::alternateStreams)))
        return;
    ZuPtr<ZuIterator> const all = streams->itemIterator(ZuItemFlag::any, false, ZU_SORT_NONE, 0);
    while (ZuArchiveItem* const stream = all->next()) {
        auto* const named = dynamic_cast<AlternateStreamItem*>(stream);
        if (!named)
            continue;
        ZuString target = path;
        if (named->getStreamKind() == ZU_ALT_RESOURCE_FORK) {
            // Files have no resource fork here. The report says so, and the rest goes on.
            if (context_)
                context_->notifyProgressResult(archive_, stream, itemKind(flags), target.append(L"/..namedfork/rsrc"),
                                               ZuStatus::fileNotFound);
        } else if (named->getStreamKind() == ZU_ALT_NTFS_STREAM && (flags & ZuExtractFileFlag::alternateStreams)) {
            // Becomes a file beside the main one.
            ZuString name = named->getStreamName();
            name.findAndReplace(L'/', L'_');
            target.append(L"@@NTFS@STREAM@").append(name);
            ZuStat stat(named->getStreamName(), 0);
            stat.setModifyDate(stream->getDate(ZU_DATE_MODIFY));
            // Takes no filter, as the main file has passed it already. The stream gets progress
            // messages of its own, but the ignored answer means that it doesn't add to the count.
            extractFile(stream, target, stat, nullptr, flags);
        }
    }
}
