/*
 * Joins surrogate pairs into single characters and moves 0xEF80 to 0xEFFF down to 0xDC80 to
 * 0xDCFF; everything else, a lone surrogate included, passes unchanged.
 */
#include "codecs/seven_zip/plugin_text.h"

namespace {

constexpr bool isBetween(wchar_t character, wchar_t first, wchar_t last)
{
    return character >= first && character <= last;
}

} // namespace

std::wstring wideFromPlugin(std::wstring_view text)
{
    std::wstring wide;
    wide.reserve(text.size());
    for (std::size_t i = 0; i < text.size(); ++i) {
        wchar_t const character = text[i];
        // The bound is checked before text[i + 1] is read. 0xD83D and 0xDE00 give 0x10000 + 0xF400
        // + 0x200 = 0x1F600.
        bool const isPair =
            isBetween(character, 0xD800, 0xDBFF) && i + 1 < text.size() && isBetween(text[i + 1], 0xDC00, 0xDFFF);
        if (isPair)
            wide += static_cast<wchar_t>(0x10000 + ((character - 0xD800) << 10) + (text[++i] - 0xDC00));
        else if (isBetween(character, 0xEF80, 0xEFFF)) // a byte that is no UTF-8
            wide += static_cast<wchar_t>(character - 0xEF00 + 0xDC00);
        else
            wide += character;
    }
    return wide;
}
