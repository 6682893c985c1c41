// The application's word on single files: whether they are added or extracted, and what happens to a file in the way.

#pragma once

#include <Brimcore/foundation/item_stat.h>
#include <Brimcore/foundation/object.h>

class BRIMCORE_API ZuItemFilterListener : public ZuObject {
public:
    void* getInterface(unsigned int id) override { return partOf<ZuItemFilterListener>(this, id); }

    enum Direction : unsigned int { adding = 0, extracting = 1 };
    // Any answer but these skips the item.
    enum Answer : unsigned int { accept = 0, cancel = 4, numberedName = 17 };

    virtual unsigned int filterItem(ZuArchiveRootFolder* archive, wchar_t const* path, ZuStat& stat,
                                    unsigned int direction) = 0;
    // accept replaces what is there, or writes to newName when that is set; numberedName takes the next free name.
    virtual unsigned int resolveConflict(ZuArchiveRootFolder* archive, wchar_t const* path, ZuStat const& existing,
                                         ZuStat const& incoming, unsigned int direction, ZuString& newName) = 0;

protected:
    ~ZuItemFilterListener() = default;
};

class BRIMCORE_API ZuItemFilterListener2 : public ZuItemFilterListener {
public:
    void* getInterface(unsigned int id) override
    {
        return partOf<ZuItemFilterListener2, ZuItemFilterListener>(this, id);
    }

    // Asked in place of filterItem; may change the path to write to.
    virtual unsigned int filterItemPath(ZuArchiveRootFolder* archive, ZuString& path, ZuStat& stat,
                                        unsigned int direction) = 0;

protected:
    ~ZuItemFilterListener2() = default;
};
