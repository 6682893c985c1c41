#include "account/account_changes.h"

#include "crypto/password_cipher.h"
#include "crypto/rsa_keys.h"
#include "crypto/tagged_text.h"
#include "request.h"
#include "session/session.h"
#include "session/session_sync.h"
#include "settings.h"

namespace DaxelMeta {

namespace {

void makeIdentity(std::string const& email, std::string const& name, std::string const& password)
{
    mdClearAll();
    mdClear(myFeatures);
    mdClear(myUser);
    generateKeyPair(password, myPID->pubkey, mySID->prikey);
    mySID->version = formatTag;
    myPID->urn = urnsafe(hashText(myPID->pubkey));
    myPID->name = name;
    myPID->email = email;
    myPID->toJSON(true);
    if (!verifyText(myPID->signedText, myPID->signature, pubkey_b64))
        throw DaxelException("Internal Error", "Can't verify own signature in PID");
    // Before anything is uploaded, so that any later sync can finish what breaks off from here on.
    generateSinfo(password);
}

// The service may have this identity already, although nobody has heard its answer. With another one the e-mail address
// would be lost.
bool isHalfMade(std::string const& email, std::string const& name, std::string const& password)
{
    return !myUser->newSproxy.empty() && myPID->email == email && myPID->name == name && mySID->decryptOK(password);
}

} // namespace

bool createAccount(std::string const& email, std::string const& name, std::string const& password, std::string const&)
{
    init();
    if (isHalfMade(email, name, password))
        pubkey_b64 = ownPublicKey();
    else
        makeIdentity(email, name, password);

    bool accepted = false;
    try {
        accepted = myPID->sync();
    } catch (DaxelException const& error) {
        if (error.category == "HTTP Error" && error.httpCode == 409) {
            mdClearAll();
            mdClear(myUser);
            forgetPrivateKey();
            pubkey_b64.clear();
        }
        throw;
    }
    myUser->id = myPID->id;
    if (!accepted)
        return false;

    setAuthHeader();
    try {
        sync(false);
    } catch (...) {
        // The account is there. The next sync uploads what is missing.
    }
    return true;
}

void changePassword(std::string const& oldPassword, std::string const& newPassword)
{
    if (!mySID->decryptOK(oldPassword))
        throw DaxelException("Password Error", "Can't change password - old password is incorrect");
    MemPS key;
    key.set(prikey_der, false);
    SID changed;
    changed.prikey = prikeyEncrypt(prikey_der, newPassword);
    if (!changed.decryptOK(newPassword))
        throw DaxelException("Internal Error", "After password change, test for decrypt SID failed");
    if (prikey_der != key.storage) {
        prikey_der = key.storage;
        throw DaxelException("Internal Error",
                             "After password change, private key changed - should have stayed the same");
    }

    generateSinfo(newPassword);
    mySID->prikey = changed.prikey;
    changed = *mySID;
    sync(false);
    if (!myUser->newSproxy.empty()) // another client changed the User at the same time
        sync(false);
    if (!myUser->newSproxy.empty() || mySID->prikey != changed.prikey || mySID->shash != changed.shash)
        throw DaxelException("Server Protocol Violation", "Server did not save SID change");
    if (mySID->id != mySID->shash)
        throw DaxelException("Server Protocol Violation", "Server did not report updated SID ID correctly");
}

} // namespace DaxelMeta
