// The tree of an archive's entries. An item's name is one component of its path; the folders above it make up the rest.
// Items belong to their tree: what is answered here carries no reference of the caller's.

#pragma once

#include <Brimcore/archive/archive_type.h>
#include <Brimcore/archive/items/item_iterator.h>

class BRIMCORE_API ZuItemCollection : public ZuObject {
public:
    // flags select kinds (ZuItemFlag::folder, file) and states, exclude leaves items out again.
    virtual ZuPtr<ZuIterator> itemIterator(unsigned int flags, bool recurse, ZU_ITEM_SORT sort,
                                           unsigned int exclude) = 0;
    virtual unsigned int itemCount(unsigned int flags, bool recurse) = 0;
    // Folders come first; null past the end.
    virtual ZuArchiveItem* getItem(unsigned int index, unsigned int flags) = 0;
    virtual ZuArchiveItem* findItem(wchar_t const* path, unsigned int flags) = 0;

protected:
    ~ZuItemCollection() = default;
};

class BRIMCORE_API ZuArchiveFolder : public ZuItemCollection {
protected:
    ~ZuArchiveFolder() = default;
};

namespace ZuArchiveFlag {

inline constexpr unsigned int caseSensitive = 0x01;
inline constexpr unsigned int segmented = 0x02;
// Entries can only be read in their order, in one pass.
inline constexpr unsigned int solid = 0x04;
// Written or read front to back, without going back in the stream.
inline constexpr unsigned int sequential = 0x08;
inline constexpr unsigned int selfExtractor = 0x10;
inline constexpr unsigned int singleItem = 0x20;
// A writer's result isn't opened again.
inline constexpr unsigned int noReopen = 0x40;
// Each segment lies on a removable medium of its own.
inline constexpr unsigned int spanned = 0x80;
inline constexpr unsigned int threaded = 0x100;

} // namespace ZuArchiveFlag

// An archive is its own top folder.
class BRIMCORE_API ZuArchiveRootFolder : public ZuArchiveFolder {
public:
    virtual unsigned int getArchiveFlags() = 0;
    virtual void setArchiveFlags(unsigned int flags) = 0;
    virtual ZuArchiveOptions* getArchiveOptions() = 0;
    virtual ZU_ARCHIVE_TYPE getArchiveType() = 0;
    virtual wchar_t const* getComment() = 0;
    virtual unsigned long long getCompressSize() = 0;
    virtual ZuItemOptions* getItemOptions() = 0;
    virtual unsigned int getSegmentCount() = 0;
    virtual ZuSession* getSession() = 0;
    virtual unsigned long long getSize() = 0;
    virtual unsigned int getStat(ZuStat* stat) = 0;

protected:
    ~ZuArchiveRootFolder() = default;
};

// A folder's entry in the folder above it: an item and a collection at once.
class BRIMCORE_API ZuArchiveFolderItem : public ZuArchiveItem, public ZuArchiveFolder {
protected:
    ~ZuArchiveFolderItem() = default;
};
