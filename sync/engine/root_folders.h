// The two folders that a pair was given. When a disk is unmounted, its mount point is a folder too, an empty one: taken
// for the real one, it would say that every file was deleted.

#pragma once

#include "engine/tree.h"

#include <array>
#include <boost/filesystem/path.hpp>
#include <string>

namespace Daxel {

// Which directory a path led to; zeros for none. Device numbers would change at a restart, file-system ids don't.
struct FolderIdentity {
    unsigned long long fileSystem = 0;
    unsigned long long inode = 0;
    // In nanoseconds, 0 when nobody knows: a new folder can get the number of the one that was deleted before it.
    long long born = 0;

    explicit operator bool() const { return inode != 0; }
    friend bool operator==(FolderIdentity const& a, FolderIdentity const& b);
};

FolderIdentity identityOf(std::wstring const& folder);

// Some file systems number everything anew each time they are mounted.
bool keepsFileNumbers(std::wstring const& folder);

// Whether items that are known below the folder would count as deleted, were the place taken for it. Another disk, or a
// known one under a new number, is the right one as soon as it holds a file that is as old as it should be. Anything
// else may be what programs have made anew because they missed it, and what lay there before the disk was mounted.
// Folders tell nothing as long as there are files.
bool missesKnownItems(Tree const& tree, std::wstring const& folder, std::wstring const& place, bool isOtherDisk);

// Source and destination, as they were when the state lists were last written.
using NotedRoots = std::array<FolderIdentity, 2>;

NotedRoots readNotedRoots(boost::filesystem::path const& file);

// None when there is no such folder, or when it's another one than the noted and misses what the tree's state list
// knows.
FolderIdentity identifyRoot(Tree const& tree, NotedRoots const& noted);

// Whether the folder is another one that holds known files, but not all: a backup, or one that a cloud client fetches
// anew. What is missing there was saved after the backup or is still to come, and nobody has deleted it.
bool isRestored(Tree const& tree, NotedRoots const& noted);

// Or is the same, whatever links lead there.
bool holds(std::wstring const& folder, std::wstring const& path);
// Both are set, and neither holds the other.
bool areSeparateFolders(std::wstring const& source, std::wstring const& dest);

} // namespace Daxel
