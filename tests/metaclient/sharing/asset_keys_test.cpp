/*
 * Calls the functions for assets, keys, rights and requests directly on the session's lists,
 * without a service. An asset gets its first key when it is added; a key that has become usable is
 * passed on to those with access, and taking access away issues a new one. The key pair is a real
 * one, so the tests can open what was encrypted. Records from the service are imitated by an id
 * and by a remoteDirty that is false, and several tests check that such records can't bring about
 * more than they should.
 */
#include "sharing/asset_keys.h"

#include "crypto/tagged_text.h"
#include "json.h"
#include "session/session_persistence.h"
#include "session/state_processor.h"
#include "session_fixture.h"
#include "sharing/access_requests.h"

#include <limits>

namespace DaxelMeta {
namespace {

class Sharing : public SessionTest {
protected:
    Sharing()
    {
        std::string encrypted;
        generateKeyPair("secret", myPID->pubkey, encrypted);
        // The urn is derived from the public key, so the pair has to be there first.
        myPID->urn = urnsafe(hashText(myPID->pubkey));
    }

    // With a usable key, as after a sync.
    static boost::shared_ptr<Asset> sharedAsset()
    {
        boost::shared_ptr<Asset> const asset = findOrAddAsset("Docs", "dropbox", "c/1");
        // StateProcessor would not allow it yet, because it doesn't judge keys that have no id
        // from the service.
        myKeys->back()->allowed = true;
        return asset;
    }

