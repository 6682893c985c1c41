// What the host gets to know: each with a type, "SYNC" or "ERROR", and a message for people.

#pragma once

#include <string>
#include <vector>

namespace Daxel {

struct Notification {
    std::wstring type, message;
};

std::wstring notificationsAsJSON(std::vector<Notification> const& notifications);

} // namespace Daxel
