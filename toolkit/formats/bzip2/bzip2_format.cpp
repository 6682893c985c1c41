/*
 * Registers bzip2 for reading and writing, with one item at most. unwrap gives the decoder alone,
 * without an archive around it, for a stream that is merely to be unpacked.
 */
#include "archive/factory/format_table.h"
#include "codecs/bzip2/bzip2_extract_stream.h"
#include "formats/bzip2/bzip2_create_archive.h"
#include "formats/bzip2/bzip2_extract_archive.h"

namespace {

bool const registered = registerArchiveFormat({
    .types = {ZU_ARCHIVE_BZIP2},
    .createWriter = [](ZU_ARCHIVE_TYPE) -> ZuPtr<CreateArchive> { return BZip2CreateArchive::create(); },
    .createReader = [](ZU_ARCHIVE_TYPE) -> ZuPtr<ExtractArchive> { return BZip2ExtractArchive::create(); },
    .unwrap = [](ZuSession*, ZuStream* stream) -> ZuPtr<ZuStream> { return BZip2ExtractStream::create(stream, 0); },
    .mostItems = 1,
    .usualMethod = ZU_METHOD_BZIP2,
});

} // namespace
