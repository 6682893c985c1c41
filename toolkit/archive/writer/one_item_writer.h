// What the writers of archives with a single item have in common. A failure on the way gives up the archive.

#pragma once

#include "archive/create_archive.h"
#include "archive/tree/base_archive_item.h"

class OneItemWriter : public CreateArchive {
public:
    void initialize(ZuSession* session, ZuArchiveContext* context, ZuStream* stream, ZuArchiveOptions* options,
                    unsigned int flags) override;

    ZuArchiveItem* addItemBegin(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder, ZuPtr<ZuStream>& out,
                                ZuItemOptions* options) override;
    ZuArchiveItem* addItem(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder, ZuStream* data,
                           ZuItemOptions* options) override;
    ZuArchiveItem* addItemEx(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder, wchar_t const* path,
                             ZuStream* data, ZuItemOptions* options, unsigned int addFlags) override;
    ZuArchiveItem* copyItem(ZuArchiveContext* context, ZuExtractArchive* source, ZuArchiveItem* item,
                            ZuArchiveFolder* folder, ZuStat* stat, ZuItemOptions* options) override;
    // There is no place for folders.
    ZuArchiveItem* addFolder(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                             ZuItemOptions* options) override;

protected:
    virtual ZuPtr<BaseArchiveItem> newItem() = 0;
    // Copies the item as it is stored. False when its data have to be decoded first.
    virtual bool copyStored(ZuArchiveContext*, ZuExtractArchive&, ZuArchiveItem&, ZuStat&, ZuItemOptions*)
    {
        return false;
    }

    void requireOutput() const;
    void requireEmpty() const;
    void insertItem(ZuStat& stat, unsigned int addFlags);
    // Both tell the listeners.
    void beginItem(ZuArchiveContext* context);
    void endItem(ZuArchiveContext* context, unsigned int result);

    template <class Action>
    void guardItem(ZuArchiveContext* context, Action const& action)
    {
        try {
            action();
        } catch (ZuException const& failure) {
            giveUp(context, failure.getStatus());
            throw;
        } catch (...) {
            giveUp(context, ZuStatus::foreignException);
            throw;
        }
    }

    ZuPtr<BaseArchiveItem> item_;

private:
    void giveUp(ZuArchiveContext* context, unsigned int status);
};
