// What the readers of packed files have in common: they list one item, and a pass meets no other.

#pragma once

#include "archive/extract_archive.h"
#include "archive/tree/base_archive_item.h"

class SingleItemReader : public ExtractArchive {
public:
    SingleItemReader() { archiveFlags_ |= ZuArchiveFlag::singleItem; }

    bool loadDirectory(ZuArchiveContext* context) override;
    ZuPtr<ZuStream> extractStream(ZuArchiveContext* context, ZuArchiveItem* item, unsigned int flags) override;
    unsigned int extractArchive(ZuArchiveContext* context, ZuExtractCallback* callback, void* userData,
                                unsigned int flags) override;

protected:
    virtual ZuPtr<BaseArchiveItem> newItem() = 0;
    // Fills the item from the start of the archive, and leaves a stream that can't seek at the item's data. Answers a
    // status other than 0 when the archive isn't of the format.
    virtual unsigned int readItem(ZuStream* archive, BaseArchiveItem& item) = 0;
    virtual ZuPtr<ZuStream> newDecoder(ZuStream* stored) = 0;
};
