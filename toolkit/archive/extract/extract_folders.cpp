/*
 * Makes the folders of an extraction, goes through their contents and gives them their metadata at
 * the end. extractFolder treats the folder itself when paths are kept, and its contents when
 * recursion is asked for; extractContents passes each entry to extractFound, which leads back to
 * extractItem, so nested folders take the same way. Meanwhile makeFolder collects metadata in
 * folderStats_, which applyFolderStats empties once the outermost extractItem is done.
 */
#include "archive/extract/extract_file.h"
#include "archive/factory/format_table.h"

#include <Brimcore/archive/items/archive_folder.h>

void ExtractFile::makeFolder(ZuArchiveItem* item, ZuString const& path, ZuStat const& stat)
{
    bool const isNew = targetFolder().createFolder(path);
    // Nothing is known of a folder without an entry: one that was there stays as it is.
    if (!isNew && (item->getFlags() & ZuItemFlag::virtualFolder))
        return;
    // An outer folder is added before those inside it, and applyFolderStats relies on that order
    // when it takes them from the back. The name becomes the path on the disk, as until now it was
    // the one in the archive.
    folderStats_.push_back(stat);
    folderStats_.back().setName(path);
}

void ExtractFile::applyFolderStats()
{
    // Inner folders first: what happens in a folder changes its date.
    for (; !folderStats_.empty(); folderStats_.pop_back()) {
        try {
            ZuStat const& stat = folderStats_.back();
            targetFolder().applyStat(stat.getName(), stat);
        } catch (ZuException const&) {
            // The folder and all in it are there; a date or mode that doesn't take isn't worth losing the rest for.
        }
    }
}

unsigned int ExtractFile::performFolderExtract(ZuArchiveItem* item, ZuString& path, ZuStat& stat, ZuItemFilter* filter,
                                               unsigned int flags)
{
    // Rejects the folder alone. extractFolder still goes into it, so a filter for text files
    // leaves out docs but can take docs/a.txt.
    if (filter && !filter->isMatch(stat))
        return ZuItemResult::filtered;
    if (unsigned int const result = checkTargetFolder(item, path, stat, flags))
        return result;
    if (!(flags & ZuExtractFileFlag::testOnly))
        makeFolder(item, path, stat);
    // What some tools put in a folder's entry is left there, and so is its check value.
    bool const isVirtual = item->getFlags() & ZuItemFlag::virtualFolder;
    if (formatOf(archive_->getArchiveType()).verifiesFolders && !isVirtual && item->getSize() == 0)
        archive_->extractVerify(context_, item, nullptr, nullptr);
    return 0;
}

unsigned int ExtractFile::extractFolder(ZuArchiveItem* item, ZuString& path, ZuStat& stat, ZuItemFilter* filter,
                                        unsigned int flags)
{
    // a/b/ becomes a/b, while a lone / stays as it is.
    if (path.length() > 1 && path.endsWith(L'/'))
        path.truncate(path.length() - 1);
    unsigned int count = 0;
    // Without kept paths the folder is neither made nor reported nor counted, and only its
    // contents may follow.
    if (flags & ZuExtractFileFlag::keepPaths) {
        bool const isVirtual = (item->getFlags() & ZuItemFlag::virtualFolder) != 0;
        if (context_ && !isVirtual)
            context_->notifyProgressBegin(archive_, item, itemKind(flags), path, 0);
        unsigned int result = 0;
        try {
            result = performFolderExtract(item, path, stat, filter, flags);
        } catch (ZuException const& failure) {
            // A failure other than a cancel is reported and leaves the folder uncounted, but its
            // contents are still tried.
            result = failure.getStatus();
        } catch (std::exception const&) {
            result = ZuStatus::foreignException;
        }
        unsigned int answer = 0;
        if (context_ && !isVirtual) {
            context_->notifyProgressEnd(archive_, item, itemKind(flags), path, result);
            answer = reportItem(item, path, flags);
        }
        if (result == ZuItemResult::cancelled || answer == ZuItemResult::cancelled)
            throw ZuException(ZuStatus::cancelled);
        if (result == 0)
            ++count;
    }
    if (flags & ZuExtractFileFlag::recurse)
        count += extractContents(item, path, filter, flags);
    return count;
}

unsigned int ExtractFile::extractFound(ZuArchiveItem* item, wchar_t const* destination, ZuArchiveFolder* base,
                                       ZuItemFilter* filter, unsigned int flags)
{
    if (!staysOut(item))
        return extractItem(item, destination, base, filter, flags);
    if (!(flags & ZuExtractFileFlag::recurse) || !mayHoldWanted(item))
        return 0;
    ZuString name;
    if (flags & ZuExtractFileFlag::keepPaths)
        item->getFullName(name, base, true);
    // The excluded folder itself is not made, reported or counted here. Its name still goes into
    // the path, so that its entries land where they would have been.
    return extractContents(item, itemTargetPath(name, destination), filter, flags);
}

unsigned int ExtractFile::extractContents(ZuArchiveItem* item, ZuString const& path, ZuItemFilter* filter,
                                          unsigned int flags)
{
    auto* const folder = interfaceOf<ZuArchiveFolder>(item);
    if (!folder)
        return 0;
    unsigned int count = 0;
    // mayCopy looks here to find out whether a link leads back to a folder that is still being
    // worked on.
    inside_.push_back(item);
    // Two passes, each without recursion as extractFound does the descending. Subfolders come with
    // their contents before the folder's own files: with docs/a.txt and docs/sub/b.txt, b.txt is
    // first.
    for (unsigned int const kind : {ZuItemFlag::folder, ZuItemFlag::file}) {
        ZuPtr<ZuIterator> const entries = folder->itemIterator(kind, false, ZU_SORT_POSITION, 0);
        while (ZuArchiveItem* const entry = entries->next())
            count += extractFound(entry, path, folder, filter, flags);
    }
    inside_.pop_back();
    return count;
}
