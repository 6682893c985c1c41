// What the writers of packed files have in common: the compressed data of one item, and what the format puts around
// them. Data that are compressed alike already, in another packed file or a ZIP archive, are taken as they are.

#pragma once

#include "archive/create_archive.h"
#include "archive/extract_archive.h"
#include "archive/progress_stream.h"
#include "archive/tree/base_archive_item.h"
#include "codecs/compress_stream.h"
#include "foundation/streams/hash_stream.h"

class SingleItemWriter : public CreateArchive {
public:
    void initialize(ZuSession* session, ZuArchiveContext* context, ZuStream* stream, ZuArchiveOptions* options,
                    unsigned int flags) override;

    ZuArchiveItem* addItemBegin(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder, ZuPtr<ZuStream>& out,
                                ZuItemOptions* options) override;
    ZuArchiveItem* addItemBeginEx(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                                  ZuPtr<ZuStream>& out, ZuItemOptions* options, unsigned int addFlags) override;
    ZuArchiveItem* addItemEnd(ZuArchiveContext* context, bool keep) override;
    ZuArchiveItem* addItem(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder, ZuStream* data,
                           ZuItemOptions* options) override;
    ZuArchiveItem* addItemEx(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder, wchar_t const* path,
                             ZuStream* data, ZuItemOptions* options, unsigned int addFlags) override;
    // A packed file holds no folders.
    ZuArchiveItem* addFolder(ZuArchiveContext* context, ZuStat& stat, ZuArchiveFolder* folder,
                             ZuItemOptions* options) override;
    ZuArchiveItem* copyItem(ZuArchiveContext* context, ZuExtractArchive* source, ZuArchiveItem* item,
                            ZuArchiveFolder* folder, ZuStat* stat, ZuItemOptions* options) override;
    unsigned int abort(ZuArchiveContext* context) override;
    ZuPtr<ZuExtractArchive> save(ZuArchiveContext* context) override;

protected:
    // Of the uncompressed data, where the format stores one.
    explicit SingleItemWriter(ZU_HASH_ALG checkSum) : checkSum_(checkSum) {}

    virtual ZuPtr<BaseArchiveItem> newItem() = 0;
    virtual ZuPtr<ZuCompressStream> newEncoder(unsigned short level) = 0;
    virtual ZuPtr<ExtractArchive> newReader() = 0;
    // What stands around the compressed data.
    virtual void writeHead(BaseArchiveItem&) {}
    virtual void writeTail(BaseArchiveItem&) {}
    virtual void setCheckSum(BaseArchiveItem&, unsigned int) {}

private:
    void requireOutput() const;
    void requireEmpty() const;
    void insertItem(ZuStat& stat, unsigned int addFlags);
    void beginItem(ZuArchiveContext* context);
    void endItem(ZuArchiveContext* context, unsigned int result);
    void takeBackItem();
    void releaseEncoder();
    // A failure on the way gives up the archive.
    template <class Action>
    void guardItem(ZuArchiveContext* context, Action const& action);

    bool isStoredAlike(ZuExtractArchive& source, ZuArchiveItem& item, ZuItemOptions& options);
    ZuStat archiveStat();
    void copyStored(ZuArchiveContext* context, ZuExtractArchive& source, ZuArchiveItem& sourceItem);

    ZU_HASH_ALG const checkSum_;
    ZuPtr<BaseArchiveItem> item_;
    unsigned long long start_ = 0;
    // There while the item takes data.
    ZuPtr<CompressStream> encoder_;
    ZuPtr<HashStream> hash_;
    ZuPtr<ProgressStream> progress_;
};
