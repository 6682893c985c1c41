// An archive that is changed in memory and written anew when it is saved. However a save ends, the file is the whole
// old archive or the whole new one.

#pragma once

#include <Brimcore/archive/create_archive_file.h>
#include <Brimcore/archive/extract_archive_file.h>
#include <Brimcore/archive/items/data_link.h>

namespace ZuDelayFlag {

inline constexpr unsigned int editable = 0x01;
inline constexpr unsigned int savable = 0x02;
inline constexpr unsigned int copyable = 0x04;
inline constexpr unsigned int modified = 0x10;

} // namespace ZuDelayFlag

class BRIMCORE_API ZuDelayArchive : public ZuExtractArchiveFile, public ZuArchiveAddFile {
public:
    virtual unsigned int getDelayFlags(bool recompute) = 0;
    virtual void setComment(wchar_t const* comment) = 0;
    virtual ZuArchiveFolder* addFolder(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                                       ZuItemOptions* options) = 0;
    virtual ZuArchiveItem* addLink(ZuArchiveContext* context, ZuStat& stat, ZuDataLink* link, ZuArchiveFolder* folder,
                                   ZuItemOptions* options, unsigned int flags) = 0;
    // A link to the item's data. A local one works in this process only; a remote one knows the data by name, so that
    // it can be saved and put into another archive.
    virtual ZuPtr<ZuDataLink> createLocalLink(ZuArchiveItem* item) = 0;
    virtual ZuPtr<ZuDataLink> createRemoteLink(ZuArchiveItem* item) = 0;
    // Replaces what is given; answers the item that stands there now.
    virtual ZuArchiveItem* modifyItem(ZuArchiveContext* context, ZuArchiveItem* item, ZuStat* stat,
                                      ZuArchiveFolder* folder, ZuDataLink* link, ZuItemOptions* options) = 0;
    // An item is deleted, or brought back, by its flag ZuItemFlag::deleted.
    virtual unsigned int modifyItemFlags(ZuArchiveContext* context, ZuArchiveItem* item, unsigned int set,
                                         unsigned int clear, bool recurse) = 0;
    virtual ZuArchiveItem* renameItem(ZuArchiveContext* context, ZuArchiveItem* item, ZuArchiveFolder* folder,
                                      wchar_t const* name) = 0;
    // Writes the archive to the file of that name; without a name it takes the place of the old one. All items are new
    // afterwards: those that a host has still got are gone. itemOptions changes nothing, here or in the copies: what is
    // in the archive already is encrypted anew by modifyItem, with ZuItemOption::encryptCopies.
    virtual void save(ZuArchiveContext* context, wchar_t const* name, ZuStat const* stat, ZuArchiveOptions* options,
                      ZuItemOptions* itemOptions, ZU_ITEM_SORT sort) = 0;
    virtual ZuPtr<ZuDelayArchive> saveCopy(ZuArchiveContext* context, wchar_t const* name, ZuStat const* stat,
                                           ZU_ARCHIVE_TYPE type, ZuArchiveOptions* options, ZuItemOptions* itemOptions,
                                           ZU_ITEM_SORT sort) = 0;
    virtual ZuPtr<ZuDelayArchive> saveCopyStream(ZuArchiveContext* context, ZuStream* stream, ZU_ARCHIVE_TYPE type,
                                                 ZuArchiveOptions* options, ZuItemOptions* itemOptions,
                                                 ZU_ITEM_SORT sort) = 0;

protected:
    ~ZuDelayArchive() override = default;
};
