// What a host's records leave out or cut: for the reader of these archives.

#pragma once

#include <string>

// With the name as the disk has it, and at its full length. Empty for an item without a path.
std::wstring sevenZipPath(void* handle, unsigned int index);
// Where a symbolic link points, in formats that don't store this as the link's data; else empty.
std::wstring sevenZipLinkTarget(void* handle, unsigned int index);
// False when the archive ends early, or a part of its directory can't be read.
bool isSevenZipArchiveWhole(void* handle);
