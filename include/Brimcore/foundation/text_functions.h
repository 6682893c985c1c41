// Bounds-checked strings, letter case, numbers as text, and the wiping of secrets.

#pragma once

#include <Brimcore/export.h>

#include <cwchar>

// Overwrites size bytes; the optimiser may not drop it, not even right before the memory is freed.
BRIMCORE_FUNCTION void zuCleanseMemory(void* memory, unsigned long size);

// Answer 0, or what errno says too: EINVAL for missing texts, ERANGE when there is no room; the target is then empty.
// A count of -1 cuts the text to fit.
BRIMCORE_FUNCTION int zustrncpy_s(char* target, unsigned int targetSize, char const* source, unsigned int count);
BRIMCORE_FUNCTION int zuwcsncpy_s(wchar_t* target, unsigned int targetSize, wchar_t const* source, unsigned int count);
BRIMCORE_FUNCTION int zustrncat_s(char* target, unsigned int targetSize, char const* source, unsigned int count);
BRIMCORE_FUNCTION unsigned int zustrnlen_s(char const* text, unsigned int max);
BRIMCORE_FUNCTION unsigned int zuwcsnlen_s(wchar_t const* text, unsigned int max);

BRIMCORE_FUNCTION wchar_t* wcslwr(wchar_t* text);
BRIMCORE_FUNCTION wchar_t* wcsupr(wchar_t* text);

// Radix 2 to 36. Only radix 10 knows negative numbers; the others show the 64-bit pattern, which takes up to 65
// characters.
BRIMCORE_FUNCTION char* zu_i32toa(int value, char* text, int radix);
BRIMCORE_FUNCTION char* zu_i64toa(long long value, char* text, int radix);
BRIMCORE_FUNCTION char* zu_ui32toa(unsigned int value, char* text, int radix);
BRIMCORE_FUNCTION char* zu_ui64toa(unsigned long long value, char* text, int radix);
BRIMCORE_FUNCTION wchar_t* zu_i32tow(int value, wchar_t* text, int radix);
BRIMCORE_FUNCTION wchar_t* zu_i64tow(long long value, wchar_t* text, int radix);
BRIMCORE_FUNCTION void zu_ui32tow(unsigned int value, wchar_t* text, int radix);
BRIMCORE_FUNCTION void zu_ui64tow(unsigned long long value, wchar_t* text, int radix);
