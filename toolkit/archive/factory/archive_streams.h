// The steps that the factories, and the editable archive when it saves, have in common.

#pragma once

#include "archive/factory/format_table.h"

// A writer over the stream, ready for its first item; one that can't be made ready is aborted.
ZuPtr<CreateArchive> newCreateArchive(ZuSession* session, ZuArchiveContext* context, ZuStream* stream,
                                      ZU_ARCHIVE_TYPE type, ZuStat const* stat, ZuArchiveOptions* options,
                                      unsigned int flags);

// A reader over the stream with its directory loaded, unless it reads front to back.
ZuPtr<ExtractArchive> newExtractArchive(ZuSession* session, ZuArchiveContext* context, ZuStream* stream,
                                        ZU_ARCHIVE_TYPE type, ZuArchiveOptions* options);

// The file or files of an archive that is there.
ZuPtr<ZuStream> newStream(ZuArchiveContext* context, wchar_t const* path, ZU_ARCHIVE_TYPE type,
                          ZuArchiveOptions* options);

class ReplacedFile;

// What a new archive is written to.
struct ArchiveOutput {
    ZuPtr<ZuStream> stream;
    // For the writer that gets the stream.
    std::shared_ptr<ReplacedFile> replaced;
    // A pipe or a device: what goes there can't be read back.
    bool isSpecial = false;
};

ArchiveOutput newOutput(ZuArchiveContext* context, wchar_t const* path, ZU_ARCHIVE_TYPE type, ZuStat const* stat,
                        ZuArchiveOptions* options);

// False for a compound archive that has to be unwrapped first. Some readers do that by themselves.
bool hasOwnReader(ZU_ARCHIVE_TYPE type);

// What the reader wants: the stream of the archive inside a compound one, or else stream itself. Empty when the wrapper
// can't be read.
ZuPtr<ZuStream> unwrapArchive(ZuSession* session, ZuStream* stream, ZU_ARCHIVE_TYPE type);
