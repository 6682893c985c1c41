#include "engine/engine_log.h"
#include "engine/sync_pair.h"

#include <boost/filesystem/operations.hpp>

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

void SyncPair::putNotification(std::wstring const& type, std::wstring const& message)
{
    notifications.push_back({type, message});
}

std::wstring SyncPair::getNotificationsJSON()
{
    std::wstring json = L"{\"notifications\":[";
    for (std::size_t i = 0; i < notifications.size(); ++i) {
        json += i == 0 ? L"{\"type\":\"" : L",{\"type\":\"";
        appendJsonText(json, notifications[i][0]);
        json += L"\",\"message\":\"";
        appendJsonText(json, notifications[i][1]);
        json += L"\"}";
    }
    return json + L"]}";
}

void SyncPair::clearNotifications()
{
    notifications.clear();
}

void SyncPair::setLogFolder(std::wstring const& folder)
{
    boost::system::error_code unreadable;
    if (boost::filesystem::exists(folder, unreadable))
        Log::init(boost::filesystem::path(folder));
}

} // namespace Daxel
