#pragma once

#include "archive/archive_context.h"

#include <Brimcore/archive/extract_archive.h>

// Copies an item's decoded data under all checks that the source has for them, and throws what they say. Answers how
// much went to the target, which is closed then.
unsigned long long copyVerified(ArchiveContext* context, ZuExtractArchive& source, ZuArchiveItem& item, ZuStream* data,
                                ZuStream* target);

// The item's decoded data for copyVerified, into a target that can't go back: an encoder or a pipe.
ZuPtr<ZuStream> openForPipe(ArchiveContext* context, ZuExtractArchive& source, ZuArchiveItem& item);
