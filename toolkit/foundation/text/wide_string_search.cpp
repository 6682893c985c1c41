/*
 * Compares and searches wide text that ends with a zero. The comparisons settle null pointers
 * first through compareMissing and then return -1, 0 or 1. The searches return a position counted
 * from the start of the whole text, or -1 if nothing is found or a pointer is null.
 */
#include <Brimcore/foundation/wide_string.h>

#include "foundation/text/letter_case.h"

#include <cwchar>
#include <optional>

namespace {

// Null comes before any text, even an empty one, and the same pointer twice is equal without a
// look at the characters. No value means that both texts exist and have to be compared.
std::optional<int> compareMissing(wchar_t const* a, wchar_t const* b)
{
    if (a == b)
        return 0;
    if (!a)
        return -1;
    if (!b)
        return 1;
    return std::nullopt;
}

// The C functions promise only the sign of their result, so 7 becomes 1 - 0 = 1.
int sign(int difference)
{
    return (difference > 0) - (difference < 0);
}

int index(std::size_t found)
{
    return found == std::wstring_view::npos ? -1 : static_cast<int>(found);
}

} // namespace

unsigned int ZuString::length(wchar_t const* text)
{
    return text ? std::wcslen(text) : 0;
}

// The count limits how much of the given text has to match: "ax" with a count of 1 fits "ab". An
// empty text matches too, unless this string has no buffer.
bool ZuString::startsWith(wchar_t const* text, unsigned int count) const
{
    return str() && text && view().starts_with(std::wstring_view(text, wcsnlen(text, count)));
}

bool ZuString::endsWith(wchar_t const* text, unsigned int count) const
{
    return str() && text && view().ends_with(std::wstring_view(text, wcsnlen(text, count)));
}

bool ZuString::startsWith(wchar_t character) const
{
    return !empty() && str()[0] == character;
}

bool ZuString::endsWith(wchar_t character) const
{
    // back() must not be called on an empty view, so the test for empty has to come first.
    return !empty() && view().back() == character;
}

int ZuString::compare(wchar_t const* a, wchar_t const* b, unsigned int count)
{
    if (auto const result = compareMissing(a, b))
        return *result;
    return sign(count == -1U ? std::wcscmp(a, b) : std::wcsncmp(a, b, count));
}

int ZuString::compareIgnoreCase(wchar_t const* a, wchar_t const* b, unsigned int count)
{
    if (auto const result = compareMissing(a, b))
        return *result;
    for (; count > 0; --count, ++a, ++b) {
        wchar_t const fromA = lowerCase(*a), fromB = lowerCase(*b);
        if (fromA != fromB)
            return fromA < fromB ? -1 : 1;
        // Both characters are equal here, so this one test keeps the loop from running past the
        // end of either text. If just one text ends, the difference above has already decided:
        // "ab" comes before "abc".
        if (fromA == 0)
            break;
    }
    return 0;
}

int ZuString::compareCollate(wchar_t const* a, wchar_t const* b)
{
    if (auto const result = compareMissing(a, b))
        return *result;
    // The order depends on the current C locale, unlike in the other comparisons.
    return sign(std::wcscoll(a, b));
}

int ZuString::indexOf(wchar_t const* text, wchar_t character, unsigned int start)
{
    return text ? index(std::wstring_view(text).find(character, start)) : -1;
}

int ZuString::indexOf(wchar_t const* text, wchar_t const* find, unsigned int start)
{
    return text && find ? index(std::wstring_view(text).find(find, start)) : -1;
}

int ZuString::lastIndexOf(wchar_t const* text, wchar_t character, unsigned int start, unsigned int end)
{
    // As a list of tokens this needs its own zero. Searching for the character 0 therefore means
    // an empty list and gives -1.
    wchar_t const tokens[] = {character, 0};
    return lastTokenIndex(text, tokens, start, end);
}

int ZuString::tokenIndex(wchar_t const* text, wchar_t const* tokens, unsigned int start)
{
    return text && tokens ? index(std::wstring_view(text).find_first_of(tokens, start)) : -1;
}

// Looks from start up to, but not including, end. In "a.b.c" with start 2 and end 4 the part
// searched is "b.", where "." stands at 1, so the result is 1 + 2 = 3.
int ZuString::lastTokenIndex(wchar_t const* text, wchar_t const* tokens, unsigned int start, unsigned int end)
{
    if (!text || !tokens)
        return -1;
    std::wstring_view const searched = std::wstring_view(text).substr(0, end);
    // substr throws for a start behind the end, so this has to be tested before.
    if (start >= searched.size())
        return -1;
    int const found = index(searched.substr(start).find_last_of(tokens));
    return found < 0 ? -1 : found + static_cast<int>(start);
}
