// How the writers of several formats put their entries into the tree, and take them out again.

#pragma once

#include "archive/tree/archive_folder.h"

#include <Brimcore/archive/options/item_options.h>

// Whether a folder gets no entry of its own in the archive: nothing is known of it but its name, or the options don't
// want any. It is described by stat or, without one, by the source that is copied.
bool isTreeOnly(ZuArchiveItem* source, ZuStat const* stat, ZuItemOptions* options);

// The folder of that path, which is made where it is missing.
ZuArchiveItem* addTreeFolder(ArchiveFolder& parent, wchar_t const* path);

// For an item that failed. What lies in a folder stays there.
void removeFromTree(ZuArchiveItemUpdate* item);
