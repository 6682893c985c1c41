// Reads LHA archives.

#pragma once

#include "formats/entry_chain_reader.h"

class LhaExtractArchive : public EntryChainReader {
public:
    static ZuPtr<LhaExtractArchive> create() { return makeObject<LhaExtractArchive>(); }

    void* getInterface(unsigned int id) override;
    ZU_ARCHIVE_TYPE getArchiveType() override { return ZU_ARCHIVE_LHA; }

    // False for an archive without entries, too: nothing tells it from other files.
    bool loadDirectory(ZuArchiveContext* context) override;
    ZuPtr<ZuStream> extractStream(ZuArchiveContext* context, ZuArchiveItem* item, unsigned int flags) override;
    unsigned long long extractVerify(ZuArchiveContext* context, ZuArchiveItem* item, ZuStream* source,
                                     ZuStream* target) override;

private:
    bool findFirstEntry() override;
    ZuPtr<BaseArchiveItem> readEntry() override;
    // Every archive has an end mark. Where a volume ends without one, the data of its last entry may go on in the next
    // one, and further entries follow. Answers where.
    unsigned long long goToNextVolume(unsigned long long dataEnd);
};
