// A folder's children: sub-folders and items, each in the order of their names. It is part of the object that owns it.

#pragma once

#include "archive/tree/name_order.h"

#include <Brimcore/archive/items/archive_folder.h>

#include <map>
#include <memory>
#include <string>

// How addItem takes a name that is there already, and the item's own name.
namespace ZuAddItem {

inline constexpr unsigned int append = 0x01; // the items come sorted and without clashes
inline constexpr unsigned int number = 0x02; // the next free numbered name
inline constexpr unsigned int replace = 0x04;
inline constexpr unsigned int asIs = 0x08;      // the path isn't normalised, a file may share a folder's name
inline constexpr unsigned int skipEmpty = 0x10; // leaves out items without name and data

} // namespace ZuAddItem

class ArchiveFolder : public ZuArchiveFolder {
public:
    ArchiveFolder();
    ArchiveFolder(ArchiveFolder const&) = delete;
    ArchiveFolder& operator=(ArchiveFolder const&) = delete;
    ~ArchiveFolder();

    // Its owner's count decides.
    unsigned int addRef() override { return 0; }
    unsigned int release() override { return 0; }
    void* getInterface(unsigned int id) override;

    ZuPtr<ZuIterator> itemIterator(unsigned int flags, bool recurse, ZU_ITEM_SORT sort, unsigned int exclude) override;
    unsigned int itemCount(unsigned int flags, bool recurse) override;
    ZuArchiveItem* getItem(unsigned int index, unsigned int flags) override;
    ZuArchiveItem* findItem(wchar_t const* path, unsigned int flags) override;

    // Places the item where its name says, with the folders on the way. Its name is then the last component alone.
    // Answers the entry now in the tree, or null when the item was left out.
    ZuArchiveItem* addItem(ZuArchiveItemUpdate* item, unsigned int flags);
    // Whether a path ends in no name of its own: it is empty, or its last component is dots.
    static bool namesNothing(wchar_t const* path);
    ZuArchiveItemUpdate* insertItem(ZuArchiveItemUpdate* item, unsigned int flags);
    // May answer an entry that was there and took over the new one's item.
    ArchiveFolderItem* insertFolder(ArchiveFolderItem* entry, unsigned int flags);
    void removeItem(ZuArchiveItem* item);
    void removeFolder(ZuArchiveFolderItem* entry);
    // Virtual folders only.
    void removeEmptyFolders();
    void removeAll();

    bool hasChildFolder() { return folders_.size() != 0; }
    // Whether anything was added, changed, renamed or marked deleted.
    bool isDirty();

    // One name in this folder.
    ZuArchiveItem* findItemType(wchar_t const* name, unsigned int flags);
    ZuArchiveItem* findItemType(ZuArchiveItem* item, unsigned int flags);

    // The folder that holds the path's last component, which goes into name; null when a folder on the way is missing
    // and create is false. trimFlags gets the ZuTrimmed bits.
    ArchiveFolder* parsePath(ZuString& name, wchar_t const* path, bool create, unsigned int* trimFlags, bool noLinks);
    // Takes the path as it stands; name points into it.
    ArchiveFolder* parsePath(wchar_t const* path, bool create, wchar_t const*& name, unsigned int& length,
                             bool noLinks);
    // Normalises the path and answers the folder from which it counts.
    ArchiveFolder* trimPath(ZuString& out, wchar_t const* path, unsigned int* trimFlags);

    // How many folders had to be made on the way to items that were added here.
    unsigned int getImpliedFolders() const { return impliedFolders_; }

    enum Flag : unsigned char { caseSensitive = 0x1, hasLinks = 0x2 };
    unsigned char getFolderFlags() const { return folderFlags_; }
    void setFolderFlags(unsigned char flags) { folderFlags_ = flags; }

    // How the folder looks from outside: the entry or archive that it is a part of, and that its children have as their
    // parent.
    void setOwner(ZuArchiveFolder* owner);
    ZuArchiveFolder* getOwner() const { return owner_; }
    // Null at the top.
    ArchiveFolder* getFolderAbove() const;

private:
    bool isCaseSensitive() const { return (folderFlags_ & caseSensitive) != 0; }
    ZuArchiveItem* findLinkedFolder(wchar_t const* name);
    // Puts the item in under its present name; null when the name is taken.
    ZuArchiveItem* insertUnderName(ZuArchiveItemUpdate* item, ArchiveFolderItem* entry, unsigned int flags);
    ZuArchiveItem* insertNumbered(ZuArchiveItemUpdate* item, ArchiveFolderItem* entry, unsigned int flags);

    NameOrder<ZuArchiveItemUpdate> items_;
    NameOrder<ArchiveFolderItem> folders_;
    ZuArchiveFolder* owner_ = nullptr;
    // How many folders are around it.
    unsigned int depth_ = 0;
    unsigned int impliedFolders_ = 0;
    // The last name that was made for each one that was taken: an archive may have the same name many thousand times.
    std::unique_ptr<std::map<std::wstring, std::wstring>> numbered_;
    unsigned char folderFlags_ = caseSensitive;
};
