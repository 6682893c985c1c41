// A caller's selection of items and folders, from one tree or several. A depth says how many levels below a selected
// folder belong to it.

#pragma once

#include <Brimcore/archive/items/archive_folder.h>

struct _ZU_ARCHIVE_ITEM_SET_SUM {
    unsigned int itemCount;
    unsigned int folderCount;
    unsigned long long size;
    unsigned long long compressSize;
    unsigned int anyAttributes;
    unsigned int allAttributes;
};

// 0 goes on (and enters a folder), 4 ends the walk, any other answer goes on without entering the folder.
typedef unsigned int ZuItemCallback(ZuArchiveContext* context, ZuArchiveItem* item, void* data);

class BRIMCORE_API ZuArchiveItemSet : public ZuItemCollection {
public:
    virtual void addItem(ZuArchiveItem* item) = 0;
    // The top of an archive adds what lies directly in it.
    virtual void addFolder(ZuArchiveFolder* folder) = 0;
    virtual bool inSet(ZuArchiveItem* item, unsigned int depth) = 0;
    virtual void clear() = 0;
    virtual unsigned int getSummary(_ZU_ARCHIVE_ITEM_SET_SUM* summary, unsigned int kinds, unsigned int exclude,
                                    unsigned int depth) = 0;
    virtual unsigned int forEach(ZuArchiveContext* context, ZuItemCallback* callback, void* data, unsigned int kinds,
                                 unsigned int exclude, unsigned int depth) = 0;

protected:
    ~ZuArchiveItemSet() = default;
};

BRIMCORE_FUNCTION ZuPtr<ZuArchiveItemSet> zuCreateArchiveItemSet();
