// Writes a new archive, item by item.

#pragma once

#include <Brimcore/archive/items/archive_folder.h>
#include <Brimcore/foundation/stream.h>

class BRIMCORE_API ZuCreateArchive : public ZuArchiveRootFolder {
public:
    virtual void setComment(wchar_t const* comment) = 0;

    // Opens an item whose data the caller writes into out; addItemEnd finishes it, or takes it back.
    virtual ZuArchiveItem* addItemBegin(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                                        ZuPtr<ZuStream>& out, ZuItemOptions* options) = 0;
    virtual ZuArchiveItem* addItemEnd(ZuArchiveContext* context, bool keep) = 0;

    // Null when nothing was added: the progress end of the item tells why.
    virtual ZuArchiveItem* addItem(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder, ZuStream* data,
                                   ZuItemOptions* options) = 0;
    virtual ZuArchiveItem* addFolder(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                                     ZuItemOptions* options) = 0;
    // Copies an item of another archive, in its stored form where the options allow it.
    virtual ZuArchiveItem* addExistingItem(ZuArchiveContext* context, ZuExtractArchive* source, ZuArchiveItem* item,
                                           ZuArchiveFolder* folder, ZuStat* stat, ZuItemOptions* options) = 0;

    // Throws away what has been written.
    virtual unsigned int abort(ZuArchiveContext* context) = 0;
    // Finishes the archive and opens it for reading; empty when it can't be read back.
    virtual ZuPtr<ZuExtractArchive> save(ZuArchiveContext* context) = 0;

protected:
    virtual ~ZuCreateArchive() = default;
};
