#include "archive/disk/file_search.h"
#include "archive/editable/delay_archive.h"
#include "archive/item_failure.h"
#include "archive/links/file_link.h"
#include "archive/tree/archive_folder_item.h"
#include "archive/writer/folder_entries.h"
#include "archive/writer/stored_name.h"
#include "archive/writer/visited_folders.h"
#include "foundation/files/file_system.h"

#include <Brimcore/foundation/text_conversion.h>

#include <filesystem>

// What stays the same while one addFile works through a tree.
struct DelayArchive::Adding {
    ArchiveContext* context;
    ZuItemOptions& options;
    ZuItemFilter* filter;
    unsigned int flags;
    VisitedFolders visited;

    // Whether the file or folder takes part. A folder that the filter leaves out is still there for what it holds.
    bool accepts(ZuStat& stat) const
    {
        if (!filter || filter->isMatch(stat))
            return true;
        if (!stat.isFolder() || !(flags & ZuAddFlag::recurse))
            return false;
        stat.setUsageMask(ZuStatField::name | ZuStatField::attributes);
        return true;
    }
};

namespace {

// The files are read when the archive is saved. By then the host may work in another folder, with files of these names.
ZuString placeOf(ZuString const& path)
{
    std::error_code error;
    std::filesystem::path const place = std::filesystem::absolute(nativeFromWide(path.view()), error);
    // Somebody may work in a folder without being let through those above it.
    return error || !exists(symlink_status(place, error)) ? path : ZuString(wideFromNative(place.native()).c_str());
}

} // namespace

// The new archive would hold the old one, and grow with each save.
bool DelayArchive::isOwnFile(wchar_t const* path) const
{
    if (archivePath_.empty() || ZuString::compare(zuFileNameFindName(path), zuFileNameFindName(archivePath_)) != 0)
        return false;
    ZuString full;
    g_pFileSystem->getFullPathNoResolveLinks(full, path);
    return full == archivePath_;
}

ZuArchiveItem* DelayArchive::addFile(ZuArchiveContext* context, wchar_t const* path, ZuArchiveFolder* folder,
                                     wchar_t const* storedName, ZuItemOptions* givenOptions, ZuItemFilter* filter,
                                     unsigned int flags)
{
    if (!path)
        throw ZuException(ZuStatus::missingName);
    requireEditable();
    Adding adding{ownContext(context), optionsOr(givenOptions), filter, flags, {}};
    ZuString const plain = placeOf(unescapedPath(path));
    ZuStat stat;
    if (!readFileStat(stat, plain, &adding.options) || isOwnFile(plain))
        return nullptr;
    bool const matches = !filter || filter->isMatch(stat);
    if (!adding.accepts(stat))
        return nullptr;
    ZuString fullPath;
    g_pFileSystem->getFullPathNoResolveLinks(fullPath, plain);
    if (filter && matches && !filter->isNameMatch(fullPath))
        return nullptr;
    if (storedName) {
        stat.setName(storedName);
    } else {
        bool const nameOnly = (archiveFlags_ & ZuArchiveFlag::singleItem) != 0;
        stat.setName(::storedName(ZuString(stat.getName()), fullPath, &adding.options, flags, nameOnly));
    }
    if (ZuPtr<ZuItemFilterListener> const listener = adding.context ? adding.context->getFilterListener() : nullptr) {
        unsigned int const answer = listener->filterItem(this, fullPath, stat, ZuItemFilterListener::adding);
        if (answer == ZuItemFilterListener::cancel)
            throw ZuException(ZuStatus::cancelled);
        if (answer != ZuItemFilterListener::accept)
            return nullptr;
    }
    if (!stat.isFolder())
        return newFile(adding, plain, stat, folder);

    ZuArchiveItem* const item = newFolder(adding, plain, stat, folder);
    if (!item || !(flags & ZuAddFlag::recurse))
        return item;
    auto* const entry = interfaceOf<ArchiveFolderItem>(item);
    entry->getFolder().removeEmptyFolders();
    if ((entry->getFlags() & ZuItemFlag::virtualFolder) && entry->itemCount(ZuItemFlag::any, false) == 0) {
        if (auto* const parent = interfaceOf<ArchiveFolder>(entry->getParentFolder()))
            parent->removeFolder(entry);
        return nullptr;
    }
    return item;
}

