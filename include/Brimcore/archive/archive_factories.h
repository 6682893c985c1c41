// Creates and opens archives of any format. ZU_ARCHIVE_DETECT finds the type by the content.

#pragma once

#include <Brimcore/archive/create_archive_file.h>
#include <Brimcore/archive/delay_archive.h>
#include <Brimcore/archive/extract_archive_file.h>

BRIMCORE_FUNCTION ZuPtr<ZuCreateArchive> zuCreateArchiveStream(ZuSession* session, ZuArchiveContext* context,
                                                               ZuStream* stream, ZU_ARCHIVE_TYPE type,
                                                               ZuArchiveOptions* options);
// flags are ZuArchiveFlag bits; threaded takes the ZIP writer that compresses on several threads.
BRIMCORE_FUNCTION ZuPtr<ZuCreateArchive> zuCreateArchiveStreamEx(ZuSession* session, ZuArchiveContext* context,
                                                                 ZuStream* stream, ZU_ARCHIVE_TYPE type,
                                                                 ZuArchiveOptions* options, unsigned int flags);
BRIMCORE_FUNCTION ZuPtr<ZuCreateArchiveFile> zuCreateArchiveFile(ZuSession* session, ZuArchiveContext* context,
                                                                 wchar_t const* path, ZU_ARCHIVE_TYPE type,
                                                                 ZuStat const* stat, ZuArchiveOptions* options);
BRIMCORE_FUNCTION ZuPtr<ZuCreateArchiveFile> zuCreateArchiveFileEx(ZuSession* session, ZuArchiveContext* context,
                                                                   wchar_t const* path, ZU_ARCHIVE_TYPE type,
                                                                   ZuStat const* stat, ZuArchiveOptions* options,
                                                                   unsigned int flags);
BRIMCORE_FUNCTION ZuPtr<ZuExtractArchive> zuOpenArchiveStream(ZuSession* session, ZuArchiveContext* context,
                                                              ZuStream* stream, ZU_ARCHIVE_TYPE type,
                                                              ZuArchiveOptions* options);
BRIMCORE_FUNCTION ZuPtr<ZuExtractArchiveFile> zuOpenArchiveFile(ZuSession* session, ZuArchiveContext* context,
                                                                wchar_t const* path, ZU_ARCHIVE_TYPE type,
                                                                ZuArchiveOptions* options);
// Without a path or stream a new, empty archive.
BRIMCORE_FUNCTION ZuPtr<ZuDelayArchive> zuOpenDelayFile(ZuSession* session, ZuArchiveContext* context,
                                                        wchar_t const* path, ZU_ARCHIVE_TYPE type,
                                                        ZuArchiveOptions* options);
BRIMCORE_FUNCTION ZuPtr<ZuDelayArchive> zuOpenDelayStream(ZuSession* session, ZuArchiveContext* context,
                                                          ZuStream* stream, ZU_ARCHIVE_TYPE type,
                                                          ZuArchiveOptions* options);
