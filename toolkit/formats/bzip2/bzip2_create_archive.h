/*
 * Declares a writer for bzip2 files on top of PackedFileWriter, which gets the item, the encoder
 * and the reader of this format through three private overrides.
 */
#pragma once

#include "formats/packed_file_writer.h"

class BZip2CreateArchive : public PackedFileWriter {
public:
    static ZuPtr<BZip2CreateArchive> create() { return makeObject<BZip2CreateArchive>(); }

    // The format has checksums of its own inside the compressed data.
    BZip2CreateArchive() : PackedFileWriter(ZU_HASH_NONE) {}

    void* getInterface(unsigned int id) override;
    ZU_ARCHIVE_TYPE getArchiveType() override { return ZU_ARCHIVE_BZIP2; }

private:
    ZuPtr<BaseArchiveItem> newItem() override;
    ZuPtr<ZuCompressStream> newEncoder(unsigned short level) override;
    ZuPtr<ExtractArchive> newReader() override;
};
