// Shows a ".Z" file as an archive of one item, of which only the file itself tells something.

#pragma once

#include "formats/packed_file.h"
#include "formats/single_item_reader.h"

class CompressLZWArchiveItem : public UnsizedItem {
public:
    ZU_COMPRESS_METHOD getCompressMethodID() override;
    wchar_t const* getCompressMethodName(ZuString& out, unsigned int flags) override;
};

void getCompressItemData(ZuStream* archive, CompressLZWArchiveItem* item);

// Any file opens: what is none of these shows when it is extracted.
class CompressLZWExtractArchive : public SingleItemReader {
public:
    static ZuPtr<CompressLZWExtractArchive> create() { return makeObject<CompressLZWExtractArchive>(); }

    void* getInterface(unsigned int id) override;
    ZU_ARCHIVE_TYPE getArchiveType() override { return ZU_ARCHIVE_COMPRESS; }

private:
    ZuPtr<BaseArchiveItem> newItem() override;
    unsigned int readItem(ZuStream* archive, BaseArchiveItem& item) override;
    ZuPtr<ZuStream> newDecoder(ZuStream* stored) override;
};
