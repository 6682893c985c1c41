#include "archive/factory/format_table.h"
#include "formats/seven_zip/seven_zip_extract_archive.h"

namespace {

bool const registered = registerArchiveFormat({
    .types = {ZU_ARCHIVE_7Z, ZU_ARCHIVE_HFS, ZU_ARCHIVE_ISO, ZU_ARCHIVE_UDF},
    .createReader = [](ZU_ARCHIVE_TYPE type) -> ZuPtr<ExtractArchive> { return SevenZipExtractArchive::create(type); },
});

} // namespace
