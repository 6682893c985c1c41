#include "sharing/requested_assets.h"

#include "sharing/asset_keys.h"

namespace DaxelMeta {

namespace {

// The owner has given it another cookie since it was made, and that is one of the user's own assets. Nobody has asked
// for that, however often hosts repeat the request.
bool hasTakenCookie(Asset const& asset)
{
    return asset.urn != generateAssetUrn(asset.object_kind, asset.object_cookie, asset.owner) &&
           findRecord(myAssets, [&](Asset const& own) {
               return own.owner == myPID->urn && own.object_kind == asset.object_kind &&
                      own.object_cookie == asset.object_cookie;
           });
}

} // namespace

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

void rememberRequests()
{
    for (boost::shared_ptr<AssetRequest> const& request : recordsOf(myRequests))
        if (request->participant == myPID->urn && !request->isForeign())
            rememberRequest(request->asset);
}

} // namespace DaxelMeta
