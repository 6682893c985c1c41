// What a run has done after it last wrote the state lists, and before it was ended. By the next start the user may have
// used the same names anew, and given a file the very text that the lists know.

#pragma once

namespace Daxel {

struct PairParts;

// Brings the lists to where the run has come. Only for a step in whose middle the end came, the disk is asked.
void replayNotes(PairParts& pair);

} // namespace Daxel
