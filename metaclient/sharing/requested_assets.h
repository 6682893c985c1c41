// Which of the assets that others share with the user the user has asked for.
//
// Whoever shares one chooses its kind and its cookie, and can read what is encrypted for it. So it counts for the host
// only when the user wants it.

#pragma once

#include "session/session.h"

#include <string>
#include <unordered_map>

namespace DaxelMeta {

void rememberRequest(std::string const& asset);

// Sorts them during a refresh.
class RequestedAssets {
public:
    // Goes by the session's assets as they are before it.
    RequestedAssets();

    // Once the assets are read again: of the others nobody knows yet.
    void doubtOthers() const;

    // Once the requests are, too.
    static void trustRequested();

private:
    std::unordered_map<std::string, std::string> namesForHost_; // by urn
};

} // namespace DaxelMeta
