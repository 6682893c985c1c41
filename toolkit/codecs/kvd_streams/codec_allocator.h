#pragma once

#include <Brimcore/codecs/codec_library.h>

// A record whose codec takes its memory from the process heap.
zu_stream makeCodecRecord();
