#include "archive/factory/format_table.h"
#include "foundation/files/file_stream.h"
#include "foundation/files/file_system.h"
#include "zip/reader/zip_extract_archive.h"
#include "zip/reader/zip_local_extract_archive.h"
#include "zip/segments/zip_multi_stream.h"
#include "zip/writer/threaded_writer.h"

#include <sys/stat.h>

namespace {

// Whoever writes into a pipe takes the first who closes it for the only one, so nobody may look into it beforehand.
ZuPtr<ZuStream> openPipe(wchar_t const* path)
{
    unsigned int attributes = 0;
    if (!g_pFileSystem->getFileAttributes(attributes, path) || !S_ISFIFO(attributes >> 16))
        return {};
    ZuStat stat(nullptr, 0);
    stat.setAttributes(attributes);
    return FileStream::create(path, ZuFileAccess::read, 1, ZuFileDisposition::openExisting, nullptr, &stat, 0);
}

// Most archives are a single file, which needs no stream of its own.
bool isSingleFile(wchar_t const* path)
{
    unsigned int status = 0;
    ZuPtr<FileStream> const file =
        FileStream::create(path, ZuFileAccess::read, 1, ZuFileDisposition::openExisting, &status, nullptr, 0);
    if (!file || !(file->getStat(nullptr) & ZuStreamState::canSeek))
        return true;
    // The end that a first volume has is that of an archive in it.
    ZipCentralDirEnd end;
    return end.read(file, true) && end.getSegment() == 0 && !end.isFollowedByHeaders();
}

// 0 for a single file. Without a listener nobody could be asked for further volumes.
unsigned short writingMode(SegmentRequest const& request)
{
    constexpr unsigned long long wholeMedium = ~0ULL;
    constexpr unsigned int removable = 2;

    unsigned long long const size = request.options ? request.options->getSegmentSize() : wholeMedium;
    if (size == 0 || !request.context->getSplitListener())
        return 0;
    if (size == wholeMedium && g_pFileSystem->getDriveType(request.path) != removable)
        return 0;
    unsigned short const program =
        request.options && request.options->getSfxEngine() ? +ZipMultiStream::selfExtracting : 0;
    return MultiStream::writing | program | (size == wholeMedium ? +ZipMultiStream::spanned : 0);
}

ZuPtr<ZuStream> openSegments(SegmentRequest const& request)
{
    constexpr unsigned long long noLimit = ~0ULL;

    unsigned int const options = request.options ? request.options->getFlags() : 0;
    if (!request.context)
        return {};
    if (!request.create) {
        if (options & ZuArchiveOption::sequential)
            return {};
        if (ZuPtr<ZuStream> const pipe = openPipe(request.path))
            return pipe;
        if (isSingleFile(request.path))
            return {};
        unsigned short const share = (options & ZuArchiveOption::exclusive) ? +MultiStream::exclusive : 0;
        return ZipMultiStream::create(request.context, request.path, nullptr, noLimit, share, nullptr, request.options);
    }
    unsigned short const mode = writingMode(request);
    if (mode == 0)
        return {};
    unsigned long long const size = request.options ? request.options->getSegmentSize() : noLimit;
    return ZipMultiStream::create(request.context, request.path, request.stat, size, mode, nullptr, request.options);
}

bool const registered = registerArchiveFormat({
    .types = {ZU_ARCHIVE_ZIP},
    .createWriter = [](ZU_ARCHIVE_TYPE) -> ZuPtr<CreateArchive> { return ZipCreateArchive::create(); },
    .createThreadedWriter = [](ZU_ARCHIVE_TYPE) -> ZuPtr<CreateArchive> { return ZipCreateArchiveMT::create(); },
    .createReader = [](ZU_ARCHIVE_TYPE) -> ZuPtr<ExtractArchive> { return ZipExtractArchive::create(); },
    .openSegments = openSegments,
    .fewestItems = 0,
    .usualMethod = ZU_METHOD_DEFLATE,
    .encryption = ArchiveEncryption::directory,
    .copiesChangedMetadata = true,
    .verifiesFolders = true,
    .hardLinksOnRequest = true,
});

// An archive whose end is missing can be read, but not written.
bool const localRegistered = registerArchiveFormat({
    .types = {ZU_ARCHIVE_ZIP_LOCAL},
    .createReader = [](ZU_ARCHIVE_TYPE) -> ZuPtr<ExtractArchive> { return ZipLocalExtractArchive::create(0); },
    .openSegments = openSegments,
});

} // namespace
