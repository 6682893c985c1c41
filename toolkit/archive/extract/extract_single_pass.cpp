// Archives that can only be read front to back: the reader leads through its items, and this side says what to do with
// each.

#include "archive/extract/extract_file_set.h"

#include "archive/editable/hard_links.h"
#include "archive/extract/extraction_pass.h"
#include "archive/factory/format_table.h"
#include "archive/progress_stream.h"
#include "archive/tree/archive_folder_item.h"
#include "archive/tree/base_archive_item.h"
#include "archive/tree/sh_link.h"
#include "foundation/text_streams/eol_translation_stream.h"

#include <sys/stat.h>

#include <algorithm>

namespace {

constexpr unsigned int textTestLength = 0x2000;
// One more than the longest target linkTargetIn accepts, which leaves room to notice a target that
// is too long.
constexpr unsigned int longestLink = 4097;

} // namespace

// The order of steps matters: wanted_ is mapped to real items and sorted by address before
// findDataTakers and takeWanted search it by halving, and met_ runs parallel to it by index.
// Sorting again later would attach the marks to the wrong items.
unsigned int ExtractFileSet::extractSolidSet(Selection const& selection)
{
    flags_ |= ZuExtractFileFlag::keepFolders;
    unsigned long long const size = listItems(selection);
    std::ranges::transform(wanted_, wanted_.begin(), realItemOf);
    std::ranges::sort(wanted_);
    total_ = wantedLeft_ = wanted_.size();
    met_.assign(wanted_.size(), false);
    if (!allItems_)
        findDataTakers();
    beginSet(size);
    unsigned int const readerFlags = flags_ >> ZuExtractFileFlag::readerShift;
    // The reader counts items whose check values were wrong, too.
    extracted_ = 0;
    auto const extract = [&] {
        archive_->extractArchive(context_, extractSolidHelper, this, readerFlags ? readerFlags : extractDecoded);
    };
    if (formatOf(archive_->getArchiveType()).checkedAtEnd)
        tryExtraction(extract);
    else
        extract();
    return extracted_;
}

// The reader calls this for each phase of an item, with the set passed through as self. A
// ZuException is turned into its status, so the reader sees a result code and not an exception.
unsigned int ExtractFileSet::extractSolidHelper(ZuArchiveContext*, ZuArchiveItem* item, unsigned int phase,
                                                ZuPtr<ZuStream>& stream, unsigned int result, void* self)
try {
    auto& set = *static_cast<ExtractFileSet*>(self);
    switch (phase) {
    case ExtractionPass::offered:
        return set.processExtractBegin(item);
    case ExtractionPass::begins:
        return set.processExtract(item, stream);
    case ExtractionPass::ended:
        return set.processExtractEnd(item, stream, result);
    default:
        return 0;
    }
} catch (ZuException const& failure) {
    return failure.getStatus();
}

// Finds wanted hard links whose file isn't wanted itself. If B links to A and only B is wanted,
// A's data must go to B, so A is mapped to B. With a second wanted link C, emplace keeps the first
// entry; C can then be linked to what was written for B.
void ExtractFileSet::findDataTakers()
{
    dataTakers_.clear();
    for (ZuArchiveItem* const item : wanted_) {
        ZuArchiveItem* const file = linkKindOf(item) == ZU_LINK_HARD ? fileOfHardLink(archive_, item) : nullptr;
        if (file && !std::ranges::binary_search(wanted_, file))
            dataTakers_.emplace(file, item);
    }
}

// Answers the item to extract for the one offered, or null if it isn't wanted or was served
// before. In the case of A and B, offering A returns B and marks it as met, so B is skipped when
// its own turn comes.
ZuArchiveItem* ExtractFileSet::takeWanted(ZuArchiveItem* offered)
{
    ZuArchiveItem* const real = realItemOf(offered);
    auto const taker = dataTakers_.find(real);
    ZuArchiveItem* const wanted = taker == dataTakers_.end() ? real : taker->second;
    auto const found = std::ranges::lower_bound(wanted_, wanted);
    std::size_t const at = found - wanted_.begin();
    if (found == wanted_.end() || *found != wanted || met_[at])
        return nullptr;
    met_[at] = true;
    --wantedLeft_;
    return wanted == real ? offered : wanted;
}

