// An entry of a 7z archive or of an HFS, ISO or UDF image.

#pragma once

#include "archive/tree/base_archive_item.h"

class SevenZipArchiveItem : public BaseArchiveItem {
public:
    static ZuPtr<SevenZipArchiveItem> create(unsigned int index) { return makeObject<SevenZipArchiveItem>(index); }
    // index is the item's place in the plug-in's listing.
    explicit SevenZipArchiveItem(unsigned int index) : index_(index) {}

    void* getInterface(unsigned int id) override;

    unsigned int getIndex() const { return index_; }
    unsigned int getCheckSum() override { return checkSum_; }
    ZU_COMPRESS_METHOD getCompressMethodID() override;
    wchar_t const* getCompressMethodName(ZuString& out, unsigned int flags) override;
    ZuDate getDate(ZU_DATE_TYPE type) override;
    wchar_t const* getEncryptMethodName(ZuString& out, unsigned int flags) override;
    void getStat(ZuStat& stat, unsigned short mode, ZuArchiveFolder* relativeTo) override;
    unsigned int getUsageMask() override { return BaseArchiveItem::getUsageMask() | usageMask_; }
    void setDate(ZuDate const& date, ZU_DATE_TYPE type) override;

    void setCheckSum(unsigned int checkSum);
    // "LZMA2:24 7zAES:19", say: how it was compressed, and behind a space how it was encrypted.
    void setMethod(wchar_t const* method) { method_ = ZuString(method); }
    // Sets the target of a symbolic link whose data don't tell it.
    void setLinkName(wchar_t const* target) { linkName_ = target; }

private:
    unsigned int checkSum_ = 0;
    unsigned int const index_;
    unsigned int usageMask_ = 0;
    ZuDate accessDate_;
    ZuDate createDate_;
    ZuString method_;
    ZuString linkName_;
};
