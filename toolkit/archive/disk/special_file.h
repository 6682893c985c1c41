// Pipes, devices and sockets of the disk, where their data count and not the nodes themselves.

#pragma once

#include <Brimcore/foundation/file_system.h>
#include <Brimcore/foundation/stream.h>

#include <functional>

bool isSpecialFile(unsigned int mode);

// Opens one that is there, for reading or writing. Nobody may ever come to the other end of a pipe: after some seconds
// that is the failure 311, and isCancelled, asked meanwhile, ends it with 4.
ZuPtr<ZuStream> openSpecialFile(wchar_t const* path, unsigned int mode, unsigned int access,
                                std::function<bool()> const& isCancelled);