unsigned int ExtractFileSet::processExtractBegin(ZuArchiveItem* offered)
{
    ZuArchiveItem* item = offered;
    if (allItems_) {
        if (staysOut(item))
            return ExtractionPass::skipItem;
    } else {
        // Once every wanted item was met, the rest of the archive needn't be read.
        if (wantedLeft_ == 0)
            return ExtractionPass::endWalk;
        item = takeWanted(offered);
        if (!item)
            return ExtractionPass::skipItem;
    }
    // The members set from here on carry one item through its three phases. Whatever the previous
    // item left has to go first, above all begun_ and ended_, which decide how the end is
    // reported.
    takeCheckResult();
    itemTarget_.reset();
    itemLink_ = nullptr;
    begun_ = ended_ = false;
    itemStat_ = ZuStat();
    item->getStat(itemStat_, statFlags_, nullptr);
    ZuString name = item->getName();
    if (flags_ & ZuExtractFileFlag::keepPaths)
        item->getFullName(name, base_, true);
    itemPath_ = itemTargetPath(name, destination_);

    unsigned int result = 0;
    ZuStat named;
    item->getStat(named, statFlags_ | 0x1, nullptr);
    // A failed check concerns this item alone, so it becomes the item's result. Virtual folders
    // are not checked at all.
    try {
        if (filter_ && !filter_->isMatch(named))
            result = ZuItemResult::filtered;
        else if (!(item->getFlags() & ZuItemFlag::folder))
            result = checkTargetFile(item, itemPath_, itemStat_);
        else if (!(item->getFlags() & ZuItemFlag::virtualFolder))
            result = checkTargetFolder(item, itemPath_, itemStat_, flags_);
    } catch (ZuException const& failure) {
        result = failure.getStatus();
    }
    // A refused item gets no later phase, so its result is told here and it is counted as done;
    // otherwise the progress would fall short of total_.
    if (result != 0 && context_) {
        unsigned int const told = context_->notifyProgressResult(archive_, item, itemKind(flags_), itemPath_, result);
        unsigned int const reported = reportItem(item, itemPath_, flags_);
        if (told == ZuItemResult::cancelled || reported == ZuItemResult::cancelled)
            return ZuItemResult::cancelled;
    }
    // A link that took over the data of its file differs from the offered item. It isn't missing
    // anything, since those data are about to come.
    if (result == 0 && !resolveHardLink(item) && item == offered) {
        unsigned int const answer =
            context_ ? context_->notifyProgressResult(archive_, item, ZU_PROGRESS_LINK_MISSING, nullptr, linkMissing)
                     : 0;
        return answer == ZuItemResult::cancelled ? answer : ExtractionPass::skipItem;
    }
    // No status of a single item ends the walk.
    return result == ExtractionPass::endWalk ? ExtractionPass::skipItem : result;
}

// The filter has seen a hard link as a file, and may leave out what it turns out to be.
bool ExtractFileSet::isWantedAs(ZuStat stat, ZuArchiveItem* item) const
{
    // stat is a copy, so the full name set for the filter doesn't reach the caller's stat.
    ZuString name;
    item->getFullName(name, nullptr, true);
    stat.setName(name);
    return !filter_ || filter_->isMatch(stat);
}

// Decides what a hard link becomes and answers whether it can be made at all. It sets itemFile_,
// the item that holds the data, and adapts itemStat_: to a node like the file's own, to a link to
// an already written path, or to a plain file.
bool ExtractFileSet::resolveHardLink(ZuArchiveItem* item)
{
    bool const isHardLink = linkKindOf(item) == ZU_LINK_HARD;
    itemFile_ = isHardLink ? fileOfHardLink(archive_, item) : item;
    if (isHardLink && itemFile_) {
        ZuStat file;
        itemFile_->getStat(file, statFlags_, nullptr);
        // Clears the link count, as isNode would otherwise take a file with several names for a
        // hard link and not look at its type.
        setHardLink(file, {});
        // Symbolic links and pipes may have several names, too. They are made anew, as long as that takes no data.
        if (isNode(file) && !(S_ISLNK(file.getMode()) && file.getLinkName().empty()) && isWantedAs(file, item)) {
            file.setName(itemStat_.getName());
            itemStat_ = file;
            return true;
        }
    }
    ZuString const written = isHardLink && itemFile_ ? writtenPath(itemFile_, itemPath_) : ZuString();
    setHardLink(itemStat_, written);
    if (!isHardLink || !written.empty() || (flags_ & ZuExtractFileFlag::testOnly))
        return true;
    // Mostly the file's data have gone by. But the link has them where an edited archive gave up the file.
    return item->getSize() != 0 || (itemFile_ && !isPartOfTree(itemFile_));
}

