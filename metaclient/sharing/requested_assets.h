// Which of the assets that others share with the user the user has asked for.
//
// Whoever shares one chooses its kind and its cookie, and can read what is encrypted for it. So it counts for the host
// only when the user wants it.

#pragma once

#include "session/session.h"

#include <string>
#include <unordered_map>

namespace DaxelMeta {

// From now on, also once the request is deleted, and when the service loses the asset for a while.
void wantAsset(std::string const& urn);

// Finds them during a refresh.
class RequestedAssets {
public:
    // Goes by the session's assets as they are before it.
    RequestedAssets();

    // Once the assets are read again. None that is new counts before a request for it is seen.
    void doubtNew() const;

    // Once the requests are, too. Another device may have made one.
    void trustRequested() const;

private:
    std::unordered_map<std::string, std::string> namesForHost_; // by urn
};

} // namespace DaxelMeta
