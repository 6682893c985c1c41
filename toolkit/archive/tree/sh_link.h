// Follows links from one item of an archive to another.

#pragma once

#include <Brimcore/archive/items/item_links.h>

// How many links one search has followed.
struct Links {
    unsigned int count = 0;
};

// The base of items that can be links.
class SHLink : public ZuSHLink {
public:
    static ZuArchiveItem* findLinkedItem(ZuArchiveItem* item);
    // Null stands for the top of the archive, which holds everything.
    static bool isParent(ZuArchiveItem* container, ZuArchiveItem* item);

protected:
    ~SHLink() = default;
};

// The item at the end of the chain; null when it breaks or is too long.
ZuArchiveItem* zuFindLinkedItem(Links& links, ZuArchiveItem* item);
ZuArchiveItem* zuFindLinkedItem(Links& links, ZuArchiveFolder* base, wchar_t const* path);

// A ZU_LINK_KIND.
unsigned int linkKindOf(ZuArchiveItem* item);
// The file that a hard link names, also by way of further ones. A symbolic link counts as a file of its own.
ZuArchiveItem* zuFindHardLinkedFile(ZuArchiveItem* link);
