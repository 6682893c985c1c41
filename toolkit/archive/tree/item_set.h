/*
 * Declares a reference-counted collection that takes in archive items and folders one at a time
 * and offers them as a group: by iterator, index or name, as a summary or through a callback. Two
 * vectors of counted pointers hold the members, so an entry stays alive at least as long as it is
 * in one of them.
 */
#pragma once

#include <Brimcore/archive/items/item_set.h>

#include <vector>

// Keeps the order in which its members came, and each as often as it was added.
class ArchiveItemSet : public ZuCounted<ZuArchiveItemSet> {
public:
    static ZuPtr<ArchiveItemSet> create() { return makeObject<ArchiveItemSet>(); }

    void* getInterface(unsigned int id) override;

    ZuPtr<ZuIterator> itemIterator(unsigned int flags, bool recurse, ZU_ITEM_SORT sort, unsigned int exclude) override;
    unsigned int itemCount(unsigned int flags, bool recurse) override;
    ZuArchiveItem* getItem(unsigned int index, unsigned int flags) override;
    ZuArchiveItem* findItem(wchar_t const* name, unsigned int flags) override;

    void addItem(ZuArchiveItem* item) override;
    void addFolder(ZuArchiveFolder* folder) override;
    bool inSet(ZuArchiveItem* item, unsigned int depth) override;
    void clear() override;
    unsigned int getSummary(_ZU_ARCHIVE_ITEM_SET_SUM* summary, unsigned int kinds, unsigned int exclude,
                            unsigned int depth) override;
    unsigned int forEach(ZuArchiveContext* context, ZuItemCallback* callback, void* data, unsigned int kinds,
                         unsigned int exclude, unsigned int depth) override;

private:
    // A vector has no index by name, so a search has to walk through it.
    std::vector<ZuPtr<ZuArchiveItem>> items_;
    std::vector<ZuPtr<ZuArchiveItem>> folders_;
};
