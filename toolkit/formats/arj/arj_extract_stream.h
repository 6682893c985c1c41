// Extracts the data of one ARJ entry from the archive, through all volumes that hold some.

#pragma once

#include "codecs/whole_extract_stream.h"

#include <Brimcore/archive/items/archive_item.h>

class ArjExtractStream final : public WholeExtractStream {
public:
    // The item must outlive the stream.
    static ZuPtr<ArjExtractStream> create(ZuStream* in, ZuArchiveItem* item);
    explicit ArjExtractStream(ZuArchiveItem* item) : item_(item) {}

    void* getInterface(unsigned int id) override;
    ZU_COMPRESS_METHOD getCompressMethodID() override { return item_->getCompressMethodID(); }

    // 1002 when the data didn't match their checksum.
    unsigned int getStatus() const { return status_; }

private:
    unsigned int extractAll() override;

    ZuArchiveItem* const item_;
    unsigned int status_ = 0;
};
