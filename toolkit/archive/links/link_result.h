// How all links answer for what goes wrong while their item is written.

#pragma once

#include "archive/writer/stored_name.h"

#include <Brimcore/foundation/exception.h>

// The answer of write, or the status of a failure that keeps only this item out. What ends the archive is thrown on.
template <class Write>
unsigned int linkResult(Write const& write)
{
    try {
        return write();
    } catch (ZuException const& failure) {
        if (endsTheArchive(failure))
            throw;
        return failure.getStatus();
    }
}
