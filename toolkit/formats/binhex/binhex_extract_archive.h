// Shows a BinHex file as an archive of one item: the data fork of the file in it.

#pragma once

#include "formats/binhex/binhex_decode_stream.h"
#include "formats/single_item_reader.h"
#include "foundation/text_streams/line_stream.h"

class BinHexExtractArchive : public SingleItemReader {
public:
    static ZuPtr<BinHexExtractArchive> create() { return makeObject<BinHexExtractArchive>(); }

    ZU_ARCHIVE_TYPE getArchiveType() override { return ZU_ARCHIVE_BINHEX; }
    ZuPtr<ZuStream> extractStream(ZuArchiveContext* context, ZuArchiveItem* item, unsigned int flags) override;
    unsigned long long extractVerify(ZuArchiveContext* context, ZuArchiveItem* item, ZuStream* source,
                                     ZuStream* target) override;

private:
    ZuPtr<BaseArchiveItem> newItem() override { return makeObject<BaseArchiveItem>(); }
    unsigned int readItem(ZuStream* archive, BaseArchiveItem& item) override;
    ZuPtr<ZuStream> newDecoder(ZuStream* stored) override;

    // Goes up to the colon in front of the data.
    static bool locateHeader(LineStream& lines);
    bool readHeader(BinHexDecodeStream& data, BaseArchiveItem& item);

    unsigned int headerSize_ = 0;
    unsigned int dataSize_ = 0;
    // Stands behind the header, for a stream that can't be gone back in.
    ZuPtr<BinHexDecodeStream> passed_;
};
