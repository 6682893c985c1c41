// To get at one entry of a solid archive, everything in front of it has to be decoded. So its entries go into the new
// archive in the order in which they lie there, in one pass of the reader, whatever order was asked for.

#include "archive/editable/delay_archive_tree_writer.h"
#include "archive/editable/folder_runs.h"
#include "archive/extract/extraction_pass.h"
#include "archive/factory/format_table.h"
#include "archive/links/archive_item_link.h"
#include "archive/tree/sh_link.h"
#include "foundation/streams/filtered_stream.h"

#include <algorithm>
#include <unordered_map>

class DelayArchive::TreeWriter::SolidPass {
public:
    explicit SolidPass(TreeWriter& tree)
        : tree_(tree), archive_(tree.archive_), context_(tree.context_), writer_(tree.writer_)
    {
        // Where a link may become a copy, the writer asks for its data.
        bool const linksWait = formatOf(writer_->getArchiveType()).hardLinksOnRequest;
        ZuPtr<ZuIterator> const files =
            archive_.rootFolder_.itemIterator(ZuItemFlag::file, true, ZU_SORT_NONE, ZuItemFlag::deleted);
        while (ZuArchiveItem* const item = files->next()) {
            ZuArchiveItem* const place = isLink(item) ? item : dataOf(item);
            if (!place && !mayComeFromHere(item))
                fromElsewhere_.insert(item);
            else if (!place || (isLink(item) && linksWait) || !entries_.emplace(place, item).second)
                others_.push_back(item);
        }
        runs_ = FolderRuns(entries_);
        for (ZuArchiveItem* const item : others_)
            for (ZuArchiveItem* const folder : foldersAround(item))
                lateFolders_.insert(folder);
    }

    void run()
    {
        try {
            if (!entries_.empty())
                archive_.source_->extractArchive(context_, step, this, extractDecoded);
        } catch (ZuException const&) {
            // What made a step fail says more than the reader's cancel that followed.
            if (failure_)
                std::rethrow_exception(failure_);
            throw;
        }
        leaveFolders(0);
        complete(&archive_.rootFolder_);
        // The reader may have passed over some. Links come behind their files.
        std::vector<ZuArchiveItem*> left;
        for (auto const& [data, item] : entries_)
            (isLink(item) ? others_ : left).push_back(item);
        others_.insert(others_.begin(), left.begin(), left.end());
    }

    // The items for which the pass brings no data: these lie elsewhere, or went to another item already.
    std::vector<ZuArchiveItem*> const& getOthers() const { return others_; }

    // Those into which the others go, once they are there.
    void saveLateFolders()
    {
        lateFolders_.clear();
        complete(&archive_.rootFolder_);
    }

private:
    // The reader answers with no more than a status, whether it has failed itself or what it writes to.
    class Target : public FilteredStream {
    public:
        Target(ZuStream* item, std::exception_ptr& failure) : FilteredStream(item), failure_(failure) {}

        unsigned int read(void* buffer, unsigned int size) override { return openParent().read(buffer, size); }
        unsigned int write(void const* buffer, unsigned int size) override
        try {
            return openParent().write(buffer, size);
        } catch (ZuException const&) {
            failure_ = std::current_exception();
            throw;
        }

    private:
        std::exception_ptr& failure_;
    };

    // Without data, also in the new archive.
    bool isLink(ZuArchiveItem* item) const
    {
        return (item->getFlags() & ZuItemFlag::unchanged) && linkKindOf(item) == ZU_LINK_HARD && !dataOf(item);
    }

    // By its name, and the host may offer this archive for that.
    static bool mayComeFromHere(ZuArchiveItem* item)
    {
        auto* const changed = interfaceOf<DelayArchiveItem>(item);
        return changed && changed->getLinkType() == ZuDataLink::namedItem;
    }

    // The old archive's item that the data come from; null for what is written without the pass.
    ZuArchiveItem* dataOf(ZuArchiveItem* item) const
    {
        if (item->getFlags() & ZuItemFlag::unchanged) {
            auto const link = tree_.changedLinks_.find(item);
            if (link != tree_.changedLinks_.end())
                return link->second.data;
            return linkKindOf(item) == ZU_LINK_HARD ? nullptr : item;
        }
        auto* const changed = interfaceOf<DelayArchiveItem>(item);
        ZuDataLink* const link = changed ? changed->getDataLink() : nullptr;
        return link && tree_.isInSource(*link) ? interfaceOf<ZuArchiveItem>(link) : nullptr;
    }

    static unsigned int step(ZuArchiveContext*, ZuArchiveItem* data, unsigned int phase, ZuPtr<ZuStream>& stream,
                             unsigned int result, void* self)
    {
        auto& pass = *static_cast<SolidPass*>(self);
        try {
            switch (phase) {
            case ExtractionPass::offered:
                if (pass.entries_.empty())
                    return ExtractionPass::endWalk;
                return pass.offer(data) ? 0 : ExtractionPass::skipItem;
            case ExtractionPass::begins:
                return pass.begin(data, stream) ? 0 : ExtractionPass::skipItem;
            default:
                if (pass.item_)
                    pass.end(stream, result);
                return 0;
            }
        } catch (...) {
            // Some readers still end the item, with the status that this answers.
            if (!pass.failure_)
                pass.failure_ = std::current_exception();
            return ZuStatus::cancelled;
        }
    }

