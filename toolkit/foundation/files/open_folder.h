// Reads the entries of a folder.

#pragma once

#include <dirent.h>

#include <memory>
#include <string>

struct CloseFolder {
    void operator()(DIR* folder) const { ::closedir(folder); }
};
using OpenFolder = std::unique_ptr<DIR, CloseFolder>;

// Empty with errno set when it can't be opened. With O_NOFOLLOW in flags, a link to a folder can't.
OpenFolder openFolder(int parent, char const* path, int flags);

// Null behind the last entry. A failure throws with the path: a folder that ended early would hide files.
dirent* nextEntry(OpenFolder const& folder, std::string const& path);

// Whether it is the folder itself or the one above.
bool isDots(dirent const* entry);
