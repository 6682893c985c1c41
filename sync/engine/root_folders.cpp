/*
 * Decides whether a tree's folder is still the directory that was noted, by file-system id, inode
 * and birth time, and asks the items of the state list when these differ. An empty identity from
 * identifyRoot stands for a folder that can't be identified or that misses known items. The check
 * for restored folders looks at such a rejected one again, by the milder rule for another disk.
 * The last two functions compare real paths, so that source and destination don't lie in each
 * other.
 */
#include "engine/root_folders.h"

#include "engine/recorded_files.h"
#include "engine/state_files.h"
#include "support/path_relations.h"

#include <Brimcore/foundation/text_conversion.h>

#include <boost/filesystem/operations.hpp>

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>

namespace Daxel {

namespace {

// Only btrfs tells a snapshot from what it was taken of: most file systems take the number of their device for an id.
bool isAnotherDirectory(std::wstring const& folder, FolderIdentity const& found, FolderIdentity const& noted)
{
    struct statfs fileSystem;
    if (!keepsFileNumbers(folder) || statfs(nativeFromWide(folder).c_str(), &fileSystem) != 0)
        return false;
    bool const isBtrfs = static_cast<unsigned int>(fileSystem.f_type) == BTRFS_SUPER_MAGIC;
    // Outside btrfs the noted id is replaced by the found one, so just inode and birth time count.
    // Noted {7, 256, b} and found {9, 256, b} are the same directory on ext4, but two on btrfs.
    return found != (isBtrfs ? noted : FolderIdentity{found.fileSystem, noted.inode, noted.born});
}

} // namespace

bool operator==(FolderIdentity const& a, FolderIdentity const& b)
{
    // An unknown birth time matches any other, so this isn't transitive: 5 equals 0 and 0 equals
    // 7, but 5 doesn't equal 7.
    return a.fileSystem == b.fileSystem && a.inode == b.inode && (a.born == b.born || a.born == 0 || b.born == 0);
}

bool keepsFileNumbers(std::wstring const& folder)
{
    struct statfs fileSystem;
    // No answer counts as a no, so that nobody relies on inodes that may change.
    if (statfs(nativeFromWide(folder).c_str(), &fileSystem) != 0)
        return false;
    switch (static_cast<unsigned int>(fileSystem.f_type)) {
    case MSDOS_SUPER_MAGIC:
    case EXFAT_SUPER_MAGIC:
    case FUSE_SUPER_MAGIC:
    case CIFS_SUPER_MAGIC:
    case SMB2_SUPER_MAGIC:
        return false;
    default:
        return true;
    }
}

FolderIdentity identityOf(std::wstring const& folder)
{
    // All that follows asks this one descriptor. Were the path looked up each time, a mount in
    // between could mix the numbers of two directories.
    int const descriptor =
        folder.empty() ? -1 : open(nativeFromWide(folder).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (descriptor < 0)
        return {};
    struct stat status;
    struct statfs fileSystem;
    bool const isKnown = fstat(descriptor, &status) == 0 && fstatfs(descriptor, &fileSystem) == 0;
    timespec const birth = birthOf(descriptor);
    ::close(descriptor);
    if (!isKnown)
        return {};
    // Both halves are signed. Without the casts to unsigned, a negative low half would spread its
    // sign over the high one: {-1, 2} has to give 0x2FFFFFFFF.
    auto const& id = fileSystem.f_fsid.__val;
    return {static_cast<unsigned long long>(static_cast<unsigned>(id[1])) << 32 | static_cast<unsigned>(id[0]),
            status.st_ino, birth.tv_sec * 1'000'000'000LL + birth.tv_nsec};
}

namespace {

// Another disk gives its files other numbers, and all of them would be read.
bool isAsOldAs(StateEntry const& entry, std::wstring const& path)
{
    ItemVersion const now = ItemVersion::at(path);
    return now.time.tv_sec == entry.time || isAsRecorded(path, now, entry);
}

} // namespace

bool missesKnownItems(Tree const& tree, std::wstring const& folder, std::wstring const& place, bool isOtherDisk)
{
    std::wstring const below = folder + L'/';
    auto const first = tree.states.upper_bound(below); // without the folder itself
    auto last = first;
    bool hasFiles = false;
    // Keys that begin alike stand together, so the range ends at the first that doesn't. Whether
    // there are files has to be known before the second loop can pass over folders.
    for (; last != tree.states.end() && last->first.starts_with(below); ++last)
        hasFiles |= !last->second.isFolder();

    bool isAnyMissing = false;
    for (auto state = first; state != last; ++state) {
        bool const isFolder = state->second.isFolder();
        if (isFolder && hasFiles)
            continue;
        std::wstring const path = place + std::wstring(pathOf(state->first).substr(folder.size()));
        struct stat status;
        bool const isThere = lstat(nativeFromWide(path).c_str(), &status) == 0;
        // On the known disk one missing item settles it. On another disk one matching item settles
        // the opposite, even after missing ones, which is why those are merely noted until the
        // end. An empty list misses nothing.
        if (!isThere && !isOtherDisk)
            return true;
        if (isThere && isOtherDisk && (isFolder || isAsOldAs(state->second, path)))
            return false;
        isAnyMissing |= !isThere;
    }
    return isAnyMissing;
}

NotedRoots readNotedRoots(boost::filesystem::path const& file)
{
    NotedRoots roots;
    std::ifstream lines = readerOf(file);
    for (FolderIdentity& root : roots)
        lines >> root.fileSystem >> root.inode;
    if (!lines)
        return {};
    // Older notes end here.
    for (FolderIdentity& root : roots)
        lines >> root.born;
    // A birth time that couldn't be read is 0 and so matches any, which keeps notes without one
    // usable.
    return roots;
}

FolderIdentity identifyRoot(Tree const& tree, NotedRoots const& notedRoots)
{
    FolderIdentity const& noted = notedRoots[tree.isEncrypted];
    FolderIdentity const found = identityOf(tree.folder);
    // Without a note there is nothing to compare with, and the folder is taken as it is.
    if (!found || found == noted || !noted)
        return found;
    // Numbers that can't tell directories apart count as another disk, where one matching item is
    // enough. A directory that is surely a different one must have all the items that are asked
    // for.
    bool const isOtherDisk = !isAnotherDirectory(tree.folder, found, noted);
    return missesKnownItems(tree, tree.folder, tree.folder, isOtherDisk) ? FolderIdentity{} : found;
}

bool isRestored(Tree const& tree, NotedRoots const& noted)
{
    // The first check tells a rejected folder from one that isn't there. As identifyRoot has
    // already applied the milder rule wherever the numbers couldn't tell, this can hold just for a
    // directory that was surely a different one.
    return identityOf(tree.folder) && !identifyRoot(tree, noted) &&
           !missesKnownItems(tree, tree.folder, tree.folder, true);
}

bool holds(std::wstring const& folder, std::wstring const& path)
{
    std::error_code error;
    std::wstring const realFolder = realPath(folder, error), real = realPath(path, error);
    if (error)
        throw std::system_error(error, "The folders can't be told apart");
    return liesIn(realFolder, real);
}

bool areSeparateFolders(std::wstring const& source, std::wstring const& dest)
{
    // Empty names are sorted out first, so holds() isn't asked to resolve a folder that isn't set.
    return !source.empty() && !dest.empty() && !holds(source, dest) && !holds(dest, source);
}

} // namespace Daxel
