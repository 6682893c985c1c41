// To get at one entry of a solid archive, everything in front of it has to be decoded. So its entries go into the new
// archive in the order in which they lie there, in one pass of the reader, whatever order was asked for.

#include "archive/editable/delay_archive.h"
#include "archive/extract/extraction_pass.h"
#include "archive/links/archive_item_link.h"
#include "archive/tree/sh_link.h"

#include <unordered_map>

class DelayArchive::SolidPass {
public:
    SolidPass(DelayArchive& archive, ArchiveContext* context, CreateArchive* writer)
        : archive_(archive), context_(context), writer_(writer)
    {
        ZuPtr<ZuIterator> const files =
            archive.rootFolder_.itemIterator(ZuItemFlag::file, true, ZU_SORT_NONE, ZuItemFlag::deleted);
        while (ZuArchiveItem* const item = files->next()) {
            ZuArchiveItem* const data = dataOf(item);
            if (!data || !entries_.emplace(data, item).second)
                others_.push_back(item);
        }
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
        // The reader may have passed over some. Links come behind their files.
        std::vector<ZuArchiveItem*> left;
        for (auto const& [data, item] : entries_)
            left.push_back(item);
        others_.insert(others_.begin(), left.begin(), left.end());
    }

    // The items for which the pass brings no data: these lie elsewhere, or went to another item already.
    std::vector<ZuArchiveItem*> const& getOthers() const { return others_; }

private:
    // The old archive's item that the data come from; null for what is written without the pass.
    ZuArchiveItem* dataOf(ZuArchiveItem* item) const
    {
        if (item->getFlags() & ZuItemFlag::unchanged) {
            auto const link = archive_.changedLinks_.find(item);
            if (link != archive_.changedLinks_.end())
                return link->second.data;
            return linkKindOf(item) == ZU_LINK_HARD ? nullptr : item;
        }
        auto* const changed = interfaceOf<DelayArchiveItem>(item);
        ZuDataLink* const link = changed ? changed->getDataLink() : nullptr;
        bool const isOwn = link && link->getType() == ZuDataLink::archiveItem &&
                           interfaceOf<ZuExtractArchive>(link) == &*archive_.source_;
        return isOwn ? interfaceOf<ZuArchiveItem>(link) : nullptr;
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
            pass.failure_ = std::current_exception();
            return ZuStatus::cancelled;
        }
    }

    bool offer(ZuArchiveItem* data)
    {
        auto const entry = entries_.find(data);
        item_ = entry == entries_.end() ? nullptr : entry->second;
        return item_;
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
        entries_.erase(data);
        context_->takeCheckResult();
        if (context_->notifyProgressBegin(&archive_, item_, ZU_PROGRESS_SAVE_ITEM, name, data->getSize()) ==
            ZuStatus::cancelled)
            throw ZuException(ZuStatus::cancelled);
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
        if (result != 0 && archive_.endsTheSave(item, result))
            throw ZuException(result);
        if (archive_.saveIncrement(context_, item) == ZuStatus::cancelled)
            throw ZuException(ZuStatus::cancelled);
    }

    DelayArchive& archive_;
    ArchiveContext* context_;
    CreateArchive* writer_;
    // What the pass writes, by the old archive's item that the data come from.
    std::unordered_map<ZuArchiveItem*, ZuArchiveItem*> entries_;
    std::vector<ZuArchiveItem*> others_;
    ZuArchiveItem* item_ = nullptr;
    std::exception_ptr failure_;
};

void DelayArchive::saveSolid(ArchiveContext* context, CreateArchive* writer)
{
    writer->setInsertFlags(ZuAddItem::asIs);
    saveFolders(context, writer);
    SolidPass pass(*this, context, writer);
    pass.run();
    saveFiles(context, writer, pass.getOthers());
}
