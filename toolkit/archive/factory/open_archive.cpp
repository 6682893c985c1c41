/*
 * Opens archives from a path or a stream, to read or to edit. For a path a stream is opened first;
 * zuOpenArchiveStream then finds the type, takes off a wrapper where there is one and makes the
 * reader. The delay functions put a DelayArchive on top of such a reader. A stream or wrapper that
 * yields nothing gives an empty reader, while a type that stays unknown throws.
 */
#include "archive/editable/delay_archive.h"
#include "archive/extract/extract_archive_file.h"
#include "archive/factory/archive_streams.h"

#include <Brimcore/archive/archive_detection.h>
#include <Brimcore/archive/archive_factories.h>

ZuPtr<ZuExtractArchive> zuOpenArchiveStream(ZuSession* session, ZuArchiveContext* context, ZuStream* stream,
                                            ZU_ARCHIVE_TYPE type, ZuArchiveOptions* options)
{
    if (type == ZU_ARCHIVE_DETECT)
        type = zuDetectArchiveFile(session, nullptr, stream);
    if (type == ZU_ARCHIVE_DETECT)
        throw ZuException(ZuStatus::directoryNotLoaded);
    // A type with its own reader takes the stream as it is, even if it is a compound one. What
    // gets past this line has to be unwrapped first.
    if (hasOwnReader(type))
        return newExtractArchive(session, context, stream, type, options);
    if (!stream)
        throw ZuException(ZuStatus::invalidArgument);
    // For a type that nobody registered, formatOf answers a format without types. An empty list
    // therefore means that nothing here can open the wrapper.
    if (formatOf(outerArchiveType(type)).types.empty())
        throw ZuException(ZuStatus::unsupportedFormat);
    ZuPtr<ZuStream> const inner = unwrapArchive(session, stream, type);
    if (!inner)
        return {};
    return newExtractArchive(session, context, inner, innerArchiveType(type), options);
}

ZuPtr<ZuExtractArchiveFile> zuOpenArchiveFile(ZuSession* session, ZuArchiveContext* context, wchar_t const* path,
                                              ZU_ARCHIVE_TYPE type, ZuArchiveOptions* options)
{
    if (!path)
        throw ZuException(ZuStatus::invalidArgument);
    if (type == ZU_ARCHIVE_DETECT)
        type = zuDetectArchiveFile(session, path, nullptr);
    if (type == ZU_ARCHIVE_DETECT)
        throw ZuException(ZuStatus::unsupportedFormat);
    // The stream is opened for the format that the file itself has. For a .tar.gz that is the
    // outer one; where outerArchiveType gives 0, there is no wrapper and type itself is used. The
    // full type still goes to zuOpenArchiveStream, which needs it to unwrap.
    ZU_ARCHIVE_TYPE const outer = outerArchiveType(type);
    ZuPtr<ZuStream> const stream = newStream(context, path, outer == 0 ? type : outer, options);
    if (!stream)
        return {};
    ZuPtr<ZuExtractArchive> const reader = zuOpenArchiveStream(session, context, stream, type, options);
    return reader ? ZuPtr<ZuExtractArchiveFile>(ExtractArchiveFile::create(reader)) : nullptr;
}

ZuPtr<ZuDelayArchive> zuOpenDelayFile(ZuSession* session, ZuArchiveContext* context, wchar_t const* path,
                                      ZU_ARCHIVE_TYPE type, ZuArchiveOptions* options)
{
    if (!session)
        throw ZuException(ZuStatus::invalidArgument);
    ZuPtr<ZuExtractArchiveFile> reader;
    // Without a path nothing is opened and DelayArchive gets a null reader. With one, an empty
    // reader becomes an exception.
    if (path) {
        reader = zuOpenArchiveFile(session, context, path, type, options);
        if (!reader)
            throw ZuFileException(ZuStatus::fileNotFound, path, 0);
    }
    return DelayArchive::create(session, type, reader, options);
}

ZuPtr<ZuDelayArchive> zuOpenDelayStream(ZuSession* session, ZuArchiveContext* context, ZuStream* stream,
                                        ZU_ARCHIVE_TYPE type, ZuArchiveOptions* options)
{
    if (!session)
        throw ZuException(ZuStatus::invalidArgument);
    ZuPtr<ZuExtractArchive> const reader =
        stream ? zuOpenArchiveStream(session, context, stream, type, options) : ZuPtr<ZuExtractArchive>();
    return DelayArchive::create(session, type, reader, options);
}