    bool offer(ZuArchiveItem* data)
    {
        item_ = nullptr;
        auto const entry = entries_.find(data);
        if (entry == entries_.end())
            return false;
        ZuArchiveItem* const item = entry->second;
        goTo(item);
        if (!isLink(item)) {
            item_ = item;
            return true;
        }
        entries_.erase(entry);
        if (!tree_.postponeLink(item))
            tree_.saveFiles({item});
        return false;
    }

    // Whoever extracts an archive front to back gives a folder its rights and dates when the next entry lies elsewhere,
    // and may find it closed later. So all that is in a folder comes together, and right behind it.
    void goTo(ZuArchiveItem* item)
    {
        std::vector<ZuArchiveItem*> around = foldersAround(item);
        // Their entry comes when all is there.
        std::erase_if(around, [&](ZuArchiveItem* folder) { return comesLast(folder); });
        std::size_t const common = std::ranges::mismatch(around, openFolders_).in1 - around.begin();
        leaveFolders(common);
        for (std::size_t i = common; i < around.size(); ++i) {
            saveFolder(around[i]);
            openFolders_.push_back(around[i]);
        }
    }

    bool comesLast(ZuArchiveItem* folder) const { return runs_.isScattered(folder) || lateFolders_.contains(folder); }

    void leaveFolders(std::size_t depth)
    {
        while (openFolders_.size() > depth) {
            complete(interfaceOf<ZuArchiveFolder>(openFolders_.back()));
            openFolders_.pop_back();
        }
    }

    // Adds what doesn't come with the pass.
    void complete(ZuArchiveFolder* folder)
    {
        ZuPtr<ZuIterator> const folders = folder->itemIterator(ZuItemFlag::folder, false, ZU_SORT_NONE, 0);
        while (ZuArchiveItem* const entry = folders->next()) {
            if (savedFolders_.contains(entry))
                continue;
            if (!comesLast(entry))
                saveFolder(entry);
            complete(interfaceOf<ZuArchiveFolder>(entry));
            if (!lateFolders_.contains(entry))
                saveFolder(entry);
        }
        ZuPtr<ZuIterator> const files =
            folder->itemIterator(ZuItemFlag::file, false, ZU_SORT_NONE, ZuItemFlag::deleted);
        while (ZuArchiveItem* const item = files->next()) {
            if (fromElsewhere_.erase(item) != 0)
                tree_.saveFiles({item});
        }
    }

    void saveFolder(ZuArchiveItem* entry)
    {
        if (savedFolders_.insert(entry).second && !(entry->getFlags() & ZuItemFlag::deleted))
            tree_.saveFolderOrLeaveOut(entry);
    }

    bool begin(ZuArchiveItem* data, ZuPtr<ZuStream>& stream)
    {
        ZuStat stat;
        item_->getStat(stat, ZuStatMode::fullName, nullptr);
        if (item_ != data)
            describeData(stat, *data);
        ZuString const name = stat.getName();
        auto* const changed = interfaceOf<DelayArchiveItem>(item_);
        writer_->copyItemBegin(context_, data, stat, nullptr, stream, changed ? &changed->getOptions() : nullptr);
        // Not every writer takes data bit by bit.
        if (!stream) {
            item_ = nullptr;
            return false;
        }
        stream = makeObject<Target>(stream, targetFailure_);
        entries_.erase(data);
        context_->takeCheckResult();
        // Not every reader ends what was refused.
        if (context_->notifyProgressBegin(&archive_, item_, ZU_PROGRESS_SAVE_ITEM, name, data->getSize()) ==
            ZuStatus::cancelled)
            end(stream, ZuStatus::cancelled);
        return true;
    }

    void end(ZuPtr<ZuStream>& stream, unsigned int result)
    {
        ZuArchiveItem* const item = std::exchange(item_, nullptr);
        stream = nullptr;
        if (unsigned int const damaged = context_->takeCheckResult(); result == 0)
            result = damaged;
        writer_->addItemEnd(context_, result == 0);
        context_->notifyProgressEnd(&archive_, item, ZU_PROGRESS_SAVE_ITEM, nullptr, result);
        tree_.orLeaveOut(item, [&] {
            if (targetFailure_)
                std::rethrow_exception(std::exchange(targetFailure_, nullptr));
            if (result != 0)
                throw ZuException(result);
            tree_.rememberFile(item);
        });
        throwIfCancelled(archive_.saveIncrement(context_, item));
    }

    TreeWriter& tree_;
    DelayArchive& archive_;
    ArchiveContext* context_;
    CreateArchive* writer_;
    // What the pass writes, by the old archive's item that the data come from.
    std::unordered_map<ZuArchiveItem*, ZuArchiveItem*> entries_;
    std::vector<ZuArchiveItem*> others_;
    std::unordered_set<ZuArchiveItem*> fromElsewhere_;
    FolderRuns runs_;
    std::unordered_set<ZuArchiveItem*> lateFolders_;
    std::unordered_set<ZuArchiveItem*> savedFolders_;
    // Around the entry that came last, from the top.
    std::vector<ZuArchiveItem*> openFolders_;
    ZuArchiveItem* item_ = nullptr;
    std::exception_ptr targetFailure_;
    // What ended the pass first
    std::exception_ptr failure_;
};

void DelayArchive::TreeWriter::saveSolid()
{
    writer_->setInsertFlags(ZuAddItem::asIs);
    SolidPass pass(*this);
    isSourceBusy_ = true;
    pass.run();
    isSourceBusy_ = false;
    saveFiles(pass.getOthers());
    saveFiles(waitingFiles_);
    pass.saveLateFolders();
}
