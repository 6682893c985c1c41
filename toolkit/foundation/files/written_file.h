// What is left to do with a file that was written: to give it its metadata, or to take it back.

#pragma once

#include <Brimcore/foundation/file_system.h>

// Whether nothing is left of the file. By now its path may lead to somebody else's, and from the beginning it may have
// led through a link or to a device: those stay.
bool removeWrittenFile(wchar_t const* path, ZuExtraStat::Info const& file);

// A shared folder of a virtual machine, or a network disk, may refuse to change modes or dates, and gives all files the
// same mode: the file is whole all the same.
void setWrittenFileStat(wchar_t const* path, ZuStat const& stat, unsigned int options);
