#include "session/session_sync.h"

#include "account/account_creation.h"
#include "account/password.h"
#include "request.h"
#include "session/session.h"
#include "session/state_processor.h"
#include "settings.h"
#include "sharing/asset_keys.h"
#include "sharing/requested_assets.h"

#include <optional>
#include <set>
#include <string>

namespace DaxelMeta {

namespace {

// The service makes it. Without one the host's store has lost it.
void fetchLostUser()
{
    User current;
    current.id = myPID->id;
    current.get();
    myUser->copyUpdate(current);
}

// A User that a script has edited would take its old sproxy along and undo a password change of another device. That
// leads to a refresh, which tells the user.
bool wouldUndoPasswordChange()
{
    User current;
    current.id = myUser->id;
    return myUser->remoteDirty && current.id != 0 && current.get() && current.sproxy != myUser->sproxy;
}

void uploadUser()
{
    if (myUser->id == 0)
        fetchLostUser();
    if (!wouldUndoPasswordChange())
        myUser->sync();
}

// Another device may have deleted the record. Or its number has become somebody else's, after the service was set back
// to a backup.
bool isDeviceLost()
{
    Device stored;
    stored.id = myDevice->id;
    try {
        return !stored.get();
    } catch (DaxelException const& error) {
        if (!error.isRefusal())
            throw;
        return true;
    }
}

// Some services know an installation only once. Then it stays with the account that was here before.
void addDevice()
{
    myDevice->id = 0;
    try {
        myDevice->sync();
    } catch (DaxelException const& error) {
        if (error.httpCode != 409)
            throw;
        auto const devices = Device::queryAll();
        if (auto const own = findRecord(devices, [](Device const& known) { return known.urn == myDevice->urn; })) {
            myDevice->takeListed(*own);
            myDevice->sync();
            return;
        }
        myDevice->remoteDirty = false;
        myDevice->localDirty = true;
    }
}

// When the host has something new to say in a lost record, this device is in use.
void uploadDevice()
{
    if (myDevice->id == 0)
        return addDevice();
    try {
        myDevice->sync();
    } catch (DaxelException const& error) {
        if (!error.isRefusal() || !isDeviceLost())
            throw;
        addDevice();
    }
}

// A record that the service refuses holds back neither the others nor what is new there. It stays for the script to
// correct, which hears of it once the rest is done.
class Uploads {
public:
    // False when the password is another one by now, which ends the session.
    bool uploadAll()
    {
        passRefusals([] { uploadPID(); });
        if (myPID->id == 0) { // nothing else has a place at the service then
            raiseFirstRefusal();
            throw DaxelException("Internal Error", "Unable to synchronise - must login.");
        }
        bool isOpen = true;
        passRefusals([&] { isOpen = uploadSecretIdentity(); });
        if (!isOpen) {
            endSession();
            return false;
        }
        passRefusals([] { uploadUser(); });
        passRefusals([] { uploadDevice(); });
        if (ignore_email_auth)
            myUser->authenticated = true;
        uploadLists();
        return true;
    }

    void uploadLists()
    {
        if (!myUser->authenticated)
            return;
        passRefusals([] { syncList(myAssets); });
        // Should this break off, the keys follow from the rights: who lacks them, and who has to lose them.
        passRefusals([] { syncList(myRights); });
        passRefusals([] { syncList(myKeys); });
        passRefusals([] { syncList(myRequests); });
        passRefusals([] { syncList(myFeatures); });
    }

    void raiseFirstRefusal() const
    {
        if (firstRefusal_)
            throw *firstRefusal_;
    }

private:
    void passRefusals(auto const& upload)
    {
        try {
            upload();
        } catch (DaxelException const& error) {
            if (!error.isRefusal())
                throw;
            if (!firstRefusal_)
                firstRefusal_ = error;
        }
    }

