// Between narrow and wide text. Names of the file system go through unharmed, whatever bytes they hold.

#pragma once

#include <Brimcore/foundation/buffer.h>

#include <string>
#include <string_view>

// UTF-8 whatever the locale, never failing. A byte b that isn't valid UTF-8 becomes U+DC00 + b.
BRIMCORE_API std::wstring wideFromNative(std::string_view text);

// The inverse. Only U+DC80 to U+DCFF turn back into bytes, so that no escape can smuggle in a "/"; what else has no
// UTF-8 form gives "?".
BRIMCORE_API std::string nativeFromWide(std::wstring_view text);

// The code pages of the toolkit. DOS text is written in page 850, but archives hold UTF-8 under its flag too: reading
// takes whatever is valid UTF-8 as such.
inline constexpr unsigned int zuCodePageNative = 0;
inline constexpr unsigned int zuCodePageDos = 1;
inline constexpr unsigned int zuCodePageUtf8 = 65001;

// A length of -1 goes up to the 0. The result lies in out and ends in 0; null when there was nothing to convert.
BRIMCORE_FUNCTION wchar_t const* zuCode2Unicode(ZuBuffer& out, char const* text, unsigned int length,
                                                unsigned int codePage);
BRIMCORE_FUNCTION char const* zuUnicode2Code(ZuBuffer& out, wchar_t const* text, unsigned int length,
                                             unsigned int* outLength, unsigned int codePage);

// Takes the locale from the environment, once per process.
BRIMCORE_FUNCTION int zuInitLocale(bool);
