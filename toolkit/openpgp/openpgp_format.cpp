#include "archive/factory/format_table.h"
#include "openpgp/reader/message_reader.h"
#include "openpgp/writer/message_writer.h"

namespace {

ZuPtr<CreateArchive> createWriter(ZU_ARCHIVE_TYPE)
{
    return PGPCreateArchive::create();
}

ZuPtr<ExtractArchive> createReader(ZU_ARCHIVE_TYPE)
{
    return PGPExtractArchive::create();
}

bool const registered = registerArchiveFormat({
    .types = {ZU_ARCHIVE_OPENPGP},
    .createWriter = createWriter,
    .createReader = createReader,
    .typeForSeveral = ZU_ARCHIVE_TAR_OPENPGP,
    .encryption = ArchiveEncryption::everything,
    .checkedAtEnd = true,
});

// The reader finds out by itself whether a message holds a TAR archive.
bool const tarRegistered = registerArchiveFormat({
    .types = {ZU_ARCHIVE_TAR_OPENPGP},
    .createReader = createReader,
    .checkedAtEnd = true,
});

} // namespace
