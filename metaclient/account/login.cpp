#include "account/login.h"

#include "crypto/password_cipher.h"
#include "crypto/rsa_keys.h"
#include "crypto/tagged_text.h"
#include "request.h"
#include "session/session.h"
#include "settings.h"
#include "text_coding.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace DaxelMeta {

namespace {

// A process that ended in the middle of a password change has left a new SID to which no password leads. With the next
// sync the password that opens this session opens the account again.
void undoBrokenPasswordChange(std::string const& password)
{
    // The SID in the way can't be read. Each attempt that broke off has made it newer by one or two.
    constexpr int attempts = 1000;
    mySID->revision = std::min(mySID->revision, std::numeric_limits<int>::max() - attempts) + attempts;
    mySID->id.clear();
    generateSinfo(password);
}

// Whether the account that this session was to make is complete without it. Users who have one may have typed its
// password into the wrong form while the service was out of reach.
bool isMadeElsewhere(std::string const& email)
{
    try {
        return !fetchSproxy(email)->sproxy.empty();
    } catch (std::exception const&) {
        return false;
    }
}

// Whether the password opens the session as it was restored, and is still the account's as far as can be seen.
bool logInOffline(std::string const& email, std::string const& password)
{
    if (myPID->email != email || !mySID->decryptOK(password))
        return false;
    pubkey_b64 = ownPublicKey();
    if (myUser->sproxy.empty())
        return myPID->id != 0 || !isMadeElsewhere(email);
    try {
        Sproxy current;
        current.fetch("sproxy/" + urlencode(email) + "/", false);
        if (current.sproxy.empty())
            return false;
        // After a password change that broke off, the service may have the new SID, and this session alone its sproxy.
        if (current.sproxy != myUser->sproxy)
            return !myUser->newSproxy.empty() && isFiled(*mySID, current.url);
        bool const isChanging = mySID->remoteDirty || !myUser->newSproxy.empty();
        if (!isChanging && !isFiled(*mySID, current.url)) {
            if (sproxyToHash(current.sproxy, password) != mySID->shash)
                return false;
            undoBrokenPasswordChange(password);
        }
        return true;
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
    if (myDevice->id != 0) {
        mdClear(myDevice);
        myDevice->remoteDirty = false;
    }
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
}

boost::shared_ptr<SID> findMySID(std::string const& url, std::string const& key)
{
    DCSR request;
    request.prefix.clear();
    request.get(makeSIDURL(url, key));
    Json::Value const answer = request.takeAnswer();
    auto const sid = boost::make_shared<SID>();
    if (!readAnswer([&] { return sid->fromJSONValue(answer); }) || !sid->isIn(answer, ""))
        throw DaxelException("Not Found Error", "SID is in invalid format");
    if (sid->version != "V1" && sid->version != "V2")
        throw DaxelException("Upgrade Error", "SID version is unexpected - upgrade required.");
    sid->remoteDirty = false;
    std::string const previousKey = mySID->shash;
    mySID = sid;
    dropSproxyOfOtherSID(previousKey);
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
