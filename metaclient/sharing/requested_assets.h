// Which of the assets that others share with the user the user has asked for.
//
// Whoever shares one chooses its kind and its cookie, and can read what is encrypted for it. So whether it counts for
// the host is asked whenever one is looked up, and never noted on the record.

#pragma once

#include "session/session.h"

#include <string>

namespace DaxelMeta {

bool isRequested(Asset const& asset);

// From now on, also once the request is deleted, and when the service loses the asset for a while.
void rememberRequest(std::string const& asset);

// All that the session has: another device may have made some.
void rememberRequests();

} // namespace DaxelMeta
