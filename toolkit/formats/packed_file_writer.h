// What the writers of packed files have in common: the compressed data of one item, and what the format puts around
// them. Data that are compressed alike already, in another packed file or a ZIP archive, are taken as they are.

#pragma once

#include "archive/extract_archive.h"
#include "archive/writer/item_input.h"
#include "archive/writer/one_item_writer.h"
#include "codecs/compress_stream.h"
#include "foundation/streams/hash_stream.h"

class PackedFileWriter : public OneItemWriter {
public:
    ZuArchiveItem* addItemBeginEx(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                                  ZuPtr<ZuStream>& out, ZuItemOptions* options, unsigned int addFlags) override;
    ZuArchiveItem* addItemEnd(ZuArchiveContext* context, bool keep) override;
    unsigned int abort(ZuArchiveContext* context) override;
    ZuPtr<ZuExtractArchive> save(ZuArchiveContext* context) override;

protected:
    // The checksum is that of the uncompressed data; ZU_HASH_NONE for formats that store none.
    explicit PackedFileWriter(ZU_HASH_ALG checkSum) : checkSum_(checkSum) {}

    virtual ZuPtr<ZuCompressStream> newEncoder(unsigned short level) = 0;
    virtual ZuPtr<ExtractArchive> newReader() = 0;
    // What stands around the compressed data.
    virtual void writeHead(BaseArchiveItem&) {}
    virtual void writeTail(BaseArchiveItem&) {}
    virtual void setCheckSum(BaseArchiveItem&, unsigned int) {}
    // Whether the item's data can be taken as they are stored.
    virtual bool isStoredAlike(ZuExtractArchive& source, ZuArchiveItem& item, ZuItemOptions& options);

private:
    void beginStored(ZuArchiveContext* context);
    void takeBackItem();
    void releaseEncoder();

    ZuStat archiveStat();
    bool copyStored(ZuArchiveContext* context, ZuExtractArchive& source, ZuArchiveItem& item, ZuStat& stat,
                    ZuItemOptions* options) override;
    void writeStored(ZuArchiveContext* context, ZuExtractArchive& source, ZuArchiveItem& sourceItem);

    ZU_HASH_ALG const checkSum_;
    unsigned long long start_ = 0;
    // There while the item takes data.
    ZuPtr<CompressStream> encoder_;
    ZuPtr<HashStream> hash_;
    ItemInput input_;
};
