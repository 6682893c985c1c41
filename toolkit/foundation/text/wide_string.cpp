/*
 * Keeps wide text in a buffer that ends with a zero, and edits it. No length is stored: view()
 * finds it by looking for the zero, and an object without a buffer counts as empty text. Both
 * append for wide text and the public insert end in the insert that takes views, which works in
 * place if there is room. Otherwise, as in findAndReplace for texts, the result is built in a new
 * buffer that replaces the old one last, so a throw on the way leaves the text as it was.
 */
#include <Brimcore/foundation/wide_string.h>

#include <Brimcore/foundation/exception.h>
#include <Brimcore/foundation/text_conversion.h>
#include <Brimcore/foundation/text_functions.h>

#include <algorithm>
#include <cwctype>

namespace {

// The byte size of the longest text with its zero must fit into 32 bits. With a wchar_t of 2 bytes
// the limit is 2147483646, and (2147483646 + 1) * 2 = 4294967294 still fits.
constexpr std::size_t maxCharacters = UINT32_MAX / sizeof(wchar_t) - 1;

// A count of -1 becomes the largest unsigned value, so that only the zero ends the text. Null
// gives an empty view.
std::wstring_view upTo(wchar_t const* text, unsigned int count)
{
    return text ? std::wstring_view(text, wcsnlen(text, count)) : std::wstring_view();
}

} // namespace

ZuString::ZuString(char const* text, unsigned int length, unsigned int codePage)
{
    append(text, length, codePage);
}

ZuString::ZuString(wchar_t const* text)
{
    append(text);
}

ZuString::ZuString(std::wstring_view text)
{
    // The size is cut to one more than allowed, not to the limit: it then fits the unsigned
    // parameter, and insert still refuses text that is too long instead of storing a part of it.
    if (!text.empty())
        append(text.data(), std::min(text.size(), maxCharacters + 1));
}

ZuString::ZuString(ZuString const& other) : ZuString(other.str()) {}

ZuString& ZuString::operator=(ZuString const& other)
{
    return *this = other.str();
}

ZuString& ZuString::operator=(char const* fileSystemText)
{
    return *this = ZuString(fileSystemText, -1, zuCodePageNative);
}

ZuString& ZuString::operator=(wchar_t const* text)
{
    std::wstring_view const wanted = upTo(text, -1);
    // The text may be a part of this string, hence wmemmove here and a complete new string in the
    // other branch before the old buffer goes.
    if (wanted.size() < capacity()) {
        std::wmemmove(this->text(), wanted.data(), wanted.size());
        this->text()[wanted.size()] = 0;
    } else {
        *this = ZuString(text);
    }
    return *this;
}

std::wstring_view ZuString::view() const
{
    return upTo(str(), -1);
}

ZuString& ZuString::append(char const* text, unsigned int length, unsigned int codePage)
{
    ZuBuffer converted;
    if (!zuCode2Unicode(converted, text, length, codePage))
        return *this;
    // An empty string takes over the converted buffer as it is. Otherwise the count leaves out the
    // zero at its end.
    if (empty())
        buffer_ = std::move(converted);
    else
        append(converted, converted.size() / sizeof(wchar_t) - 1);
    return *this;
}

ZuString& ZuString::append(wchar_t const* text, unsigned int count)
{
    std::wstring_view const old = view();
    return insert(old, old.size(), upTo(text, count));
}

ZuString& ZuString::insert(unsigned int position, wchar_t const* text, unsigned int count)
{
    return insert(view(), position, upTo(text, count));
}

// Expects old to be the view of this string, so that callers who have it needn't search for the
// zero again. A position equal to its size appends.
ZuString& ZuString::insert(std::wstring_view old, std::size_t position, std::wstring_view added)
{
    if (added.empty())
        return *this;
    if (position > old.size())
        throw ZuException(ZuStatus::invalidArgument);
    // Compares with the room that is left, as the sum of both sizes might overflow.
    if (added.size() > maxCharacters - old.size())
        throw ZuException(ZuStatus::outOfMemory);

    std::size_t const length = old.size() + added.size();
    // Text from this same buffer would be changed by the move below before it is copied. Inserting
    // the "cd" of "abcd" at 1 in place would first give "abcbcd" and then read "cb".
    bool const inside = added.data() >= old.data() && added.data() < old.data() + capacity();
    if (length < capacity() && !inside) {
        wchar_t* const at = text() + position;
        // The 1 takes the final zero along: for "abcd" and position 1 four characters move.
        std::wmemmove(at + added.size(), at, old.size() - position + 1);
        std::wmemcpy(at, added.data(), added.size());
        return *this;
    }
    ZuBuffer grown;
    auto* to = static_cast<wchar_t*>(grown.allocate((length + 1) * sizeof(wchar_t)));
    to = std::copy_n(old.data(), position, to);
    to = std::copy(added.begin(), added.end(), to);
    to = std::copy(old.begin() + position, old.end(), to);
    *to = 0;
    // Comes last because old, and perhaps added, point into the buffer that is given up here.
    buffer_ = std::move(grown);
    return *this;
}

