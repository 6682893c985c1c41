/*
 * Converts between wide text, with one code point in each character, and bytes in the native form,
 * in code page 850 or in UTF-8. The two public conversions empty the caller's buffer, choose a
 * converter by code page and let store put the result there, so the returned pointer lives only as
 * long as that buffer's content. Bytes that are no UTF-8 are kept as escaped characters in native
 * text, make DOS text be read as code page 850, and are an error in UTF-8. Apart from that,
 * zuInitLocale sets the locale once for the process.
 */
#include <Brimcore/foundation/text_conversion.h>

#include "foundation/text/code_page_850.h"

#include <Brimcore/foundation/exception.h>

#include <algorithm>
#include <clocale>
#include <cstring>
#include <mutex>
#include <optional>

namespace {

// A byte b that is no UTF-8 travels as this plus b. Such bytes are all above 0x7F, so a lone surrogate below 0xDC80
// never stands for one.
constexpr wchar_t escapedByte = 0xDC00;

bool isEscapedByte(wchar_t character)
{
    return character >= escapedByte + 0x80 && character <= escapedByte + 0xFF;
}

bool hasUtf8(wchar_t character)
{
    // Leaves out the surrogates and whatever lies above the last code point. The test for negative
    // values matters because wchar_t may be signed.
    return (character >= 0 && character < 0xD800) || (character > 0xDFFF && character <= 0x10FFFF);
}

// Takes one character off the front; nothing when the bytes there are no UTF-8.
std::optional<wchar_t> takeUtf8(std::string_view& text)
{
    // The text mustn't be empty, since its first byte is read at once. On failure nothing is taken
    // off, so the caller can still treat that byte in its own way.
    auto const byte = [&](std::size_t i) { return static_cast<unsigned char>(text[i]); };
    unsigned char const first = byte(0);
    if (first < 0x80) {
        text.remove_prefix(1);
        return first;
    }
    // Bytes from 0x80 to 0xBF only continue a character, 0xC0 and 0xC1 could only begin forms that
    // are too long, and from 0xF5 on the result would pass 0x10FFFF.
    std::size_t const length = first < 0xC2 ? 0 : first < 0xE0 ? 2 : first < 0xF0 ? 3 : first < 0xF5 ? 4 : 0;
    if (length == 0 || length > text.size())
        return std::nullopt;
    // Keeps the value bits of the first byte, to which each further byte adds six. For E2 82 AC
    // the mask is 0x0F, and the steps are 0x2, 0x82 and 0x20AC.
    wchar_t character = first & (0x7F >> length);
    for (std::size_t i = 1; i < length; ++i) {
        if ((byte(i) & 0xC0) != 0x80)
            return std::nullopt;
        character = (character << 6) | (byte(i) & 0x3F);
    }
    // The longer forms of shorter characters would let "/" or 0 pass unseen.
    constexpr wchar_t shortest[] = {0, 0, 0x80, 0x800, 0x10000};
    // E0 80 AF would give 0x2F, which is below the 0x800 that three bytes start with. ED A0 80
    // gives the surrogate 0xD800, which hasUtf8 refuses.
    if (character < shortest[length] || !hasUtf8(character))
        return std::nullopt;
    text.remove_prefix(length);
    return character;
}

void appendUtf8(std::string& text, wchar_t character)
{
    // Callers have replaced characters without UTF-8 before. 0xE9 takes the second branch and
    // becomes C3 A9.
    if (character < 0x80) {
        text += static_cast<char>(character);
    } else if (character < 0x800) {
        text += static_cast<char>(0xC0 | (character >> 6));
        text += static_cast<char>(0x80 | (character & 0x3F));
    } else if (character < 0x10000) {
        text += static_cast<char>(0xE0 | (character >> 12));
        text += static_cast<char>(0x80 | ((character >> 6) & 0x3F));
        text += static_cast<char>(0x80 | (character & 0x3F));
    } else {
        text += static_cast<char>(0xF0 | (character >> 18));
        text += static_cast<char>(0x80 | ((character >> 12) & 0x3F));
        text += static_cast<char>(0x80 | ((character >> 6) & 0x3F));
        text += static_cast<char>(0x80 | (character & 0x3F));
    }
}

// Takes the plain ASCII off the front, which is all there is of most names: one by one its characters would take longer
// than whatever is done with the name.
template <class To, class From>
To takeAscii(From& text)
{
    // Where char is signed, bytes from 0x80 on are negative, so both bounds are needed.
    auto const isAscii = [](auto character) { return character >= 0 && character < 0x80; };
    auto const end = std::ranges::find_if_not(text, isAscii);
    To plain(text.begin(), end);
    // The caller's loop goes on with the rest, which is empty or begins with a character that
    // isn't ASCII.
    text.remove_prefix(plain.size());
    return plain;
}

std::optional<std::wstring> wideFromUtf8(std::string_view text)
{
    auto wide = takeAscii<std::wstring>(text);
    while (!text.empty()) {
        auto const character = takeUtf8(text);
        // One bad byte rejects the whole text, so that the caller can choose another reading for
        // all of it.
        if (!character)
            return std::nullopt;
        wide += *character;
    }
    return wide;
}

std::string utf8FromWide(std::wstring_view text)
{
    auto narrow = takeAscii<std::string>(text);
    for (wchar_t const character : text)
        appendUtf8(narrow, hasUtf8(character) ? character : L'?');
    return narrow;
}

std::wstring wideFromDos(std::string_view text)
{
    // Each byte gives exactly one character, so the length is known beforehand and no input can
    // fail.
    std::wstring wide(text.size(), 0);
    std::ranges::transform(text, wide.begin(),
                           [](unsigned char byte) -> wchar_t { return byte < 0x80 ? byte : codePage850[byte - 0x80]; });
    return wide;
}

std::string dosFromWide(std::wstring_view text)
{
    std::string narrow(text.size(), 0);
    std::ranges::transform(text, narrow.begin(), [](wchar_t character) -> char {
        if (character >= 0 && character < 0x80)
            return static_cast<char>(character);
        // Searches the table backwards: the character at index 5 becomes byte 0x85, and one that
        // the page lacks becomes a question mark.
        auto const found = std::ranges::find(codePage850, character);
        return found == codePage850.end() ? '?' : static_cast<char>(0x80 + (found - codePage850.begin()));
    });
    return narrow;
}

// The text with its 0, in the memory that the callers of the two conversions expect.
template <class Text>
typename Text::value_type const* store(ZuBuffer& out, Text const& text)
{
    // Counted in bytes with the closing 0. The check has to come before the call, because assign
    // takes the size in 32 bits and would get a shortened number.
    std::size_t const size = (text.size() + 1) * sizeof(typename Text::value_type);
    if (size > UINT32_MAX)
        throw ZuException(ZuStatus::outOfMemory);
    return static_cast<typename Text::value_type const*>(out.assign(text.c_str(), size));
}

} // namespace

