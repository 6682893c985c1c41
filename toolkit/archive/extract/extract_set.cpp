/*
 * Runs the extraction of a whole set of items, chosen by pattern or handed over as a collection.
 * extractPattern turns a pattern into an item set, or into a filter if the archive is sequential,
 * and passes it to extractItemSet. That resets the state shared by the pass, lets listItems
 * collect wanted items and their total size, and leaves the work to extractSolidSet or
 * extractNormalSet. Failures are held back until folder metadata are applied and the end of the
 * set is reported, and are thrown after that.
 */
#include "archive/extract/extract_file_set.h"

#include "archive/extract_archive.h"
#include "archive/format_extras.h"
#include "archive/tree/item_iterator.h"

#include <Brimcore/foundation/file_names.h>

unsigned int ExtractFileSet::reportItem(ZuArchiveItem* item, wchar_t const* path, unsigned int flags)
{
    if (!context_)
        return 0;
    // done_ is raised before the call, so the first of 5 items is reported as 1 of 5. Without a
    // context nothing is counted.
    return context_->notifyProgress(archive_, item, setKind(flags), path, ++done_, total_);
}

ZU_PROGRESS ExtractFileSet::setKind(unsigned int flags) const
{
    return static_cast<ZU_PROGRESS>(ZU_PROGRESS_EXTRACT_SET | (itemKind(flags) & ZU_PROGRESS_TEST_ONLY));
}

unsigned int ExtractFileSet::extractPattern(wchar_t const* pattern, wchar_t const* destination, ZuArchiveFolder* base,
                                            ZuItemFilter* filter, unsigned int flags)
{
    if (!pattern)
        throw ZuException(ZuStatus::invalidArgument);
    bool const caseSensitive = (archive_->getArchiveFlags() & ZuArchiveFlag::caseSensitive) != 0;
    // The caller's filter stays as it is.
    ZuPtr<ZuItemFilter> matching;
    // A sequential archive needs a filter even if the caller gave none, because the pattern can
    // then only be applied while the items go by.
    if (filter || (archive_->getArchiveFlags() & ZuArchiveFlag::sequential)) {
        matching = zuCreateItemFilter();
        if (filter) {
            matching->setFilterFlags(filter->getFilterFlags());
            matching->merge(filter, ~0U);
        }
        matching->addIncludePattern(pattern);
    }
    if (archive_->getArchiveFlags() & ZuArchiveFlag::sequential)
        return extractItemSet(nullptr, destination, base, matching, flags, ZuItemFlag::any, ZuItemFlag::deleted, ~0U);

    // Both the pattern and each name are lowered when the archive ignores case; lowering just one
    // would lose matches.
    ZuString wanted = pattern;
    if (!caseSensitive)
        wanted.toLower();
    auto const matches = [&](ZuArchiveItem* item) {
        if (matching) {
            ZuStat stat;
            item->getStat(stat, ZuStatMode::fullName, nullptr);
            return matching->isMatch(stat);
        }
        ZuString name;
        item->getFullName(name, nullptr, true);
        if (!caseSensitive)
            name.toLower();
        return zuFileMatch(name.str() ? name.str() : L"", wanted.str() ? wanted.str() : L"", 0);
    };
    ZuArchiveFolder* const folder = base ? base : static_cast<ZuArchiveFolder*>(&*archive_);
    ZuPtr<ZuArchiveItemSet> const set = zuCreateArchiveItemSet();
    ZuPtr<ZuIterator> const items =
        folder->itemIterator(ZuItemFlag::any | ZuItemFlag::present, (flags & ZuExtractFileFlag::recurse) != 0,
                             ZU_SORT_NONE, ZuItemFlag::deleted);
    while (ZuArchiveItem* const item = items->next()) {
        if (matches(item))
            set->addItem(item);
    }
    // With no match the call ends here, before any progress is reported.
    if (set->itemCount(ZuItemFlag::any, false) == 0)
        return 0;
    // The set already holds the matches from all depths. Recursion is therefore switched off for
    // the extraction itself, so that a matching folder doesn't bring in its contents by a second
    // route.
    if (flags & ZuExtractFileFlag::recurse)
        insideCopies_ = filter;
    return extractItemSet(set, destination, folder, nullptr, flags & ~ZuExtractFileFlag::recurse, ZuItemFlag::any, 0,
                          0);
}

