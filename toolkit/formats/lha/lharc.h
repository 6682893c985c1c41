// Decodes what LHA compresses: its methods "-lh4-" to "-lh7-".

#pragma once

#include <Brimcore/foundation/stream.h>

class LHarc {
public:
    // The method is the digit in its name; any other character gives 104. Without a target the data are only decoded.
    static unsigned int meltStream(unsigned char method, unsigned long long size, ZuStream* in, ZuStream* out);
};
