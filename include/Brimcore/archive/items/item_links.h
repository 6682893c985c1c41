// Links between the entries of an archive.

#pragma once

#include <Brimcore/archive/items/archive_folder.h>

enum ZU_LINK_KIND : unsigned int { ZU_LINK_NONE = 0, ZU_LINK_SYMBOLIC = 1, ZU_LINK_HARD = 2 };

class BRIMCORE_API ZuSHLink : public ZuObject {
public:
    virtual unsigned int isLink() = 0;
    // A symbolic link's path counts from its folder, a hard link's from the top of the archive.
    virtual unsigned int getLinkInfo(ZuString& target) = 0;
    // Null when the chain breaks, goes in circles or, without allowContaining, ends inside the link itself.
    virtual ZuArchiveItem* getLinkedItem(unsigned int allowContaining) = 0;

protected:
    ~ZuSHLink() = default;
};
