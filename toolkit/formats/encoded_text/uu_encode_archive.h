// Writes a file as text: UU, XX or Base64, between a begin line with its name and an end line.

#pragma once

#include "formats/packed_file_writer.h"

#include <Brimcore/foundation/text_encoding.h>

class UUEncodeArchive : public PackedFileWriter {
public:
    static ZuPtr<UUEncodeArchive> create(ZU_ENCODE_TYPE type) { return makeObject<UUEncodeArchive>(type); }
    explicit UUEncodeArchive(ZU_ENCODE_TYPE type) : PackedFileWriter(ZU_HASH_NONE), type_(type) {}

    void* getInterface(unsigned int id) override;
    ZU_ARCHIVE_TYPE getArchiveType() override;

private:
    ZuPtr<BaseArchiveItem> newItem() override;
    ZuPtr<ZuCompressStream> newEncoder(unsigned short level) override;
    ZuPtr<ExtractArchive> newReader() override;
    void writeHead(BaseArchiveItem& item) override;
    void writeTail(BaseArchiveItem& item) override;
    // An encoded text would bring its own begin line along, and what a ZIP archive stores is no text.
    bool isStoredAlike(ZuExtractArchive&, ZuArchiveItem&, ZuItemOptions&) override { return false; }
    void writeText(std::string_view text);

    ZU_ENCODE_TYPE const type_;
};
