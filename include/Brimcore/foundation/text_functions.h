// Bounds-checked strings, letter case, numbers as text, and the wiping of secrets.

#pragma once

#include <Brimcore/export.h>

// Overwrites size bytes; the optimiser may not drop it, not even right before the memory is freed.
BRIMCORE_FUNCTION void zuCleanseMemory(void* memory, unsigned long size);
