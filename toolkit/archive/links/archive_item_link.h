// The data of an item of an archive that is open.

#pragma once

#include <Brimcore/archive/extract_archive.h>
#include <Brimcore/archive/items/data_link.h>

class DataLinkArchive : public ZuCounted<ZuDataLink2> {
public:
    static ZuPtr<DataLinkArchive> create(ZuExtractArchive* archive, ZuArchiveItem* item);
    DataLinkArchive(ZuExtractArchive* archive, ZuArchiveItem* item) : archive_(archive), item_(item) {}

    // What the link doesn't know is asked of the item, then of the archive.
    void* getInterface(unsigned int id) override;

    void getName(ZuString& out) const override;
    unsigned int getType() const override { return archiveItem; }
    ZuPtr<ZuStream> getStream(ZuArchiveContext* context, unsigned int flags) override;
    unsigned int processLink(ZuArchiveContext* context, ZuCreateArchive* writer, ZuStat& stat, ZuArchiveFolder* folder,
                             ZuItemOptions* options, ZuArchiveItem** item) override;
    unsigned int getArchiveName(ZuString& out) const override;

private:
    ZuPtr<ZuExtractArchive> archive_;
    // Lives as long as its archive; null for a folder that has no entry.
    ZuArchiveItem* item_;
};

// Sets in the record of a copy what comes with the data: their size, and whether they are a file, a link or a device.
void describeData(ZuStat& stat, ZuArchiveItem& source);
