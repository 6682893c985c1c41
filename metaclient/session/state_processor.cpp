#include "session/state_processor.h"

#include "crypto/rsa_keys.h"
#include "json.h"
#include "settings.h"
#include "sharing/asset_keys.h"

#include <algorithm>
#include <array>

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

// The service can list any right it likes. Only the signature shows that it is the user's.
bool isSignedByUser(AssetRight const& right)
{
    if (right.signature.empty())
        return right.remoteDirty; // not yet signed for upload
    return verifyMyText(signableText(right.signedRecord()), right.signature);
}

} // namespace

StateProcessor::StateProcessor()
    : myUrn_(myPID->urn), assets_(myAssets, true), rights_(myRights, true), xpids_(myXPIDs, true)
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
    KeyDistribution distribution;
    for (boost::shared_ptr<AssetRight> const& right : recordsOf(myRights)) {
        boost::shared_ptr<Asset> const asset = assets_.record(right->asset);
        boost::shared_ptr<XPID> const participant = xpids_.record(right->participant);
        if (right->access != "allow" || right->owner != myUrn_ || !asset || asset->owner != myUrn_ || !participant)
            continue;
        if (!distribution.keysLackedBy(participant->urn, *asset).empty() && isSignedByUser(*right) &&
            hasItsOwnKey(*participant))
            distribution.giveKeys(*asset, *participant);
    }
}

bool StateProcessor::mayUse(AssetKey const& key) const
{
    boost::shared_ptr<Asset> const asset = assets_.record(key.asset);
    if (!asset || asset->upgradeState >= readOnly || key.participant != myUrn_)
        return false;
    if (asset->object_kind == "priv")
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
