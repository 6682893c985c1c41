// The one file that a message holds.

#pragma once

#include "archive/tree/base_archive_item.h"

class PGPArchiveItem : public BaseArchiveItem {
public:
    // The flag of an item that was stored as text.
    static constexpr unsigned int text = 0x800;

    static ZuPtr<PGPArchiveItem> create() { return makeObject<PGPArchiveItem>(); }

    void* getInterface(unsigned int id) override;
    // The item knows all that others do, but its size only once somebody has found it out.
    unsigned int getUsageMask() override { return usageMask_; }
    void setSize(unsigned long long size) override;

private:
    unsigned int usageMask_ = BaseArchiveItem::getUsageMask() & ~ZuStatField::size;
};

// Names the item after the stream that holds the message, without the ending of encrypted files.
void SetPGPItemData(ZuStream* stream, ZuArchiveItemUpdate* item);
