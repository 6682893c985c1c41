#pragma once

#include "session/session.h"

#include <string>

namespace DaxelMeta {

// Works out what the service does not store: which assets need a newer client, what a request means to this user, which
// keys the user may use, and who still lacks the keys of an asset that the user has shared.
class StateProcessor {
public:
    // Goes by the session's lists as they are now.
    StateProcessor();

    void examineFeatures();
    void examineRequests();
    void examineRequest(boost::shared_ptr<AssetRequest> const& request);

    // Needs the upgrade states that examineFeatures has set.
    void examineKeys();

private:
    void replaceKeysOfTheDenied();
    bool mayUse(AssetKey const& key) const;

    std::string myUrn_;
    URNMap<Asset> assets_;
    boost::shared_ptr<RecordList<AssetRight>> validRights_;
    URNMap<AssetRight> rights_;
    URNMap<XPID> xpids_;
};

// All of it, in its order: after every sync and restore.
void deriveLocalStates();

} // namespace DaxelMeta
