// What the files of an archive in several segments are called, and where they lie.

#pragma once

#include <Brimcore/foundation/wide_string.h>

#include <initializer_list>

// The format has a place for the number, as in L".z%02u".
ZuString numbered(wchar_t const* format, unsigned int number);

// The name up to its extension when that is one of these, in any case; else the whole name.
ZuString nameWithout(std::initializer_list<wchar_t const*> extensions, ZuString const& name);

// Where the split listener found a segment: it answers with the folder, or with the file itself.
ZuString folderOfAnswer(ZuString const& answer);
