// Creates and opens archives of any format. ZU_ARCHIVE_DETECT finds the type by the content. A host begins here: this
// header brings all that the functions take and answer, and what turns its paths into wide text.

#pragma once

#include <Brimcore/archive/archive_context.h>
#include <Brimcore/archive/delay_archive.h>
#include <Brimcore/archive/options/archive_options.h>
#include <Brimcore/archive/options/item_options.h>
#include <Brimcore/archive/session.h>
#include <Brimcore/foundation/text_conversion.h>

BRIMCORE_FUNCTION ZuPtr<ZuCreateArchive> zuCreateArchiveStream(ZuSession* session, ZuArchiveContext* context,
                                                               ZuStream* stream, ZU_ARCHIVE_TYPE type,
                                                               ZuArchiveOptions* options = nullptr);
// flags are ZuArchiveFlag bits; threaded takes the ZIP writer that compresses on several threads. Add caseSensitive, as
// the functions without flags do: else "readme" stays out of an archive that has a "README".
BRIMCORE_FUNCTION ZuPtr<ZuCreateArchive> zuCreateArchiveStreamEx(ZuSession* session, ZuArchiveContext* context,
                                                                 ZuStream* stream, ZU_ARCHIVE_TYPE type,
                                                                 ZuArchiveOptions* options, unsigned int flags);
BRIMCORE_FUNCTION ZuPtr<ZuCreateArchiveFile> zuCreateArchiveFile(ZuSession* session, ZuArchiveContext* context,
                                                                 wchar_t const* path, ZU_ARCHIVE_TYPE type,
                                                                 ZuStat const* stat = nullptr,
                                                                 ZuArchiveOptions* options = nullptr);
BRIMCORE_FUNCTION ZuPtr<ZuCreateArchiveFile> zuCreateArchiveFileEx(ZuSession* session, ZuArchiveContext* context,
                                                                   wchar_t const* path, ZU_ARCHIVE_TYPE type,
                                                                   ZuStat const* stat, ZuArchiveOptions* options,
                                                                   unsigned int flags);
BRIMCORE_FUNCTION ZuPtr<ZuExtractArchive> zuOpenArchiveStream(ZuSession* session, ZuArchiveContext* context,
                                                              ZuStream* stream,
                                                              ZU_ARCHIVE_TYPE type = ZU_ARCHIVE_DETECT,
                                                              ZuArchiveOptions* options = nullptr);
BRIMCORE_FUNCTION ZuPtr<ZuExtractArchiveFile> zuOpenArchiveFile(ZuSession* session, ZuArchiveContext* context,
                                                                wchar_t const* path,
                                                                ZU_ARCHIVE_TYPE type = ZU_ARCHIVE_DETECT,
                                                                ZuArchiveOptions* options = nullptr);
// Without a path or stream a new, empty archive.
BRIMCORE_FUNCTION ZuPtr<ZuDelayArchive> zuOpenDelayFile(ZuSession* session, ZuArchiveContext* context,
                                                        wchar_t const* path, ZU_ARCHIVE_TYPE type,
                                                        ZuArchiveOptions* options = nullptr);
BRIMCORE_FUNCTION ZuPtr<ZuDelayArchive> zuOpenDelayStream(ZuSession* session, ZuArchiveContext* context,
                                                          ZuStream* stream, ZU_ARCHIVE_TYPE type,
                                                          ZuArchiveOptions* options = nullptr);
