// A pair that lets a test see what the steps of a cycle share.

#pragma once

#include "engine/cycle_steps.h"
#include "engine/pair_parts.h"
#include "engine/sync_pair.h"

namespace Daxel {

class OpenPair : public SyncPair {
public:
    PairParts& parts() { return *parts_; }
    PairParts const& parts() const { return *parts_; }
};

} // namespace Daxel
