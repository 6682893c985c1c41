#include "archive/factory/format_table.h"
#include "zip/reader/zip_extract_archive.h"
#include "zip/writer/zip_create_archive.h"

namespace {

bool const registered = registerArchiveFormat({
    .types = {ZU_ARCHIVE_ZIP},
    .createWriter = [](ZU_ARCHIVE_TYPE, unsigned int) -> ZuPtr<CreateArchive> { return ZipCreateArchive::create(); },
    .createReader = [](ZU_ARCHIVE_TYPE) -> ZuPtr<ExtractArchive> { return ZipExtractArchive::create(); },
});

} // namespace
