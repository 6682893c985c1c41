// Answers what the RAR library asks during an operation: passwords, and where the next volume is.

#pragma once

class RarContext;
class ZuBuffer;

// The archive's password, or else what the listener answers. 0, or why there is none.
unsigned int findRarPassword(RarContext& context, ZuBuffer& password);

// userData is the number of a registered RarContext. 0 lets the library go on with what its buffer then holds, -1 gives
// up; why is kept in the context.
int MyRarCallback(unsigned int message, long userData, long first, long second) noexcept;
