/*
 * Brings files and folders from the disk into an archive through a writer. addFile takes one path
 * and, with the recurse flag, goes down the tree: newFolder adds the folder, and addContents lists
 * it and hands its entries to newFile or back to newFolder. addFilePattern has a search collect
 * its matches first and then passes them to newFile. Both put the settings of the call into an
 * Adding, and each item goes through reported, which decides whether a failure costs that item or
 * the whole archive.
 */
#include "archive/writer/create_archive_file.h"

#include "archive/disk/file_search.h"
#include "archive/extract/extract_archive_file.h"
#include "archive/item_failure.h"
#include "archive/progress_report.h"
#include "archive/writer/folder_entries.h"
#include "archive/writer/stored_name.h"
#include "foundation/files/file_system.h"

// Null is refused here because the other methods use writer_ unchecked.
ZuPtr<CreateArchiveFile> CreateArchiveFile::create(CreateArchive* writer)
{
    if (!writer)
        throw ZuException(ZuStatus::invalidArgument);
    return makeObject<CreateArchiveFile>(writer);
}

void* CreateArchiveFile::getInterface(unsigned int id)
{
    // The object's own interfaces come first; for the others the writer is asked, so a caller
    // reaches them from here too.
    void* const part = partOf<ZuCreateArchiveFile, CreateArchiveFile>(this, id);
    return part ? part : writer_->getInterface(id);
}

ZuPtr<ZuExtractArchiveFile> CreateArchiveFile::saveFile(ZuArchiveContext* context, unsigned int flags)
{
    // Refused before save, so that a wrong flag leaves the writer as it was.
    if (flags != 0)
        throw ZuException(ZuStatus::invalidArgument);
    ZuPtr<ZuExtractArchive> const archive = save(context);
    return archive ? ZuPtr<ZuExtractArchiveFile>(ExtractArchiveFile::create(archive)) : nullptr;
}

ZuPtr<ZuExtractArchive> CreateArchiveFile::save(ZuArchiveContext* context)
{
    // saveFile comes through here as well. The writer is aborted before the throw, so its own save
    // isn't reached.
    if (writer_->onlyDestroys()) {
        writer_->abort(context);
        throw ZuException(ZuStatus::emptyArchive);
    }
    return writer_->save(context);
}

// The caller's options win, then the writer's. The result is never null, which is why
// adding.options is used without a check further on.
ZuItemOptions* CreateArchiveFile::optionsOr(ZuItemOptions* options)
{
    if (!options)
        options = writer_->getItemOptions();
    if (!options)
        throw ZuException(ZuStatus::emptyObject);
    return options;
}

// Null means that the path was left out: its stat couldn't be read, the filter or the listener
// turned it down, or it failed in a way that concerns this item alone.
ZuArchiveItem* CreateArchiveFile::addFile(ZuArchiveContext* context, wchar_t const* path, ZuArchiveFolder* folder,
                                          wchar_t const* storedName, ZuItemOptions* options, ZuItemFilter* filter,
                                          unsigned int flags)
{
    if (!path)
        throw ZuException(ZuStatus::missingName);
    Adding adding{ownContext(context), optionsOr(options), filter, flags, {}};
    ZuString const plain = unescapedPath(path);
    ZuStat stat;
    if (!readFileStat(stat, plain, adding.options))
        return nullptr;
    // The filter sees the stat as it was read, before the stored name replaces the one in it.
    if (filter && !filter->isMatch(stat))
        return nullptr;
    ZuString fullPath;
    g_pFileSystem->getFullPathNoResolveLinks(fullPath, plain);
    if (filter && !filter->isNameMatch(fullPath))
        return nullptr;
    if (storedName) {
        stat.setName(storedName);
    } else {
        // OneItemWriter sets this flag for itself.
        bool const nameOnly = (writer_->getArchiveFlags() & ZuArchiveFlag::singleItem) != 0;
        // The colons are needed: the parameter storedName hides the function of that name.
        stat.setName(::storedName(ZuString(stat.getName()), fullPath, adding.options, flags, nameOnly));
    }
    // Under a folder's name a file would lose its data.
    while (!stat.isFolder() && stat.getName().endsWith(L'/'))
        stat.getName().truncate(stat.getName().length() - 1);
    if (adding.context) {
        if (ZuPtr<ZuItemFilterListener> const listener = adding.context->getFilterListener()) {
            // The listener is asked after the name is settled and so sees the one that will be
            // stored. Cancelling throws outside reported, which means that the writer isn't
            // aborted here.
            unsigned int const answer = listener->filterItem(writer_, fullPath, stat, ZuItemFilterListener::adding);
            if (answer == ZuItemFilterListener::cancel)
                throw ZuException(ZuStatus::cancelled);
            if (answer != ZuItemFilterListener::accept)
                return nullptr;
        }
    }
    return stat.isFolder() ? newFolder(adding, plain, stat, folder) : newFile(adding, plain, stat, folder);
}

template <class Add>
ZuArchiveItem* CreateArchiveFile::reported(Adding& adding, wchar_t const* path, unsigned long long size, Add const& add)
{
    ProgressReport const report{adding.context, writer_, nullptr, ZU_PROGRESS_ADD_FILE, path};
    ZuArchiveItem* item = nullptr;
    try {
        // The item leaves through the captured variable, since the lambda's own result is the 0
        // for the report.
        report.during([&] {
            report.begin(size);
            item = add();
            return 0;
        });
        return item;
    } catch (ZuException const& failure) {
        // After a null the callers go on: addContents with the next entry, addFilePattern without
        // counting this one.
        if (mayLeaveItemOut(failure))
            return nullptr;
        writer_->abort(adding.context);
        throw;
    } catch (...) {
        // Exceptions of other types, such as std::bad_alloc, always end the archive.
        writer_->abort(adding.context);
        throw;
    }
}

