#include "zip/writer/zip_create_archive.h"

void ZipCreateArchive::setupHash(ZuStream* stream, ZuItemOptions* options, ZipCreateItemData& data)
{
    constexpr unsigned short signItem = 0x02;

    if ((options->getAuthMethod() & signItem) && options->getSignatureCount() != 0)
        throw ZuException(ZuStatus::notImplemented);
    data.hashStream = HashStream::create(session_, stream, ZU_HASH_CRC32);
    data.hashStream->setContentType(options->getContentType());
}

void ZipCreateArchive::saveHash(ZipCreateItemData& data)
{
    data.item->setCheckSum(data.hashStream->getCheckSum(ZU_HASH_CRC32));
    data.item->setContentType(data.hashStream->getContentType());
    data.hashStream = nullptr;
}
