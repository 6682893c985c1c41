// Copies between two files without taking the bytes through memory.

#pragma once

#include "foundation/files/file_stream.h"

// From where the one stands to where the other does; both move on. Answers the bytes copied: fewer at the end of the
// source, and where the system can't go on. Whoever then reads and writes the rest learns why.
unsigned long long copyFileRange(FileStream& from, FileStream& to, unsigned long long size);
