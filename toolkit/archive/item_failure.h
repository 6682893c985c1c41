// The two questions that arise when something goes wrong with one item of an archive.

#pragma once

#include <Brimcore/foundation/exception.h>

// Whether others can follow an item that ends with this status.
bool canArchiveGoOn(unsigned int status);

// Whether the item itself is to blame, so that the archive counts without it. Where memory or the disk is, no archive
// may count as saved that lacks the item: the next attempt may find more room.
bool mayLeaveItemOut(ZuException const& failure);
