// What lies in a folder of the disk that is being added to an archive.

#pragma once

#include "archive/writer/visited_folders.h"
#include "foundation/files/file_stream.h"

#include <Brimcore/archive/options/item_options.h>

#include <functional>

struct FolderEntry {
    ZuString path;
    // Has the name to store it under.
    ZuStat stat;
    OpenedFile file;
};

// Calls add with each entry, folders last. opensFiles is for whoever reads them at once. Nothing happens for a folder
// that is on the way down already. Answers the status with which the folder couldn't be read to its end, or 0.
unsigned int forEachEntry(VisitedFolders& visited, wchar_t const* folder, ZuItemOptions* options, bool opensFiles,
                          std::function<void(FolderEntry& entry)> const& add);
