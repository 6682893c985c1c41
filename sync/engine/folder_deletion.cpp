#include "engine/folder_deletion.h"

#include "engine/ignored_files.h"

#include <Brimcore/foundation/text_conversion.h>

#include <boost/filesystem/exception.hpp>

#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>
#include <vector>

namespace Daxel {

bool FolderDeletion::remove(std::wstring const& folder)
{
    std::string const native = nativeFromWide(folder);
    FolderListing once(native);
    if (holdsNews(once, folder))
        return false;
    FolderListing again(native);
    if (!removeContents(again, folder))
        return false;
    return removeItem(AT_FDCWD, native, folder, true);
}

bool FolderDeletion::removeItem(int parent, std::string const& name, std::wstring const& path, bool isFolder)
{
    journal_.noteDeletion(path);
    // On a busy disk the note can take seconds, and somebody may have saved the file meanwhile.
    bool const isNew = !isFolder && isNews({name, ItemVersion::at(path)}, path);
    bool const isRemoved = !isNew && unlinkat(parent, name.c_str(), isFolder ? AT_REMOVEDIR : 0) == 0;
    journal_.noteOutcome(isRemoved);
    removedItems_ += isRemoved;
    return isRemoved;
}

bool FolderDeletion::holdsNews(FolderListing& listing, std::wstring const& folder) const
{
    while (auto const entry = listing.next()) {
        std::wstring const path = folder + L'/' + wideFromNative(entry->name);
        if (entry->version.kind != ItemKind::folder) {
            if (isNews(*entry, path))
                return true;
            continue;
        }
        FolderListing below(listing, std::string(entry->name));
        if (holdsNews(below, path))
            return true;
    }
    return false;
}

bool FolderDeletion::removeContents(FolderListing& listing, std::wstring const& folder)
{
    // Read to the end first: some file systems lose their place when entries vanish.
    std::vector<std::pair<std::string, bool>> entries;
    while (auto const entry = listing.next())
        entries.emplace_back(entry->name, entry->version.kind == ItemKind::folder);
    struct stat status;
    if (fstat(listing.descriptor(), &status) == 0 && (status.st_mode & S_IRWXU) != S_IRWXU)
        fchmod(listing.descriptor(), status.st_mode | S_IRWXU);
    for (auto const& [name, isFolder] : entries) {
        std::wstring const path = folder + L'/' + wideFromNative(name);
        if (isFolder) {
            FolderListing below(listing, name);
            if (!removeContents(below, path))
                return false;
        }
        if (!removeItem(listing.descriptor(), name, path, isFolder))
            return false;
    }
    return true;
}

bool FolderDeletion::isNews(FolderListing::Entry const& entry, std::wstring const& path) const
{
    if (IgnoredFiles::isLeftover(entry.name, entry.version.kind))
        return false;
    return !tree_.isAsKnown(path, entry.version) || tree_.changeOf(path);
}

} // namespace Daxel