std::wstring wideFromNative(std::string_view text)
{
    auto wide = takeAscii<std::wstring>(text);
    while (!text.empty()) {
        if (auto const character = takeUtf8(text)) {
            wide += *character;
        } else {
            // A lone byte 0xE9 becomes 0xDCE9, and the byte after it is tried afresh.
            // nativeFromWide turns it back into 0xE9, so any native text without a 0 survives the
            // way there and back unchanged.
            wide += static_cast<wchar_t>(escapedByte + static_cast<unsigned char>(text.front()));
            text.remove_prefix(1);
        }
    }
    return wide;
}

std::string nativeFromWide(std::wstring_view text)
{
    auto narrow = takeAscii<std::string>(text);
    for (wchar_t const character : text) {
        // Has to be asked before hasUtf8, which refuses these characters as surrogates and would
        // turn them into question marks.
        if (isEscapedByte(character))
            narrow += static_cast<char>(character - escapedByte);
        else
            appendUtf8(narrow, hasUtf8(character) ? character : L'?');
    }
    return narrow;
}

wchar_t const* zuCode2Unicode(ZuBuffer& out, char const* text, unsigned int length, unsigned int codePage)
try {
    // The text must not lie in this buffer, as its memory is gone before the text is read. Null
    // and empty texts both leave the buffer empty and return null.
    out.release();
    std::string_view bytes = text ? std::string_view(text, length == -1U ? std::strlen(text) : length) : "";
    if (bytes.empty())
        return nullptr;
    switch (codePage) {
    case zuCodePageNative:
        // Native text ends at its first 0 even if the length reaches further; the other code pages
        // convert zeros like other characters.
        return store(out, wideFromNative(bytes.substr(0, bytes.find('\0'))));
    case zuCodePageDos: {
        // UTF-8 is tried first: C3 A9 gives one character, and only a text that isn't valid as a
        // whole is read byte by byte from the code page.
        auto const wide = wideFromUtf8(bytes);
        return store(out, wide ? *wide : wideFromDos(bytes));
    }
    case zuCodePageUtf8:
        if (auto const wide = wideFromUtf8(bytes))
            return store(out, *wide);
        throw ZuException(ZuStatus::textConversion);
    default:
        throw ZuException(ZuStatus::invalidArgument);
    }
} catch (std::bad_alloc const&) {
    // The strings above report a lack of memory in the standard way; callers get it as a
    // ZuException like the other failures.
    throw ZuException(ZuStatus::outOfMemory);
}

char const* zuUnicode2Code(ZuBuffer& out, wchar_t const* text, unsigned int length, unsigned int* outLength,
                           unsigned int codePage)
try {
    out.release();
    // Set early, so that it is also 0 after an empty text or an exception.
    if (outLength)
        *outLength = 0;
    std::wstring_view const wide = text ? std::wstring_view(text, length == -1U ? std::wcslen(text) : length) : L"";
    if (wide.empty())
        return nullptr;
    std::string narrow;
    switch (codePage) {
    case zuCodePageNative:
        narrow = nativeFromWide(wide);
        break;
    case zuCodePageDos:
        narrow = dosFromWide(wide);
        break;
    case zuCodePageUtf8:
        narrow = utf8FromWide(wide);
        break;
    default:
        throw ZuException(ZuStatus::invalidArgument);
    }
    char const* const result = store(out, narrow);
    // Counts bytes up to the first 0, not characters: 0xE9 in UTF-8 counts as 2.
    if (outLength)
        *outLength = std::strlen(result);
    return result;
} catch (std::bad_alloc const&) {
    throw ZuException(ZuStatus::outOfMemory);
}

int zuInitLocale(bool)
{
    static std::once_flag once;
    // Setting the locale affects the whole process and isn't safe beside threads that use it, so
    // later calls leave it alone.
    std::call_once(once, [] {
        std::setlocale(LC_ALL, "");
        // Without a locale in the environment letter case would stop at ASCII.
        if (std::strcmp(std::setlocale(LC_CTYPE, nullptr), "C") == 0)
            std::setlocale(LC_CTYPE, "C.UTF-8");
    });
    return 0;
}
