// Extra fields: blocks of an id, a size and data, one after the other. The size takes 2 bytes in the headers of items
// and 4 in the archive's own record; that width is the last argument. What doesn't fit at the end of a buffer counts as
// absent.

#pragma once

#include <Brimcore/export.h>

// Walks: answers the data of the block, or null. The caller goes on behind the data and lowers remaining by their size.
BRIMCORE_FUNCTION unsigned char const* zuParseExtraField(unsigned char const* block, unsigned short& id,
                                                         unsigned int& size, unsigned int& remaining, int width);
BRIMCORE_FUNCTION unsigned char const* zuGetNextExtraField(unsigned char const* block, unsigned int& remaining,
                                                           int width);
BRIMCORE_FUNCTION unsigned char const* zuGetExtraFieldData(unsigned short id, unsigned int& size,
                                                           unsigned char const* buffer, unsigned int length, int width);

// A skip id leaves all blocks of that id out.
BRIMCORE_FUNCTION unsigned int zuGetExtraFieldSize(unsigned char const* buffer, unsigned short const* skipId,
                                                   unsigned int length, int width);
BRIMCORE_FUNCTION unsigned int zuCopyExtraField(unsigned char* target, unsigned char const* source,
                                                unsigned short const* skipId, unsigned int capacity,
                                                unsigned int length, int width);

// Both answer a new block of the process heap, or null when the fields don't fit. The first replaces blocks of the id.
BRIMCORE_FUNCTION unsigned char* zuAddExtraField(unsigned char const* buffer, unsigned int length, unsigned short id,
                                                 unsigned int size, unsigned char const* data, unsigned int& newLength,
                                                 int width);
BRIMCORE_FUNCTION unsigned char* zuAppendExtraField(unsigned char const* buffer, unsigned int length, unsigned short id,
                                                    unsigned int size, unsigned char const* data,
                                                    unsigned int& newLength, int width);
// In place; answers the new length.
BRIMCORE_FUNCTION unsigned int zuDelExtraField(unsigned char* buffer, unsigned short id, unsigned int length,
                                               int width);
