#include "archive/factory/format_table.h"
#include "formats/arj/arj_extract_archive.h"

namespace {

bool const registered = registerArchiveFormat({
    .types = {ZU_ARCHIVE_ARJ},
    .createReader = [](ZU_ARCHIVE_TYPE) -> ZuPtr<ExtractArchive> { return ArjExtractArchive::create(); },
});

} // namespace
