// Describes what stands under a name on the disk.

#pragma once

#include <Brimcore/foundation/item_stat.h>

// Follows a link, and answers false when there is nothing behind the name. linkStat, if given, gets the link itself,
// also one that leads nowhere, or an empty usage mask when there is none. The names are left to the caller.
bool readEntryStat(int folder, char const* path, ZuStat& out, ZuStat* linkStat);

// Sets the name, and the hidden attribute that goes with some.
void setEntryName(ZuStat& stat, wchar_t const* name);
