#include "account/password.h"

#include "account/login.h"
#include "crypto/password_cipher.h"
#include "crypto/tagged_text.h"
#include "request.h"
#include "session/session.h"
#include "session/session_sync.h"
#include "settings.h"

#include <algorithm>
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

// Marks the sproxy, for the other devices.
User announceChange(Sproxy const& sproxy)
{
    User user = fetchUser();
    if (user.isForeign()) // by a sproxy of its own making, the service could guess the password more easily
        throw oddAnswer("HTTP Response is malformed");
    replaceSproxy(user, rewriteSproxy(user.sproxy));
    if (!isSameSproxy(user.sproxy, sproxy.sproxy)) // or the SID would lie where no log-in finds it
        throw oddAnswer("HTTP Response is malformed");
    return user;
}

// False when the place is taken by another one.
bool uploadSID()
{
    try {
        mySID->sync();
        return true;
    } catch (DaxelException const& error) {
        if (error.category != "HTTP Error" || error.httpCode != (mySID->id.empty() ? 409 : 404))
            throw;
        return false;
    }
}

// For what can't wait: while it is missing, perhaps no password opens the account.
auto insist(auto const& task)
{
    try {
        return task();
    } catch (DaxelException const&) {
        return task();
    }
}

// The session's SID for the place of the one that was found there.
SID successorOf(SID const& found, std::string const& place, std::string const& key)
{
    SID next = *mySID;
    next.id = place;
    next.shash = key;
    next.revision = std::max(next.revision, found.revision);
    next.changed();
    return next;
}

// Lets the session's SID open the account again, and that of the change no more. False when the service has neither of
// them, whole or damaged: another client was first.
bool withdrawChange(Sproxy const& sproxy)
{
    std::string const key = mySID->shash, triedKey = mySID->triedKey;
    if (!isSameSproxy(sproxy.sproxy, myUser->sproxy))
        return false;
    boost::shared_ptr<SID> const former = findSID(sproxy.url, key);
    boost::shared_ptr<SID> const changed =
        triedKey.empty() || triedKey == key ? nullptr : findSID(sproxy.url, triedKey);
    if (!former && !changed)
        return false;
    try {
        if (!former || !former->belongsUnder(key)) {
            *mySID = changed ? successorOf(*changed, triedKey, key) : successorOf(*former, key, key);
            insist([&] { mySID->replaceDamaged(sproxy.url); });
        } else if (changed) {
            successorOf(*changed, triedKey, triedKey).fileIn(sproxy.url);
        }
    } catch (DaxelException const& error) {
        // The next sync files the session's SID. And that of the change opens nothing either when it is damaged.
        if (!mySID->remoteDirty && error.category != "Server Protocol Violation")
            throw;
    }
    mySID->triedKey.clear();
    return true;
}

void fileChange(SID& changed, std::string const& folder)
{
    try {
        changed.fileIn(folder);
    } catch (DaxelException const& error) {
        // Perhaps it took effect, and the service can be asked again.
        if (error.category == "Server Protocol Violation" || !changed.isStoredIn(folder))
            throw;
        changed.id = changed.shash;
        changed.remoteDirty = false;
    }
}

