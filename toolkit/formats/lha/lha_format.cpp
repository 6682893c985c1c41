/*
 * Enters LHA into the table of archive formats during static initialization, with its reader and
 * the opener for several volumes.
 */
#include "archive/factory/format_table.h"
#include "formats/lha/lha_extract_archive.h"
#include "formats/volumes/arj_lha_volumes.h"

namespace {

bool const registered = registerArchiveFormat({
    .types = {ZU_ARCHIVE_LHA},
    .createReader = [](ZU_ARCHIVE_TYPE) -> ZuPtr<ExtractArchive> { return LhaExtractArchive::create(); },
    .openSegments = openVolumes<LhaMultiStream>,
});

} // namespace
