/*
 * Deletes a folder in two passes. foresee walks the whole subtree and changes nothing; only if it
 * finds nothing in the way does removeContents walk it again and delete from the bottom up. Items
 * go through removeItem, which notes each one in the journal before the deletion and the outcome
 * after it. The first outcome other than done ends the second pass, so the folders above that item
 * stay too.
 */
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

Deletion FolderDeletion::remove(std::wstring const& folder)
{
    std::string const native = nativeFromWide(folder);
    FolderListing once(native);
    if (Deletion const outcome = foresee(once, folder); outcome != Deletion::done)
        return outcome;
    FolderListing again(native);
    Deletion const outcome = removeContents(again, folder);
    return outcome == Deletion::done ? removeItem(AT_FDCWD, native, folder, true) : outcome;
}

// The name is relative to the parent's descriptor; the full path serves the journal and the look
// into the state lists.
Deletion FolderDeletion::removeItem(int parent, std::string const& name, std::wstring const& path, bool isFolder)
{
    journal_.noteDeletion(path);
    // On a busy disk the note can take seconds, and somebody may have saved the file meanwhile.
    bool const isNew = !isFolder && isNews({name, ItemVersion::at(path)}, path);
    bool const isRemoved = !isNew && unlinkat(parent, name.c_str(), isFolder ? AT_REMOVEDIR : 0) == 0;
    // errno only counts if unlinkat was called, and has to be read before noteOutcome can change
    // it. ENOTEMPTY means that something has appeared since the listing was read.
    bool const hasGrown = !isRemoved && !isNew && (errno == ENOTEMPTY || errno == EEXIST);
    journal_.noteOutcome(isRemoved);
    removedItems_ += isRemoved;
    return isRemoved ? Deletion::done : isNew || hasGrown ? Deletion::postponed : Deletion::refused;
}

Deletion FolderDeletion::foresee(FolderListing& listing, std::wstring const& folder) const
{
    Deletion outcome = Deletion::done;
    while (auto const entry = listing.next()) {
        std::wstring const path = folder + L'/' + wideFromNative(entry->name);
        Deletion ofEntry = Deletion::done;
        if (entry->version.kind == ItemKind::folder) {
            FolderListing below(listing, std::string(entry->name));
            ofEntry = foresee(below, path);
        } else if (isNews(*entry, path)) {
            // The scans never see what they leave out, so waiting for the next one would be no
            // use.
            ofEntry = isLeftOut(*entry, tree_.isEncrypted) ? Deletion::refused : Deletion::postponed;
        }
        // Postponed outweighs refused: after a README.txt the search goes on, and a newly saved
        // file further on still makes the answer postponed.
        if (ofEntry == Deletion::postponed)
            return ofEntry;
        if (ofEntry == Deletion::refused)
            outcome = ofEntry;
    }
    return outcome;
}

Deletion FolderDeletion::removeContents(FolderListing& listing, std::wstring const& folder)
{
    // Read to the end first: some file systems lose their place when entries vanish.
    std::vector<std::pair<std::string, bool>> entries;
    while (auto const entry = listing.next())
        entries.emplace_back(entry->name, entry->version.kind == ItemKind::folder);
    struct stat status;
    // Entries can only be removed from a folder that its owner may write to and enter: 0555
    // becomes 0755.
    if (fstat(listing.descriptor(), &status) == 0 && (status.st_mode & S_IRWXU) != S_IRWXU)
        fchmod(listing.descriptor(), status.st_mode | S_IRWXU);
    for (auto const& [name, isFolder] : entries) {
        std::wstring const path = folder + L'/' + wideFromNative(name);
        Deletion outcome = Deletion::done;
        if (isFolder) {
            FolderListing below(listing, name);
            outcome = removeContents(below, path);
        }
        if (outcome == Deletion::done)
            outcome = removeItem(listing.descriptor(), name, path, isFolder);
        if (outcome != Deletion::done)
            return outcome;
    }
    return Deletion::done;
}

bool FolderDeletion::isNews(FolderListing::Entry const& entry, std::wstring const& path) const
{
    if (IgnoredFiles::isLeftover(entry.name, entry.version.kind))
        return false;
    return !tree_.isAsKnown(path, entry.version) || tree_.changeOf(path);
}

} // namespace Daxel
