/*
 * Registers one reader and one writer for both UU and XX text. They are handed the archive type,
 * and encodingOf turns it into the encoding they work with.
 */
#include "archive/factory/format_table.h"
#include "formats/encoded_text/uu_decode_archive.h"
#include "formats/encoded_text/uu_encode_archive.h"

namespace {

// Whatever isn't XX counts as UU, which is enough for the two types registered below.
ZU_ENCODE_TYPE encodingOf(ZU_ARCHIVE_TYPE type)
{
    return type == ZU_ARCHIVE_XX ? ZU_ENCODE_XX : ZU_ENCODE_UU;
}

bool const registered = registerArchiveFormat({
    .types = {ZU_ARCHIVE_UU, ZU_ARCHIVE_XX},
    .createWriter = [](ZU_ARCHIVE_TYPE type) -> ZuPtr<CreateArchive> {
        return UUEncodeArchive::create(encodingOf(type));
    },
    .createReader = [](ZU_ARCHIVE_TYPE type) -> ZuPtr<ExtractArchive> {
        return UUDecodeArchive::create(encodingOf(type));
    },
    .mostItems = 1,
});

// A third encoding has its number, but no reader yet.
bool const thirdRegistered = registerArchiveFormat({
    .types = {static_cast<ZU_ARCHIVE_TYPE>(13)},
    .createReader = [](ZU_ARCHIVE_TYPE) -> ZuPtr<ExtractArchive> { throw ZuException(ZuStatus::missingObject); },
});

} // namespace
