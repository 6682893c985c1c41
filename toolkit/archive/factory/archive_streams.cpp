/*
 * Turns an archive type into working objects by way of the row that formatOf gives for it: writers
 * and readers over a stream, and the streams over a file, over segments or over the inside of a
 * compound archive. A stream is opened first and then handed to newCreateArchive or
 * newExtractArchive, after unwrapArchive where a compound type has no reader of its own. Making a
 * writer or reader fails with an exception, while a missing unwrapper gives an empty pointer that
 * the caller has to test.
 */
#include "archive/factory/archive_streams.h"

#include "archive/writer/replaced_file.h"
#include "foundation/files/file_stream.h"

#include <Brimcore/foundation/text_conversion.h>

#include <sys/stat.h>

namespace {

// The session must answer for the number of the toolkit's Session class; one that doesn't is
// refused just as a null one is.
void requireSession(ZuSession* session, ZuStream* stream)
{
    if (!session || !stream || !session->getInterface(zuInterfaceNumber<Session>))
        throw ZuException(ZuStatus::invalidArgument);
}

// Empty when the format has no opener for segments or the opener yields nothing; newStream and
// newOutput then go on with a single file.
ZuPtr<ZuStream> openSegments(SegmentRequest const& request)
{
    auto* const open = formatOf(request.type).openSegments;
    return open ? open(request) : nullptr;
}

// A small archive is written when it is closed. As long as its file is empty, it looks free to somebody else who makes
// one there, and both would write into it.
void showItsUse(FileStream& file)
{
    file.setSize(1);
    // Back to the start, so that the first byte written replaces the placeholder and doesn't
    // follow it.
    file.seek(0, ZU_SEEK_BEGIN, 0);
}

} // namespace

ZuPtr<CreateArchive> newCreateArchive(ZuSession* session, ZuArchiveContext* context, ZuStream* stream,
                                      ZU_ARCHIVE_TYPE type, ZuStat const* stat, ZuArchiveOptions* options,
                                      unsigned int flags)
{
    requireSession(session, stream);
    ArchiveFormat const& format = formatOf(type);
    // A format without a threaded writer gets its plain one, even if threads were asked for.
    bool const isThreaded = (flags & ZuArchiveFlag::threaded) && format.createThreadedWriter;
    auto* const create = isThreaded ? format.createThreadedWriter : format.createWriter;
    if (!create)
        throw ZuException(ZuStatus::invalidArgument);
    ZuPtr<CreateArchive> const writer = create(type);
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
    auto* const create = formatOf(type).createReader;
    if (!create)
        throw ZuException(ZuStatus::unsupportedFormat);
    ZuPtr<ExtractArchive> const reader = create(type);
    reader->initialize(session, options, nullptr, nullptr, nullptr);
    if (!reader->initializeStream(stream))
        throw ZuException(200);
    // The reader's own flags decide. When the directory fails to load, the status that the reader
    // kept is thrown, and directoryNotLoaded only where that status is 0.
    if (!(reader->getArchiveFlags() & ZuArchiveFlag::sequential) && !reader->loadDirectory(context))
        throw ZuException(reader->getLoadStatus() ? reader->getLoadStatus() : +ZuStatus::directoryNotLoaded);
    return reader;
}

ZuPtr<ZuStream> newStream(ZuArchiveContext* context, wchar_t const* path, ZU_ARCHIVE_TYPE type,
                          ZuArchiveOptions* options)
{
    if (ZuPtr<ZuStream> segments = openSegments({context, path, type, false, nullptr, options}))
        return segments;
    bool const exclusive =
        options && (options->getFlags() & ZuArchiveOption::exclusive) && !formatOf(type).readsFileByName;
    return FileStream::create(path, ZuFileAccess::read, exclusive ? 0 : 1, ZuFileDisposition::openExisting, nullptr,
                              nullptr, 0);
}

ArchiveOutput newOutput(ZuArchiveContext* context, wchar_t const* path, ZU_ARCHIVE_TYPE type, ZuStat const* stat,
                        ZuArchiveOptions* options)
{
    if (ZuPtr<ZuStream> segments = openSegments({context, path, type, true, stat, options}))
        return {segments, {}};
    struct stat target;
    // stat follows links, so the target tells whether this is a pipe, a device or a file. A path
    // that it can't examine counts as not there.
    bool const isThere = ::stat(nativeFromWide(path).c_str(), &target) == 0;
    // Opened for reading too, a pipe wouldn't wait for its reader, who then misses what was written before.
    unsigned int const access = isThere && S_ISFIFO(target.st_mode) ? ZuFileAccess::write : ZuFileAccess::readWrite;
    // The owner of a device isn't that of an archive.
    bool const isSpecial = isThere && !S_ISREG(target.st_mode) && !S_ISDIR(target.st_mode);
    if (isSpecial)
        stat = nullptr;
    std::shared_ptr<ReplacedFile> const replaced = isThere ? ReplacedFile::at(path, target) : nullptr;
    ZuPtr<FileStream> const file = FileStream::create(replaced ? replaced->writtenPath() : path, access, 0,
                                                      ZuFileDisposition::createAlways, nullptr, stat, 0);
    // A pipe or device gets no placeholder, since a byte sent there can't be overwritten.
    if (!replaced && !isSpecial)
        showItsUse(*file);
    return {file, replaced, isSpecial};
}

bool hasOwnReader(ZU_ARCHIVE_TYPE type)
{
    // An outer type of 0 marks a simple format, which needs no unwrapping whether it has a reader
    // or not.
    return outerArchiveType(type) == 0 || formatOf(type).createReader;
}

ZuPtr<ZuStream> unwrapArchive(ZuSession* session, ZuStream* stream, ZU_ARCHIVE_TYPE type)
{
    if (hasOwnReader(type))
        return stream;
    auto* const unwrap = formatOf(outerArchiveType(type)).unwrap;
    return unwrap ? unwrap(session, stream) : nullptr;
}
