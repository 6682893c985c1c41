// Shows a file that was sent as text, between a begin line with its name and an end line, as an archive of one item.

#pragma once

#include "formats/packed_file.h"
#include "formats/single_item_reader.h"
#include "foundation/text_streams/decode_stream.h"

#include <optional>

class UUArchiveItem : public UnsizedItem {
public:
    static ZuPtr<UUArchiveItem> create() { return makeObject<UUArchiveItem>(); }
    UUArchiveItem() { setFlags(0, ZuItemFlag::compressed); }
};

class UUDecodeArchive : public SingleItemReader {
public:
    // UU or XX. A begin line can say that it is Base64.
    static ZuPtr<UUDecodeArchive> create(ZU_ENCODE_TYPE type);
    explicit UUDecodeArchive(ZU_ENCODE_TYPE type) : type_(type) {}

    void* getInterface(unsigned int id) override;
    ZU_ARCHIVE_TYPE getArchiveType() override;
    // Also decodes the text once: nothing else tells the size.
    bool loadDirectory(ZuArchiveContext* context) override;
    unsigned long long extractVerify(ZuArchiveContext* context, ZuArchiveItem* item, ZuStream* source,
                                     ZuStream* target) override;

private:
    ZuPtr<BaseArchiveItem> newItem() override { return UUArchiveItem::create(); }
    unsigned int readItem(ZuStream* archive, BaseArchiveItem& item) override;
    ZuPtr<ZuStream> newDecoder(ZuStream* stored) override;

    // Goes up to the line behind the begin line; false when there is none.
    bool readHeader(LineStream& lines, ZuStat& stat);
    void measure(LineStream& lines, BaseArchiveItem& item);
    bool hasAnotherFile(LineStream& lines);
    bool isSequential() const { return archiveFlags_ & ZuArchiveFlag::sequential; }

    ZU_ENCODE_TYPE type_;
    // Both stay where the stream can't be gone back in, because they hold what was read ahead.
    ZuPtr<LineStream> lines_;
    ZuPtr<DecodeStream> decoder_;
    // Set while the archive is loaded, which finds out the size: listeners hear how far that has come.
    ArchiveContext* loadContext_ = nullptr;
    std::optional<unsigned long long> size_;
    bool isWhole_ = true;
};
