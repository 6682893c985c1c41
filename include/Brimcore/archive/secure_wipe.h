// Deletes files so that their old bytes don't stay on the medium.

#pragma once

#include <Brimcore/foundation/stream.h>

enum ZU_FILE_WIPE : unsigned int {
    ZU_WIPE_NONE = 0, // only deletes
    ZU_WIPE_ONE_PASS = 1,
    ZU_WIPE_SEVEN_PASSES = 2,
    ZU_WIPE_THREE_PASSES = 3,
};

// A file or a whole folder. Links are removed, never followed. True when it is gone.
BRIMCORE_FUNCTION bool zuFileWipe(ZuArchiveContext* context, ZuArchiveRootFolder* root, ZuArchiveItem* item,
                                  wchar_t const* path, ZU_FILE_WIPE mode);
// Overwrites what the stream holds; root, item and name only go into the progress reports.
BRIMCORE_FUNCTION bool zuFileWipeStream(ZuArchiveContext* context, ZuArchiveRootFolder* root, ZuArchiveItem* item,
                                        wchar_t const* name, ZuStream* stream, ZU_FILE_WIPE mode);
