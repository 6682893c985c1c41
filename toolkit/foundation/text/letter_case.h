// Letter case as the locale has it, except for ASCII: in Turkish the small form of I is another letter, and a file
// named in capitals would lose its type.

#pragma once

#include <cwctype>

inline wchar_t lowerCase(wchar_t character)
{
    if (character >= 0 && character < 0x80)
        return character >= L'A' && character <= L'Z' ? character + (L'a' - L'A') : character;
    return std::towlower(character);
}

inline wchar_t upperCase(wchar_t character)
{
    if (character >= 0 && character < 0x80)
        return character >= L'a' && character <= L'z' ? character - (L'a' - L'A') : character;
    return std::towupper(character);
}
