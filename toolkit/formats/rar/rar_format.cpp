/*
 * Enters the RAR reader into the table of formats while the program's static objects are being
 * initialised.
 */
#include "archive/factory/format_table.h"
#include "formats/rar/rar_extract_archive.h"

namespace {

bool const registered = registerArchiveFormat({
    .types = {ZU_ARCHIVE_RAR},
    .createReader = [](ZU_ARCHIVE_TYPE) -> ZuPtr<ExtractArchive> { return RarExtractArchive::create(); },
    .readsFileByName = true,
});

} // namespace
