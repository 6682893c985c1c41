// Takes back a file that was written in vain.

#pragma once

#include <Brimcore/foundation/file_system.h>

// Whether nothing is left of the file. By now its path may lead to somebody else's, and from the beginning it may have
// led through a link or to a device: those stay.
bool removeWrittenFile(wchar_t const* path, ZuExtraStat::Info const& file);
