/*
 * Opens a gzip file as a single item. readItem takes name and properties from the first header,
 * newDecoder gives a stream over the data, and extractVerify reports the result of the checksum
 * test once the data are through.
 */
#include "formats/gzip/gzip_extract_archive.h"

#include "formats/gzip/gzip_archive_item.h"
#include "formats/gzip/gzip_content_stream.h"

#include <Brimcore/foundation/file_names.h>

void* GZipExtractArchive::getInterface(unsigned int id)
{
    void* const part = partOf<GZipExtractArchive>(this, id);
    return part ? part : ExtractArchive::getInterface(id);
}

bool GZipExtractArchive::loadDirectory(ZuArchiveContext* context)
{
    bool const isGZip = SingleItemReader::loadDirectory(context);
    // Replaces the status left by the base class, so an unknown method, too, shows as a damaged
    // header.
    loadStatus_ = isGZip ? 0 : GZipStatus::damagedHeader;
    return isGZip;
}

ZuPtr<BaseArchiveItem> GZipExtractArchive::newItem()
{
    return GZipArchiveItem::create();
}

unsigned int GZipExtractArchive::readItem(ZuStream* archive, BaseArchiveItem& item)
{
    unsigned int const status = interfaceOf<GZipArchiveItem>(&item)->readHeader(archive, 0, true);
    if (status == 0) {
        ZuString name;
        // The header's name may hold a path or characters that the local system doesn't take.
        zuFileNameTrimName(name, item.getName(), ZU_OS_LOCAL, ZuTrim::relative | ZuTrim::replaceInvalid);
        item.setName(name);
    }
    return status;
}

ZuPtr<ZuStream> GZipExtractArchive::newDecoder(ZuStream* stored)
{
    // A wrong checksum is kept and not thrown, so that extractVerify can report it.
    return GZipContentStream::create(stored, GZipContentStream::Damage::kept);
}

unsigned long long GZipExtractArchive::extractVerify(ZuArchiveContext* context, ZuArchiveItem* item, ZuStream* source,
                                                     ZuStream* target)
{
    unsigned long long const written = ExtractArchive::extractVerify(context, item, source, target);
    // Only after extraction, as a member is checked when its end is reached. Other kinds of source
    // give null and no report.
    auto* const content = dynamic_cast<GZipContentStream*>(interfaceOf<CompressStream>(source));
    if (ArchiveContext* const own = content ? ownContext(context) : nullptr)
        own->notifyProgressResult(this, item, ZU_PROGRESS_CHECK_SUM, nullptr, content->getCheckResult());
    return written;
}
