// What a run has done after it last wrote the state lists, and before it was ended. By the next start the user may have
// used the same names anew, and given a file the very text that the lists know.

#pragma once

namespace Daxel {

struct PairParts;

// Deletions and renames.
void replaySteps(PairParts& pair);
// After the steps, since a copy can have been renamed.
void recordNotedCopies(PairParts& pair);

} // namespace Daxel
