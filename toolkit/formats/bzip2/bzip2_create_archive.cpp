/*
 * Supplies the parts that PackedFileWriter needs to write a bzip2 file: an item, a compressing
 * stream that writes to stream_ at the wanted level, and a reader for the same format.
 */
#include "formats/bzip2/bzip2_create_archive.h"

#include "codecs/bzip2/bzip2_compress_stream.h"
#include "formats/bzip2/bzip2_extract_archive.h"

void* BZip2CreateArchive::getInterface(unsigned int id)
{
    void* const part = partOf<BZip2CreateArchive>(this, id);
    return part ? part : CreateArchive::getInterface(id);
}

ZuPtr<BaseArchiveItem> BZip2CreateArchive::newItem()
{
    return BZip2ArchiveItem::create();
}

ZuPtr<ZuCompressStream> BZip2CreateArchive::newEncoder(unsigned short level)
{
    constexpr unsigned int bufferSize = 32768;
    return BZip2CompressStream::create(stream_, level, bufferSize);
}

ZuPtr<ExtractArchive> BZip2CreateArchive::newReader()
{
    return BZip2ExtractArchive::create();
}
