// How all links answer for what goes wrong while their item is written.

#pragma once

#include "archive/item_failure.h"

#include <Brimcore/foundation/exception.h>

// The answer of write, or the status of a failure that keeps only this item out. What else goes wrong is thrown on.
template <class Write>
unsigned int linkResult(Write const& write)
{
    try {
        return write();
    } catch (ZuException const& failure) {
        if (!mayLeaveItemOut(failure))
            throw;
        return failure.getStatus();
    }
}
