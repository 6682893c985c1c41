#include "account/account_creation.h"

#include "account/login.h"
#include "account/password.h"
#include "crypto/password_cipher.h"
#include "crypto/rsa_keys.h"
#include "request.h"
#include "session/dataset.h"
#include "session/session.h"
#include "session/session_sync.h"
#include "settings.h"

#include <chrono>
#include <thread>

namespace DaxelMeta {

namespace {

void makeIdentity(std::string const& email, std::string const& name, std::string const& password)
{
    mdClearAll();
    mdClear(myFeatures);
    mdClear(myUser);
    generateKeyPair(password, myPID->pubkey, mySID->prikey);
    mySID->version = formatTag;
    myPID->urn = urnOfKey(myPID->pubkey);
    myPID->name = name;
    myPID->email = email;
    myPID->toJSON(true);
    if (!verifyText(myPID->signedText, myPID->signature, pubkey_b64))
        throw DaxelException("Internal Error", "Can't verify own signature in PID");
    // Before anything is uploaded, so that any later sync can finish what breaks off from here on.
    generateSinfo(password);
}

// Whether the service may still lack something of this account that the session has. It can be the only key to it.
bool isUnfinished(std::string const& email)
{
    return myPID->email == email && (mySID->remoteDirty || !myUser->newSproxy.empty());
}

// The service may have the identity of an earlier attempt already, although nobody has heard its answer. With another
// one the e-mail address would be lost. False when there is none to go on with.
bool resumeIdentity(std::string const& email, std::string const& name, std::string const& password)
{
    if (!isUnfinished(email))
        return false;
    // Users who try again may type something else. Before the account is there, nothing depends on it.
    bool const isOpened = mySID->decryptOK(password);
    if ((!isOpened || myPID->name != name) && (myPID->id != 0 || !loggedIn()))
        return false;
    if (myPID->id != 0)
        return login(email, password);
    if (isOpened) {
        completeSecretIdentity(password);
    } else {
        mySID->prikey = prikeyEncrypt(prikey_der, password);
        generateSinfo(password);
    }
    pubkey_b64 = ownPublicKey();
    return true;
}

// Throws when nobody can tell.
bool isTaken(std::string const& email)
{
    try {
        fetchSproxy(email);
        return true;
    } catch (DaxelException const& error) {
        if (error.category != "Not Found Error")
            throw;
        return false;
    }
}

// The identity is there. What is missing, the next sync uploads as well.
void completeAccount()
{
    for (int attempts = 0; attempts < 20; ++attempts) {
        try {
            return sync(false);
        } catch (DaxelException const& error) {
            // One whose SID the service keeps damaging opens nowhere else.
            if (error.category == "Server Protocol Violation" && mySID->remoteDirty && !mySID->id.empty())
                throw;
            // Reads may lag behind, and not know the account yet.
            if (error.httpCode != 404 || !isUnfinished(myPID->email))
                return;
        } catch (std::exception const&) {
            return;
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
}

} // namespace

bool createAccount(std::string const& email, std::string const& name, std::string const& password, std::string const&)
{
    init();
    if (myPID->email != email)
        completeAccountBefore(email);
    Dataset unfinished;
    bool wasTaken = false;
    if (!resumeIdentity(email, name, password)) {
        if (isUnfinished(email)) {
            wasTaken = isTaken(email);
            unfinished.freeze();
        }
        makeIdentity(email, name, password);
    }

    bool const isRenamed = myPID->name != name; // after the service has recognised the identity
    bool accepted = false;
    try {
        accepted = uploadPID();
    } catch (DaxelException const& error) {
        // The address may belong to the earlier attempt, which its own password can finish. If there was none, this
        // leaves an empty session.
        if (wasTaken || (error.category == "HTTP Error" && error.httpCode == 409))
            unfinished.use();
        throw;
    }
    myUser->id = myPID->id;
    if (!accepted)
        return false;

    if (isRenamed) {
        myPID->name = name;
        myPID->changed();
    }
    setAuthHeader();
    completeAccount();
    return true;
}

bool uploadPID()
{
    try {
        return myPID->sync();
    } catch (DaxelException const& taken) {
        if (myPID->id != 0 || taken.category != "HTTP Error" || taken.httpCode != 409)
            throw;
        // By this very identity perhaps, if an answer got lost. Then its key opens the account.
        try {
            findMyPID(myPID->email, "");
        } catch (DaxelException const& error) {
            if (error.isRefusal() || error.httpCode == 401)
                throw taken;
            throw;
        }
        return true;
    }
}

} // namespace DaxelMeta
