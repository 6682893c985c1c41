// An entry of a TAR archive. It reads and writes its own headers, in the forms of different times and tools: the old
// one, ustar, GNU's and the POSIX one with extended headers.

#pragma once

#include "archive/tree/base_archive_item.h"
#include "archive/tree/sh_link.h"

#include <Brimcore/archive/archive_type.h>

#include <string>

namespace TarStatus {

inline constexpr unsigned int unreadableCheckSum = 1202;
// In the headers of this form.
inline constexpr unsigned int doesNotFit = 1203;
inline constexpr unsigned int unreadableMode = 1204;
inline constexpr unsigned int unreadableHeader = 1205;
inline constexpr unsigned int wrongCheckSum = 1206;
inline constexpr unsigned int missingData = 1207;

} // namespace TarStatus

class TarArchiveItem : public BaseArchiveItem, public SHLink {
public:
    static ZuPtr<TarArchiveItem> create() { return makeObject<TarArchiveItem>(); }
    static ZuPtr<TarArchiveItem> create(TarArchiveItem const& other);

    unsigned int addRef() override { return doAddRef(); }
    unsigned int release() override { return doRelease(); }
    void* getInterface(unsigned int id) override;

    void getStat(ZuStat& stat, unsigned short mode, ZuArchiveFolder* relativeTo) override;
    // Takes DOS attributes, too.
    void setAttributes(unsigned int attributes) override;
    void setStat(ZuStat const& stat, unsigned short mode) override;

    unsigned int isLink() override;
    unsigned int getLinkInfo(ZuString& target) override;
    ZuArchiveItem* getLinkedItem(unsigned int allowContaining) override;
    void setLinkName(wchar_t const* target);

    // A regular file: nothing else has data in a TAR archive.
    bool holdsData() const;
    // The file isn't there as it is: only its parts that aren't empty, behind a map that isn't read here, or only its
    // end, since it began in another volume.
    bool isPartial() const { return own_.partial; }
    // Solaris puts the access list of a file in front of it, as an entry of the same name.
    bool isAccessList() const { return own_.accessList; }
    // How much memory its names, its target and its records take.
    std::size_t textSize() const;
    // From one header to the next, the data take whole blocks.
    static unsigned long long paddedSize(unsigned long long size);

    // tar_header_reading.cpp
    // Reads all headers of the next entry and leaves the stream at its data. False at the end of the archive.
    // archiveHeaders gets those in front of it that speak of the whole archive, such as the commit that git packed.
    bool readHeader(ZuStream* stream, std::string* archiveHeaders = nullptr);
    // The fields of a single header, as far as nothing in front of it told them better.
    void readStdHeader(unsigned char const* header, ZU_ARCHIVE_TYPE variant);
    // Against a given sum, or the one in the header.
    static bool verifyCheckSum(unsigned char const* header, unsigned int expected = ~0U);
    // Both answer -1 for what is no number.
    static long long readOctal(unsigned char const* field, unsigned short width);
    static long long readSize(unsigned char const* header);

    // tar_header_writing.cpp
    // Answers the size of the headers. Nothing is written when the entry doesn't fit into this variant, or when its
    // headers, which are to replace others, don't have the wanted size. index is the number of entries before.
    unsigned int writeHeader(ZuStream* stream, ZU_ARCHIVE_TYPE variant, unsigned int index,
                             unsigned int wantedSize = 0);
    static unsigned char* writeOctal(unsigned char* field, unsigned short width, unsigned long long value);

private:
    // The attributes of an entry that only names the archive.
    static constexpr unsigned int volumeLabel = 8;

    struct HeaderTexts;

    void readRecords(std::string_view records);
    void skipSparseMap(ZuStream* stream, unsigned char const* header);
    void takeType(char type, unsigned int mode);

    char typeFlag() const;
    void writeHeaderBlock(std::string& out, ZU_ARCHIVE_TYPE variant, HeaderTexts const& texts,
                          unsigned long long size) const;
    std::string ustarHeader(HeaderTexts texts) const;
    std::string gnuHeader(HeaderTexts texts) const;
    std::string paxHeader(HeaderTexts texts, unsigned int index, bool mayAddSize) const;

    // What other formats don't know of their items.
    struct Own {
        unsigned int majorDevice = 0;
        unsigned int minorDevice = 0;
        unsigned int userId = 0;
        unsigned int groupId = 0;
        std::string ownerName;
        std::string groupName;
        ZuString linkName;
        // Extended attributes, access lists and the like, as the archive had them.
        std::string otherRecords;
        bool partial = false;
        bool accessList = false;
    };
    Own own_;
};
