/*
 * Enters gzip in the table of formats while static objects are set up. Besides reader and writer
 * it offers unwrap, which gives the unpacked data as a stream.
 */
#include "archive/factory/format_table.h"
#include "formats/gzip/gzip_content_stream.h"
#include "formats/gzip/gzip_create_archive.h"
#include "formats/gzip/gzip_extract_archive.h"

namespace {

ZuPtr<ZuStream> unwrap(ZuSession*, ZuStream* stream)
{
    if (GZipArchiveItem::create()->readHeader(stream, 0, false) != 0)
        return {};
    // readHeader has left the stream at the data, as create needs it. A wrong checksum throws
    // here, at the end of the data.
    return GZipContentStream::create(stream, GZipContentStream::Damage::thrown);
}

bool const registered = registerArchiveFormat({
    .types = {ZU_ARCHIVE_GZIP},
    .createWriter = [](ZU_ARCHIVE_TYPE) -> ZuPtr<CreateArchive> { return GZipCreateArchive::create(); },
    .createReader = [](ZU_ARCHIVE_TYPE) -> ZuPtr<ExtractArchive> { return GZipExtractArchive::create(); },
    .unwrap = unwrap,
    .mostItems = 1,
    .usualMethod = ZU_METHOD_DEFLATE,
});

} // namespace
