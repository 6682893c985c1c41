// The range coder of PPMd. The coded number lies in an interval that each symbol narrows to its share. Leading bytes on
// which both ends agree are final. No carry ever runs into them: when an interval becomes too small while its ends
// still differ, it is cut short instead.

#pragma once

#include "codecs/ppmd/model.h"

#include <Brimcore/foundation/exception.h>

namespace RangeCoder {

constexpr std::uint32_t top = 1 << 24, bottom = 1 << 15;

// Calls shift for each final byte, the highest of low, before it leaves.
template <class Shift>
void normalise(PPM_DATA& model, Shift shift)
{
    std::uint32_t low = model.low, range = model.range;
    for (;;) {
        if ((low ^ (low + range)) >= top) {
            if (range >= bottom)
                break;
            range = -low & (bottom - 1);
        }
        shift(low >> 24);
        range <<= 8;
        low <<= 8;
    }
    model.low = low;
    model.range = range;
}

// No total comes near the smallest range, unless damaged data have kept a frozen model without memory for long.
inline void divide(PPM_DATA& model)
{
    if (model.interval.total > model.range) [[unlikely]]
        throw ZuException(ZuStatus::damagedData);
    model.range /= model.interval.total;
}

// The range has been divided by the total already.
inline void narrow(PPM_DATA& model)
{
    model.low += model.interval.low * model.range;
    model.range *= model.interval.high - model.interval.low;
}

} // namespace RangeCoder
