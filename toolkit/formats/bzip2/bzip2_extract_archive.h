// Shows a bzip2 file as an archive of one item. The format stores neither name nor date nor size, so the file itself
// has to tell them.

#pragma once

#include "formats/packed_file.h"
#include "formats/single_item_reader.h"

class BZip2ArchiveItem : public UnsizedItem {
public:
    static ZuPtr<BZip2ArchiveItem> create() { return makeObject<BZip2ArchiveItem>(); }

    void* getInterface(unsigned int id) override;
    ZU_COMPRESS_METHOD getCompressMethodID() override;
};

// Names the item after the archive, whose size is the compressed one.
void SetBZip2ItemData(ZuStream* archive, ZuArchiveItemUpdate* item);

class BZip2ExtractArchive : public SingleItemReader {
public:
    static ZuPtr<BZip2ExtractArchive> create() { return makeObject<BZip2ExtractArchive>(); }

    void* getInterface(unsigned int id) override;
    ZU_ARCHIVE_TYPE getArchiveType() override { return ZU_ARCHIVE_BZIP2; }
    // An archive that was saved under another name holds an item of another name.
    bool initializeStream(ZuStream* stream) override;

private:
    ZuPtr<BaseArchiveItem> newItem() override;
    unsigned int readItem(ZuStream* archive, BaseArchiveItem& item) override;
    ZuPtr<ZuStream> newDecoder(ZuStream* stored) override;
};
