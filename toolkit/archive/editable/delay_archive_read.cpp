/*
 * Reads data out of an archive that is being edited. An item that has the DelayArchiveItem
 * interface gets its data from its data link; for other items hardLinks_ picks the entry that
 * source_, the old archive, is asked for. A pass over the whole archive offers folders first, then
 * lets the old archive's reader do its own pass through a filter, then takes the changed items,
 * and last the links that had to wait. Extraction to files goes to ExtractFile and ExtractFileSet,
 * which work on this archive.
 */
#include "archive/editable/delay_archive.h"
#include "archive/extract/extract_file_set.h"
#include "archive/extract/extraction_pass.h"
#include "archive/progress_stream.h"
#include "archive/tree/archive_folder_item.h"
#include "archive/tree/base_archive_item.h"
#include "foundation/streams/hash_stream.h"

#include <algorithm>

// The result may be null: a changed item without a data link has no data. Callers have to test for
// that, as extractToStream does when it throws missingObject.
ZuPtr<ZuStream> DelayArchive::extractStream(ZuArchiveContext* context, ZuArchiveItem* item, unsigned int flags)
{
    if (auto* const changed = interfaceOf<DelayArchiveItem>(item)) {
        // Checked here because a data link opens its stream with the context. For the old archive
        // a null context is passed on as it is.
        if (!context)
            throw ZuException(ZuStatus::invalidArgument);
        ZuDataLink* const link = changed->getDataLink();
        return link ? link->getStream(context, flags) : ZuPtr<ZuStream>();
    }
    // Without an item it is the archive's own stream that is wanted.
    if (!item && (flags != ZuExtractFlag::raw || !source_))
        throw ZuException(ZuStatus::invalidArgument);
    return source_->extractStream(context, item ? hardLinks_.dataOf(item) : nullptr, flags);
}

// Returns the number of bytes written. For an entry of the old archive the flags go on whole, so
// progress and verification are left to source_; the rest of the method does both for changed
// items.
unsigned long long DelayArchive::extractToStream(ZuArchiveContext* context, ZuArchiveItem* item, ZuStream* target,
                                                 unsigned int flags)
{
    if (!item)
        throw ZuException(ZuStatus::invalidArgument);
    if (!interfaceOf<DelayArchiveItem>(item))
        return source_->extractToStream(context, hardLinks_.dataOf(item), target, flags);
    ZuPtr<ZuStream> const source = extractStream(context, item, flags);
    if (!source)
        throw ZuException(ZuStatus::missingObject);
    ZuPtr<ProgressStream> progress;
    // Progress needs somebody to tell it to, so the flag alone isn't enough. The expected total
    // has to match the bytes that pass: the compressed size for raw data, the full size otherwise.
    if (context && (flags & ZuExtractFlag::progress)) {
        ZuString name;
        item->getFullName(name, nullptr, true);
        progress = ProgressStream::create(context, item->getArchive());
        progress->reset(target, item, ZU_PROGRESS_EXTRACT_DATA,
                        (flags & ZuExtractFlag::raw) ? item->getCompressSize() : item->getSize(), name);
    }
    ZuStream* const out = progress ? static_cast<ZuStream*>(progress) : target;
    // Compared with the whole mask: should verify consist of several bits, a plain test with &
    // would also be true when one of them is set.
    if ((flags & ZuExtractFlag::verify) == ZuExtractFlag::verify)
        return extractVerify(context, item, source, out);
    unsigned long long written = 0;
    source->copyTo(out, zuCopyAll, nullptr, &written);
    return written;
}

