// Something could not be written, whatever the system says: a full network disk may answer that access is denied.
// Whoever packs a file would take that for a file that can't be read.

#pragma once

#include <Brimcore/foundation/exception.h>

class WriteFailure : public ZuFileException {
public:
    // It is told by fileError, which is larger than any error of the system: a host may throw a copy.
    WriteFailure(unsigned int status, wchar_t const* path) : ZuFileException(status, path, ZuStatus::fileError) {}
};
