// The walks behind itemIterator. Both leave their collection to others: it must outlive them.

#pragma once

#include <Brimcore/archive/items/archive_folder.h>

#include <vector>

// Follows the collection as it is at each step; a folder comes before its contents.
class ArchiveIterator : public ZuCounted<ZuIterator> {
public:
    static ZuPtr<ArchiveIterator> create(ZuItemCollection* collection, unsigned int flags, bool recurse,
                                         unsigned int exclude);
    ArchiveIterator(ZuItemCollection* collection, unsigned int flags, bool recurse, unsigned int exclude);

    void* getInterface(unsigned int id) override;
    void reset() override;
    bool hasNext() override;
    ZuArchiveItem* next() override;

private:
    ZuArchiveItem* fetch();
    bool wants(unsigned int itemFlags) const;
    ZuPtr<ZuIterator> iterate(ZuItemCollection* below) const;

    ZuItemCollection* collection_;
    ZuPtr<ZuIterator> inner_;
    // The contents of the folder that was given last; they come when inner_ is through.
    ZuPtr<ZuIterator> contents_;
    ZuArchiveItem* pending_ = nullptr;
    unsigned int kinds_;
    bool recurse_;
    unsigned int index_ = 0;
    unsigned int required_;
    unsigned int exclude_;
};

// What the collection held when it was created, sorted.
class ArchiveSortIterator : public ZuCounted<ZuIterator> {
public:
    static ZuPtr<ArchiveSortIterator> create(ZuItemCollection* collection, unsigned int flags, bool recurse,
                                             ZU_ITEM_SORT sort, unsigned int exclude);

    void* getInterface(unsigned int id) override;
    void reset() override { index_ = 0; }
    bool hasNext() override { return index_ < items_.size(); }
    ZuArchiveItem* next() override { return hasNext() ? items_[index_++] : nullptr; }

private:
    std::vector<ZuArchiveItem*> items_;
    std::size_t index_ = 0;
};

// Sorted when sort asks for an order.
ZuPtr<ZuIterator> createItemIterator(ZuItemCollection* collection, unsigned int flags, bool recurse, ZU_ITEM_SORT sort,
                                     unsigned int exclude);

// Sorts by a value of ZU_ITEM_SORT without its modifier for reverse order; an order that doesn't exist changes nothing.
void sortItems(std::vector<ZuArchiveItem*>& items, unsigned int order);
