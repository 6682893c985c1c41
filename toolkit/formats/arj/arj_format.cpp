/*
 * Puts the ARJ reader into the table of archive formats at program start, with a way to open
 * multi-volume archives.
 */
#include "archive/factory/format_table.h"
#include "formats/arj/arj_extract_archive.h"
#include "formats/volumes/arj_lha_volumes.h"

namespace {

bool const registered = registerArchiveFormat({
    .types = {ZU_ARCHIVE_ARJ},
    .createReader = [](ZU_ARCHIVE_TYPE) -> ZuPtr<ExtractArchive> { return ArjExtractArchive::create(); },
    .openSegments = openVolumes<ArjMultiStream>,
});

} // namespace
