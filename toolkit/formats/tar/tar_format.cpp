/*
 * Enters the TAR types in the format table, with one writer class and one reader class for all
 * four.
 */
#include "archive/factory/format_table.h"
#include "formats/tar/tar_create_archive.h"
#include "formats/tar/tar_extract_archive.h"

namespace {

// Initializing this constant does the registering, so its value needn't be read.
bool const registered = registerArchiveFormat({
    .types = {ZU_ARCHIVE_TAR, ZU_ARCHIVE_TAR_5, ZU_ARCHIVE_TAR_6, ZU_ARCHIVE_TAR_7},
    .createWriter = [](ZU_ARCHIVE_TYPE type) -> ZuPtr<CreateArchive> { return TarCreateArchive::create(type); },
    .createReader = [](ZU_ARCHIVE_TYPE) -> ZuPtr<ExtractArchive> { return TarExtractArchive::create(); },
    .extensionInWrapper = L".tar",
});

} // namespace
