// An entry of an LHA archive, from a header of level 0, 1 or 2.

#pragma once

#include "archive/tree/base_archive_item.h"

#include <array>
#include <span>
#include <string>

class LhaHeaderParts;

class LhaArchiveItem : public BaseArchiveItem {
public:
    static ZuPtr<LhaArchiveItem> create() { return makeObject<LhaArchiveItem>(); }

    void* getInterface(unsigned int id) override;

    // Leaves the stream at the entry's data. False at the end of the archive.
    bool readHeader(ZuStream* stream);

    // A wrong bit in what says the name, the folder or the date. The data can be had all the same.
    bool isDoubtful() const { return isDoubtful_; }

    // As in the archive, such as "-lh5-".
    char const* getMethod() const { return method_.data(); }
    // The CRC-16 of the data.
    unsigned int getCheckSum() override { return checkSum_; }
    ZU_COMPRESS_METHOD getCompressMethodID() override { return methodId_; }
    wchar_t const* getCompressMethodName(ZuString& out, unsigned int flags) override;
    ZuDate getDate(ZU_DATE_TYPE type) override;
    void getStat(ZuStat& stat, unsigned short mode, ZuArchiveFolder* relativeTo) override;
    unsigned int getUsageMask() override;

private:
    struct Names {
        std::string folder;
        std::string file;
    };

    void readLevel0(LhaHeaderParts& parts, Names& names);
    void readLevel1(LhaHeaderParts& parts, Names& names);
    void readLevel2(LhaHeaderParts& parts, Names& names);
    // What only levels 0 and 1 have in front.
    void readOldFields(LhaHeaderParts& parts, Names& names);
    void takeMethod(std::span<unsigned char const> method);
    void takeUnixBlock(std::span<unsigned char const> block);
    // Answers the size of all extended headers.
    unsigned long long readExtendedHeaders(LhaHeaderParts& parts, Names& names);
    void takeExtendedHeader(unsigned char type, std::span<unsigned char const> data, Names& names);
    void takeMode(unsigned int mode);

    std::array<char, 6> method_{};
    ZU_COMPRESS_METHOD methodId_ = unknownMethod;
    unsigned short checkSum_ = 0;
    ZuDate createDate_;
    ZuDate accessDate_;
    unsigned short groupId_ = 0;
    unsigned short userId_ = 0;
    bool isDoubtful_ = false;

    static constexpr auto unknownMethod = static_cast<ZU_COMPRESS_METHOD>(255);
};
