// A sub-folder's entry in its parent. It stands for an item of the archive, or is virtual: then only other items' paths
// name it.

#pragma once

#include "archive/tree/archive_folder.h"

class ArchiveFolderItem : public ZuCounted<ZuArchiveFolderItem> {
public:
    static ZuPtr<ArchiveFolderItem> create(wchar_t const* name, unsigned int length);
    static ZuPtr<ArchiveFolderItem> create(ZuArchiveItemUpdate* real);

    explicit ArchiveFolderItem(ZuArchiveItemUpdate* real) : real_(real) { folder_.setOwner(this); }

    void* getInterface(unsigned int id) override;

    ArchiveFolder& getFolder() { return folder_; }
    ZuArchiveItemUpdate* getRealItem() { return real_; }
    // Null makes the entry virtual, under its own name.
    void setRealItem(ZuArchiveItemUpdate* real);
    void convertToReal(ZuArchiveItemUpdate* real);
    // The entry keeps the name.
    void removeRealItem();

    void setName(wchar_t const* name);
    unsigned int setFlags(unsigned int bits, unsigned int mask);
    void setParentFolder(ZuArchiveFolder* folder);

    // As an item
    ZuArchiveRootFolder* getArchive() override;
    unsigned int getAttributes() override;
    unsigned int getCheckSum() override { return real_ ? real_->getCheckSum() : 0; }
    wchar_t const* getComment() override { return real_ ? real_->getComment() : nullptr; }
    ZU_COMPRESS_METHOD getCompressMethodID() override;
    wchar_t const* getCompressMethodName(ZuString& out, unsigned int flags) override;
    float getCompressRatio() override { return real_ ? real_->getCompressRatio() : 0; }
    unsigned long long getCompressSize() override { return real_ ? real_->getCompressSize() : 0; }
    ZuDate getDate(ZU_DATE_TYPE type) override { return real_ ? real_->getDate(type) : ZuDate(); }
    unsigned int getEncryptMethod(unsigned int* keyBits, unsigned int* flags) override;
    wchar_t const* getEncryptMethodName(ZuString& out, unsigned int flags) override;
    unsigned int getFlags() override;
    bool getFullName(ZuString& out, ZuArchiveFolder* upTo, bool reset) override;
    wchar_t const* getName() override { return real_ ? real_->getName() : name_.str(); }
    ZuArchiveFolder* getParentFolder() override { return parent_; }
    unsigned long long getSize() override { return real_ ? real_->getSize() : 0; }
    void getStat(ZuStat& stat, unsigned short mode, ZuArchiveFolder* relativeTo) override;
    unsigned long long getStreamOffset(unsigned short stream) override;
    unsigned int getStreamSegment(unsigned short stream) override;
    unsigned int getUsageMask() override { return real_ ? real_->getUsageMask() : 0x000E0023; }

    // As a folder
    ZuPtr<ZuIterator> itemIterator(unsigned int flags, bool recurse, ZU_ITEM_SORT sort, unsigned int exclude) override
    {
        return folder_.itemIterator(flags, recurse, sort, exclude);
    }
    unsigned int itemCount(unsigned int flags, bool recurse) override { return folder_.itemCount(flags, recurse); }
    ZuArchiveItem* getItem(unsigned int index, unsigned int flags) override { return folder_.getItem(index, flags); }
    ZuArchiveItem* findItem(wchar_t const* path, unsigned int flags) override { return folder_.findItem(path, flags); }

private:
    ZuArchiveFolder* parent_ = nullptr;
    ArchiveFolder folder_;
    ZuString name_;
    ZuPtr<ZuArchiveItemUpdate> real_;
    unsigned int ownFlags_ = 0;
};

// What stands in the archive for a tree's entry. Several trees may show one archive, each with folder entries of its
// own.
ZuArchiveItem* realItemOf(ZuArchiveItem* item);
