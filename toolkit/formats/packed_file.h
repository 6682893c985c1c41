// A packed file is an archive that holds a single other one and often doesn't say more of it than its own name does.

#pragma once

#include "archive/tree/base_archive_item.h"

#include <Brimcore/foundation/stream.h>

#include <span>
#include <string_view>

// In lower case, without the dot.
struct PackedExtensions {
    std::span<std::wstring_view const> plain;
    // Short for ".tar" and a plain one.
    std::span<std::wstring_view const> tar = {};
};

// What the file of the archive tells of the file in it; the size is that of the archive.
ZuStat describePackedFile(ZuStream* archive, PackedExtensions const& extensions);

// "notes.txt.gz" holds "notes.txt".
ZuString packedFileName(std::wstring_view archivePath, PackedExtensions const& extensions);

// For formats that tell nothing themselves.
void setPackedFileData(ZuStream* archive, ZuArchiveItemUpdate* item, PackedExtensions const& extensions);

// An item whose size nobody knows before it was extracted.
class UnsizedItem : public BaseArchiveItem {
public:
    UnsizedItem() { setFlags(ZuItemFlag::compressed, 0); }

    unsigned int getUsageMask() override { return usageMask_; }
    void setSize(unsigned long long size) override;

private:
    unsigned int usageMask_ = BaseArchiveItem::getUsageMask() & ~ZuStatField::size;
};
