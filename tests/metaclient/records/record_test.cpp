/*
 * Checks the life of a single record: signing, storing at the host, restoring, merging with what
 * the service sends, and the exchange itself. toJSON() signs a record that has been changed, and
 * isForeign() tells later whether the members still match a signature of the user. Data come in
 * through restore() from the host's store and through update() from the service, and local members
 * survive the latter. The first group of tests needs a key pair, the second an account at the test
 * service.
 */
#include "session_fixture.h"

#include "account/account_creation.h"
#include "json.h"

namespace DaxelMeta {
namespace {

// Signing needs a private key in the session, which generateKeyPair() leaves behind; the two texts
// that it fills in aren't used here.
class Records : public SessionTest {
protected:
    Records()
    {
        std::string publicKey, encrypted;
        generateKeyPair("secret", publicKey, encrypted);
    }
};

TEST_F(Records, AreSignedOncePerChange)
{
    Asset asset;
    asset.name = "first";
    asset.toJSON(true);
    std::string const signature = asset.signature;
    EXPECT_TRUE(verifyMyText(R"({"name":"first","object_cookie":"","object_kind":"","owner":"","revision":1,"urn":""})",
                             signature));
    asset.name = "second";
    asset.toJSON(false);
    // Without changed() the new name isn't signed, and toJSON() keeps the signature of the former
    // text. After changed() the revision goes from 1 to 2 and a new signature covers the new name.
    EXPECT_EQ(asset.signature, signature);
    asset.changed();
    asset.toJSON(false);
    EXPECT_TRUE(verifyMyText(
        R"({"name":"second","object_cookie":"","object_kind":"","owner":"","revision":2,"urn":""})", asset.signature));
}

TEST_F(Records, ThatTheUserHasChangedAreNoLongerForeign)
{
    myPID->pubkey = ownPublicKey();
    AssetRight right;
    right.toJSON(true);
    right.access = "allow"; // by somebody who can't sign it
    // The record was signed with an empty access, so its members no longer match the signature.
    // changed() declares the edit to be the user's own, and the next toJSON() signs it.
    EXPECT_TRUE(right.isForeign());
    right.changed();
    right.toJSON(false);
    EXPECT_FALSE(right.isForeign());
}

// Some know more members, some fewer. Keys that the user has made with them have to stay usable.
TEST_F(Records, OfOtherVersionsOfTheClientAreTheirMakersAsWell)
{
    myPID->pubkey = ownPublicKey();
    for (std::string const record :
         {R"({"access":"deny","asset":"docs","newer":[7],"owner":"me","participant":"guest","revision":1})",
          R"({"access":"deny","asset":"docs","owner":"me","participant":"guest"})"}) {
        Json::Value answer;
        ASSERT_TRUE(parse(record, answer["record"]));
        // The signature covers the record as its maker wrote it, with the member "newer" or
        // without a revision. It has to be checked against that text, since this client would
        // write the record differently.
        answer["signature"] = signText(record);
        AssetRight right, restored, edited;
        ASSERT_TRUE(right.update(answer) && restored.restore(right.toJSON(false)) && edited.update(answer));
        EXPECT_FALSE(right.isForeign() || restored.isForeign()) << record;
        edited.access = "allow";
        EXPECT_TRUE(edited.isForeign()) << record;
        edited.changed();
        edited.toJSON(true);
        // Once the user edits the record, it is written with the members that this client knows:
        // "newer" is dropped, and a revision is there in both cases.
        EXPECT_EQ(edited.signedText,
                  R"({"access":"allow","asset":"docs","owner":"me","participant":"guest","revision":)" +
                      std::to_string(edited.revision) + "}");
    }
}

// A signature says that the user made the record, and may give somebody access.
TEST_F(Records, ThatCameUnsignedAreStoredUnsigned)
{
    AssetRight right;
    ASSERT_TRUE(right.update(std::string(R"({"id":1,"record":{"access":"allow"}})")));
    right.toJSON(false);
    EXPECT_EQ(right.signature, "");
}

TEST_F(Records, TakeOverWhatTheServiceHasButKeepWhatIsTheirOwn)
{
    User user, fresh;
    user.expectedEtag = 5;
    user.newSproxy = "waiting";
    user.originator = true;
    user.localDirty = false;
    fresh.mark = true;
    fresh.record = "note";
    // mark and record are taken over here, but they don't count as a change that has to be stored.
    user.copyUpdate(fresh);
    EXPECT_FALSE(user.localDirty) << "nothing new, nothing to store";

    fresh.etag = 7;
    user.copyUpdate(fresh);
    // The other etag is a change to be stored. Yet expectedEtag, newSproxy and originator keep
    // their values, though they were never set in the other object: copying them would lose the 5
    // and the "waiting".
    EXPECT_TRUE(user.localDirty && user.mark && user.originator);
    EXPECT_EQ(std::tuple(user.etag, user.record, user.expectedEtag, user.newSproxy),
              std::tuple(7, "note", 5, "waiting"));
}

TEST_F(Records, ComeBackFromTheHostsStore)
{
    User user;
    user.expectedEtag = 5;
    user.newSproxy = "waiting";
    user.requestedAssets = {"docs", "photos"};
    user.remoteDirty = false;
    AssetRequest request;
    request.disposition = "waiting";
    User restoredUser;
    AssetRequest restoredRequest;
    EXPECT_TRUE(restoredUser.restore(user.toJSON(false)) && restoredRequest.restore(request.toJSON(false)));
    EXPECT_EQ(restoredUser.toJSON(false), user.toJSON(false));
    EXPECT_EQ(restoredUser.requestedAssets, user.requestedAssets);
    // What comes from the store is stored already, so reading it must not mark the record for
    // storing or uploading again.
    EXPECT_FALSE(restoredUser.localDirty || restoredUser.remoteDirty);
    EXPECT_EQ(restoredRequest.disposition, "") << "worked out again";

    ASSERT_TRUE(restoredUser.update(std::string(R"({"id":3,"etag":9})")));
    EXPECT_EQ(restoredUser.newSproxy, "waiting") << "an answer of the service says nothing about it";
}

TEST_F(Records, RefuseWhatIsNoRecord)
{
    Device device;
    device.name = "mine";
    device.id = 7;
    std::string const before = device.toJSON(false);
    EXPECT_FALSE(device.fromJSON("[]") || device.fromJSON("7") || device.fromJSON("{"));
    EXPECT_THROW(device.fromJSON(R"({"Message":"Out of order"})"), DaxelException);
    EXPECT_THROW(device.fromJSON(R"({"record":[]})"), DaxelException);
    // What would be left of this one, the next upload would sign.
    EXPECT_THROW(device.fromJSON(R"({"remoteDirty":false,"record":{"name":"other"},"signature":"","id":"seven"})"),
                 Json::Exception);
    // The same object has been through all the refusals above. A reader that filled in members as
    // it went would have left the name "other" or an empty signature behind.
    EXPECT_EQ(device.toJSON(false), before);
    // The id of a SID is text, unlike that of a device, so here the number is of the wrong type.
    EXPECT_THROW(SID().fromJSON(R"({"id":7})"), Json::Exception);
    EXPECT_TRUE(device.fromJSON(R"({"Message":7})"));
}

// The service makes it, each in its own way.
TEST_F(Records, OfANewUserHoldNothingYet)
{
    for (std::string const record : {"null", "{}", R"({"revision":0,"sproxy":null})"}) {
        Json::Value answer;
        ASSERT_TRUE(parse(R"({"authenticated":true,"id":1,"record":)" + record + "}", answer));
        // An empty record is enough as long as the id fits: the number 1 in the answer matches the
        // text "1", but not "2".
        EXPECT_TRUE(User().isIn(answer, "1")) << record;
        EXPECT_FALSE(User().isIn(answer, "2")) << record;
    }
}

using ServiceRecords = ServiceTest;

// An answer may belong to another request, or to none. Taken for the record, it would empty or change it.
TEST_F(ServiceRecords, TakeNothingButThemselvesForAnAnswer)
{
    createAccount("owner@example.org", "Owner", "secret", "");
    AssetRight right;
    right.id = 1;
    right.asset = "docs";
    right.access = "deny";
    std::string const asSent = right.toJSON(true);
    constexpr struct {
        char const* body;
        bool isRecord = false; // though not the one that was sent
    } cases[] = {
        {R"({})"},
        {R"([])"},
        {R"({"id":1})"},
        {R"({"id":1,"record":{"email":"x","name":"","pubkey":"","revision":1,"urn":""}})"},
        {R"({"id":2,"record":{"access":"deny","asset":"docs","owner":"","participant":"","revision":1}})"},
        {R"({"id":1,"record":{"access":7,"asset":"docs","owner":"","participant":"","revision":1}})"},
        {R"({"id":1,"record":{"access":"allow"},"signature":"","remoteDirty":true})", true},
    };
    for (auto const& [body, isRecord] : cases) {
        answer("assetright/1/", 200, body);
        EXPECT_THROW(right.put(), DaxelException) << body;
        // The last case is a readable record with the right id. put() refuses it because it isn't
        // what was sent, but for get() it would be a possible answer, so get() is tried with the
        // other bodies. A queued answer serves one request, hence the second answer().
        if (!isRecord) {
            answer("assetright/1/", 200, body);
            EXPECT_THROW(right.get(), DaxelException) << body;
        }
        EXPECT_EQ(right.toJSON(true), asSent);
        EXPECT_TRUE(right.remoteDirty);
    }
}

// The service knows the members of each class and refuses any other.
TEST_F(ServiceRecords, OfKindsThatNoSyncUploadsAreTakenToo)
{
    ASSERT_TRUE(createAccount("owner@example.org", "Owner", "secret", ""));
    Asset asset;
    asset.urn = asset.name = "Peter's / \xC3\xA9";
    AssetFeature feature;
    AppData data;
    feature.asset = data.asset = asset.urn;
    EXPECT_TRUE(asset.post() && feature.post() && data.post());
    EXPECT_TRUE(asset.originator);
    data.value = "new";
    data.changed();
    // The test has set the asset's urn alone; its number in assetid comes with the exchange.
    EXPECT_TRUE(data.sync() && data.id == 1 && data.assetid == asset.id);

    EXPECT_THAT(*Asset::query("name", asset.name), testing::SizeIs(1));
    EXPECT_THAT(*Asset::query("name", "x' or name eq 'x"), testing::IsEmpty());
    Asset found;
    EXPECT_TRUE(found.findOne(querySuffix("name", asset.name, "urn", asset.urn)));
    EXPECT_EQ(found.id, asset.id);
    EXPECT_FALSE(found.findOne(querySuffix("name", "none")));
    EXPECT_TRUE(data.del());
    EXPECT_THAT(*AppData::queryAll(), testing::IsEmpty());
    // The five are the three post() calls, the sync() and the del(); queries don't raise the etag.
    EXPECT_EQ(myUser->expectedEtag, 7) << "two changes by the new account, five here";
}

} // namespace
} // namespace DaxelMeta
