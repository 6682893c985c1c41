#include "archive/editable/delay_archive.h"
#include "archive/item_failure.h"
#include "archive/links/file_link.h"
#include "archive/progress_report.h"
#include "foundation/files/descriptor.h"
#include "foundation/files/file_system.h"

#include <Brimcore/foundation/text_conversion.h>

#include <fcntl.h>

#include <cerrno>
#include <filesystem>

namespace {

constexpr unsigned int sourceKept = 5;

// The file or folder that goes, or null.
DataLinkFile* markedSource(ZuArchiveItem* item)
{
    constexpr unsigned int marks = ZuItemFlag::removeSource | ZuItemFlag::deleted;
    auto* const changed = interfaceOf<DelayArchiveItem>(item);
    auto* const link = changed ? interfaceOf<DataLinkFile>(changed) : nullptr;
    return link && (changed->getFlags() & marks) == ZuItemFlag::removeSource && !link->getPath().empty() ? link
                                                                                                         : nullptr;
}

// Contents come before their folder, which has to be empty.
template <class Visit>
void visitUpwards(ZuArchiveFolder* folder, Visit const& visit)
{
    ZuPtr<ZuIterator> const folders = folder->itemIterator(ZuItemFlag::folder, false, ZU_SORT_NONE, 0);
    while (ZuArchiveItem* const entry = folders->next()) {
        visitUpwards(interfaceOf<ZuArchiveFolder>(entry), visit);
        visit(entry);
    }
    ZuPtr<ZuIterator> const files = folder->itemIterator(ZuItemFlag::file, false, ZU_SORT_NONE, ZuItemFlag::deleted);
    while (ZuArchiveItem* const item = files->next())
        visit(item);
}

// Until the disk has the new archive, a power cut would cost both.
void bringToDisk(wchar_t const* archive, bool isSplit)
{
    std::error_code error;
    std::filesystem::path const path = nativeFromWide(archive);
    // What went down a pipe is out of reach.
    if (std::filesystem::is_other(path, error))
        return;
    // Somebody may have unplugged the disk.
    std::filesystem::path const file = std::filesystem::canonical(path, error);
    if (error)
        throw ZuFileException(g_pFileSystem->lookupError(error.value()), archive, error.value());
    Descriptor const data(::open(file.c_str(), O_RDONLY | O_CLOEXEC));
    Descriptor const folder(::open(file.parent_path().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    // Further volumes lie beside the last one. Some file systems can't sync a folder.
    if (!data || ::fsync(data.number()) != 0 || !folder || (isSplit && ::syncfs(folder.number()) != 0) ||
        (::fsync(folder.number()) != 0 && errno != EINVAL))
        throw ZuFileException(g_pFileSystem->lookupError(errno), archive, errno);
}

} // namespace

void DelayArchive::saveComplete(ArchiveContext* context, ZuArchiveOptions& options)
{
    unsigned long long total = 0;
    visitUpwards(&rootFolder_, [&](ZuArchiveItem* item) { total += markedSource(item) != nullptr; });
    if (total == 0)
        return;
    ProgressReport const report{context, this, nullptr, ZU_PROGRESS_REMOVE_SOURCES, nullptr};
    try {
        report.during([&] {
            report.begin(total);
            bringToDisk(archiveName_, isSplit(options));
            unsigned long long done = 0;
            visitUpwards(&rootFolder_, [&](ZuArchiveItem* item) {
                DataLinkFile* const source = markedSource(item);
                if (!source)
                    return;
                context->notifyProgress(this, item, ZU_PROGRESS_REMOVE_SOURCES, source->getPath(), ++done, total);
                saveCompleteDeleteSource(context, item, *source, options.getFileWipe());
            });
            return 0;
        });
    } catch (ZuException const& failure) {
        // The archive is saved: files that are still there are no failure of that.
        throwIfCancelled(failure.getStatus());
    }
}

void DelayArchive::saveCompleteDeleteSource(ArchiveContext* context, ZuArchiveItem* item, DataLinkFile const& source,
                                            ZU_FILE_WIPE wipeMode)
{
    ZuString const& path = source.getPath();
    unsigned int result = 0;
    try {
        bool gone = false;
        if (item->getFlags() & ZuItemFlag::folder)
            gone = g_pFileSystem->deleteFolder(path, false);
        else if (source.isUnchanged() && !isArchiveFile(path)) // which a link may have brought in under another name
            gone = wipeMode == ZU_WIPE_NONE ? g_pFileSystem->deleteFile(path)
                                            : zuFileWipe(context, this, item, path, wipeMode);
        result = gone ? 0 : sourceKept;
        // The archive alone has the data now: without a reader on it, a further save must not go on without them.
        if (auto* const changed = gone ? interfaceOf<DelayArchiveItem>(item) : nullptr)
            changed->setFlags(ZuItemFlag::modified, ZuItemFlag::added);
    } catch (ZuException const& failure) {
        result = failure.getStatus();
        if (!canArchiveGoOn(result))
            throw;
    }
    if (result != 0)
        throwIfCancelled(context->notifyProgressResult(this, item, ZU_PROGRESS_NOT_REMOVED, path, result));
}
