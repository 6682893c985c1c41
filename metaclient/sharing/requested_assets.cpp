#include "sharing/requested_assets.h"

#include "crypto/tagged_text.h"

namespace DaxelMeta {

namespace {

std::string nameForHost(Asset const& asset)
{
    return asset.object_kind + "-" + asset.object_cookie;
}

// The owner has given it another cookie since it was made, and that is one of the user's own assets. Nobody has asked
// for that, however often hosts repeat the request.
bool hasTakenCookie(Asset const& asset)
{
    std::string const name = nameForHost(asset);
    return !asset.urn.starts_with(urnsafe(name) + "-") &&
           findRecord(myAssets, [&](Asset const& own) { return own.owner == myPID->urn && nameForHost(own) == name; });
}

// The urn ends with the owner who was asked. Nobody asks for an own asset; but the user's key to it has all members of
// a request, and would pass for one.
bool isRequested(Asset const& asset)
{
    return myUser->requestedAssets.contains(asset.urn) && asset.urn.ends_with("-" + asset.owner) &&
           !hasTakenCookie(asset);
}

void rememberRequest(std::string const& asset)
{
    if (myUser->requestedAssets.insert(asset).second)
        myUser->localDirty = true;
}

void trustWhatIsRequested()
{
    for (boost::shared_ptr<Asset> const& asset : recordsOf(myAssets))
        if (asset->isUnasked && isRequested(*asset)) {
            asset->isUnasked = false;
            asset->localDirty = true;
        }
}

} // namespace

void wantAsset(std::string const& urn)
{
    rememberRequest(urn);
    trustWhatIsRequested();
}

RequestedAssets::RequestedAssets()
{
    for (boost::shared_ptr<Asset> const& asset : recordsOf(myAssets)) {
        namesForHost_[asset->urn] = nameForHost(*asset);
        if (asset->owner != myPID->urn && !asset->isUnasked)
            rememberRequest(asset->urn);
    }
}

void RequestedAssets::doubtNew() const
{
    for (boost::shared_ptr<Asset> const& asset : recordsOf(myAssets)) {
        auto const known = namesForHost_.find(asset->urn);
        bool const isNew = known == namesForHost_.end();
        if (asset->owner != myPID->urn && (isNew || (known->second != nameForHost(*asset) && hasTakenCookie(*asset))))
            asset->isUnasked = asset->localDirty = true;
    }
}

void RequestedAssets::trustRequested() const
{
    for (boost::shared_ptr<AssetRequest> const& request : recordsOf(myRequests))
        if (request->participant == myPID->urn && !request->isForeign())
            rememberRequest(request->asset);
    trustWhatIsRequested();
}

} // namespace DaxelMeta
