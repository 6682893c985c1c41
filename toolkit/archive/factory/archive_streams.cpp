#include "archive/factory/archive_streams.h"

#include "foundation/files/file_stream.h"
#include "foundation/files/file_system.h"

#include <sys/stat.h>

namespace {

// Opened for reading too, a pipe wouldn't wait for its reader, who then misses what was written before.
unsigned int outputAccess(wchar_t const* path)
{
    unsigned int attributes = 0;
    bool const isPipe = g_pFileSystem->getFileAttributes(attributes, path) && S_ISFIFO(attributes >> 16);
    return isPipe ? ZuFileAccess::write : ZuFileAccess::readWrite;
}

void requireSession(ZuSession* session, ZuStream* stream)
{
    if (!session || !stream || !session->getInterface(zuInterfaceNumber<Session>))
        throw ZuException(ZuStatus::invalidArgument);
}

} // namespace

ZuPtr<CreateArchive> newCreateArchive(ZuSession* session, ZuArchiveContext* context, ZuStream* stream,
                                      ZU_ARCHIVE_TYPE type, ZuStat const* stat, ZuArchiveOptions* options,
                                      unsigned int flags)
{
    requireSession(session, stream);
    ArchiveFormat const* const format = findArchiveFormat(type);
    if (!format || !format->createWriter)
        throw ZuException(ZuStatus::invalidArgument);
    ZuPtr<CreateArchive> const writer = format->createWriter(type, flags);
    try {
        writer->initialize(session, context, stream, options, flags);
        if (stat)
            writer->setStat(*stat);
    } catch (...) {
        writer->abort(context);
        throw;
    }
    return writer;
}

ZuPtr<ExtractArchive> newExtractArchive(ZuSession* session, ZuArchiveContext* context, ZuStream* stream,
                                        ZU_ARCHIVE_TYPE type, ZuArchiveOptions* options)
{
    requireSession(session, stream);
    constexpr int noFormat = 13;
    if (type == noFormat)
        throw ZuException(ZuStatus::missingObject);
    ArchiveFormat const* const format = findArchiveFormat(type);
    if (!format || !format->createReader)
        throw ZuException(ZuStatus::unsupportedFormat);
    ZuPtr<ExtractArchive> const reader = format->createReader(type);
    reader->initialize(session, options, nullptr, nullptr, nullptr);
    if (!reader->initializeStream(stream))
        throw ZuException(200);
    if (!(reader->getArchiveFlags() & ZuArchiveFlag::sequential) && !reader->loadDirectory(context))
        throw ZuException(reader->getLoadStatus() ? reader->getLoadStatus() : +ZuStatus::directoryNotLoaded);
    return reader;
}

ZuPtr<ZuStream> newStream(SegmentRequest const& request)
{
    ArchiveFormat const* const format = findArchiveFormat(request.type);
    if (format && format->openSegments) {
        if (ZuPtr<ZuStream> segments = format->openSegments(request))
            return segments;
    }
    if (request.create)
        return FileStream::create(request.path, outputAccess(request.path), 0, ZuFileDisposition::createAlways, nullptr,
                                  request.stat, 0);
    bool const exclusive = request.options && (request.options->getFlags() & ZuArchiveOption::exclusive) &&
                           request.type != ZU_ARCHIVE_CAB && request.type != ZU_ARCHIVE_RAR;
    return FileStream::create(request.path, ZuFileAccess::read, exclusive ? 0 : 1, ZuFileDisposition::openExisting,
                              nullptr, nullptr, 0);
}

ZuPtr<ZuStream> unwrapArchive(ZuSession* session, ZuStream* stream, ZU_ARCHIVE_TYPE type)
{
    ZU_ARCHIVE_TYPE const outer = outerArchiveType(type);
    if (outer == 0)
        return stream;
    ArchiveFormat const* const format = findArchiveFormat(outer);
    return format && format->unwrap ? format->unwrap(session, stream) : nullptr;
}