unsigned int ExtractFileSet::processExtract(ZuArchiveItem* item, ZuPtr<ZuStream>& stream)
{
    bool const testOnly = (flags_ & ZuExtractFileFlag::testOnly) != 0;
    bool const isFolder = (item->getFlags() & ZuItemFlag::folder) != 0;
    bool const node = !isFolder && isNode(itemStat_);
    if (!isFolder && !node && !testOnly) {
        // The target is opened before the begin is reported. If that fails, the item is told as a
        // bare result, with no begin that would need an end.
        itemTarget_.emplace();
        try {
            openTargetFile(*itemTarget_, itemPath_, itemStat_);
        } catch (ZuException const& failure) {
            itemTarget_.reset();
            if (failure.getStatus() == ZuItemResult::cancelled)
                throw;
            // Not every reader tells the end of an item that it wasn't to extract.
            bool const kept = failure.getStatus() == ZuItemResult::targetKept;
            unsigned int const answer =
                processExtractEnd(item, stream, kept ? ExtractionPass::skipItem : failure.getStatus());
            // Must follow the call above, because processExtractEnd returns at once when ended_ is
            // set. From here on it absorbs the reader's own end report, so the item isn't counted
            // twice.
            ended_ = true;
            return answer == ZuItemResult::cancelled ? answer : ExtractionPass::skipItem;
        }
    }
    if (context_) {
        // Set before the call, so that an item refused by this answer still gets its matching end.
        begun_ = true;
        if (unsigned int const answer =
                context_->notifyProgressBegin(archive_, item, itemKind(flags_), itemPath_, item->getSize()))
            return answer;
    }
    if (isFolder) {
        if (!testOnly)
            makeFolder(item, itemPath_, itemStat_);
        return 0;
    }
    // Only a symbolic link without a known target takes data, into memory; finishItem reads the
    // target from there. Other nodes leave the stream as it is.
    if (node) {
        if (S_ISLNK(itemStat_.getMode()) && itemStat_.getLinkName().empty())
            stream = itemLink_ = zuCreateMemoryStream(nullptr, longestLink);
        return 0;
    }
    // Null in a test. The progress stream is still created then, but end-of-line translation is
    // left out, as nothing is written.
    ZuPtr<ZuStream> const target = itemTarget_ ? itemTarget_->getStream() : nullptr;
    stream = target;
    if (context_) {
        ZuPtr<ProgressStream> const progress = ProgressStream::create(context_, archive_);
        progress->reset(target, item, ZU_PROGRESS_EXTRACT_DATA, item->getSize(), itemPath_);
        stream = progress;
    }
    // Outermost, so that closing it writes what it has kept back.
    ZU_EOL const eol = itemOptions_->getEOLMode();
    // Data pass through the translation first, then the progress stream, then the target. Items
    // marked as text pass 0 as test length, others 8192.
    if (target && eol != ZU_EOL_NONE)
        stream = EOLTranslationStream::create(stream, eol, (item->getFlags() & ZuItemFlag::text) ? 0 : textTestLength);
    return 0;
}

// Answers the item's result.
unsigned int ExtractFileSet::finishItem(ZuArchiveItem* item, ZuStream* stream)
try {
    // What is still buffered may find the disk full.
    if (stream)
        stream->close();
    unsigned int const damaged = takeCheckResult();
    // A folder needs no data; some tools store some all the same.
    if (item->getFlags() & ZuItemFlag::folder)
        return 0;
    // Returning here leaves the file unfinished, and processExtractEnd abandons it.
    if (damaged != 0)
        return damaged;
    // With the name filled in, makeNode takes the target from the stat and doesn't have to read
    // the archive again, which a single pass couldn't do.
    if (itemLink_)
        itemStat_.setLinkName(linkTargetIn(itemLink_));
    if (isNode(itemStat_))
        return makeNode(item, itemPath_, itemStat_, flags_);
    if (itemTarget_ && itemTarget_->node)
        itemTarget_->node->close();
    if (!itemTarget_ || !itemTarget_->file)
        return 0;
    // The path is kept only after this, since the recorded version must be that of the finished
    // file. It is stored under itemFile_ where there is one: when B was written with A's data, a
    // later link to A finds B's path.
    itemTarget_->file->finish(itemStat_);
    // Which files have links isn't known before all of the archive has been read.
    if ((archive_->getArchiveFlags() & ZuArchiveFlag::sequential) || itemFile_ != item ||
        (item->getFlags() & ZuItemFlag::linkTarget))
        keepWrittenPath(itemFile_ ? itemFile_ : item, itemPath_);
    return 0;
} catch (ZuException const& failure) {
    return failure.getStatus();
}

// Closes the item for every outcome. A result passed in as 0 may still turn into a failure in
// finishItem, so the counting and the choice between finishing and abandoning come after it.
unsigned int ExtractFileSet::processExtractEnd(ZuArchiveItem* item, ZuPtr<ZuStream>& stream, unsigned int result)
{
    if (ended_)
        return 0;
    if (result == 0)
        result = finishItem(item, stream);
    stream = nullptr;
    if (result == 0)
        ++extracted_;
    else if (itemTarget_ && itemTarget_->file)
        itemTarget_->file->abandon(false);
    itemTarget_.reset();
    itemLink_ = nullptr;
    unsigned int answer = 0;
    if (context_) {
        if (begun_)
            context_->notifyProgressEnd(archive_, item, itemKind(flags_), itemPath_, result);
        else
            context_->notifyProgressResult(archive_, item, itemKind(flags_), itemPath_, result);
        answer = reportItem(item, itemPath_, flags_);
    }
    // Only a cancel, from the item or from the progress report, is handed back as such. Another
    // failure has been reported and doesn't keep the following items from being extracted.
    return result == ZuItemResult::cancelled ? result : answer;
}
