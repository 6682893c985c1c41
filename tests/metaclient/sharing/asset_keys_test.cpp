#include "sharing/asset_keys.h"

#include "crypto/tagged_text.h"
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
        myPID->urn = urnsafe(hashText(myPID->pubkey));
    }

    // With a usable key, as after a sync.
    static boost::shared_ptr<Asset> sharedAsset()
    {
        boost::shared_ptr<Asset> const asset = findOrAddAsset("Docs", "dropbox", "c/1");
        myKeys->back()->allowed = true;
        return asset;
    }

    // Has the user's own key pair, so that the test can open what it gets.
    static boost::shared_ptr<XPID> guest()
    {
        boost::shared_ptr<XPID> const guest = listed(myXPIDs, 2);
        guest->pubkey = myPID->pubkey;
        guest->urn = myPID->urn;
        myPID->urn = "me";
        return guest;
    }
};

TEST_F(Sharing, KeysOfAnAssetCountUp)
{
    boost::shared_ptr<Asset> const asset = findOrAddAsset("Docs", "dropbox", "c/1");
    EXPECT_EQ(asset->urn, "dropbox-c,1-" + myPID->urn);
    EXPECT_EQ(findOrAddAsset("Other name", "dropbox", "c/1"), asset);
    EXPECT_THAT(*myKeys, testing::SizeIs(1));
    EXPECT_EQ(myKeys->back()->keysequence, 1);
    boost::shared_ptr<AssetKey> const others = listed(myKeys);
    others->asset = asset->urn;
    others->participant = "somebody";
    others->keysequence = 3;
    EXPECT_EQ(issueAssetKey(asset)->keysequence, 4);
    others->keysequence = std::numeric_limits<int>::max() - 1;
    EXPECT_EQ(issueAssetKey(asset)->keysequence, std::numeric_limits<int>::max());
    EXPECT_THROW(issueAssetKey(asset), DaxelException) << "an older number would not make it the newest key";
    EXPECT_NE(findOrAddAsset("Docs", "dropbox", "c2"), asset);
    EXPECT_EQ(myKeys->back()->keysequence, 1);
}

// Whoever invites the user chooses kind and cookie, and could read what is encrypted with that asset's keys.
TEST_F(Sharing, OfTheAssetsThatCountTheOldestHasTheCookie)
{
    boost::shared_ptr<Asset> const others = listed(myAssets, 1), othersPrivate = listed(myAssets, 2);
    others->owner = othersPrivate->owner = "somebody";
    others->object_kind = "dropbox";
    others->object_cookie = "c/1";
    othersPrivate->object_kind = "priv";
    EXPECT_EQ(findOrAddAsset("Me-to-me", "priv", "")->owner, myPID->urn);
    EXPECT_EQ(findOrAddAsset("Docs", "dropbox", "c/1"), others) << "a guest finds the shared folder";
    boost::shared_ptr<Asset> const own = listed(myAssets), older = listed(myAssets), planted = listed(myAssets);
    *own = *older = *planted = *others;
    own->owner = older->owner = planted->owner = myPID->urn;
    planted->remoteDirty = false; // and yet not signed
    own->id = 3;
    older->id = 2;
    planted->id = 1;
    others->id = 4;
    EXPECT_EQ(findOrAddAsset("Docs", "dropbox", "c/1"), older);
    others->id = 1;
    EXPECT_EQ(findOrAddAsset("Docs", "dropbox", "c/1"), others) << "a device that didn't know it has added one";
    others->isUnasked = true;
    EXPECT_EQ(findOrAddAsset("Docs", "dropbox", "c/1"), older);
}

TEST_F(Sharing, AccessComesWithTheUsableKeysAndGoesWithANewOne)
{
    boost::shared_ptr<XPID> const participant = guest();
    boost::shared_ptr<Asset> const asset = sharedAsset();
    issueAssetKey(asset); // not usable yet
    std::string const key = decryptSessionKey((*myKeys)[0]->keymaterial);
    listed(myRequests)->asset = asset->urn;
    myRequests->back()->participant = participant->urn;

    respondToRequest(myRequests->back(), "allow");
    EXPECT_THAT(*myRequests, testing::IsEmpty());
    ASSERT_THAT(*myRights, testing::SizeIs(1));
    ASSERT_THAT(*myKeys, testing::SizeIs(3));
    EXPECT_EQ(myKeys->back()->participant, participant->urn);
    EXPECT_EQ(decryptSessionKey(myKeys->back()->keymaterial), key);

    StateProcessor().examineKeys();
    giveKeys(asset, participant);
    EXPECT_THAT(*myKeys, testing::SizeIs(3)) << "the participant has them";

    changeAccess(myRights->front(), "allow");
    EXPECT_EQ(myRights->front()->revision, 1);
    changeAccess(myRights->front(), "deny");
    EXPECT_EQ(myRights->front()->revision, 2);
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
    broken->urn = urnOfKey(broken->pubkey);
    boost::shared_ptr<Asset> const asset = sharedAsset();
    for (boost::shared_ptr<XPID> const& allowed : {broken, participant}) {
        boost::shared_ptr<AssetRight> const right = listed(myRights);
        right->asset = asset->urn;
        right->owner = "me";
        right->participant = allowed->urn;
        right->access = "allow";
    }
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
    auto const keysAfter = [&](auto change) {
        myRights->clear();
        boost::shared_ptr<AssetRight> const right = listed(myRights, 1);
        right->asset = asset->urn;
        right->owner = "me";
        right->participant = participant->urn;
        right->access = "allow";
        right->toJSON(true);
        right->remoteDirty = false;
        change(*right);
        std::size_t const before = myKeys->size();
        StateProcessor().examineKeys();
        return myKeys->size() - before;
    };
    EXPECT_EQ(keysAfter([](AssetRight& right) { right.signature.clear(); }), 0);
    EXPECT_EQ(keysAfter([](AssetRight& right) { right.revision = 2; }), 0);
    EXPECT_EQ(keysAfter([](AssetRight& right) { right.owner = "somebody"; }), 0);
    EXPECT_EQ(keysAfter([](AssetRight& right) { right.access = "deny"; }), 0);
    std::string const pubkey = std::exchange(participant->pubkey, "V2-AAAA");
    EXPECT_EQ(keysAfter([](AssetRight&) {}), 0);
    participant->pubkey = pubkey;
    EXPECT_EQ(keysAfter([](AssetRight&) {}), 1);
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
    request->asset = findOrAddAsset("Me-to-me", "priv", "")->urn;
    EXPECT_THAT(respond, refusedWith("Illegal request for private asset."));
    EXPECT_THAT(*myRights, testing::IsEmpty());
}

TEST_F(Sharing, AssetsAreAskedForOnce)
{
    boost::shared_ptr<Asset> const asset = findOrAddAsset("Docs", "dropbox", "c1");
    askForAsset(asset->asAKF());
    askForAsset(asset->urn);
    ASSERT_THAT(*myRequests, testing::SizeIs(1));
    EXPECT_EQ(myRequests->front()->pAsset, asset);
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
    EXPECT_EQ(AKFToAssetURN(R"({"asset":"x"})"), "x");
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
