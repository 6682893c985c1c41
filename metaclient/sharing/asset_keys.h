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
boost::shared_ptr<AssetKey> issueAssetKey(boost::shared_ptr<Asset> const& asset);

// Wraps for a participant those of the asset's keys that the user may pass on and the participant lacks.
void giveKeys(boost::shared_ptr<Asset> const& asset, std::string const& participantUrn, int participantId);
void giveKeys(boost::shared_ptr<Asset> const& asset, boost::shared_ptr<XPID> const& participant);

// The same for many participants, with one look through the session's keys.
class KeyDistribution {
public:
    KeyDistribution();

    RecordList<AssetKey> keysLackedBy(std::string const& participantUrn, Asset const& asset) const;
    void giveKeys(Asset const& asset, XPID const& participant);

private:
    URNMap<AssetKey> known_;
    std::unordered_map<std::string, RecordList<AssetKey>> ownKeys_; // that may be passed on, by the urn of their asset
};

// Of the user's own keys those that files may be encrypted with, as they are now.
std::vector<AssetKey> keysInUse();

// After a refresh of the keys, keeps those that others of the same number have replaced. The service had lost them, and
// a device that didn't know them has begun anew. Containers name their key by its number: that goes back to the older
// one, which most of them need, and the other one gets the next. But if the whole asset was made again, its keys stay.
void keepReplacedKeys(std::vector<AssetKey> const& before);

// Once a participant has lost access: what the service doesn't have yet it needn't get.
void dropUnsentCopies(Asset const& asset, std::string const& participantUrn);

// Only the user makes keys and rights for an own asset. What else the service lists there is passed over: it could make
// a foreign key the newest, or tell the user that access is denied.
template <class Record>
bool isPlanted(Record const& record, Asset const& asset)
{
    return asset.owner == myPID->urn && record.isForeign();
}

} // namespace DaxelMeta
