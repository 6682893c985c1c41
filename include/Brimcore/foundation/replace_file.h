// How a finished file gets in the place of another: whoever opens the target finds the old file or the new one, whole,
// whatever happens to the process, the disk or the power on the way.

#pragma once

#include <Brimcore/export.h>

#include <filesystem>
#include <functional>
#include <system_error>

struct ReplaceFileOptions {
    bool replace = true; // else a target that is there gives file_exists
    bool keepMode = false;
};

// The source is gone afterwards, unless it had to be copied to another file system and somebody has saved in it
// meanwhile. It may be a folder as long as it stays on its file system. When an error is answered the target is
// untouched, and nothing lies beside it. mayReplace is asked right before each attempt to rename; its no gives
// operation_canceled.
BRIMCORE_API std::error_code replaceFile(std::filesystem::path const& source, std::filesystem::path const& target,
                                         ReplaceFileOptions options = {}, std::function<bool()> const& mayReplace = {});

// An empty file for what is to take the target's place; an empty path with an error. The umask applies to the mode. The
// name is one that the sync engine passes over, in case a killed process leaves the file behind.
BRIMCORE_API std::filesystem::path createBeside(std::filesystem::path const& target, std::error_code& error,
                                                unsigned int mode = 0666);
