// The last step of a save in place.

#pragma once

#include "archive/archive_context.h"
#include "archive/editable/file_version.h"

#include <Brimcore/archive/secure_wipe.h>

#include <functional>

struct ReplacedArchive {
    // What lies there now, unless somebody has already replaced that in turn.
    FileVersion placed;
    // Whoever still has the old archive open reads nothing of use there.
    bool isOldWiped;
};

// Puts the finished archive source in the place of target, which has to exist, and wipes or removes the old one. Every
// failure leaves the old archive as it was. mayReplace is asked right before; its no gives 317.
ReplacedArchive replaceArchiveFile(ArchiveContext* context, ZuArchiveRootFolder* root, wchar_t const* target,
                                   wchar_t const* source, ZuStat const* stat, ZU_FILE_WIPE wipeMode,
                                   std::function<bool()> const& mayReplace);

// stat goes on a file that has to be copied from another file system; a file that is moved keeps its own metadata.
BRIMCORE_FUNCTION bool zuReplaceArchiveFile(ArchiveContext* context, ZuArchiveRootFolder* root, wchar_t const* target,
                                            wchar_t const* source, ZuStat* stat, ZU_FILE_WIPE wipeMode,
                                            unsigned int flags);
BRIMCORE_FUNCTION unsigned int zuGetCPUCount();
