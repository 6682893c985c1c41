// One member of a gzip file: its header, the deflated data and their checksum. Most files have a single one.

#pragma once

#include "archive/tree/base_archive_item.h"

namespace GZipStatus {

inline constexpr unsigned int damagedHeader = 1301;
inline constexpr unsigned int unknownMethod = 1302;

} // namespace GZipStatus

class GZipArchiveItem : public BaseArchiveItem {
public:
    static ZuPtr<GZipArchiveItem> create() { return makeObject<GZipArchiveItem>(); }
    static ZuPtr<GZipArchiveItem> create(GZipArchiveItem const& other);

    GZipArchiveItem() { BaseArchiveItem::setFlags(ZuItemFlag::compressed, 0); }

    void* getInterface(unsigned int id) override;

    // Leaves the stream at the data, and answers 0 or a GZipStatus. With withStat, what the header doesn't tell is
    // taken from the file and from its end.
    unsigned int readHeader(ZuStream* stream, unsigned int codePage, bool withStat);
    void writeHeader(ZuStream* stream, unsigned int codePage);
    // Where the data end, which has to be the stream's position.
    void writeTrailer(ZuStream* stream);
    // Appends the next zero-terminated text, or so many bytes of a longer one. False when the stream ends before.
    static bool readString(ZuStream* stream, ZuString& out, unsigned int maxBytes, unsigned int codePage);

    unsigned int getCheckSum() override { return checkSum_; }
    void setCheckSum(unsigned int checkSum);
    ZU_COMPRESS_METHOD getCompressMethodID() override;
    unsigned int getFlags() override;
    unsigned int getUsageMask() override { return usageMask_; }

    void setCompressSize(unsigned long long size) override;
    unsigned int setFlags(unsigned int bits, unsigned int mask) override;
    void setOptions(ZuItemOptions* options) override;
    void setSize(unsigned long long size) override;
    void setStat(ZuStat const& stat, unsigned short mode) override;

private:
    // The flags in the header.
    enum Flag : unsigned char {
        isText = 0x01,
        hasCheck = 0x02,
        hasExtra = 0x04,
        hasName = 0x08,
        hasComment = 0x10,
        isEncrypted = 0x20
    };

    // False when the stream ends before the header does.
    bool readOptionalFields(ZuStream* stream, unsigned int codePage);
    void readTrailer(ZuStream* stream);

    unsigned int checkSum_ = 0;
    unsigned char headerFlags_ = hasName;
    unsigned char system_ = 0;
    unsigned char extraFlags_ = 0;
    ZuBuffer extraField_;
    unsigned int usageMask_ = BaseArchiveItem::getUsageMask();
};
