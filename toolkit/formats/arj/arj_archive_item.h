// An entry of an ARJ archive.

#pragma once

#include "archive/tree/base_archive_item.h"
#include "formats/arj/arj_extract.h"

class ArjArchiveItem : public BaseArchiveItem {
public:
    static ZuPtr<ArjArchiveItem> create() { return makeObject<ArjArchiveItem>(); }

    void* getInterface(unsigned int id) override;

    // Leaves the stream behind the entry's data. False at the end of the archive.
    bool readHeader(ZuStream* stream, ArjExtract* arj);
    // Adds what the next volume holds of the entry.
    void join(ArjArchiveItem& continuation);
    // A hard link has none of its own.
    void takeDataOf(ArjArchiveItem const& file);

    unsigned int getCheckSum() override { return checkSum_; }
    void setCheckSum(unsigned int checkSum) { checkSum_ = checkSum; }
    ZU_COMPRESS_METHOD getCompressMethodID() override;
    wchar_t const* getCompressMethodName(ZuString& out, unsigned int flags) override;
    unsigned int getUsageMask() override { return 0x001F006B; }

private:
    unsigned char method_ = 0;
    unsigned int checkSum_ = 0;
};
