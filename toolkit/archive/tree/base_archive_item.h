// What the items of all formats have in common.

#pragma once

#include <Brimcore/archive/items/archive_folder.h>

class BaseArchiveItem : public ZuCounted<ZuArchiveItemUpdate> {
public:
    BaseArchiveItem() = default;
    // Takes over the fields; the count stays each item's own.
    void copy(BaseArchiveItem const& other);

    void* getInterface(unsigned int id) override;

    ZuArchiveRootFolder* getArchive() override;
    unsigned int getAttributes() override { return attributes_; }
    unsigned int getCheckSum() override { return 0; }
    wchar_t const* getComment() override { return nullptr; }
    ZU_COMPRESS_METHOD getCompressMethodID() override;
    wchar_t const* getCompressMethodName(ZuString& out, unsigned int flags) override;
    float getCompressRatio() override;
    unsigned long long getCompressSize() override { return compressSize_; }
    ZuDate getDate(ZU_DATE_TYPE type) override;
    unsigned int getEncryptMethod(unsigned int* keyBits, unsigned int* flags) override;
    wchar_t const* getEncryptMethodName(ZuString& out, unsigned int flags) override;
    unsigned int getFlags() override { return flags_; }
    bool getFullName(ZuString& out, ZuArchiveFolder* upTo, bool reset) override;
    wchar_t const* getName() override { return name_; }
    ZuArchiveFolder* getParentFolder() override { return parent_; }
    unsigned long long getSize() override { return size_; }
    void getStat(ZuStat& stat, unsigned short mode, ZuArchiveFolder* relativeTo) override;
    unsigned long long getStreamOffset(unsigned short stream) override;
    unsigned int getStreamSegment(unsigned short stream) override;
    unsigned int getUsageMask() override { return 0x001E006B; }

    void setAttributes(unsigned int attributes) override;
    void setCompressMethodID(ZU_COMPRESS_METHOD) override {}
    void setCompressSize(unsigned long long size) override { compressSize_ = size; }
    void setComment(wchar_t const*) override {}
    void setDate(ZuDate const& date, ZU_DATE_TYPE type) override;
    void setEncryptMethod(ZU_ENCRYPT_METHOD, unsigned int, unsigned int) override {}
    unsigned int setFlags(unsigned int bits, unsigned int mask) override;
    // In a block of its own size: the name that an archive tells is a whole path, and there may be a million.
    void setName(wchar_t const* name) override { name_ = ZuString(name); }
    void setOptions(ZuItemOptions*) override {}
    void setParentFolder(ZuArchiveFolder* folder) override { parent_ = folder; }
    void setSize(unsigned long long size) override { size_ = size; }
    void setStat(ZuStat const& stat, unsigned short mode) override;
    void setStreamPosition(unsigned long long offset, unsigned int segment, unsigned short stream) override;

protected:
    // First, where it fills the gap behind the count of references.
    unsigned int attributes_ = 0;
    ZuArchiveFolder* parent_ = nullptr;
    ZuDate modifyDate_;
    ZuString name_;
    unsigned long long compressSize_ = 0;
    unsigned long long size_ = 0;
    unsigned long long streamOffset_ = 0;
    unsigned int streamSegment_ = 0;
    unsigned int flags_ = ZuItemFlag::file | ZuItemFlag::unchanged;
};

// What items of every class answer alike, whether or not they derive from BaseArchiveItem.

// The archive at the top of the tree that holds the item; null while the item is in none.
ZuArchiveRootFolder* archiveOf(ZuArchiveItem* item);
// Neither deleted nor cut off, also not with a folder.
bool isPartOfTree(ZuArchiveItem* item);

// Appends the path down to the item's parent, as getFullName does.
bool appendParentPath(ZuString& out, ZuArchiveFolder* parent, ZuArchiveFolder* upTo, bool reset);

float compressRatio(unsigned long long size, unsigned long long compressSize);
