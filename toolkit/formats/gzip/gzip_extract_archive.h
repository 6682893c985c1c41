// Shows a gzip file as an archive of one item, named as its first member says. Its data are those of all members.

#pragma once

#include "formats/single_item_reader.h"

class GZipExtractArchive : public SingleItemReader {
public:
    static ZuPtr<GZipExtractArchive> create() { return makeObject<GZipExtractArchive>(); }

    void* getInterface(unsigned int id) override;
    ZU_ARCHIVE_TYPE getArchiveType() override { return ZU_ARCHIVE_GZIP; }

    bool loadDirectory(ZuArchiveContext* context) override;
    unsigned long long extractVerify(ZuArchiveContext* context, ZuArchiveItem* item, ZuStream* source,
                                     ZuStream* target) override;

private:
    ZuPtr<BaseArchiveItem> newItem() override;
    unsigned int readItem(ZuStream* archive, BaseArchiveItem& item) override;
    ZuPtr<ZuStream> newDecoder(ZuStream* stored) override;
};