unsigned int ExtractFileSet::extractItemSet(ZuArchiveItemSet* set, wchar_t const* destination, ZuArchiveFolder* base,
                                            ZuItemFilter* filter, unsigned int flags, unsigned int includeFlags,
                                            unsigned int excludeFlags, unsigned int recurse)
{
    destination_ = destination ? destination : L"";
    base_ = base;
    filter_ = filter;
    flags_ = flags;
    // Only the member gets the extra flag; the progress kind of the end report is formed from the
    // caller's flags.
    if (flags & ZuExtractFileFlag::testOnly)
        flags_ |= ZuExtractFileFlag::keepFolders;
    done_ = total_ = 0;
    setBegun_ = false;
    setDestination(destination_);
    excludeFlags_ = excludeFlags | ZuItemFlag::deleted;
    // Without a set the whole archive is meant, and the single pass then asks staysOut about each
    // item instead of searching wanted_.
    allItems_ = !set;
    wanted_.clear();

    ZuItemCollection* const items = set ? static_cast<ZuItemCollection*>(set) : &*archive_;
    Selection const selection{items, includeFlags | ZuItemFlag::any, recurse != 0};
    constexpr unsigned int inOrder = ZuArchiveFlag::solid | ZuArchiveFlag::sequential;
    auto const end = [&](unsigned int result) {
        return context_ ? context_->notifyProgressEnd(archive_, nullptr, setKind(flags), destination_, result) : 0;
    };
    // The folders' metadata wait until the last item is there.
    ++depth_;
    unsigned int count = 0;
    unsigned int status = 0;
    // Nothing may leave this block as an exception, or depth_ would stay raised and the folder
    // metadata and the end report would be skipped. A foreign exception becomes a status for the
    // same reason.
    try {
        count = (archive_->getArchiveFlags() & inOrder) ? extractSolidSet(selection) : extractNormalSet(selection);
        if (auto* const archive = dynamic_cast<SignatureReport*>(interfaceOf<ExtractArchive>(&*archive_));
            archive && setBegun_)
            archive->reportZuDSStatus(context_);
    } catch (ZuException const& failure) {
        status = failure.getStatus();
    } catch (std::exception const&) {
        status = ZuStatus::foreignException;
    }
    --depth_;
    // What a cancelled pass has begun can only go while its folder still allows that.
    itemTarget_.reset();
    applyFolderStats();
    // The end is reported only if beginSet got as far as announcing the set. A failure outranks
    // the answer to that report; a cancelling answer alone still turns a finished extraction into
    // an exception.
    unsigned int const answer = setBegun_ ? end(status) : 0;
    if (status != 0)
        throw ZuException(status);
    if (answer == ZuItemResult::cancelled)
        throw ZuException(ZuStatus::cancelled);
    return count;
}

// Appends to wanted_, which must be empty before the outermost call, and returns the sum of the
// sizes: wanted files of 10 and 20 bytes in nested folders give 30. An item that stays out is not
// counted, but its contents are still searched if mayHoldWanted says so.
unsigned long long ExtractFileSet::listItems(Selection const& selection)
{
    unsigned long long size = 0;
    ZuPtr<ZuIterator> const items = selection.items->itemIterator(selection.includeFlags, false, ZU_SORT_NONE, 0);
    while (ZuArchiveItem* const item = items->next()) {
        if (!staysOut(item)) {
            wanted_.push_back(item);
            size += item->getSize();
        }
        if (auto* const folder =
                selection.recurse && mayHoldWanted(item) ? interfaceOf<ZuArchiveFolder>(item) : nullptr)
            size += listItems({folder, selection.includeFlags, true});
    }
    return size;
}

void ExtractFileSet::beginSet(unsigned long long size)
{
    if (!context_)
        return;
    // Set before the first report, so that a set cancelled by its own begin still gets its end.
    // total_ must be final by now, as it is passed on here.
    setBegun_ = true;
    // The initialisers run in order and all of them before any answer is looked at. The total size
    // thus gets its end even if its begin is answered with a cancel.
    unsigned int const answers[] = {
        context_->notifyProgressBegin(archive_, nullptr, setKind(flags_), destination_, total_),
        context_->notifyProgressBegin(archive_, nullptr, ZU_PROGRESS_TOTAL_SIZE, nullptr, size),
        context_->notifyProgressEnd(archive_, nullptr, ZU_PROGRESS_TOTAL_SIZE, nullptr, 0),
    };
    for (unsigned int const answer : answers) {
        if (answer == ZuItemResult::cancelled)
            throw ZuException(ZuStatus::cancelled);
    }
}

unsigned int ExtractFileSet::extractNormalSet(Selection const& selection)
{
    if (!selection.recurse)
        flags_ = (flags_ & ~ZuExtractFileFlag::recurse) | ZuExtractFileFlag::keepFolders;
    unsigned long long const size = listItems(selection);
    total_ = wanted_.size();
    if (total_ == 0)
        return 0;
    beginSet(size);

    // Front to back, the archive is read fastest. Its volumes are then asked for one after the other, if the items of
    // all folders come in one row.
    unsigned int count = 0;
    if (archive_->getArchiveFlags() & ZuArchiveFlag::segmented) {
        if (flags_ & ZuExtractFileFlag::recurse)
            insideCopies_ = filter_;
        // wanted_ already lists the contents of folders, so a folder that also recursed would
        // extract them twice.
        flags_ &= ~ZuExtractFileFlag::recurse;
        sortItems(wanted_, ZU_SORT_POSITION);
        for (ZuArchiveItem* const item : wanted_)
            count += extractItem(item, destination_, base_, filter_, flags_);
        return count;
    }
    // Here only the top level is walked again, and flags_ carries the recursion into extractFound.
    // total_ still counts the items of every depth that listItems went into.
    ZuPtr<ZuIterator> const items = selection.items->itemIterator(selection.includeFlags, false, ZU_SORT_POSITION, 0);
    while (ZuArchiveItem* const item = items->next())
        count += extractFound(item, destination_, base_, filter_, flags_);
    return count;
}
