/*
 * Keeps a record of the disks mounted inside the two trees, and derives from it which folders are
 * out of reach. look compares the record with what is mounted now, holds on to the old entry
 * wherever a change would make known files seem deleted, and writes the result down. The other
 * methods use what the last look has left; isLost also asks the disk again. Before the first look
 * nothing counts as out of reach or lost.
 */
#include "engine/inner_disks.h"

#include "engine/replacement.h"
#include "engine/state_files.h"
#include "support/path_relations.h"

#include <Brimcore/foundation/text_conversion.h>

#include <boost/filesystem/operations.hpp>

#include <algorithm>
#include <memory>
#include <mntent.h>
#include <optional>

namespace Daxel {

namespace {

using Disks = std::map<std::wstring, FolderIdentity>;

// Nothing when no look has been written down yet.
std::optional<Disks> readDisks(boost::filesystem::path const& file)
{
    std::ifstream lines = readerOf(file);
    if (!lines)
        return std::nullopt;
    Disks disks;
    FolderIdentity disk;
    // The path comes last and takes the rest of the line, so it may hold blanks: "2049 2 /mnt/my
    // disk".
    for (std::string path; lines >> disk.fileSystem >> disk.inode && lines.get() && std::getline(lines, path);)
        disks[wideFromNative(path)] = disk;
    return disks;
}

bool writeDisks(Disks const& disks, boost::filesystem::path const& file)
{
    try {
        Replacement replacement(file);
        for (auto const& [path, disk] : disks)
            replacement.stream() << disk.fileSystem << ' ' << disk.inode << ' ' << nativeFromWide(path) << '\n';
        replacement.finish();
        replacement.putInPlace();
        return true;
    } catch (boost::filesystem::filesystem_error const&) {
        return false;
    }
}

void addMounted(Tree const& tree, Disks& disks)
{
    std::error_code unreadable;
    // The mount table has paths without links. If the tree's folder /home/docs leads to
    // /data/docs, a disk at /data/docs/usb is recorded as /home/docs/usb.
    std::wstring const realRoot = realPath(tree.folder, unreadable);
    std::unique_ptr<FILE, int (*)(FILE*)> const mounts(setmntent("/proc/self/mounts", "re"), endmntent);
    mntent mount;
    char line[16384];
    while (mounts && getmntent_r(mounts.get(), &mount, line, sizeof line)) {
        std::wstring const path = wideFromNative(mount.mnt_dir);
        // What mounts disks on demand is there without them, too.
        bool const isDisk = mount.mnt_type != std::string_view("autofs") && path.find(L'\n') == path.npos;
        // A path with a line break would spoil the record, which has one disk a line. A disk
        // mounted at the root itself isn't an inner one.
        if (!isDisk || !liesIn(realRoot, path) || path == realRoot)
            continue;
        std::wstring const folder = tree.folder + path.substr(realRoot.size());
        if (FolderIdentity const disk = identityOf(folder))
            disks[folder] = disk;
    }
}

FolderIdentity diskAt(Disks const& disks, std::wstring const& path)
{
    auto const disk = disks.find(path);
    return disk == disks.end() ? FolderIdentity{} : disk->second;
}

// Whether files would count as deleted because a disk has come, gone or been exchanged.
bool isDoubtful(Tree const& tree, std::wstring const& path, Disks const& before, Disks const& now)
{
    // An empty identity stands for no disk, so one comparison covers a disk that has come, gone or
    // been exchanged.
    FolderIdentity const was = diskAt(before, path), is = diskAt(now, path);
    if (was == is)
        return false;
    if (!is)
        for (auto const& [place, disk] : now)
            if (disk == was && !before.contains(place)) // it went along with a folder that was renamed
                return missesKnownItems(tree, path, place, true);
    return missesKnownItems(tree, path, path, was && is);
}

} // namespace

std::vector<std::wstring> InnerDisks::look(boost::filesystem::path const& file, std::array<Tree const*, 2> const& trees)
{
    if (!noted_)
        noted_ = readDisks(file);
    Disks const before = noted_.value_or(Disks{});
    Disks now;
    for (auto const& [path, disk] : before)
        if (identityOf(path) == disk) // asked first: this mounts it if that happens on demand
            now[path] = disk;
    for (Tree const* const tree : trees)
        addMounted(*tree, now);

    std::set<std::wstring> paths, outOfReach;
    for (Disks const& disks : {before, now})
        for (auto const& disk : disks)
            paths.insert(disk.first);
    Disks accepted;
    for (Tree const* const tree : trees) {
        for (std::wstring const& path : paths) {
            if (!liesIn(tree->folder, path))
                continue;
            // Without an earlier record there is nothing to compare with, and what is mounted now
            // is accepted as it is.
            bool const isHeld = noted_ && isDoubtful(*tree, path, before, now);
            if (isHeld)
                outOfReach.insert(keyBelow(tree->folder, path, true));
            // A held folder keeps its old entry, or none if it had none, so the next look meets
            // the same difference and asks again until the doubt is gone.
            if (FolderIdentity const disk = diskAt(isHeld ? before : now, path))
                accepted[path] = disk;
        }
    }

    std::vector<std::wstring> news;
    // Both sets are sorted, as set_difference requires. Only folders that weren't out of reach at
    // the last look are reported.
    std::ranges::set_difference(outOfReach, outOfReach_, std::back_inserter(news));
    outOfReach_ = std::move(outOfReach);
    // This must compare before noted_ is overwritten. A first look gets written even if it found
    // no disks, because an empty record differs from none. After a failed write isWritten_ stays
    // false, and the next look tries again.
    isWritten_ = isWritten_ && noted_ == accepted;
    noted_ = std::move(accepted);
    isWritten_ = isWritten_ || writeDisks(*noted_, file);
    return news;
}

bool InnerDisks::isOutOfReach(std::wstring_view key) const
{
    return std::ranges::any_of(outOfReach_, [&](std::wstring const& folder) { return liesIn(folder, key); });
}

bool InnerDisks::mustStay(std::wstring_view key) const
{
    // With a disk out of reach at a/usb, a file below it must stay, and so must the folder a,
    // whose deletion would take the disk's place along. A file beside it, such as a/b.txt, may go.
    bool const isFolder = key.ends_with(L'/');
    return isOutOfReach(key) || (isFolder && std::ranges::any_of(outOfReach_, [&](std::wstring const& folder) {
                                     return liesIn(key, folder);
                                 }));
}

bool InnerDisks::isLost(std::wstring const& path) const
{
    // Identities are asked for anew, so a disk that went after the last look is noticed, too.
    return noted_ && std::ranges::any_of(*noted_, [&](auto const& disk) {
               return liesIn(disk.first, path) && identityOf(disk.first) != disk.second;
           });
}

std::vector<std::wstring> InnerDisks::folders() const
{
    // A disk that is gone but still held is among them.
    std::vector<std::wstring> folders;
    for (auto const& disk : noted_.value_or(Disks{}))
        folders.push_back(disk.first);
    return folders;
}

} // namespace Daxel
