// Asking for access to somebody's asset, and granting or withdrawing it.

#pragma once

#include "session/session.h"

#include <string>

namespace DaxelMeta {

// Reads what Asset::asAKF writes, and the plain urn of older clients.
std::string AKFToAssetURN(std::string const& akf);

// Also tells this device that the user wants the asset. Others may not see the request any more.
void askForAsset(std::string const& akf);

// "allow" or "deny". Withdrawing access makes a new key: the old ones are known to the participant.
void respondToRequest(boost::shared_ptr<AssetRequest>& request, std::string const& answer);
void changeAccess(boost::shared_ptr<AssetRight>& right, std::string const& access);

} // namespace DaxelMeta
