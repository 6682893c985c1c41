/*
 * Registers the reader for files packed by compress and supplies what SingleItemReader leaves to
 * it: an item, the item's data and a decoder. The decoder is a chain, in which the LZW stream
 * reads from a buffer and the buffer from the stored file.
 */
#include "formats/unix_compress/compress_lzw_extract_archive.h"

#include "archive/factory/format_table.h"
#include "codecs/lzw/compress_lzw_extract_stream.h"

namespace {

constexpr std::wstring_view extensions[] = {L"z"};

// A variable only so that the registration runs while static objects are set up, without anybody
// calling it.
bool const registered = registerArchiveFormat({
    .types = {ZU_ARCHIVE_COMPRESS},
    .createReader = [](ZU_ARCHIVE_TYPE) -> ZuPtr<ExtractArchive> { return CompressLZWExtractArchive::create(); },
    .mostItems = 1,
});

// Two more formats of one packed file have their numbers, but no reader yet.
bool const othersRegistered = registerArchiveFormat(
    {.types = {static_cast<ZU_ARCHIVE_TYPE>(18), static_cast<ZU_ARCHIVE_TYPE>(20)}, .mostItems = 1});

} // namespace

ZU_COMPRESS_METHOD CompressLZWArchiveItem::getCompressMethodID()
{
    return ZU_METHOD_COMPRESS;
}

// The result points into out, so it holds only until out changes or goes away.
wchar_t const* CompressLZWArchiveItem::getCompressMethodName(ZuString& out, unsigned int)
{
    out = L"compress";
    return out;
}

void getCompressItemData(ZuStream* archive, CompressLZWArchiveItem* item)
{
    setPackedFileData(archive, item, {extensions});
}

void* CompressLZWExtractArchive::getInterface(unsigned int id)
{
    void* const part = partOf<CompressLZWExtractArchive>(this, id);
    return part ? part : ExtractArchive::getInterface(id);
}

ZuPtr<BaseArchiveItem> CompressLZWExtractArchive::newItem()
{
    return makeObject<CompressLZWArchiveItem>();
}

unsigned int CompressLZWExtractArchive::readItem(ZuStream* archive, BaseArchiveItem& item)
{
    // The cast is right only for items that come from newItem, which makes no other type.
    getCompressItemData(archive, &static_cast<CompressLZWArchiveItem&>(item));
    return 0;
}

// The decoder asks for a few bytes at a time.
ZuPtr<ZuStream> CompressLZWExtractArchive::newDecoder(ZuStream* stored)
{
    constexpr unsigned int bufferSize = 4096;
    return CompressLZWExtractStream::create(zuCreateBufferedStream(stored, bufferSize));
}
