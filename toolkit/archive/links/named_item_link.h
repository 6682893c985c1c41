// The data of an item that is known by the path of its archive and its name there. The archive is opened on demand.

#pragma once

#include "archive/archive_context.h"

#include <Brimcore/archive/items/data_link.h>

class DataLinkMoniker : public ZuCounted<ZuDataLink2, ZuPersistMemory> {
public:
    static ZuPtr<DataLinkMoniker> create(wchar_t const* archiveName, wchar_t const* itemName);
    DataLinkMoniker(wchar_t const* archiveName, wchar_t const* itemName)
        : archiveName_(archiveName), itemName_(itemName)
    {
    }

    void* getInterface(unsigned int id) override;

    ZuString const& getItemName() const { return itemName_; }

    void getName(ZuString& out) const override;
    unsigned int getType() const override { return namedItem; }
    ZuPtr<ZuStream> getStream(ZuArchiveContext* context, unsigned int flags) override;
    unsigned int processLink(ZuArchiveContext* context, ZuCreateArchive* writer, ZuStat& stat, ZuArchiveFolder* folder,
                             ZuItemOptions* options, ZuArchiveItem** item) override;
    unsigned int getArchiveName(ZuString& out) const override;

    unsigned int sizeMax(unsigned int flags) const override;
    unsigned int load(void const* data, unsigned int size, unsigned int flags) override;
    unsigned int save(void* data, unsigned int size, unsigned int flags) const override;

private:
    // Without an item name the archive's first item.
    ZuArchiveItem* findItem(ZuExtractArchive& archive) const;

    ZuString archiveName_;
    ZuString itemName_;
};