ZuArchiveItem* DelayArchive::newFile(Adding& adding, wchar_t const* path, ZuStat& stat, ZuArchiveFolder* folder)
{
    unsigned int const attributes = stat.getAttributes();
    ZuPtr<DataLinkFile> const link = DataLinkFile::create(path, adding.flags);
    ZuArchiveItem* const item = newItem(adding.context, stat, link, folder, adding.options, adding.flags);
    if (auto* const added = interfaceOf<DelayArchiveItem>(item)) {
        stat.setAttributes(attributes);
        added->setFileOptions(&adding.options, stat);
    }
    return item;
}

ZuArchiveItem* DelayArchive::newFolder(Adding& adding, wchar_t const* path, ZuStat& stat, ZuArchiveFolder* folder)
{
    ZuArchiveItem* const item = newFile(adding, path, stat, folder);
    if (!interfaceOf<ZuArchiveFolderItem>(item) || !(adding.flags & ZuAddFlag::recurse))
        return item;
    // Without stored paths the whole tree lands in one folder.
    bool const flat = adding.options.getPathStorage() == ZU_PATH_NAME_ONLY;
    addContents(adding, path, flat ? folder : interfaceOf<ZuArchiveFolder>(item));
    return item;
}

void DelayArchive::addContents(Adding& adding, wchar_t const* path, ZuArchiveFolder* folder)
{
    unsigned int const status = forEachEntry(adding.visited, path, &adding.options, false, [&](FolderEntry& entry) {
        if (!adding.accepts(entry.stat) || isOwnFile(entry.path))
            return;
        if (entry.stat.isFolder())
            newFolder(adding, entry.path, entry.stat, folder);
        else
            newFile(adding, entry.path, entry.stat, folder);
    });
    reportUnlisted(adding, path, status);
}

void DelayArchive::reportUnlisted(Adding& adding, wchar_t const* path, unsigned int status)
{
    if (status != 0 && adding.context)
        adding.context->notifyProgressResult(this, nullptr, ZU_PROGRESS_ADD_FILE, path, status);
    // The folder is good, and the next ones would be missing, too.
    if (!canArchiveGoOn(status))
        throw ZuFileException(status, path, 0);
}

unsigned int DelayArchive::addFilePattern(ZuArchiveContext* context, wchar_t const* pattern, ZuArchiveFolder* folder,
                                          ZuItemOptions* givenOptions, ZuItemFilter* filter, unsigned int flags)
{
    constexpr unsigned int withoutFolders = 0x33;

    if (!pattern)
        throw ZuException(ZuStatus::invalidArgument);
    requireEditable();
    Adding adding{ownContext(context), optionsOr(givenOptions), filter, flags, {}};
    ZuPtr<FileSearch> const search = FileSearch::create(nullptr, this);
    search->setNameConvert(adding.options.getNameConvert());
    unsigned int searchFlags = adding.options.getOptionFlags() & (ZuItemOption::followLinks | ZuItemOption::hardLinks);
    if (archiveFlags_ & ZuArchiveFlag::caseSensitive)
        searchFlags |= ZuSearchFlag::caseSensitive;
    if (flags & ZuAddFlag::recurse)
        searchFlags |= ZuSearchFlag::recurse | ZuSearchFlag::folders;
    bool const nameOnly = (archiveFlags_ & ZuArchiveFlag::singleItem) != 0;
    if (nameOnly || (flags & ZuAddFlag::storePaths)) {
        search->setPathStorage(nameOnly ? ZU_PATH_NAME_ONLY : adding.options.getPathStorage());
        search->setRelativePath(adding.options.getRelativePath());
    }
    if (search->getPathStorage() == ZU_PATH_NAME_ONLY)
        searchFlags &= withoutFolders;

    ZuPtr<ZuItemFilterListener> const listener = adding.context ? adding.context->getFilterListener() : nullptr;
    unsigned int const count = search->find(pattern, searchFlags, filter, listener);
    for (auto const& [folderPath, status] : search->getUnlisted())
        reportUnlisted(adding, folderPath, status);
    unsigned int added = 0;
    ZuString path;
    for (unsigned int i = 0; i < count; ++i) {
        search->getFileName(i, path);
        ZuStat stat;
        search->getItem(i, stat);
        if (!isOwnFile(path) && newFile(adding, path, stat, folder))
            ++added;
    }
    return added;
}
