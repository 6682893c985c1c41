/*
 * Registers one reader for 7z, HFS, ISO and UDF while statics are initialized; only 7z gets a
 * function to open volumes.
 */
#include "archive/factory/format_table.h"
#include "formats/seven_zip/seven_zip_extract_archive.h"
#include "formats/volumes/seven_zip_volumes.h"

namespace {

ZuPtr<ExtractArchive> newReader(ZU_ARCHIVE_TYPE type)
{
    return SevenZipExtractArchive::create(type);
}

// The second registration runs only when the first returned true.
bool const registered =
    registerArchiveFormat({
        .types = {ZU_ARCHIVE_7Z},
        .createReader = newReader,
        .openSegments = openSevenZipVolumes,
    }) &&
    registerArchiveFormat({.types = {ZU_ARCHIVE_HFS, ZU_ARCHIVE_ISO, ZU_ARCHIVE_UDF}, .createReader = newReader});

} // namespace
