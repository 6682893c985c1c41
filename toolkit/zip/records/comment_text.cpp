/*
 * Turns comments into the bytes that ZIP records store, with the DOS encoding as the way out for
 * long ones.
 */
#include "zip/records/comment_text.h"

#include <Brimcore/foundation/exception.h>
#include <Brimcore/foundation/text_conversion.h>

std::optional<std::string> zipDosText(std::wstring_view text)
{
    if (text.empty())
        return std::string();
    ZuBuffer bytes;
    unsigned int length = 0;
    ZuString const terminated(text);
    // Reading the bytes back shows whether a character was lost or replaced.
    char const* const converted = zuUnicode2Code(bytes, terminated, text.size(), &length, zuCodePageDos);
    if (!converted || length > zipLongestText || ZuString(converted, length, zuCodePageDos).view() != text)
        return {};
    return std::string(converted, length);
}

std::string zipCommentBytes(std::wstring_view comment)
{
    std::string text = nativeFromWide(comment);
    if (text.size() <= zipLongestText)
        return text;
    // 40,000 accented letters of two bytes each outgrow the field in UTF-8, but fit where DOS has
    // them in one.
    if (auto old = zipDosText(comment))
        return *std::move(old);
    throw ZuException(ZuStatus::invalidArgument);
}