    // Has the user's own key pair, so that the test can open what it gets.
    static boost::shared_ptr<XPID> guest()
    {
        boost::shared_ptr<XPID> const guest = listed(myXPIDs, 2);
        guest->pubkey = myPID->pubkey;
        // The guest takes over the urn that fits the public key before the user is renamed. Call
        // this ahead of sharedAsset(), which puts the user's urn of that moment into the asset and
        // its key.
        guest->urn = myPID->urn;
        myPID->urn = "me";
        return guest;
    }
};

TEST_F(Sharing, KeysOfAnAssetCountUp)
{
    boost::shared_ptr<Asset> const asset = findOrAddAsset("Docs", "dropbox", "c/1");
    // The slash of the cookie becomes a comma in the urn.
    EXPECT_EQ(asset->urn, "dropbox-c,1-" + myPID->urn);
    // Kind and cookie identify an asset; another name finds the same one and adds no key.
    EXPECT_EQ(findOrAddAsset("Other name", "dropbox", "c/1"), asset);
    EXPECT_THAT(*myKeys, testing::SizeIs(1));
    EXPECT_EQ(myKeys->back()->keysequence, 1);
    boost::shared_ptr<AssetKey> const others = listed(myKeys);
    others->asset = asset->urn;
    others->participant = "somebody";
    others->keysequence = 3;
    // The keys of all participants count: the user's own is at 1 and somebody's at 3, so the next
    // is 4.
    EXPECT_EQ(issueAssetKey(asset)->keysequence, 4);
    others->keysequence = std::numeric_limits<int>::max() - 1;
    EXPECT_EQ(issueAssetKey(asset)->keysequence, std::numeric_limits<int>::max());
    EXPECT_THROW(issueAssetKey(asset), DaxelException) << "an older number would not make it the newest key";
    EXPECT_NE(findOrAddAsset("Docs", "dropbox", "c2"), asset);
    // Each asset has a count of its own, so the exhausted one doesn't matter here.
    EXPECT_EQ(myKeys->back()->keysequence, 1);
}

// Whoever invites the user chooses kind and cookie, and could read what is encrypted with that asset's keys.
TEST_F(Sharing, OfTheAssetsThatCountTheOneWithTheFirstKeyHasTheCookie)
{
    auto const assetOf = [](std::string const& owner, char const* kind, int id) {
        boost::shared_ptr<Asset> const asset = listed(myAssets, id);
        asset->owner = owner;
        asset->object_kind = kind;
        asset->object_cookie = "c/1";
        asset->urn = generateAssetUrn(kind, "c/1", owner);
        asset->remoteDirty = owner == myPID->urn; // else it is somebody else's
        return asset;
    };
    auto const keyTo = [](boost::shared_ptr<Asset> const& asset, int id) {
        boost::shared_ptr<AssetKey> const key = listed(myKeys, id);
        key->asset = asset->urn;
        key->participant = myPID->urn;
        return key;
    };
    auto const found = [] { return findOrAddAsset("Docs", "dropbox", "c/1"); };
    boost::shared_ptr<Asset> const others = assetOf("somebody", "dropbox", 1);
    askForAsset(assetOf("somebody", "priv", 2)->urn);
    // Having asked for it doesn't help somebody else's private asset: the user gets one of their
    // own.
    EXPECT_EQ(findOrAddAsset("Me-to-me", "priv", "c/1")->owner, myPID->urn);

    boost::shared_ptr<Asset> const own = assetOf(myPID->urn, "dropbox", 3);
    askForAsset(others->urn);
    EXPECT_EQ(found(), own);
    // The own asset had no key until found() chose it and issued one, which is therefore the last
    // in the list.
    boost::shared_ptr<AssetKey> const ownKey = myKeys->back();
    ownKey->id = 1;
    boost::shared_ptr<AssetKey> const othersKey = keyTo(others, 2);
    EXPECT_EQ(found(), own);
    // The lower id of the first key wins. With 1 against 2 it was the own asset, with 3 against 2
    // it is the other one.
    ownKey->id = 3;
    EXPECT_EQ(found(), others) << "a device that didn't know it has added one";
    // The other asset still has the older key, 2 against 3, but without having been asked for it
    // doesn't count.
    myUser->requestedAssets.clear();
    EXPECT_EQ(found(), own);

    // It names the user as owner and its key has the lowest id, 1 against 3, so it would win if
    // owner, kind and cookie were enough.
    boost::shared_ptr<Asset> const planted = assetOf(myPID->urn, "dropbox", 1);
    planted->urn = "planted";
    planted->remoteDirty = false; // and yet not signed
    keyTo(planted, 1)->remoteDirty = false;
    EXPECT_EQ(found(), own);
    // Any own asset that counts would be preferred to one without a key, so both have to go. The
    // asset is asked for again because the list was cleared above.
    std::erase(*myAssets, own);
    std::erase(*myAssets, planted);
    askForAsset(others->urn);
    std::erase(*myKeys, othersKey);
    EXPECT_EQ(found(), others) << "before access is granted, too";
}

// Its owner calls it like one of the user's own, which was never asked for.
TEST_F(Sharing, AFolderAskedForTakesNoOwnOnesPlaceByAnotherName)
{
    std::string const own = findOrAddAsset("", "dropbox", "/Taxes")->urn;
    // The other folder's key gets id 1 and would be the first, so nothing but the name in its urn
    // can decide against it.
    myKeys->back()->id = 2;
    // One name is quite different, the other merely begins with the cookie, so comparing the
    // beginnings would not be enough.
    for (char const* const former : {"/Projects", "/Taxes-2024"}) {
        boost::shared_ptr<Asset> const asset = listed(myAssets, 1);
        asset->owner = "somebody";
        asset->object_kind = "dropbox";
        asset->object_cookie = "/Taxes";
        // The urn keeps the name under which the folder was asked for, while the cookie already
        // claims the user's.
        asset->urn = generateAssetUrn("dropbox", former, "somebody");
        asset->remoteDirty = false;
        askForAsset(asset->urn);
        boost::shared_ptr<AssetKey> const key = listed(myKeys, 1);
        key->asset = asset->urn;
        key->participant = myPID->urn;
        EXPECT_EQ(findOrAddAsset("", "dropbox", "/Taxes")->urn, own) << former;
    }
}

// That was before the client kept a list of what the user has asked for.
TEST_F(Sharing, AFolderThatAnOlderVersionHasTrustedCountsStill)
{
    // The stored user has no list of requested assets, so restoring has to build it from the marks
    // on the assets.
    SerialList stored = {boost::make_shared<Serial>(Serial{"user-me", R"({"id":1})"})};
    for (std::string const cookie : {"asked for", "unasked"}) {
        Json::Value asset;
        asset["record"]["object_kind"] = "dropbox";
        asset["record"]["object_cookie"] = cookie;
        asset["record"]["owner"] = "somebody";
        asset["record"]["urn"] = generateAssetUrn("dropbox", cookie, "somebody");
        // An asset stored with this mark stays out of the list, and a new one of the user's own is
        // made for its cookie.
        asset["unasked"] = cookie == "unasked";
        std::string const name = "asset-" + asset["record"]["urn"].asString();
        stored.push_back(boost::make_shared<Serial>(Serial{name, compactText(asset)}));
    }
    restoreAll(stored);
    EXPECT_EQ(findOrAddAsset("", "dropbox", "asked for")->owner, "somebody");
    EXPECT_EQ(findOrAddAsset("", "dropbox", "unasked")->owner, myPID->urn);
    EXPECT_TRUE(myUser->localDirty) << "the host has to store the list";
}

TEST_F(Sharing, AccessComesWithTheUsableKeysAndGoesWithANewOne)
{
    boost::shared_ptr<XPID> const participant = guest();
    boost::shared_ptr<Asset> const asset = sharedAsset();
    issueAssetKey(asset); // not usable yet
    // Taken from the first key, the only usable one. The guest must get this one and not the
    // second.
    std::string const key = decryptSessionKey((*myKeys)[0]->keymaterial);
    listed(myRequests)->asset = asset->urn;
    myRequests->back()->participant = participant->urn;

    respondToRequest(myRequests->back(), "allow");
    EXPECT_THAT(*myRequests, testing::IsEmpty());
    ASSERT_THAT(*myRights, testing::SizeIs(1));
    // Two of the user's own and one copy for the guest.
    ASSERT_THAT(*myKeys, testing::SizeIs(3));
    EXPECT_EQ(myKeys->back()->participant, participant->urn);
    EXPECT_EQ(decryptSessionKey(myKeys->back()->keymaterial), key);

    StateProcessor().examineKeys();
    giveKeys(asset, participant);
    EXPECT_THAT(*myKeys, testing::SizeIs(3)) << "the participant has them";

    changeAccess(myRights->front(), "allow");
    // Saying "allow" again is no change and leaves the revision as it is; only the refusal below
    // raises it to 2.
    EXPECT_EQ(myRights->front()->revision, 1);
    changeAccess(myRights->front(), "deny");
    EXPECT_EQ(myRights->front()->revision, 2);
    // The guest's copy goes and a new key comes, so there are three again. The new one has number
    // 3, after the user's 1 and 2.
    ASSERT_THAT(*myKeys, testing::SizeIs(3)) << "the participant's copy was never sent";
    EXPECT_EQ(myKeys->back()->participant, "me");
    EXPECT_EQ(myKeys->back()->keysequence, 3);
}

// The same call after log-in has to do all of it.
TEST_F(Sharing, NothingIsHalfDoneWhileLoggedOut)
{
    boost::shared_ptr<Asset> const asset = sharedAsset();
    boost::shared_ptr<AssetRight> right = listed(myRights, 1);
    right->asset = asset->urn;
    right->access = "allow";
    std::string const privateKey = prikey_der;
    forgetPrivateKey();
    // The right must still say "allow" afterwards. Had it become "deny" already, the repeated call
    // would see no change and issue no new key.
    EXPECT_THROW(changeAccess(right, "deny"), DaxelException);
    EXPECT_THROW(findOrAddAsset("New", "dropbox", "c2"), DaxelException);
    prikey_der = privateKey;
    changeAccess(right, "deny");
    EXPECT_EQ(myKeys->back()->keysequence, 2);
    boost::shared_ptr<Asset> const added = findOrAddAsset("New", "dropbox", "c2");
    EXPECT_EQ(myKeys->back()->asset, added->urn);
}

TEST_F(Sharing, AGuestWithAnUnusableKeyHoldsBackNobodyElses)
{
    boost::shared_ptr<XPID> const participant = guest(), broken = listed(myXPIDs, 3);
    broken->pubkey = "V2-AAAA";
    // The urn does fit the key, so the guest passes for genuine and it's the encryption that
    // fails.
    broken->urn = urnOfKey(broken->pubkey);
    boost::shared_ptr<Asset> const asset = sharedAsset();
    // The broken guest comes first, so the other one gets a key only if the pass goes on after the
    // failure.
    for (boost::shared_ptr<XPID> const& allowed : {broken, participant}) {
        boost::shared_ptr<AssetRight> const right = listed(myRights);
        right->asset = asset->urn;
        right->owner = "me";
        right->participant = allowed->urn;
        right->access = "allow";
    }
    // The error is still reported, but after everybody else has been served: the list holds the
    // user's key and the participant's.
    EXPECT_THROW(StateProcessor().examineKeys(), DaxelException);
    ASSERT_THAT(*myKeys, testing::SizeIs(2));
    EXPECT_EQ(myKeys->back()->participant, participant->urn);
}

// What the service lists may be made up, all of it.
TEST_F(Sharing, OnlyTheUsersOwnRightsGiveKeys)
{
    boost::shared_ptr<XPID> const participant = guest();
    boost::shared_ptr<Asset> const asset = sharedAsset();
    asset->owner = "me";
    // Starts from a right that is in order, applies one change and returns how many keys a pass
    // has added.
    auto const keysAfter = [&](auto change) {
        myRights->clear();
        boost::shared_ptr<AssetRight> const right = listed(myRights, 1);
        right->asset = asset->urn;
        right->owner = "me";
        right->participant = participant->urn;
        right->access = "allow";
        // Signs the right. The change has to come after that, so that it no longer fits the
        // signature, and remoteDirty has to be false, or the right would count as made here.
        right->toJSON(true);
        right->remoteDirty = false;
        change(*right);
        std::size_t const before = myKeys->size();
        StateProcessor().examineKeys();
        return myKeys->size() - before;
    };
    EXPECT_EQ(keysAfter([](AssetRight& right) { right.signature.clear(); }), 0);
    // The signature was made for another revision.
    EXPECT_EQ(keysAfter([](AssetRight& right) { right.revision = 2; }), 0);
    EXPECT_EQ(keysAfter([](AssetRight& right) { right.owner = "somebody"; }), 0);
    EXPECT_EQ(keysAfter([](AssetRight& right) { right.access = "deny"; }), 0);
    // Here the right is in order, but the public key no longer fits the participant's urn.
    std::string const pubkey = std::exchange(participant->pubkey, "V2-AAAA");
    EXPECT_EQ(keysAfter([](AssetRight&) {}), 0);
    participant->pubkey = pubkey;
    // The untouched right does give a key, which shows that the zeros above are due to the
    // changes.
    EXPECT_EQ(keysAfter([](AssetRight&) {}), 1);
    // With this copy still there, the participant would need no other and the next count would be
    // 0.
    myKeys->pop_back();
    EXPECT_EQ(keysAfter([](AssetRight& right) { right.changed(); }), 1) << "made here, and signed with the next upload";
}

TEST_F(Sharing, RequestsNeedAnAssetToShare)
{
    boost::shared_ptr<AssetRequest> const request = listed(myRequests);
    request->asset = "unknown";
    auto const refusedWith = [](char const* message) {
        return testing::Throws<DaxelException>(testing::Field(&DaxelException::message, message));
    };
    auto const respond = [&] {
        boost::shared_ptr<AssetRequest> argument = request;
        respondToRequest(argument, "allow");
    };
    EXPECT_THAT(respond, refusedWith("Can't respond to request - requested Asset is unknown"));
    // The asset is known now, so the request gets past the first check and fails at the second.
    request->asset = findOrAddAsset("Me-to-me", "priv", "")->urn;
    EXPECT_THAT(respond, refusedWith("Illegal request for private asset."));
    EXPECT_THAT(*myRights, testing::IsEmpty());
}

TEST_F(Sharing, AssetsAreAskedForOnce)
{
    boost::shared_ptr<Asset> const asset = findOrAddAsset("Docs", "dropbox", "c1");
    // Both forms name the same asset, so the second call finds the request of the first and adds
    // none.
    askForAsset(asset->asAKF());
    askForAsset(asset->urn);
    ASSERT_THAT(*myRequests, testing::SizeIs(1));
    EXPECT_EQ(myRequests->front()->pAsset, asset);
    // A right for the user, whatever it says, makes a request needless; here no access is set at
    // all.
    listed(myRights)->asset = "granted";
    myRights->front()->participant = myPID->urn;
    askForAsset("granted");
    EXPECT_THAT(*myRequests, testing::SizeIs(1));
}

TEST_F(Sharing, AssetsAreNamedByOldAndNewTexts)
{
    Asset asset;
    asset.urn = "dropbox-c1-me";
    EXPECT_EQ(asset.asAKF(), "{\"asset\":\"dropbox-c1-me\",\"version\":2}\n");
    EXPECT_EQ(AKFToAssetURN(asset.asAKF()), asset.urn);
    EXPECT_EQ(AKFToAssetURN(asset.urn), asset.urn);
    // A text without a version is accepted.
    EXPECT_EQ(AKFToAssetURN(R"({"asset":"x"})"), "x");
    // Damaged texts and wrong types are the client's error, even a version "2" given as text. A
    // well-formed text with a version above 2 asks for an upgrade instead.
    for (auto const& [akf, category] : std::initializer_list<std::pair<char const*, char const*>>{
             {"", "Client Error"},
             {"{", "Client Error"},
             {R"({"asset":["x"],"version":2})", "Client Error"},
             {R"({"asset":"x","version":"2"})", "Client Error"},
             {R"({"asset":"x","version":3})", "Upgrade Error"},
         })
        EXPECT_THAT([akf = akf] { AKFToAssetURN(akf); },
                    testing::Throws<DaxelException>(testing::Field(&DaxelException::category, category)));
}

} // namespace
} // namespace DaxelMeta