// For a service that leaves the SID before under its key as well. Only another sproxy leads the old password nowhere.
void shutOut(std::string const& formerKey, SID& changed, User& user, std::string const& password,
             std::string const& folder)
{
    if (changed.shash == formerKey || !findSID(folder, formerKey))
        return;
    std::string const sproxy = makeSproxy(password);
    // In the place of the one before. If only an outdated answer had that, the new one has to stay where it is: until
    // the sproxy is there, too, no password leads to another key.
    SID next = changed;
    next.id = formerKey;
    next.shash = sproxyToHash(sproxy, password);
    next.changed();
    try {
        next.fileIn(folder);
    } catch (DaxelException const& error) {
        if (error.category != "HTTP Error" || error.httpCode != 404)
            throw;
        return;
    }
    changed = next;
    User moved = user;
    try {
        replaceSproxy(moved, sproxy);
    } catch (DaxelException const&) {
        moved = fetchUser(); // the answer may be lost
        if (moved.sproxy != sproxy)
            throw;
    }
    if (moved.sproxy != sproxy)
        throw DaxelException("Server Protocol Violation", "Server did not save SID change");
    user = moved;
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
    User user = announceChange(*sproxy);

    SID changed = *mySID;
    changed.prikey = encryptedKey;
    changed.shash = sproxyToHash(sproxy->sproxy, newPassword);
    changed.changed();
    // Whatever ends this, an interruption too: as long as nobody knows the outcome, the next sync has to look.
    std::string const triedKey = mySID->triedKey = changed.shash;
    int const expectedEtag = std::exchange(myUser->expectedEtag, 0);
    auto const keepSession = [&] {
        takeUser(user);
        myUser->expectedEtag = expectedEtag;
    };
    try {
        fileChange(changed, sproxy->url);
        shutOut(mySID->shash, changed, user, newPassword, sproxy->url);
    } catch (DaxelException const&) {
        if (!insist([] { return withdrawChange(*fetchSproxy(myPID->email)); }))
            yieldToOtherPassword();
        // The service's answers may lag behind, and the change has taken effect. So the next sync looks once more.
        if (!mySID->remoteDirty)
            mySID->triedKey = triedKey;
        keepSession();
        throw;
    }
    *mySID = changed;
    mySID->localDirty = true;
    keepSession();
}

void completeChange(std::string const& formerKey, std::string const& password)
{
    try {
        SID changed = *mySID;
        User user = fetchUser();
        shutOut(formerKey, changed, user, password, fetchSproxy(myPID->email)->url);
        *mySID = changed;
        takeUser(user);
    } catch (DaxelException const&) {
        // The account is open all the same, and the next change leaves one password.
    }
}

bool recoverSID(Sproxy const& sproxy)
{
    std::string const key = mySID->shash;
    if (!isSameSproxy(sproxy.sproxy, myUser->sproxy))
        return false;
    boost::shared_ptr<SID> const filed = findSID(sproxy.url, key);
    bool const isWhole = filed && filed->belongsUnder(key);
    if (mySID->triedKey.empty()) {
        if (isWhole)
            return true;
        mySID->triedKey = filed ? filed->shash : "";
    }
    if (!isWhole && !mySID->triedKey.empty() && isFiled(mySID->triedKey, sproxy.url))
        return false;
    return withdrawChange(sproxy);
}

bool fileLostSID(std::string const& folder)
{
    SID again = *mySID;
    again.id.clear();
    again.changed();
    try {
        again.replaceDamaged(folder);
    } catch (DaxelException const&) {
        return false;
    }
    *mySID = again;
    return true;
}

bool uploadSecretIdentity()
{
    if (!mySID->triedKey.empty() && !recoverSID(*fetchSproxy(myPID->email)))
        return false;
    std::string const sproxy = myUser->newSproxy;
    if (sproxy.empty())
        return uploadSID();
    User user = fetchUser();
    // Older clients file the SID first. Of theirs only the sproxy may be missing.
    bool const hasPlace = mySID->remoteDirty ? user.sproxy.empty() || isSameSproxy(user.sproxy, sproxy)
                                             : isFiled(mySID->shash, fetchSproxy(myPID->email)->url);
    if (!hasPlace)
        return false;
    replaceSproxy(user, sproxy);
    if (!uploadSID())
        return false;
    takeUser(user);
    return true;
}

void completeAccountBefore(std::string const& nextEmail)
{
    if (!loggedIn() || myPID->id == 0 || myPID->email == nextEmail)
        return;
    try {
        uploadSecretIdentity();
    } catch (DaxelException const& error) {
        // The service may have deleted the account since. Nobody is to be held in that one.
        if (!error.isRefusal() && error.httpCode != 401 && error.category != "Not Found Error")
            throw;
    }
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
