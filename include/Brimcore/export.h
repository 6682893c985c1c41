// What a host application may call; everything else stays inside the library.

#pragma once

// For classes, and for functions that come in several forms.
#define BRIMCORE_API __attribute__((visibility("default")))

// For functions under their plain name, so that a host can also look them up at run time.
#define BRIMCORE_FUNCTION extern "C" __attribute__((visibility("default")))

// Its answers are C++ objects all the same, which clang finds strange.
#ifdef __clang__
#pragma clang diagnostic ignored "-Wreturn-type-c-linkage"
#endif
