// How a file of the disk is described for an archive, and what it is called there.

#pragma once

#include <Brimcore/archive/options/item_options.h>

// Removes the backslashes that take the character behind them literally.
ZuString unescapedPath(wchar_t const* path);

// The file's metadata, those of a symbolic link itself unless links are followed. False when there is no such file.
bool readFileStat(ZuStat& stat, wchar_t const* path, ZuItemOptions* options);

// addFlags are ZuAddFlag bits; nameOnly is for formats that hold a single item.
ZuString storedName(wchar_t const* fileName, wchar_t const* fullPath, ZuItemOptions* options, unsigned int addFlags,
                    bool nameOnly);

// What the options make of a file's attributes, in an archive or on the disk.
unsigned int storedAttributes(ZuStat const& stat, ZuItemOptions* options);
