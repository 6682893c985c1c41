// Assets and their session keys. What is made here waits in the session's lists for the next sync.

#pragma once

#include "session/session.h"

#include <string>
#include <unordered_map>
#include <vector>

namespace DaxelMeta {

std::string generateAssetUrn(std::string const& kind, std::string const& cookie, std::string const& owner);

// The session's asset of that kind and cookie, whatever its name, or a new one with its first key.
boost::shared_ptr<Asset> findOrAddAsset(std::string const& name, std::string const& kind, std::string const& cookie);

// A new key for the user alone. Earlier ones stay with whoever has them.
boost::shared_ptr<AssetKey> issueAssetKey(boost::shared_ptr<Asset> asset);

// Wraps those of the user's keys that are allowed to be used for somebody who lacks them.
void giveKeys(boost::shared_ptr<Asset> const& asset, std::string const& participantUrn, int participantId);
void giveKeys(boost::shared_ptr<Asset> const& asset, boost::shared_ptr<XPID> const& participant);

} // namespace DaxelMeta
