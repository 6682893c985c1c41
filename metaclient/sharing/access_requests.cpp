/*
 * Turns what the user asks for or decides into entries of the session's lists, which stay local
 * until sync uploads them. A request goes into myRequests. An answer adds a right to myRights or
 * changes the one there, and giveKeys puts the participant's copies into myKeys.
 */
#include "sharing/access_requests.h"

#include "json.h"
#include "sharing/asset_keys.h"
#include "sharing/requested_assets.h"

namespace DaxelMeta {

namespace {

boost::shared_ptr<Asset> assetOf(std::string const& urn)
{
    return findRecord(myAssets, [&](Asset const& asset) { return asset.urn == urn; });
}

boost::shared_ptr<AssetRight> rightOf(std::string const& participant, std::string const& asset)
{
    return findRecord(
        myRights, [&](AssetRight const& right) { return right.asset == asset && right.participant == participant; });
}

} // namespace

std::string AKFToAssetURN(std::string const& akf)
{
    // Text without a leading brace is the urn itself, so "abc" gives "abc"; an empty one goes on
    // and is refused below.
    if (!akf.empty() && akf[0] != '{')
        return akf;
    Json::Value value;
    if (akf.empty() || !parse(akf, value) || !member(value, "version").isConvertibleTo(Json::intValue) ||
        !member(value, "asset").isConvertibleTo(Json::stringValue))
        throw DaxelException("Client Error", "Bad AKF contents");
    // Version 2 still passes, 3 does not.
    if (member(value, "version").asInt() >= 3)
        throw DaxelException("Upgrade Error", "Asset information is using a newer format - upgrade required.");
    return member(value, "asset").asString();
}

void askForAsset(std::string const& akf)
{
    std::string const urn = AKFToAssetURN(akf);
    // Comes before the early return, so the wish is noted even where a right or a request is there
    // already.
    rememberRequest(urn);
    if (rightOf(myPID->urn, urn) || findRecord(myRequests, [&](auto const& request) { return request.asset == urn; }))
        return;
    auto const request = boost::make_shared<AssetRequest>();
    request->asset = urn;
    request->participant = myPID->urn;
    request->pAsset = assetOf(urn);
    myRequests->push_back(request);
}

void respondToRequest(boost::shared_ptr<AssetRequest>& request, std::string const& answer)
{
    request->disposition = "answered";
    // A right for the same participant and asset is changed rather than doubled; the request then
    // stays in the list as answered.
    if (boost::shared_ptr<AssetRight> right = rightOf(request->participant, request->asset))
        return changeAccess(right, answer);

    boost::shared_ptr<Asset> const asset = assetOf(request->asset);
    if (!asset)
        throw DaxelException("Internal Error", "Can't respond to request - requested Asset is unknown");
    if (asset->object_kind == "priv")
        throw DaxelException("Internal Error", "Illegal request for private asset.");
    auto const right = boost::make_shared<AssetRight>();
    right->asset = request->asset;
    right->owner = myPID->urn;
    right->participant = request->participant;
    right->access = answer;
    // The count goes up first and is then copied: after two decisions about this participant the
    // right gets revision 3.
    right->revision = ++asset->decisions[right->participant];
    myRights->push_back(right);
    if (answer == "allow")
        giveKeys(asset, request->participant, request->participantid);
    std::erase(*myRequests, boost::shared_ptr(request)); // a copy: the argument may lie in the list
}

void changeAccess(boost::shared_ptr<AssetRight>& right, std::string const& access)
{
    boost::shared_ptr<Asset> const asset = assetOf(right->asset);
    // A planted right is not the user's decision, so it is rewritten under the user's urn even if
    // it already says the same.
    bool const isUsersWord = !asset || !isPlanted(*right, *asset);
    if (right->access == access && isUsersWord)
        return;
    // First: were there no new key, a second attempt would find access withdrawn and change nothing.
    if (asset && access == "deny") {
        issueAssetKey(asset);
        // Copies still waiting for upload would otherwise reach the participant after the
        // withdrawal.
        dropUnsentCopies(*asset, right->participant);
    }
    if (!isUsersWord)
        right->owner = myPID->urn;
    right->access = access;
    right->changed();
    if (asset)
        ++asset->decisions[right->participant];
    // Gives only what is lacking: a participant who holds key 1 and missed key 2 while shut out
    // gets a copy of 2.
    if (asset && access == "allow")
        giveKeys(asset, right->participant, right->participantid);
}

} // namespace DaxelMeta
