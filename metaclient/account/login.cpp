#include "account/login.h"

#include "account/password.h"
#include "crypto/password_cipher.h"
#include "crypto/rsa_keys.h"
#include "crypto/tagged_text.h"
#include "request.h"
#include "session/session.h"
#include "settings.h"
#include "text_coding.h"

#include <utility>

namespace DaxelMeta {

namespace {

// Whether the password opens the session as it was restored, and is still the account's as far as can be seen.
bool logInOffline(std::string const& email, std::string const& password)
{
    if (myPID->email != email || !mySID->decryptOK(password))
        return false;
    pubkey_b64 = ownPublicKey();
    bool const isUploaded = !mySID->remoteDirty && myUser->newSproxy.empty();
    if (myUser->sproxy.empty()) {
        if (isUploaded)
            return true;
        completeSecretIdentity(password);
    }
    try {
        Sproxy current;
        current.fetch("sproxy/" + urlencode(email) + "/", false);
        return current.sproxy.empty() ? !isUploaded : opensAccount(current, password);
    } catch (std::exception const&) {
        return true;
    }
}

// Nothing of the account before may be uploaded for the next one.
void leaveAccount()
{
    *myUser = User();
    mdClear(myAssets);
    mdClear(myKeys);
    mdClear(myRequests);
    mdClear(myRights);
    mdClear(myFeatures);
    mdClear(myXPIDs);
    // It is the same installation. The next account uploads it, under a number and a signature of its own.
    if (myDevice->id != 0 || !myDevice->signature.empty())
        myDevice->remoteDirty = true;
    myDevice->localDirty = true;
    myDevice->id = 0;
    myDevice->signature.clear();
    myDevice->recovery_code.clear();
    // Whoever was shut out here, it wasn't the next one.
    myDevice->owner_disabled = false;
    if (!myDevice->owner.empty())
        myDevice->owner = myPID->urn;
}

boost::shared_ptr<PID> fetchPID(int id)
{
    auto const pid = boost::make_shared<PID>();
    pid->id = id;
    int const previousId = std::exchange(myPID->id, id); // by which the token is renewed if it runs out right away
    try {
        pid->get();
        checkPrefix(pid->pubkey, formatTag);
        if (pid->pubkey != ownPublicKey() || !pid->hasItsOwnKey())
            throw DaxelException("Not Found Error", "PID not found");
    } catch (...) {
        myPID->id = previousId;
        throw;
    }
    return pid;
}

void openSID(Sproxy const& sproxy, std::string const& password)
{
    std::string const key = sproxyToHash(sproxy.sproxy, password);
    try {
        findMySID(sproxy.url, key)->decryptOK(password);
    } catch (DaxelException const& error) {
        // A wrong password leads to a key under which nothing is filed.
        if (error.category == "HTTP Error" && error.httpCode == 404)
            throw DaxelException("Password Error", "Invalid password");
        throw;
    }
}

} // namespace

bool login(std::string const& email, std::string const& password)
{
    init();
    if (!logInOffline(email, password)) {
        completeAccountBefore(email);
        forgetPrivateKey();
        importAccount(email, password);
    }
    return true;
}

void importAccount(std::string const& email, std::string const& password)
{
    boost::shared_ptr<SID> const previousSID = mySID;
    boost::shared_ptr<PID> const previousPID = myPID;
    int const previousUser = myUser->id;
    std::string const previousToken = accessToken;
    std::string const previousSproxy = myUser->newSproxy;
    try {
        openSID(*fetchSproxy(email), password);
        findMyPID(email, password);
    } catch (...) {
        forgetPrivateKey();
        // Unless the session is the new account's already. A SID that waits for upload finishes a password change that
        // broke off, and only together with the User's newSproxy.
        if (myUser->id == previousUser) {
            mySID = previousSID;
            myPID = previousPID;
            myUser->newSproxy = previousSproxy;
            accessToken = previousToken;
            setAuthHeader();
        }
        throw;
    }
    myUser->newSproxy.clear();
    myUser->localDirty = true;
    // The account may be parked as well, and shares this record: the former password must not come back from there.
    if (myPID->urn == previousPID->urn) {
        if (previousSID->remoteDirty)
            mySID->otherKey = previousSID->shash;
        *previousSID = *mySID;
        mySID = previousSID;
    }
}

boost::shared_ptr<SID> findMySID(std::string const& url, std::string const& key)
{
    boost::shared_ptr<SID> const sid = fetchSID(url, key);
    // A new sproxy that waits leads to the SID before alone. Uploaded beside another one it would lock the account.
    if (sid->shash != mySID->shash) {
        myUser->newSproxy.clear();
        myUser->localDirty = true;
    }
    mySID = sid;
    return sid;
}

boost::shared_ptr<PID> findMyPID(std::string const& email, std::string const& password)
{
    init();
    if (prikey_der.empty() && !mySID->decryptOK(password))
        throw DaxelException("Password Error", "Incorrect password.");
    std::string const previousUrn = myPID->urn;
    boost::shared_ptr<PID> const pid = fetchPID(DCSR().getAccessToken(0, email));
    myPID = pid;

    if (myUser->id != pid->id) {
        // An account whose creation broke off has no number yet.
        if (myUser->id != 0 || (!previousUrn.empty() && previousUrn != pid->urn))
            leaveAccount();
        myUser->id = pid->id;
        myUser->expectedEtag = 0;
        myUser->remoteDirty = false;
    }
    pubkey_b64 = pid->pubkey;
    myUser->localDirty = true;
    myUser->get();
    return pid;
}

bool loggedIn()
{
    return !prikey_der.empty();
}

bool postSyncDidPasswordChange()
{
    return _passwordChanged;
}

} // namespace DaxelMeta
