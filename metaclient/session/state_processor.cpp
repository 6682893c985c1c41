#include "session/state_processor.h"

#include "crypto/rsa_keys.h"
#include "json.h"
#include "settings.h"
#include "sharing/asset_keys.h"

#include <algorithm>
#include <array>
#include <optional>
#include <unordered_map>

namespace DaxelMeta {

namespace {

constexpr std::array<char const*, 5> upgradeTexts = {
    "Fully Compatible", "Optional Upgrade", "Suggested Upgrade", "Read Only - Upgrade required", "Requires Upgrade",
};
constexpr int readOnly = 3;

// What this client doesn't know is more than it can do.
int upgradeStateFor(AssetFeature const& feature)
{
    if (feature.compatibility == "Optional")
        return 1;
    if (feature.compatibility == "Suggested")
        return 2;
    if (feature.compatibility == "ReadOnly" || feature.compatibility.empty())
        return readOnly;
    return 4;
}

// Older signatures can't be checked. That does for a right that takes something from somebody, but not to give keys.
bool isSurelyTheUsers(AssetRight const& right)
{
    return !right.isForeign() && (right.signature.empty() || right.signature.starts_with(formatTag + "-"));
}

boost::shared_ptr<RecordList<AssetRight>> validRights(URNMap<Asset> const& assets)
{
    auto const rights = boost::make_shared<RecordList<AssetRight>>(recordsOf(myRights));
    std::erase_if(*rights, [&](boost::shared_ptr<AssetRight> const& right) {
        boost::shared_ptr<Asset> const asset = assets.record(right->asset);
        return asset && isPlanted(*right, *asset);
    });
    return rights;
}

} // namespace

StateProcessor::StateProcessor()
    : myUrn_(myPID->urn), assets_(myAssets, true), validRights_(validRights(assets_)), rights_(validRights_, true),
      xpids_(myXPIDs, true)
{
}

void StateProcessor::examineFeatures()
{
    for (boost::shared_ptr<Asset> const& asset : recordsOf(myAssets))
        asset->upgradeState = 0;
    for (boost::shared_ptr<AssetFeature> const& feature : recordsOf(myFeatures))
        if (boost::shared_ptr<Asset> const asset = assets_.record(feature->asset); asset && feature->appliesToMe())
            asset->upgradeState = std::max(asset->upgradeState, upgradeStateFor(*feature));
    for (boost::shared_ptr<Asset> const& asset : recordsOf(myAssets))
        asset->compatibility = upgradeTexts[asset->upgradeState];
}

void StateProcessor::examineRequests()
{
    for (boost::shared_ptr<AssetRequest> const& request : recordsOf(myRequests))
        examineRequest(request);
}

void StateProcessor::examineRequest(boost::shared_ptr<AssetRequest> const& request)
{
    boost::shared_ptr<Asset> const asset = assets_.record(request->asset);
    if (asset)
        request->pAsset = asset;
    bool const isAnswered = rights_.contains(request->geturn());
    if (request->participant == myUrn_)
        request->disposition = isAnswered ? "delete" : "waiting";
    else if (isAnswered)
        request->disposition = "answered";
    else
        request->disposition = asset && asset->owner == myUrn_ ? "notify" : "pending";
}

void StateProcessor::examineKeys()
{
    for (boost::shared_ptr<AssetKey> const& key : recordsOf(myKeys))
        if (key->id != 0 && key->allowed != mayUse(*key)) {
            key->allowed = !key->allowed;
            key->localDirty = true;
        }

    if (prikey_der.empty())
        return;
    replaceKeysOfTheDenied();
    KeyDistribution distribution;
    std::optional<DaxelException> failure; // of one participant's key, which holds back nobody else's
    for (boost::shared_ptr<AssetRight> const& right : *validRights_) {
        boost::shared_ptr<Asset> const asset = assets_.record(right->asset);
        boost::shared_ptr<XPID> const participant = xpids_.record(right->participant);
        if (right->access != "allow" || right->owner != myUrn_ || !asset || asset->owner != myUrn_ || !participant)
            continue;
        if (!distribution.keysLackedBy(participant->urn, *asset).empty() && isSurelyTheUsers(*right) &&
            participant->hasItsOwnKey()) {
            try {
                distribution.giveKeys(*asset, *participant);
            } catch (DaxelException const& error) {
                failure = error;
            }
        }
    }
    if (failure)
        throw *failure;
}

// Another device may have given the newest key to somebody before it heard that access was withdrawn, or before the
// withdrawal got through to the service.
void StateProcessor::replaceKeysOfTheDenied()
{
    std::unordered_map<std::string, boost::shared_ptr<AssetKey>> newest; // of the user's own, by the urn of their asset
    for (boost::shared_ptr<AssetKey> const& key : recordsOf(myKeys)) {
        boost::shared_ptr<Asset> const asset = assets_.record(key->asset);
        if (!asset || key->participant != myUrn_ || isPlanted(*key, *asset))
            continue;
        boost::shared_ptr<AssetKey>& known = newest[key->asset];
        if (!known || key->keysequence > known->keysequence)
            known = key;
    }

    URNMap<AssetKey> const keys(myKeys, false);
    for (boost::shared_ptr<AssetRight> const& right : *validRights_) {
        boost::shared_ptr<Asset> const asset = assets_.record(right->asset);
        // While a withdrawal waits for its upload, other devices go by the right that was: a new key would be given
        // away at once.
        if (right->access != "deny" || right->remoteDirty || right->participant == myUrn_ || !asset ||
            asset->owner != myUrn_ || !newest.contains(asset->urn))
            continue;
        dropUnsentCopies(*asset, right->participant);
        AssetKey held = *newest[asset->urn];
        held.participant = right->participant;
        boost::shared_ptr<AssetKey> const copy = keys.record(held.geturn());
        if (copy && copy->id != 0 && !isPlanted(*copy, *asset))
            newest[asset->urn] = issueAssetKey(asset);
    }
}

bool StateProcessor::mayUse(AssetKey const& key) const
{
    boost::shared_ptr<Asset> const asset = assets_.record(key.asset);
    if (!asset || asset->upgradeState >= readOnly || key.participant != myUrn_ || isPlanted(key, *asset))
        return false;
    // Of another guest's key the owner knows nothing: what is encrypted with it would be lost to the others.
    boost::shared_ptr<XPID> const owner = asset->owner == myUrn_ ? nullptr : xpids_.record(asset->owner);
    if (owner && owner->hasItsOwnKey() && key.isForeign(owner->pubkey))
        return false;
    if (asset->object_kind == "priv" || asset->owner == myUrn_)
        return true;
    boost::shared_ptr<AssetRight> const right = rights_.record(key.asset + "-" + myUrn_);
    return !right || right->access != "deny";
}

void deriveLocalStates()
{
    StateProcessor processor;
    processor.examineFeatures();
    processor.examineRequests();
    processor.examineKeys();
}

} // namespace DaxelMeta
