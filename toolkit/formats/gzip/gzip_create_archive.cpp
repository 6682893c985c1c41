/*
 * Supplies the gzip parts of writing a packed file: the item, the deflate encoder and what stands
 * around the data. The item carries the state between the steps: writeHead notes the data's start
 * in it, and setCheckSum has to come before writeTail, which writes the item's checksum and size.
 */
#include "formats/gzip/gzip_create_archive.h"

#include "codecs/deflate/deflate_compress_stream.h"
#include "formats/gzip/gzip_extract_archive.h"

void* GZipCreateArchive::getInterface(unsigned int id)
{
    void* const part = partOf<GZipCreateArchive>(this, id);
    return part ? part : CreateArchive::getInterface(id);
}

ZuPtr<BaseArchiveItem> GZipCreateArchive::newItem()
{
    return GZipArchiveItem::create();
}

ZuPtr<ZuCompressStream> GZipCreateArchive::newEncoder(unsigned short level)
{
    return DeflateCompressStream::create(stream_, ZU_METHOD_DEFLATE, level);
}

ZuPtr<ExtractArchive> GZipCreateArchive::newReader()
{
    return GZipExtractArchive::create();
}

void GZipCreateArchive::writeHead(BaseArchiveItem& item)
{
    interfaceOf<GZipArchiveItem>(&item)->writeHeader(stream_, 0);
}

void GZipCreateArchive::writeTail(BaseArchiveItem& item)
{
    interfaceOf<GZipArchiveItem>(&item)->writeTrailer(stream_);
}

void GZipCreateArchive::setCheckSum(BaseArchiveItem& item, unsigned int checkSum)
{
    interfaceOf<GZipArchiveItem>(&item)->setCheckSum(checkSum);
}
