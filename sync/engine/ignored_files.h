// What the engine leaves alone in both trees. The rules look at the last component of a path and at what bears it.

#pragma once

#include "support/disk_items.h"

#include <string_view>

namespace Daxel {

class IgnoredFiles {
public:
    // Links, marker files of the desktop, and what the next two know.
    static bool ignore(std::string_view name, ItemKind kind);
    // This system's own files; links too.
    static bool isMetadata(std::string_view name, ItemKind kind);
    // The cloud client's files; links too.
    static bool isDropboxMetadata(std::string_view name, ItemKind kind);

    // What an office suite keeps beside an open document.
    static bool ignoreOfficeTempFile(std::string_view name, ItemKind kind);

    // What programs leave behind in a folder: nobody misses it when the folder is deleted.
    static bool isLeftover(std::string_view name, ItemKind kind);
};

// Whether the scans leave an entry out of one of the trees: for these rules, or because it has no counterpart.
bool isLeftOut(FolderListing::Entry const& entry, bool isEncrypted);

} // namespace Daxel
