/*
 * Registers a reader for BinHex archives, which hold one item at most, and no writer.
 */
#include "archive/factory/format_table.h"
#include "formats/binhex/binhex_extract_archive.h"

namespace {

bool const registered = registerArchiveFormat({
    .types = {ZU_ARCHIVE_BINHEX},
    .createReader = [](ZU_ARCHIVE_TYPE) -> ZuPtr<ExtractArchive> { return BinHexExtractArchive::create(); },
    .mostItems = 1,
});

} // namespace
