// Writes an archive into the single item of another one, as in .tar.gz. To its user it is the inner archive, with the
// outer one's comment.

#pragma once

#include "archive/create_archive.h"

// Items go to the inner archive, whose output runs into an item of the outer one. That item has to
// be open already, since nothing here begins it; save ends it. Most queries are answered by the
// inner archive, while the type is that of the pair. Calls that add items run through orGiveUp,
// which aborts the outer archive when the inner one has lost its output.
class NestedCreateArchive : public CreateArchive {
public:
    static ZuPtr<NestedCreateArchive> create(ZU_ARCHIVE_TYPE type, CreateArchive* outer, CreateArchive* inner);
    // Takes a share in both archives. The other methods use them unchecked, so neither may be null
    // once those are called.
    NestedCreateArchive(ZU_ARCHIVE_TYPE type, CreateArchive* outer, CreateArchive* inner)
        : type_(type), outer_(outer), inner_(inner)
    {
        // A file is compared with the one that is written, which only the outer archive sees.
        if (!outer)
            return;
        takeOutputOf(*outer);
        // Files reach the add methods of the inner archive, so it needs to know the outer one's
        // output as well as this object does.
        if (inner)
            inner->takeOutputOf(*outer);
    }

    // The answer belongs to the inner archive. Calls made through it go past this object, and so
    // past orGiveUp and the outer archive: save and abort have to be called here.
    void* getInterface(unsigned int id) override { return inner_->getInterface(id); }
    // The type of the pair, not that of the inner archive. save picks the reader by it.
    ZU_ARCHIVE_TYPE getArchiveType() override { return type_; }
    wchar_t const* getComment() override { return outer_->getComment(); }
    void setComment(wchar_t const* comment) override { outer_->setComment(comment); }
    ZuPtr<ZuExtractArchive> save(ZuArchiveContext* context) override;

    ZuPtr<ZuIterator> itemIterator(unsigned int flags, bool recurse, ZU_ITEM_SORT sort, unsigned int exclude) override
    {
        return inner_->itemIterator(flags, recurse, sort, exclude);
    }
    unsigned int itemCount(unsigned int flags, bool recurse) override { return inner_->itemCount(flags, recurse); }
    ZuArchiveItem* getItem(unsigned int index, unsigned int flags) override { return inner_->getItem(index, flags); }
    ZuArchiveItem* findItem(wchar_t const* path, unsigned int flags) override { return inner_->findItem(path, flags); }
    unsigned int getArchiveFlags() override { return inner_->getArchiveFlags(); }
    void setArchiveFlags(unsigned int flags) override { inner_->setArchiveFlags(flags); }
    ZuArchiveOptions* getArchiveOptions() override { return inner_->getArchiveOptions(); }
    // The inner archive's figure: what the outer one makes of those bytes is not in it.
    unsigned long long getCompressSize() override { return inner_->getCompressSize(); }
    ZuItemOptions* getItemOptions() override { return inner_->getItemOptions(); }
    unsigned int getSegmentCount() override { return inner_->getSegmentCount(); }
    ZuSession* getSession() override { return inner_->getSession(); }
    unsigned long long getSize() override { return inner_->getSize(); }
    unsigned int getStat(ZuStat* stat) override { return inner_->getStat(stat); }
    ZuArchiveItem* addItemBegin(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder, ZuPtr<ZuStream>& out,
                                ZuItemOptions* options) override
    {
        // The guard covers this call alone. Data that the caller writes into out later go past it,
        // so a failure there reaches the outer archive only with the next guarded call or with
        // abort.
        return orGiveUp(context, [&] { return inner_->addItemBegin(context, stat, folder, out, options); });
    }
    ZuArchiveItem* addItemEnd(ZuArchiveContext* context, bool keep) override
    {
        return orGiveUp(context, [&] { return inner_->addItemEnd(context, keep); });
    }
    ZuArchiveItem* addItem(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder, ZuStream* data,
                           ZuItemOptions* options) override
    {
        return orGiveUp(context, [&] { return inner_->addItem(context, stat, folder, data, options); });
    }
    ZuArchiveItem* addFolder(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                             ZuItemOptions* options) override
    {
        return orGiveUp(context, [&] { return inner_->addFolder(context, stat, folder, options); });
    }
    ZuArchiveItem* addExistingItem(ZuArchiveContext* context, ZuExtractArchive* source, ZuArchiveItem* item,
                                   ZuArchiveFolder* folder, ZuStat* stat, ZuItemOptions* options) override
    {
        return orGiveUp(context, [&] { return inner_->addExistingItem(context, source, item, folder, stat, options); });
    }
    ZuArchiveItem* copyItem(ZuArchiveContext* context, ZuExtractArchive* source, ZuArchiveItem* item,
                            ZuArchiveFolder* folder, ZuStat* stat, ZuItemOptions* options) override
    {
        return orGiveUp(context, [&] { return inner_->copyItem(context, source, item, folder, stat, options); });
    }
    // Gives up both archives. save calls it, too, when one of its steps fails.
    unsigned int abort(ZuArchiveContext* context) override;
    ZuArchiveItem* addItemBeginEx(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                                  ZuPtr<ZuStream>& out, ZuItemOptions* options, unsigned int addFlags) override
    {
        return orGiveUp(context, [&] { return inner_->addItemBeginEx(context, stat, folder, out, options, addFlags); });
    }
    ZuArchiveItem* copyItemBegin(ZuArchiveContext* context, ZuArchiveItem* item, ZuStat& stat, ZuArchiveFolder* folder,
                                 ZuPtr<ZuStream>& out, ZuItemOptions* options) override
    {
        return orGiveUp(context, [&] { return inner_->copyItemBegin(context, item, stat, folder, out, options); });
    }
    ZuArchiveItem* addItemEx(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder, wchar_t const* path,
                             ZuStream* data, ZuItemOptions* options, unsigned int addFlags) override
    {
        return orGiveUp(context,
                        [&] { return inner_->addItemEx(context, stat, folder, path, data, options, addFlags); });
    }

private:
    // When the inner archive gives itself up, as on a full disk, nothing stays of the outer one either.
    template <class Action>
    ZuArchiveItem* orGiveUp(ZuArchiveContext* context, Action const& action)
    {
        try {
            return action();
        } catch (...) {
            // What counts is whether the inner archive still has its output. After a failure that
            // leaves it there, the outer archive stays open and the next item can follow. Once it
            // is gone, the outer item would end in a cut-off archive, so the outer one is aborted
            // as well.
            if (!inner_->hasOutput())
                outer_->abort(context);
            // The caller still gets the original exception and can judge by it whether to go on.
            throw;
        }
    }

    ZU_ARCHIVE_TYPE type_;
    // Declared before inner_ because members are destroyed in reverse order: the item must still
    // exist while the inner archive lets go of it.
    ZuPtr<CreateArchive> outer_;
    // Writes into the outer one's item, so it goes first.
    ZuPtr<CreateArchive> inner_;
    // Set as soon as save begins, not when it succeeds, so a save that failed can't be tried
    // again.
    bool isSaved_ = false;
};
