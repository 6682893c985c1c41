// Tells text from binary data. Whatever the locale: UTF-8 text is text everywhere.

#pragma once

constexpr bool isTextByte(unsigned char byte)
{
    constexpr unsigned char endOfDosText = 26;
    return (byte >= 9 && byte <= 13) || byte == endOfDosText || (byte >= 32 && byte != 127);
}
