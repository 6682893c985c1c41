// The library takes the end of a cut volume for the end of the archive. The blocks tell them apart.

#pragma once

#include <Brimcore/foundation/stream.h>

// Throws 1112 when the volume ends amid a block, or before the one that must be last. Nobody can tell where headers are
// encrypted, or behind a program that extracts the archive.
void requireWholeRarVolume(ZuStream* volume);
