// A search path taken apart: where to search, and what the names must be like.

#pragma once

#include <Brimcore/foundation/wide_string.h>

#include <vector>

struct SearchPath {
    // Ends with "/".
    ZuString base;
    // From the first component with wildcards on; else the last component.
    ZuString names;
    // The part of a relative path that went into the base.
    ZuString prefix;
    bool isAbsolute = false;
    bool hasWildcards = false;
    // The names stand for several levels.
    bool namesHavePath = false;
    // Set when the path climbs above the folder from which it counts: that folder's own place.
    ZuString climbedTo;

    // One pattern for each level of folders that the names go through.
    std::vector<ZuString> levelPatterns() const;
};

// relativeTo is the folder from which relative paths count; without one it is the current folder.
SearchPath parseSearchPath(wchar_t const* path, ZuString const& relativeTo, bool namesFolder);