// An unchanged entry is verified by the old archive, an entry linked from another archive by that
// one. What remains is read through and counted. Without a source that count is 0.
unsigned long long DelayArchive::extractVerify(ZuArchiveContext* context, ZuArchiveItem* item, ZuStream* source,
                                               ZuStream* target)
{
    if (!item)
        throw ZuException(ZuStatus::invalidArgument);
    // Both archives that may take over below get this context, so one is made when the caller has
    // none.
    ZuPtr<ZuArchiveContext> const used =
        context ? ZuPtr(context) : ZuPtr<ZuArchiveContext>(ArchiveContext::create(session_));
    auto* const changed = interfaceOf<DelayArchiveItem>(item);
    if (!changed)
        return source_->extractVerify(used, hardLinks_.dataOf(item), source, target);
    // Data of another archive have check values there.
    if (changed->getLinkType() == ZuDataLink::archiveItem && changed->getDataLink()) {
        // The link must give both the archive and its entry there. If one is missing, the data are
        // copied like those of a file.
        auto* const from = interfaceOf<ZuExtractArchive>(changed->getDataLink());
        auto* const original = interfaceOf<ZuArchiveItem>(changed->getDataLink());
        if (from && original)
            return from->extractVerify(used, original, source, target);
    }
    unsigned long long copied = 0;
    if (source) {
        // Without a target the data must still be read to the end, so that they are counted and a
        // read error shows. The hash stream takes them and has no stream behind it.
        ZuPtr<ZuStream> const counting = target ? ZuPtr(target) : HashStream::create(session_, nullptr, ZU_HASH_CRC32);
        source->copyTo(counting, zuCopyAll, nullptr, &copied);
    }
    return copied;
}

namespace {

// The pass of the old archive's reader, without what the edited tree has no more or gets from elsewhere.
class RemainingItems {
public:
    RemainingItems(HardLinks const& links, ZuExtractCallback* callback, void* userData)
        : links_(links), callback_(callback), userData_(userData)
    {
    }

    // Links to files that don't come in this pass.
    std::vector<ZuArchiveItem*> waiting;
    // Tells extractArchive that the callback has ended the walk inside the old reader's pass, so
    // changed items and waiting links must not be offered any more.
    bool hasEnded = false;

    // Static because the reader takes a plain function; the object travels in the user data, and
    // the caller's own user data are put back for the real callback.
    static unsigned int pass(ZuArchiveContext* context, ZuArchiveItem* item, unsigned int phase,
                             ZuPtr<ZuStream>& stream, unsigned int result, void* self)
    {
        auto& items = *static_cast<RemainingItems*>(self);
        // Folders have other entries in the edited tree, with other paths.
        item = realItemOf(item);
        // Decided once per item and kept in passes_ for its later phases. Asking comesNow again
        // would put a link into waiting twice.
        if (phase == ExtractionPass::offered)
            items.passes_ = items.comesNow(item);
        // Some readers tell the end of what was skipped.
        if (!items.passes_)
            return phase == ExtractionPass::offered ? ExtractionPass::skipItem : 0;
        unsigned int const answer = items.callback_(context, item, phase, stream, result, items.userData_);
        // At begins the answer is a result for this one item, as in extractChanged, so a number
        // equal to endWalk doesn't end the walk there.
        items.hasEnded |= answer == ExtractionPass::endWalk && phase != ExtractionPass::begins;
        return answer;
    }

private:
    static bool isUnchanged(ZuArchiveItem* item)
    {
        return (item->getFlags() & ZuItemFlag::unchanged) && isPartOfTree(item);
    }

    // An entry that isn't a link, or whose file is unchanged too, comes now. If the file was
    // replaced by one from disk, the old reader can't deliver it, so the link goes into waiting
    // and is extracted after the changed items.
    bool comesNow(ZuArchiveItem* item)
    {
        if (!isUnchanged(item) || (item->getFlags() & ZuItemFlag::virtualFolder))
            return false;
        ZuArchiveItem* const file = links_.fileOf(item);
        if (!file || isUnchanged(file))
            return true;
        waiting.push_back(item);
        return false;
    }

    HardLinks const& links_;
    ZuExtractCallback* callback_;
    void* userData_;
    bool passes_ = false;
};

} // namespace

