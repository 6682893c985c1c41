#include "session/session.h"

#include "crypto/password_cipher.h"
#include "crypto/rsa_keys.h"
#include "log.h"
#include "request.h"
#include "settings.h"

namespace DaxelMeta {

boost::shared_ptr<User> myUser = boost::make_shared<User>();
boost::shared_ptr<PID> myPID = boost::make_shared<PID>();
boost::shared_ptr<SID> mySID = boost::make_shared<SID>();
boost::shared_ptr<Device> myDevice = emptyDevice();
boost::shared_ptr<RecordList<Asset>> myAssets = boost::make_shared<RecordList<Asset>>();
boost::shared_ptr<RecordList<AssetKey>> myKeys = boost::make_shared<RecordList<AssetKey>>();
boost::shared_ptr<RecordList<AssetRequest>> myRequests = boost::make_shared<RecordList<AssetRequest>>();
boost::shared_ptr<RecordList<AssetRight>> myRights = boost::make_shared<RecordList<AssetRight>>();
boost::shared_ptr<RecordList<AssetFeature>> myFeatures = boost::make_shared<RecordList<AssetFeature>>();
boost::shared_ptr<RecordList<XPID>> myXPIDs = boost::make_shared<RecordList<XPID>>();

std::vector<boost::shared_ptr<DaxelMetadata>> serialized;
std::set<std::string> serialNames;

bool _passwordChanged = false;

boost::shared_ptr<Device> emptyDevice()
{
    auto const device = boost::make_shared<Device>();
    device->remoteDirty = false;
    return device;
}

void mdClearAll()
{
    accessToken.clear();
    mdClear(myPID);
    setAuthHeader();
    mdClear(mySID);
    myDevice = emptyDevice();
    mdClear(myAssets);
    mdClear(myKeys);
    mdClear(myRequests);
    mdClear(myRights);
    mdClear(myXPIDs);
}

void endSession()
{
    _passwordChanged = true;
    forgetPrivateKey();
    accessToken.clear();
    setAuthHeader();
}

void generateSinfo(std::string const& password)
{
    std::string const sproxy = makeSproxy(password);
    std::string const key = sproxyToHash(sproxy, password);
    myUser->newSproxy = sproxy;
    myUser->localDirty = true;
    mySID->shash = key;
    mySID->changed();
}

void countOwnChange()
{
    ++myUser->expectedEtag;
}

void demandRefresh()
{
    myUser->expectedEtag = 0; // which the service never counts
    myUser->localDirty = true;
}

void forgetGuests(Asset const& deleted)
{
    auto const isUnsent = [&](auto const& record) {
        return record && record->id == 0 && record->asset == deleted.urn && record->participant != myPID->urn;
    };
    std::erase_if(*myRights, isUnsent);
    std::erase_if(*myKeys, isUnsent);
    demandRefresh();
}

void fetchRequestedAsset(AssetRequest const& request)
{
    int const id = request.assetid;
    try {
        auto const asset = boost::make_shared<Asset>();
        asset->id = id;
        logLine(4, "After posting asset request, fetching asset %d", id);
        asset->get();
        logLine(4, "Acquired asset %d", id);
        if (!findRecord(myAssets, [&](Asset const& known) { return known.urn == asset->urn; }))
            myAssets->push_back(asset);

        boost::shared_ptr<XPID> owner =
            findRecord(myXPIDs, [&](XPID const& xpid) { return xpid.id == asset->ownerid; });
        if (owner) {
            logLine(4, "Asset %d owner %d already known", asset->id, owner->id);
        } else {
            logLine(4, "Asset %d owner %d unknown - fetching", asset->id, asset->ownerid);
            owner = boost::make_shared<XPID>();
            owner->id = asset->ownerid;
            owner->get();
            logLine(4, "Asset %d owner %d fetched", asset->id, owner->id);
            myXPIDs->push_back(owner);
        }
        countOwnChange();
    } catch (std::exception const&) {
        logNetworkProblem("After request was posted, unable to fetch the asset id=" + std::to_string(id) + ".");
    }
}

} // namespace DaxelMeta
