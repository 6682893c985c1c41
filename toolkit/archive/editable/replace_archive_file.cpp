#include "archive/editable/replace_archive_file.h"

#include "archive/editable/temporary_file.h"
#include "archive/progress_stream.h"
#include "foundation/files/descriptor.h"
#include "foundation/files/file_stream.h"
#include "foundation/files/file_system.h"
#include "foundation/files/written_file.h"

#include <Brimcore/foundation/replace_file.h>
#include <Brimcore/foundation/text_conversion.h>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <memory>
#include <thread>

namespace {

namespace fs = std::filesystem;

ZuPtr<FileStream> openExisting(wchar_t const* path, unsigned int access, unsigned short flags)
{
    unsigned int status = 0;
    return FileStream::create(path, access, 0, ZuFileDisposition::openExisting, &status, nullptr, flags);
}

// A file that isn't needed once the new archive has its name. Held open until then, it can be wiped when nobody else
// finds it any more, without a name that might stay behind.
class FileToWipe {
public:
    FileToWipe(wchar_t const* path, ZU_FILE_WIPE wipeMode) : path_(path), wipeMode_(wipeMode)
    {
        if (wipeMode == ZU_WIPE_NONE)
            return;
        file_ = openExisting(path, ZuFileAccess::write, ZuFileFlag::syncOnFlush);
        if (!file_)
            throw ZuException(ZuStatus::archiveFileChanged, path);
    }

    // Answers whether its content may be gone.
    bool wipe(ArchiveContext* context, ZuArchiveRootFolder* root)
    {
        if (!file_ || hasName())
            return false;
        try {
            zuFileWipeStream(context, root, nullptr, path_, file_, wipeMode_);
            file_->close();
        } catch (ZuException const&) {
            // The listeners know. The new archive is in place, and the save has not failed.
        }
        return true;
    }

private:
    // A hard link may be somebody's backup.
    bool hasName() const
    {
        struct stat status;
        return ::fstat(file_->getDescriptor(), &status) == 0 && status.st_nlink > 0;
    }

    wchar_t const* path_;
    ZU_FILE_WIPE wipeMode_;
    ZuPtr<FileStream> file_;
};

bool onOneFileSystem(fs::path const& source, fs::path const& target)
{
    struct stat from, to;
    return ::stat(source.c_str(), &from) == 0 && ::stat(target.parent_path().c_str(), &to) == 0 &&
           from.st_dev == to.st_dev;
}

void copyArchive(ArchiveContext* context, ZuArchiveRootFolder* root, wchar_t const* source, wchar_t const* target)
try {
    ZuPtr<FileStream> const from = openExisting(source, ZuFileAccess::read, 0);
    ZuPtr<FileStream> const to = openExisting(target, ZuFileAccess::readWrite, 0);
    if (!from || !to)
        throw ZuException(ZuStatus::replacingFailed);
    unsigned long long const size = from->seek(0, ZU_SEEK_END, zuCurrentSegment);
    from->seek(0, ZU_SEEK_BEGIN, zuCurrentSegment);
    ZuPtr<ProgressStream> const progress = ProgressStream::create(context, root);
    progress->reset(to, nullptr, ZU_PROGRESS_COPY, size, nullptr);
    unsigned long long copied = 0;
    from->copyTo(progress, zuCopyAll, nullptr, &copied);
    if (copied != size)
        throw ZuException(ZuStatus::shortWrite);
    progress->close();
    to->close();
} catch (ZuException const&) {
    throw ZuFileException(ZuStatus::replacingFailed, source, 0);
}

// Two that save an archive at once could both find it unchanged, and the later one would replace what the other has
// just moved into it. So nobody looks and replaces without the lock on the file that lies there.
std::unique_ptr<Descriptor> lockFile(fs::path const& path)
{
    auto file = std::make_unique<Descriptor>(::open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    // Replacing takes no time. Whoever holds the lock for longer has another reason, which doesn't concern the save.
    for (int attempt = 0; attempt < 1000; ++attempt) {
        if (::flock(file->number(), LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK)
            break;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return file;
}

FileVersion moveIntoPlace(fs::path const& source, fs::path const& target, std::function<bool()> const& mayReplace)
{
    struct stat moved = {};
    ::stat(source.c_str(), &moved);
    std::unique_ptr<Descriptor> lock;
    std::error_code const error = replaceFile(source, target, {}, [&] {
        lock.reset();
        lock = lockFile(target);
        return !mayReplace || mayReplace();
    });
    if (!error)
        return FileVersion::of(moved);
    std::wstring const name = wideFromNative(target.native());
    if (error == std::errc::operation_canceled)
        throw ZuException(ZuStatus::archiveFileChanged, name.c_str());
    throw ZuFileException(g_pFileSystem->lookupError(error.value()), name.c_str(), error.value());
}

} // namespace

ReplacedArchive replaceArchiveFile(ArchiveContext* context, ZuArchiveRootFolder* root, wchar_t const* target,
                                   wchar_t const* source, ZuStat const* stat, ZU_FILE_WIPE wipeMode,
                                   std::function<bool()> const& mayReplace)
{
    if (!target || !source)
        throw ZuException(ZuStatus::invalidArgument);
    std::error_code error;
    // Where a link leads, or the link would be replaced and the old archive stay.
    fs::path const to = fs::canonical(nativeFromWide(target), error);
    if (error || !fs::is_regular_file(to, error))
        throw ZuException(ZuStatus::archiveFileChanged, target);
    fs::path const from = nativeFromWide(source);
    FileToWipe old(target, wipeMode);
    FileVersion placed = {};
    if (onOneFileSystem(from, to)) {
        placed = moveIntoPlace(from, to, mayReplace);
    } else {
        TemporaryFile const copy = TemporaryFile::beside(wideFromNative(to.native()).c_str());
        copyArchive(context, root, source, copy.name());
        if (stat)
            setWrittenFileStat(copy.name(), *stat, 1);
        FileToWipe copied(source, wipeMode);
        placed = moveIntoPlace(nativeFromWide(copy.name()), to, mayReplace);
        g_pFileSystem->deleteFile(source);
        copied.wipe(context, root);
    }
    return {placed, old.wipe(context, root)};
}

bool zuReplaceArchiveFile(ArchiveContext* context, ZuArchiveRootFolder* root, wchar_t const* target,
                          wchar_t const* source, ZuStat* stat, ZU_FILE_WIPE wipeMode, unsigned int)
{
    replaceArchiveFile(context, root, target, source, stat, wipeMode, {});
    return true;
}

unsigned int zuGetCPUCount()
{
    return std::max(1U, std::thread::hardware_concurrency());
}