// Returns how many items were extracted, those of the old reader included. When the callback ends
// the walk, the count so far is returned and nothing is thrown.
unsigned int DelayArchive::extractArchive(ZuArchiveContext* context, ZuExtractCallback* callback, void* userData,
                                          unsigned int flags)
{
    if (!callback)
        throw ZuException(ZuStatus::invalidArgument);
    ExtractionPass pass{context, callback, userData};
    // Stops at the first endWalk, so nothing behind it is offered. A skipped or failed item lets
    // the list go on.
    auto const extractAll = [&](std::vector<ZuArchiveItem*> const& items) {
        return std::ranges::all_of(
            items, [&](ZuArchiveItem* item) { return extractChanged(pass, item, flags) != ExtractionPass::endWalk; });
    };
    // The old archive's reader knows them by their old paths.
    if (!extractAll(listItems(ZuItemFlag::folder | ZuItemFlag::virtualFolder, ZuItemFlag::deleted)))
        return pass.count;
    RemainingItems remaining(hardLinks_, callback, userData);
    if (source_)
        pass.count += source_->extractArchive(context, RemainingItems::pass, &remaining, flags);
    // Links come behind their files.
    if (!remaining.hasEnded && extractAll(listItems(ZuItemFlag::any, ZuItemFlag::unchanged | ZuItemFlag::deleted)))
        extractAll(remaining.waiting);
    return pass.count;
}

// The list is complete before the first callback runs, so no iterator is open while items are
// extracted.
std::vector<ZuArchiveItem*> DelayArchive::listItems(unsigned int flags, unsigned int exclude)
{
    std::vector<ZuArchiveItem*> items;
    ZuPtr<ZuIterator> const all = itemIterator(flags, true, ZU_SORT_NONE, exclude);
    while (ZuArchiveItem* const item = all->next())
        items.push_back(realItemOf(item));
    return items;
}

// Takes one item through offered, begins and ended. A nonzero answer to offered leaves at once,
// without ended; after begins, ended follows in every case, also when begins refused or the
// extraction failed.
unsigned int DelayArchive::extractChanged(ExtractionPass& pass, ZuArchiveItem* item, unsigned int flags)
{
    ZuPtr<ZuStream> stream;
    if (unsigned int const answer = pass.ask(item, ExtractionPass::offered, stream, 0))
        return answer;
    unsigned int result = pass.ask(item, ExtractionPass::begins, stream, 0);
    if (result == 0) {
        try {
            // The callback sets the stream at begins. If it leaves it null, nothing is written,
            // but the item counts as extracted.
            if (stream)
                extractToStream(pass.context, item, stream, flags);
            ++pass.count;
        } catch (ZuException const& failure) {
            // The failure becomes the result that ended is told, and the answer to that decides
            // whether the walk goes on. One unreadable item need not stop the others.
            result = failure.getStatus();
            // A cancelled extraction isn't up to the answer: the callback still gets its ended, to
            // match begins, and then the exception leaves the whole pass.
            if (result == ZuStatus::cancelled) {
                pass.callback(pass.context, item, ExtractionPass::ended, stream, result, pass.userData);
                throw;
            }
        }
    }
    return pass.ask(item, ExtractionPass::ended, stream, result);
}

unsigned int DelayArchive::extractFile(ZuArchiveContext* context, ZuArchiveItem* item, wchar_t const* targetPath,
                                       ZuArchiveFolder* folder, ZuItemOptions* options, ZuItemFilter* filter,
                                       unsigned int flags)
{
    if (!item)
        throw ZuException(ZuStatus::invalidArgument);
    return ExtractFile(context, this, options).extractItem(item, targetPath, folder, filter, flags);
}

unsigned int DelayArchive::extractFilePattern(ZuArchiveContext* context, wchar_t const* pattern,
                                              wchar_t const* targetPath, ZuArchiveFolder* folder,
                                              ZuItemOptions* options, ZuItemFilter* filter, unsigned int flags)
{
    return ExtractFileSet(context, this, options).extractPattern(pattern, targetPath, folder, filter, flags);
}

unsigned int DelayArchive::extractFileSet(ZuArchiveContext* context, ZuArchiveItemSet* set, wchar_t const* targetPath,
                                          ZuArchiveFolder* folder, ZuItemOptions* options, ZuItemFilter* filter,
                                          unsigned int flags, unsigned int includeFlags, unsigned int excludeFlags,
                                          unsigned int recurse)
{
    return ExtractFileSet(context, this, options)
        .extractItemSet(set, targetPath, folder, filter, flags, includeFlags, excludeFlags, recurse);
}
