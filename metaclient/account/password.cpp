#include "account/password.h"

#include "account/login.h"
#include "crypto/password_cipher.h"
#include "crypto/tagged_text.h"
#include "request.h"
#include "session/session.h"
#include "session/session_sync.h"
#include "settings.h"

#include <utility>

namespace DaxelMeta {

namespace {

User fetchUser()
{
    User user;
    user.id = myPID->id;
    user.get();
    return user;
}

// A conflict brings the User as another client has changed it at the same time. If that has replaced the sproxy, it has
// told the other devices as well.
void replaceSproxy(User& user, std::string const& sproxy)
{
    std::string const before = user.sproxy;
    for (int attempts = 2; user.sproxy == before && sproxy != before; --attempts) {
        if (attempts == 0)
            throw DaxelException("Server Protocol Violation", "Server did not save SID change");
        user.sproxy = sproxy;
        user.changed();
        user.sync();
    }
}

void takeUser(User& user)
{
    myUser->copyUpdate(user);
    myUser->newSproxy.clear();
    myUser->localDirty = true;
}

std::string encryptOwnKey(std::string const& password)
{
    MemPS key;
    key.set(prikey_der, false);
    SID encrypted;
    encrypted.prikey = prikeyEncrypt(prikey_der, password);
    if (!encrypted.decryptOK(password))
        throw DaxelException("Internal Error", "After password change, test for decrypt SID failed");
    if (prikey_der != key.storage) {
        prikey_der = key.storage;
        throw DaxelException("Internal Error",
                             "After password change, private key changed - should have stayed the same");
    }
    return encrypted.prikey;
}

DaxelException wrongOldPassword()
{
    return {"Password Error", "Can't change password - old password is incorrect"};
}

// Also finds out whether the password may be another one since. That is asked for as well after a change that broke
// off, and then the old one opens the account again.
void synchroniseWith(std::string const& password)
{
    try {
        sync(false);
    } catch (DaxelException const& error) {
        // The next sync tells again what is wrong with other records.
        if (!error.isRefusal() || mySID->remoteDirty || !myUser->newSproxy.empty())
            throw;
    }
    if (!_passwordChanged)
        return;
    try {
        login(myPID->email, password);
    } catch (DaxelException const& error) {
        if (error.category == "Password Error")
            throw wrongOldPassword();
        throw;
    }
    _passwordChanged = false;
}

[[noreturn]] void yieldToOtherPassword()
{
    endSession();
    throw wrongOldPassword();
}

void expectFiledSID(Sproxy const& sproxy)
{
    if (isFiled(mySID->shash, sproxy.url))
        return;
    if (sproxy.sproxy != myUser->sproxy)
        yieldToOtherPassword();
    if (!fileLostSID(sproxy.url))
        throw DaxelException("Server Protocol Violation", "Server has lost the SID");
}

bool isPlaceTaken(SID const& sid, DaxelException const& error)
{
    return error.category == "HTTP Error" && error.httpCode == (sid.id.empty() ? 409 : 404);
}

} // namespace

void changePassword(std::string const& oldPassword, std::string const& newPassword)
{
    if (!mySID->decryptOK(oldPassword))
        throw wrongOldPassword();
    synchroniseWith(oldPassword);
    std::string const encryptedKey = encryptOwnKey(newPassword);

    boost::shared_ptr<Sproxy> const sproxy = fetchSproxy(myPID->email);
    expectFiledSID(*sproxy);
    User user = fetchUser();
    if (user.isForeign()) // by a sproxy of its own making, the service could guess the password more easily
        throw oddAnswer("HTTP Response is malformed");
    replaceSproxy(user, rewriteSproxy(user.sproxy));
    if (!isSameSproxy(user.sproxy, sproxy->sproxy)) // or the SID would lie where no log-in finds it
        throw oddAnswer("HTTP Response is malformed");

    SID changed = *mySID;
    changed.prikey = encryptedKey;
    changed.shash = sproxyToHash(sproxy->sproxy, newPassword);
    changed.changed();
    // Whatever ends this, an interruption too: as long as nobody knows the outcome, the next sync has to look.
    int const expectedEtag = std::exchange(myUser->expectedEtag, 0);
    try {
        changed.fileIn(sproxy->url);
    } catch (DaxelException const&) {
        if (isFiled(mySID->shash, sproxy->url)) {
            takeUser(user);
            myUser->expectedEtag = expectedEtag;
            throw;
        }
        // Either another client was first, or this change took effect, and the service can be asked again.
        if (!isFiled(changed.shash, sproxy->url))
            yieldToOtherPassword();
        changed.id = changed.shash;
        changed.remoteDirty = false;
    }
    *mySID = changed;
    mySID->localDirty = true;
    takeUser(user);
    myUser->expectedEtag = expectedEtag;
}

bool fileLostSID(std::string const& folder)
{
    SID again = *mySID;
    again.id.clear();
    again.changed();
    try {
        again.fileIn(folder);
    } catch (DaxelException const&) {
        return false;
    }
    *mySID = again;
    return true;
}

bool uploadSecretIdentity()
{
    std::string const sproxy = myUser->newSproxy;
    if (sproxy.empty()) {
        mySID->sync();
        return true;
    }
    User user = fetchUser();
    // Older clients file the SID first. Of theirs only the sproxy may be missing.
    bool const hasPlace = mySID->remoteDirty ? user.sproxy.empty() || isSameSproxy(user.sproxy, sproxy)
                                             : isFiled(mySID->shash, fetchSproxy(myPID->email)->url);
    if (!hasPlace)
        return false;
    replaceSproxy(user, sproxy);
    try {
        mySID->sync();
    } catch (DaxelException const& error) {
        if (!isPlaceTaken(*mySID, error))
            throw;
        return false;
    }
    takeUser(user);
    return true;
}

void completeSecretIdentity(std::string const& password)
{
    if (myUser->newSproxy.empty() || sproxyToHash(myUser->newSproxy, password) != mySID->shash)
        generateSinfo(password);
}

bool canUploadSecretIdentity(Sproxy const& current, std::string const& password)
{
    if (current.sproxy.empty())
        return true;
    std::string const key = sproxyToHash(current.sproxy, password);
    if (myPID->id == 0 || isFiled(key, current.url))
        return false; // the account opens as the service has it, or it is another one
    // Of what an older client has left, only the sproxy is missing.
    if (isFiled(mySID->shash, current.url)) {
        mySID->id = mySID->shash;
        mySID->remoteDirty = false;
        return true;
    }
    // The sproxy is there, the SID isn't.
    mySID->shash = key;
    mySID->changed();
    myUser->newSproxy = rewriteSproxy(current.sproxy);
    myUser->localDirty = true;
    return true;
}

} // namespace DaxelMeta
