// Walks over the alternate streams of an item.

#pragma once

#include "zip/item/zip_archive_item.h"

class ZipAltStreamIterator : public ZuCounted<ZuIterator> {
public:
    explicit ZipAltStreamIterator(ZipArchiveItem* item) : item_(item) {}

    void* getInterface(unsigned int id) override { return partOf<ZuIterator>(this, id); }

    void reset() override { next_ = 0; }
    bool hasNext() override { return item_->getAltStream(next_); }
    ZuArchiveItem* next() override { return hasNext() ? item_->getAltStream(next_++) : nullptr; }

private:
    ZuPtr<ZipArchiveItem> item_;
    std::size_t next_ = 0;
};
