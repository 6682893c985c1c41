// Writes a gzip file of one member.

#pragma once

#include "formats/gzip/gzip_archive_item.h"
#include "formats/packed_file_writer.h"

// Fits PackedFileWriter to gzip. The constructor asks for a CRC-32, the checksum that a gzip
// trailer holds, and setCheckSum puts it into the item for writeTail. The items passed in have to
// be GZipArchiveItems, as newItem makes them.
class GZipCreateArchive : public PackedFileWriter {
public:
    static ZuPtr<GZipCreateArchive> create() { return makeObject<GZipCreateArchive>(); }

    GZipCreateArchive() : PackedFileWriter(ZU_HASH_CRC32) {}

    void* getInterface(unsigned int id) override;
    ZU_ARCHIVE_TYPE getArchiveType() override { return ZU_ARCHIVE_GZIP; }

private:
    ZuPtr<BaseArchiveItem> newItem() override;
    ZuPtr<ZuCompressStream> newEncoder(unsigned short level) override;
    ZuPtr<ExtractArchive> newReader() override;
    void writeHead(BaseArchiveItem& item) override;
    void writeTail(BaseArchiveItem& item) override;
    void setCheckSum(BaseArchiveItem& item, unsigned int checkSum) override;
};
