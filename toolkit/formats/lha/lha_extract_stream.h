// Extracts the data of one LHA entry.

#pragma once

#include "codecs/whole_extract_stream.h"
#include "formats/lha/lha_archive_item.h"

class LhaExtractStream final : public WholeExtractStream {
public:
    static constexpr unsigned int unknownMethod = 1277;

    // The item must outlive the stream.
    static ZuPtr<LhaExtractStream> create(ZuStream* in, LhaArchiveItem* item);
    explicit LhaExtractStream(LhaArchiveItem* item) : item_(item) {}

    ZU_COMPRESS_METHOD getCompressMethodID() override { return item_->getCompressMethodID(); }

private:
    unsigned int extractAll() override;

    LhaArchiveItem* const item_;
};
