// One entry of an archive, for readers and, through ZuArchiveItemUpdate, for whoever fills it in.

#pragma once

#include <Brimcore/crypto/algorithm_ids.h>
#include <Brimcore/foundation/item_stat.h>
#include <Brimcore/foundation/object.h>

enum ZU_COMPRESS_METHOD : int;

// What getFlags answers. The collection operations take the same bits as masks.
namespace ZuItemFlag {

// The state in an editable archive.
inline constexpr unsigned int unchanged = 0x00000001;
inline constexpr unsigned int added = 0x00000002;
inline constexpr unsigned int modified = 0x00000004;
inline constexpr unsigned int deleted = 0x00000008;
inline constexpr unsigned int present = unchanged | added | modified;
inline constexpr unsigned int anyState = present | deleted;

inline constexpr unsigned int folder = 0x00000010;
// A folder that exists only as part of other items' paths.
inline constexpr unsigned int virtualFolder = 0x00000020;
inline constexpr unsigned int hasFolders = 0x00000040;
inline constexpr unsigned int file = 0x00000080;
inline constexpr unsigned int any = folder | file;

inline constexpr unsigned int compressed = 0x00000100;
inline constexpr unsigned int encrypted = 0x00000200;
inline constexpr unsigned int authenticated = 0x00000400;
inline constexpr unsigned int text = 0x00000800;

inline constexpr unsigned int renamed = 0x00002000;
inline constexpr unsigned int link = 0x00004000;
inline constexpr unsigned int linkTarget = 0x00008000;
// In an editable archive, what a save does to the file or folder that the item was taken from.
inline constexpr unsigned int clearSourceAttribute = 0x00010000;
inline constexpr unsigned int removeSource = 0x00020000;
inline constexpr unsigned int alternateStreams = 0x00080000;
// Only as a mask: symbolic links on the way are not followed.
inline constexpr unsigned int noLinks = 0x08000000;

} // namespace ZuItemFlag

// What getUsageMask answers, beside the bits of ZuStatField: which fields of an item are known.
namespace ZuItemField {

inline constexpr unsigned int checkSum = 0x00010000;
inline constexpr unsigned int compressMethod = 0x00020000;
inline constexpr unsigned int compressSize = 0x00040000;
inline constexpr unsigned int encryptMethod = 0x00080000;

} // namespace ZuItemField

// How getStat fills a record in, and setStat reads it.
namespace ZuStatMode {

// getStat: the path below relativeTo takes the place of the name.
inline constexpr unsigned short fullName = 0x1;
// getStat: an item from another time zone has the time that its writer's clock showed.
inline constexpr unsigned short localTime = 0x2;
// Only DOS's attributes and date, without what NTFS and Unix add.
inline constexpr unsigned short dosOnly = 0x4;

} // namespace ZuStatMode

// Which of an item's places in the archive is meant.
namespace ZuItemPosition {

inline constexpr unsigned short data = 0;                // or the header in front of them
inline constexpr unsigned short directoryEntry = 0x1000; // ZIP archives only

} // namespace ZuItemPosition

class BRIMCORE_API ZuArchiveItem : public ZuObject {
public:
    virtual ZuArchiveRootFolder* getArchive() = 0;
    virtual unsigned int getAttributes() = 0;
    virtual unsigned int getCheckSum() = 0;
    virtual wchar_t const* getComment() = 0;
    virtual ZU_COMPRESS_METHOD getCompressMethodID() = 0;
    virtual wchar_t const* getCompressMethodName(ZuString& out, unsigned int flags) = 0;
    // What compression saved, in percent.
    virtual float getCompressRatio() = 0;
    virtual unsigned long long getCompressSize() = 0;
    virtual ZuDate getDate(ZU_DATE_TYPE type) = 0;
    virtual unsigned int getEncryptMethod(unsigned int* keyBits, unsigned int* flags) = 0;
    virtual wchar_t const* getEncryptMethodName(ZuString& out, unsigned int flags) = 0;
    virtual unsigned int getFlags() = 0;
    // The path below upTo; from the top, and true, when upTo isn't met on the way. reset empties out first.
    virtual bool getFullName(ZuString& out, ZuArchiveFolder* upTo, bool reset) = 0;
    virtual wchar_t const* getName() = 0;
    virtual ZuArchiveFolder* getParentFolder() = 0;
    virtual unsigned long long getSize() = 0;
    // Fills in the fields that stat's usage mask asks for, and leaves in the mask those that are known. The mode is
    // made of bits of ZuStatMode.
    virtual void getStat(ZuStat& stat, unsigned short mode, ZuArchiveFolder* relativeTo) = 0;
    // Both take a ZuItemPosition.
    virtual unsigned long long getStreamOffset(unsigned short position) = 0;
    virtual unsigned int getStreamSegment(unsigned short position) = 0;
    // Bits of ZuStatField and ZuItemField.
    virtual unsigned int getUsageMask() = 0;

protected:
    ~ZuArchiveItem() = default;
};

class BRIMCORE_API ZuArchiveItemUpdate : public ZuArchiveItem {
public:
    virtual void setAttributes(unsigned int attributes) = 0;
    virtual void setCompressMethodID(ZU_COMPRESS_METHOD method) = 0;
    virtual void setCompressSize(unsigned long long size) = 0;
    virtual void setComment(wchar_t const* comment) = 0;
    virtual void setDate(ZuDate const& date, ZU_DATE_TYPE type) = 0;
    virtual void setEncryptMethod(ZU_ENCRYPT_METHOD method, unsigned int keyBits, unsigned int flags) = 0;
    // Clears the bits of mask, then sets bits; answers the new flags.
    virtual unsigned int setFlags(unsigned int bits, unsigned int mask) = 0;
    virtual void setName(wchar_t const* name) = 0;
    virtual void setOptions(ZuItemOptions* options) = 0;
    virtual void setParentFolder(ZuArchiveFolder* folder) = 0;
    virtual void setSize(unsigned long long size) = 0;
    virtual void setStat(ZuStat const& stat, unsigned short mode) = 0;
    virtual void setStreamPosition(unsigned long long offset, unsigned int segment, unsigned short position) = 0;

protected:
    ~ZuArchiveItemUpdate() = default;
};