// The contents are added after reported has returned. Reports of a folder and of what lies in it
// therefore don't nest, and a failure deep in the tree aborts the writer once on its way up.
ZuArchiveItem* CreateArchiveFile::newFolder(Adding& adding, wchar_t const* path, ZuStat& stat, ZuArchiveFolder* folder)
{
    if (!stat.isFolder())
        throw ZuException(ZuStatus::invalidArgument);
    stat.setAttributes(storedAttributes(stat, adding.options));
    ZuArchiveItem* const item =
        reported(adding, path, 0, [&] { return writer_->addFolder(adding.context, stat, folder, adding.options); });
    // A folder that got no item takes its contents with it. That is also the case with
    // OneItemWriter, whose addFolder answers null.
    if (!item || !(adding.flags & ZuAddFlag::recurse))
        return item;
    // Without stored paths the whole tree lands in one folder.
    bool const flat = adding.options->getPathStorage() == ZU_PATH_NAME_ONLY;
    // For docs/a/b.txt, b.txt normally goes into the item of a, and a into that of docs. When
    // flat, all three get the folder that addFile was given.
    addContents(adding, path, flat ? folder : interfaceOf<ZuArchiveFolder>(item));
    return item;
}

void CreateArchiveFile::addContents(Adding& adding, wchar_t const* path, ZuArchiveFolder* folder)
{
    // Opening a file may already fetch it from afar: not for one that isn't wanted.
    bool const opensFiles = !adding.filter;
    unsigned int const status = forEachEntry(adding.visited, path, adding.options, opensFiles, [&](FolderEntry& entry) {
        // A folder that the filter refuses is never entered, so matching files below it aren't
        // found either.
        if (adding.filter && !adding.filter->isMatch(entry.stat))
            return;
        if (entry.stat.isFolder())
            newFolder(adding, entry.path, entry.stat, folder);
        else
            newFile(adding, entry.path, entry.stat, folder, entry.file);
    });
    // By now the entries that could be read have been added.
    reportUnlisted(adding, path, status);
}

void CreateArchiveFile::reportUnlisted(Adding& adding, wchar_t const* path, unsigned int status)
{
    // Throwing inside reported gives the failure a progress report and the same decision as that
    // of a file. The return type is spelled out because a lambda that only throws would return
    // void.
    if (status != 0)
        reported(adding, path, 0, [&]() -> ZuArchiveItem* { throw ZuFileException(status, path, 0); });
}

// The data are read from path, while stat carries the name to store.
ZuArchiveItem* CreateArchiveFile::newFile(Adding& adding, wchar_t const* path, ZuStat& stat, ZuArchiveFolder* folder,
                                          OpenedFile const& opened)
{
    stat.setAttributes(storedAttributes(stat, adding.options));
    return reported(adding, path, stat.getSize(), [&]() -> ZuArchiveItem* {
        // Folders get here from addFilePattern. They aren't descended into, as the search has
        // already done that.
        if (stat.isFolder())
            return writer_->addFolder(adding.context, stat, folder, adding.options);
        ZuArchiveItem* item = nullptr;
        unsigned int const status = writer_->performAddFile(adding.context, stat, folder, path, adding.options,
                                                            ZuWriterAdd::usual, adding.flags, &item, opened);
        // The writer answers with a status; as an exception it takes the same way through reported
        // as the other failures.
        if (status != 0)
            throw ZuFileException(status, path, 0);
        return item;
    });
}

// Answers how many items were added; matches that were left out don't count.
unsigned int CreateArchiveFile::addFilePattern(ZuArchiveContext* context, wchar_t const* pattern,
                                               ZuArchiveFolder* folder, ZuItemOptions* options, ZuItemFilter* filter,
                                               unsigned int flags)
{
    Adding adding{ownContext(context), optionsOr(options), filter, flags, {}};
    ZuPtr<ZuItemFilterListener> const listener = adding.context ? adding.context->getFilterListener() : nullptr;
    ZuPtr<FileSearch> const search = FileSearch::create(nullptr, writer_);
    search->setNameConvert(adding.options->getNameConvert());
    // The search has to treat links as the options do, or one would get the data of its target and stay a link.
    unsigned int searchFlags = adding.options->getOptionFlags() & ZuItemOption::followLinks;
    if (writer_->getArchiveFlags() & ZuArchiveFlag::caseSensitive)
        searchFlags |= ZuSearchFlag::caseSensitive;
    // Without the folders flag a recursive search would not ask for items for the folders
    // themselves.
    if (flags & ZuAddFlag::recurse)
        searchFlags |= ZuSearchFlag::recurse | ZuSearchFlag::folders;
    if (flags & ZuAddFlag::storePaths) {
        search->setPathStorage(adding.options->getPathStorage());
        search->setRelativePath(adding.options->getRelativePath());
        // With bare names there is no tree to rebuild, so the folders requested above are dropped
        // again.
        if (adding.options->getPathStorage() == ZU_PATH_NAME_ONLY)
            searchFlags &= ~ZuSearchFlag::folders;
    }
    unsigned int added = 0;
    // The search ends before the first item is added. Filter and listener are handed to it and not
    // asked again in the loop.
    unsigned int const count = search->find(pattern, searchFlags, filter, listener);
    for (auto const& [folderPath, status] : search->getUnlisted())
        reportUnlisted(adding, folderPath, status);
    ZuString path;
    for (unsigned int i = 0; i < count; ++i) {
        ZuStat stat;
        search->getItem(i, stat);
        search->getFileName(i, path);
        if (newFile(adding, path, stat, folder))
            ++added;
    }
    return added;
}
