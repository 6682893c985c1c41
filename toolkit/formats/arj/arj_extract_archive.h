// Reads ARJ archives, also behind a program that extracts them, and in several volumes.

#pragma once

#include "formats/arj/arj_archive_item.h"
#include "formats/entry_chain_reader.h"

class ArjExtractArchive : public EntryChainReader {
public:
    static ZuPtr<ArjExtractArchive> create() { return makeObject<ArjExtractArchive>(); }

    void* getInterface(unsigned int id) override;
    ZU_ARCHIVE_TYPE getArchiveType() override { return ZU_ARCHIVE_ARJ; }

    ZuPtr<ZuStream> extractStream(ZuArchiveContext* context, ZuArchiveItem* item, unsigned int flags) override;
    unsigned long long extractVerify(ZuArchiveContext* context, ZuArchiveItem* item, ZuStream* source,
                                     ZuStream* target) override;

private:
    bool findFirstEntry() override;
    ZuPtr<BaseArchiveItem> readEntry() override;
    void openNextVolume();
    // Gives a hard link the data of its file.
    void followLink(ArjArchiveItem& link, std::string const& path);
    // Adds the parts in the next volumes.
    void joinParts(ArjArchiveItem& item);

    ArjExtract headers_;
    bool hasNextVolume_ = false;
    // Why the volume after the last listed entry couldn't be read.
    unsigned int volumeStatus_ = 0;
};
