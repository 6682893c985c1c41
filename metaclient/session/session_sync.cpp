#include "session/session_sync.h"

#include "crypto/rsa_keys.h"
#include "request.h"
#include "session/session.h"
#include "session/state_processor.h"
#include "settings.h"
#include "sharing/asset_keys.h"

namespace DaxelMeta {

namespace {

// A User that a script has edited would take its old sproxy along and undo a password change of another device. That
// leads to a refresh, which tells the user.
bool wouldUndoPasswordChange()
{
    User current;
    current.id = myUser->id;
    return myUser->remoteDirty && current.id != 0 && current.get() && current.sproxy != myUser->sproxy;
}

// Applies the sproxy of a new password to the User as the service has it by now. Until it has arrived there, newSproxy
// stays for the next sync, and sproxy as the service has it: log-in tells by it whether the password was changed.
bool uploadUser()
{
    if (myUser->newSproxy.empty())
        return wouldUndoPasswordChange() || myUser->sync();
    myUser->id = myPID->id; // of a new account, whose PID may have got through only now
    if (!myUser->get())
        return myUser->sync();

    User before = *myUser;
    before.localDirty = true;
    try {
        myUser->sproxy = myUser->newSproxy;
        myUser->changed();
        if (myUser->sync()) {
            if (myUser->sproxy == myUser->newSproxy)
                myUser->newSproxy.clear();
            return true;
        }
    } catch (...) {
        *myUser = before;
        throw;
    }
    *myUser = before;
    return false;
}

// After a conflict it is the service's again, under the password before.
bool uploadSID()
{
    std::string const key = mySID->shash;
    if (!mySID->sync())
        return false;
    dropSproxyOfOtherSID(key);
    return true;
}

// False when the service has not taken one of the user's own records.
bool uploadOwnRecords()
{
    return myPID->sync() && myPID->id != 0 && uploadSID() && uploadUser() && myDevice->sync();
}

void uploadLists()
{
    syncList(myAssets) && syncList(myKeys) && syncList(myRights) && syncList(myRequests) && syncList(myFeatures);
}

void refreshLists()
{
    refreshList(myAssets);
    for (boost::shared_ptr<Asset> const& asset : recordsOf(myAssets))
        if (asset->object_kind != "priv" && asset->object_kind != "dropbox")
            asset->mark = false;
    removeUnmarked(*myAssets);

    auto const refreshForAssets = [assets = URNMap<Asset>(myAssets, false)](auto const& list) {
        refreshListA(list, assets);
        removeUnmarked(*list);
    };
    refreshForAssets(myKeys);
    refreshForAssets(myRequests);
    refreshForAssets(myRights);
    refreshForAssets(myFeatures);
    refreshList(myXPIDs);
    removeUnmarked(*myXPIDs);
}

// False when it ends early: without the User, or because the password is another one by now.
bool refreshAll(int etag)
{
    User user;
    user.id = myPID->id;
    if (!user.get())
        return false;
    _passwordChanged = !myUser->sproxy.empty() && user.sproxy != myUser->sproxy;
    myPID->refresh();
    if (myDevice->id != 0)
        myDevice->refresh();
    if (_passwordChanged) {
        forgetPrivateKey();
        accessToken.clear();
        setAuthHeader();
        return false;
    }

    myUser->copyUpdate(user);
    refreshLists();
    // Only now: a refresh that broke off must not count as done.
    myUser->expectedEtag = etag;
    myUser->localDirty = true;

    if (!prikey_der.empty() && myUser->authenticated && findOrAddAsset("Me-to-me", "priv", "")->id == 0)
        uploadLists();
    return true;
}

void refreshOwnXPID()
{
    if (auto const own = findRecord(myXPIDs, [](XPID const& xpid) { return xpid.id == myPID->id; }))
        own->refresh();
}

} // namespace

void sync(bool force)
{
    _passwordChanged = false;
    bool const isPIDChanged = myPID->remoteDirty && myPID->id != 0;
    bool mustRefresh = isPIDChanged;
    try {
        if (!uploadOwnRecords())
            return;
        if (ignore_email_auth)
            myUser->authenticated = true;
        if (myUser->authenticated)
            uploadLists();

        Etag current;
        current.id = myPID->id;
        if (!current.getNoSSL())
            return;
        bool const isChangedElsewhere = current.etag != myUser->expectedEtag;
        if (!isChangedElsewhere && current.etag != myUser->etag) {
            myUser->etag = current.etag;
            myUser->localDirty = true;
        }
        if (isChangedElsewhere || force) {
            mustRefresh = true;
            if (!refreshAll(current.etag))
                return;
        } else if (isPIDChanged) {
            refreshOwnXPID();
        }
    } catch (...) {
        // The service never counts 0, so the next sync reads what this one could not.
        if (mustRefresh) {
            myUser->expectedEtag = 0;
            myUser->localDirty = true;
        }
        throw;
    }
    deriveLocalStates();
}

} // namespace DaxelMeta
