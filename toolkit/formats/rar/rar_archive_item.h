// An entry of a RAR archive.

#pragma once

#include "archive/tree/base_archive_item.h"
#include "formats/rar/unrar_library.h"

class RarArchiveItem : public BaseArchiveItem {
public:
    // The index among the archive's headers is all by which the library finds the entry again.
    static ZuPtr<RarArchiveItem> create(RARHeaderDataEx const& header, unsigned long long index);

    void* getInterface(unsigned int id) override;

    unsigned int getCheckSum() override { return checkSum_; }
    wchar_t const* getComment() override { return comment_; }
    void setComment(wchar_t const* comment) override { comment_ = comment; }
    ZU_COMPRESS_METHOD getCompressMethodID() override;
    wchar_t const* getCompressMethodName(ZuString& out, unsigned int flags) override;
    unsigned int getUsageMask() override { return 0x0017006B; }

private:
    // '0' for a stored entry, up to '5'.
    unsigned int method_ = 0;
    unsigned int checkSum_ = 0;
    ZuString comment_;
};