    std::optional<DaxelException> firstRefusal_;
};

// The service has lost a key of the user's, and the folder with it perhaps. Files would go, too; should somebody have
// deleted it on purpose, it does no harm.
void bringBackLostKeys(std::set<std::string> const& ofOtherKinds)
{
    for (boost::shared_ptr<AssetKey> const& key : recordsOf(myKeys)) {
        if (isUnmarked(key) && !ofOtherKinds.contains(key->asset) && key->owner == myPID->urn &&
            key->participant == myPID->urn && !key->isForeign()) {
            key->id = 0;
            key->localDirty = key->remoteDirty = true;
        }
    }
}

// The service would refuse with every sync what is still to be uploaded for an asset that is gone. Requests stay, as
// they may name one that is yet to be seen here.
void setAsideUnsentOfLostAssets(URNMap<Asset> const& assets)
{
    auto const isLost = [&assets](auto const& record) { return record && !assets.contains(record->asset); };
    std::erase_if(*myRights, isLost);
    std::erase_if(*myFeatures, isLost);
    // Files may have been encrypted with a key already. It waits, in case that the asset comes back.
    for (boost::shared_ptr<AssetKey> const& key : recordsOf(myKeys))
        if (key->id == 0 && key->remoteDirty == isLost(key)) {
            key->remoteDirty = !key->remoteDirty;
            key->localDirty = true;
        }
}

void refreshLists()
{
    refreshList(myAssets);
    std::set<std::string> ofOtherKinds; // these the session leaves out, together with their keys
    for (boost::shared_ptr<Asset> const& asset : recordsOf(myAssets))
        if (asset->mark && asset->object_kind != "priv" && asset->object_kind != "dropbox") {
            asset->mark = false;
            ofOtherKinds.insert(asset->urn);
        }
    removeUnmarked(*myAssets);

    URNMap<Asset> const assets(myAssets, false);
    auto const refreshForAssets = [&assets](auto const& list) {
        refreshListA(list, assets);
        removeUnmarked(*list);
    };
    std::vector<AssetKey> const keysBefore = keysInUse();
    refreshListA(myKeys, assets);
    keepReplacedKeys(keysBefore);
    bringBackLostKeys(ofOtherKinds);
    removeUnmarked(*myKeys);
    refreshForAssets(myRequests);
    rememberRequests();
    refreshForAssets(myRights);
    refreshForAssets(myFeatures);
    refreshList(myXPIDs);
    removeUnmarked(*myXPIDs);
    setAsideUnsentOfLostAssets(assets);
}

// What the service has refused waits to be corrected.
template <class T>
void takeFresh(T& record, T& fresh)
{
    if (!record.remoteDirty)
        record.copyUpdate(fresh);
}

void refreshPID()
{
    PID fresh;
    fresh.id = myPID->id;
    fresh.get();
    // Another key under the same number is not the user's identity.
    if (fresh.urn != myPID->urn || fresh.pubkey != myPID->pubkey)
        throw oddAnswer("HTTP Response is malformed");
    takeFresh(*myPID, fresh);
}

void refreshDevice()
{
    if (myDevice->id == 0 || myDevice->remoteDirty)
        return;
    try {
        myDevice->refresh();
    } catch (DaxelException const& error) {
        if (!error.isRefusal()) // else it is lost
            throw;
    }
}

// False when the password is another one by now, which ends the session.
bool refreshAll(int etag, Uploads& uploads)
{
    User user = fetchUser();
    _passwordChanged = !myUser->sproxy.empty() && user.sproxy != myUser->sproxy;
    refreshPID();
    refreshDevice();
    if (_passwordChanged) {
        endSession();
        return false;
    }

    takeFresh(*myUser, user);
    refreshLists();
    // Only now: a refresh that broke off must not count as done.
    myUser->expectedEtag = etag;
    myUser->localDirty = true;

    if (!prikey_der.empty() && myUser->authenticated && findOrAddAsset("Me-to-me", "priv", "")->id == 0)
        uploads.uploadLists();
    return true;
}

bool hasNewKey()
{
    return findRecord(myKeys, [](AssetKey const& key) {
               return key.id == 0 && key.remoteDirty && key.participant == myPID->urn;
           }) != nullptr;
}

void refreshOwnXPID()
{
    if (auto const own = findRecord(myXPIDs, [](XPID const& xpid) { return xpid.id == myPID->id; }))
        own->refresh();
}

} // namespace

void sync(bool force)
{
    init();
    _passwordChanged = false;
    ++DaxelMetadata::currentSync;
    bool const isPIDChanged = myPID->remoteDirty && myPID->id != 0;
    bool mustRefresh = isPIDChanged;
    Uploads uploads;
    try {
        if (!uploads.uploadAll())
            return;

        Etag current;
        current.id = myPID->id;
        current.getNoSSL();
        bool const isChangedElsewhere = current.etag != myUser->expectedEtag;
        if (!isChangedElsewhere && current.etag != myUser->etag) {
            myUser->etag = current.etag;
            myUser->localDirty = true;
        }
        if (isChangedElsewhere || force) {
            mustRefresh = true;
            if (!refreshAll(current.etag, uploads))
                return;
        } else if (isPIDChanged) {
            refreshOwnXPID();
        }
    } catch (...) {
        if (mustRefresh)
            demandRefresh();
        throw;
    }
    deriveLocalStates();
    // A key that replaces one in the wrong hands is not left to the next sync.
    if (hasNewKey()) {
        uploads.uploadLists();
        deriveLocalStates();
    }
    uploads.raiseFirstRefusal();
}

} // namespace DaxelMeta
