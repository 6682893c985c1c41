#include "engine/notifications.h"

namespace Daxel {

namespace {

void appendJsonText(std::wstring& json, std::wstring const& text)
{
    static constexpr wchar_t digits[] = L"0123456789abcdef";
    for (wchar_t const character : text) {
        if (character == L'"' || character == L'\\') {
            json += L'\\';
            json += character;
        } else if (character >= 0 && character < 0x20) {
            json += L"\\u00";
            json += digits[character >> 4];
            json += digits[character & 15];
        } else {
            json += character;
        }
    }
}

} // namespace

std::wstring notificationsAsJSON(std::vector<Notification> const& notifications)
{
    std::wstring json = L"{\"notifications\":[";
    for (auto const& [type, message] : notifications) {
        json += json.ends_with(L'[') ? L"{\"type\":\"" : L",{\"type\":\"";
        appendJsonText(json, type);
        json += L"\",\"message\":\"";
        appendJsonText(json, message);
        json += L"\"}";
    }
    return json + L"]}";
}

} // namespace Daxel
