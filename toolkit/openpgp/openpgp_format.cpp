#include "archive/factory/format_table.h"
#include "openpgp/reader/message_reader.h"
#include "openpgp/writer/message_writer.h"

namespace {

ZuPtr<CreateArchive> createWriter(ZU_ARCHIVE_TYPE, unsigned int)
{
    return PGPCreateArchive::create();
}

ZuPtr<ExtractArchive> createReader(ZU_ARCHIVE_TYPE)
{
    return PGPExtractArchive::create();
}

bool const registered = registerArchiveFormat({
    // The reader finds out by itself whether a message holds a TAR archive.
    .types = {ZU_ARCHIVE_OPENPGP, ZU_ARCHIVE_TAR_OPENPGP},
    .createWriter = createWriter,
    .createReader = createReader,
});

} // namespace