// Adds the part to what out already holds. A start right at the end adds nothing, and a count
// beyond the end stops there.
ZuString& ZuString::mid(ZuString& out, unsigned int start, unsigned int count) const
{
    std::wstring_view const all = view();
    if (all.empty())
        throw ZuException(ZuStatus::emptyObject);
    if (start > all.size())
        throw ZuException(ZuStatus::invalidArgument);
    return out.append(all.data() + start, count);
}

// Counts the matches first, so that the result is allocated once in its exact size. For "a-b-c"
// with "--" for "-", 2 matches keep 3 characters and need 3 + 2 * 2 + 1 = 8 places. Inserted text
// isn't searched again.
ZuString& ZuString::findAndReplace(wchar_t const* find, wchar_t const* replace)
{
    std::wstring_view const wanted = upTo(find, -1);
    std::wstring_view const put = upTo(replace, -1);
    std::wstring_view const old = view();
    if (old.empty() || wanted.empty() || old.find(wanted) == old.npos)
        return *this;

    std::size_t matches = 0;
    // Goes on behind the match, so matches don't overlap: "aaa" holds "aa" once. The loop that
    // copies has to step in the same way, or the size would be wrong.
    for (std::size_t at = 0; (at = old.find(wanted, at)) != old.npos; at += wanted.size())
        ++matches;
    std::size_t const kept = old.size() - matches * wanted.size();
    // Dividing avoids an overflow of the product. There is at least one match here, as the other
    // case has returned above.
    if (put.size() > (maxCharacters - kept) / matches)
        throw ZuException(ZuStatus::outOfMemory);

    ZuBuffer result;
    auto* to = static_cast<wchar_t*>(result.allocate((kept + matches * put.size() + 1) * sizeof(wchar_t)));
    std::size_t from = 0;
    for (std::size_t at; (at = old.find(wanted, from)) != old.npos; from = at + wanted.size()) {
        to = std::copy(old.begin() + from, old.begin() + at, to);
        to = std::copy(put.begin(), put.end(), to);
    }
    *std::copy(old.begin() + from, old.end(), to) = 0;
    buffer_ = std::move(result);
    return *this;
}

ZuString& ZuString::findAndReplace(wchar_t from, wchar_t to)
{
    std::replace(text(), text() + length(), from, to);
    return *this;
}

ZuString& ZuString::trim()
{
    std::wstring_view rest = view();
    while (!rest.empty() && std::iswspace(rest.back()))
        rest.remove_suffix(1);
    while (!rest.empty() && std::iswspace(rest.front()))
        rest.remove_prefix(1);
    // Without a buffer there is no place for the zero. Otherwise the rest moves to the front
    // within the same buffer, so the ranges may overlap.
    if (str()) {
        std::wmemmove(text(), rest.data(), rest.size());
        text()[rest.size()] = 0;
    }
    return *this;
}

// A length behind the end of the text changes nothing that view() sees, as the earlier zero still
// ends it.
ZuString& ZuString::truncate(unsigned int length)
{
    if (length < capacity())
        text()[length] = 0;
    return *this;
}

ZuString& ZuString::toLower()
{
    wcslwr(text());
    return *this;
}

ZuString& ZuString::toUpper()
{
    wcsupr(text());
    return *this;
}

// Only ever makes the buffer larger and keeps the text. The strict comparison counts the place for
// the zero.
void ZuString::reallocate(unsigned int characters)
{
    if (characters < capacity())
        return;
    if (characters > maxCharacters)
        throw ZuException(ZuStatus::outOfMemory);
    ZuBuffer grown;
    auto* const to = static_cast<wchar_t*>(grown.allocate((characters + 1) * sizeof(wchar_t)));
    std::wstring_view const old = view();
    *std::copy(old.begin(), old.end(), to) = 0;
    buffer_ = std::move(grown);
}

ZuString& ZuString::attach(void* block, unsigned int size)
{
    buffer_.assign(block, size, false);
    return *this;
}

char const* ZuString::convertToAnsi(ZuBuffer& out, unsigned int* outLength) const
{
    return zuUnicode2Code(out, str(), -1, outLength, zuCodePageNative);
}

char const* ZuString::convertToMultiByte(ZuBuffer& out, unsigned int* outLength, unsigned int codePage) const
{
    return zuUnicode2Code(out, str(), -1, outLength, codePage);
}
