/*
 * Writes integers as text in a given radix, for char and wchar_t. Signed values pass through
 * writeSigned, which sets the minus and leaves the digits to write. The caller provides the room:
 * a 64-bit value in radix 2 can take 65 characters with the 0.
 */
#include <Brimcore/foundation/text_functions.h>

#include <algorithm>

namespace {

template <class Character>
Character* write(unsigned long long value, Character* text, int radix)
{
    Character* end = text;
    // The digits come lowest first, 42 as "24", and are reversed afterwards. Testing at the end
    // lets 0 give one digit. The digit row serves radix 2 to 36.
    do {
        *end++ = "0123456789abcdefghijklmnopqrstuvwxyz"[value % radix];
        value /= radix;
    } while (value);
    std::reverse(text, end);
    *end = 0;
    return text;
}

template <class Character>
Character* writeSigned(long long value, Character* text, int radix)
{
    if (!text)
        return nullptr;
    bool const minus = radix == 10 && value < 0;
    if (minus)
        *text = '-';
    // Negated as unsigned, because the smallest long long has no positive counterpart. Adding
    // minus, 0 or 1, skips the sign.
    write(minus ? 0ULL - value : value, text + minus, radix);
    return text;
}

} // namespace

char* zu_i32toa(int value, char* text, int radix)
{
    return writeSigned(value, text, radix);
}

char* zu_i64toa(long long value, char* text, int radix)
{
    return writeSigned(value, text, radix);
}

char* zu_ui32toa(unsigned int value, char* text, int radix)
{
    return write(value, text, radix);
}

char* zu_ui64toa(unsigned long long value, char* text, int radix)
{
    return write(value, text, radix);
}

wchar_t* zu_i32tow(int value, wchar_t* text, int radix)
{
    return writeSigned(value, text, radix);
}

wchar_t* zu_i64tow(long long value, wchar_t* text, int radix)
{
    return writeSigned(value, text, radix);
}

void zu_ui32tow(unsigned int value, wchar_t* text, int radix)
{
    write(value, text, radix);
}

void zu_ui64tow(unsigned long long value, wchar_t* text, int radix)
{
    write(value, text, radix);
}
