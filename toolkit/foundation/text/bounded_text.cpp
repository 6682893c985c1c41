/*
 * Copies, joins and measures texts within given sizes, and changes their letter case in place. The
 * char and wchar_t forms of copying and measuring share templates. Copying and joining return 0 or
 * an error code, which fail also puts in errno. A count of -1 asks them to cut what doesn't fit,
 * where any other count makes it an error.
 */
#include <Brimcore/foundation/text_functions.h>

#include "foundation/text/letter_case.h"

#include <algorithm>
#include <cerrno>

namespace {

int fail(int error)
{
    errno = error;
    return error;
}

template <class Character>
unsigned int lengthUpTo(Character const* text, unsigned int max)
{
    // Without a 0 among the first max characters the result is max, and nothing behind them is
    // read.
    return text ? std::find(text, text + max, Character{}) - text : 0;
}

template <class Character>
int copyBounded(Character* target, unsigned int targetSize, Character const* source, unsigned int count)
{
    if (!target && targetSize == 0 && count == 0) {
        errno = 0;
        return 0;
    }
    if (!target || targetSize == 0)
        return fail(EINVAL);
    if (!source) {
        *target = 0;
        return fail(EINVAL);
    }
    // With a target of 4, "abcdef" and count -1 give "abc". A count of 4 fails even for a short
    // source, since the count alone must leave room for the 0.
    bool const cut = count == -1U;
    if (!cut && targetSize <= count) {
        *target = 0;
        return fail(ERANGE);
    }
    unsigned int const room = cut ? targetSize - 1 : count;
    Character* const end = std::copy_n(source, lengthUpTo(source, room), target);
    // Fills up to and including target[room], which also sets the closing 0: "ab" with count 5 is
    // followed by four zeros.
    std::fill(end, target + room + 1, Character{});
    return 0;
}

} // namespace

int zustrncpy_s(char* target, unsigned int targetSize, char const* source, unsigned int count)
{
    return copyBounded(target, targetSize, source, count);
}

int zuwcsncpy_s(wchar_t* target, unsigned int targetSize, wchar_t const* source, unsigned int count)
{
    return copyBounded(target, targetSize, source, count);
}

int zustrncat_s(char* target, unsigned int targetSize, char const* source, unsigned int count)
{
    if (!target && targetSize == 0 && count == 0) {
        errno = 0;
        return 0;
    }
    if (!target)
        return fail(EINVAL);
    if (targetSize == 0)
        return fail(ERANGE);
    if (!source && count != 0) {
        *target = 0;
        return fail(EINVAL);
    }
    unsigned int const length = lengthUpTo(target, targetSize);
    // The room includes the closing 0. A target without any 0 has room 0 and is refused unchanged.
    unsigned int const room = targetSize - length;
    if (room < 2)
        return fail(ERANGE);
    // In a target of 8 that holds "abc" the room is 5: count 4 is accepted, count 5 empties the
    // target.
    if (count != -1U && room <= count) {
        *target = 0;
        return fail(ERANGE);
    }
    // For count -1 the minimum is room - 1, which does the cutting.
    unsigned int const added = lengthUpTo(source, std::min(count, room - 1));
    *std::copy_n(source, added, target + length) = 0;
    return 0;
}

unsigned int zustrnlen_s(char const* text, unsigned int max)
{
    return lengthUpTo(text, max);
}

unsigned int zuwcsnlen_s(wchar_t const* text, unsigned int max)
{
    return lengthUpTo(text, max);
}

wchar_t* wcslwr(wchar_t* text)
{
    for (wchar_t* at = text; at && *at; ++at)
        *at = lowerCase(*at);
    return text;
}

wchar_t* wcsupr(wchar_t* text)
{
    for (wchar_t* at = text; at && *at; ++at)
        *at = upperCase(*at);
    return text;
}
