/*
 * Checks the synchronisation of a whole session with a test service, above all after trouble:
 * broken-off requests, conflicts, lagging reads, and records lost or changed elsewhere. sync(true)
 * reads the lists anew, while sync(false) uploads what is dirty and asks for the etag, which tells
 * whether more has to be read. The session lives in shared lists such as myAssets and myKeys. A
 * Dataset takes it away with freeze() and brings it back with use(), which lets one process play
 * two devices. Records deleted or posted through separate objects change the service without the
 * session's knowledge.
 */
#include "session/session_sync.h"

#include "account/account_creation.h"
#include "account/login.h"
#include "account/password.h"
#include "json.h"
#include "session/dataset.h"
#include "session/session_persistence.h"
#include "session_fixture.h"
#include "sharing/access_requests.h"
#include "sharing/asset_keys.h"

#include <map>

namespace DaxelMeta {
namespace {

// The account, its first asset and that asset's key are at the service before a test begins, and
// the list of requests is emptied, so that a test counts its own requests alone.
class SessionSync : public ServiceTest {
protected:
    SessionSync()
    {
        createAccount("owner@example.org", "Owner", "old", "");
        sync(true);
        service_.requests();
    }

    // Some tests turn this switch on; left on, it would change the tests that run after them.
    ~SessionSync() override { ignoreEmailAuth(false); }

    // Somebody has asked for a folder. Answers the request.
    static boost::shared_ptr<AssetRequest> allowAndDeny()
    {
        auto request = boost::make_shared<AssetRequest>();
        request->asset = findOrAddAsset("Docs", "dropbox", "c1")->urn;
        request->participant = myPID->urn;
        respondToRequest(request, "allow");
        changeAccess(myRights->front(), "deny");
        return request;
    }

    void adopt(char const* manner)
    {
        Json::Value arguments;
        arguments["manner"] = manner;
        service_.control("adopt", arguments);
    }

    // Changes one member of the user record at the service, outside of any sync, as if something
    // else had written it.
    void overwriteUser(std::string const& member, Json::Value const& value)
    {
        Json::Value arguments;
        arguments["word"] = "user";
        arguments["id"] = 1;
        arguments[member] = value;
        service_.control("overwrite", arguments);
    }
};

TEST_F(SessionSync, MakesUpForARefreshThatBrokeOff)
{
    for (int request = 1; request < 9; ++request) {
        // The empty path fits any request, and the last argument says which one in the order
        // fails. So the refresh breaks off at the first request, then at the second, and so on up
        // to the eighth.
        answer("", 500, "{}", request);
        EXPECT_THROW(sync(true), DaxelException);
        // Drops the requests of the failed pass; a "GET xpid" among them would otherwise satisfy
        // the check below.
        service_.requests();
        sync(false);
        EXPECT_THAT(service_.requests(), testing::Contains("GET xpid")) << "after a failure at request " << request;
    }
    sync(false);
    EXPECT_THAT(service_.requests(), testing::ElementsAre("GET etag/1/"));
}

TEST_F(SessionSync, ListsTheUserAsOthersSeeThem)
{
    ASSERT_THAT(*myXPIDs, testing::SizeIs(1));
    myPID->name = "New name";
    myPID->changed();
    sync(false);
    EXPECT_THAT(service_.requests(), testing::ElementsAre("PUT pid/1/", "GET etag/1/", "GET xpid/1/"));
    EXPECT_EQ(myXPIDs->front()->name, "New name");

    myPID->name = "Last name";
    myPID->changed();
    // The name goes up before the etag is asked for, so at the next sync the PID is no longer
    // dirty. The user's entry in myXPIDs has to be brought up to date all the same.
    answer("etag", 500, "{}");
    EXPECT_THROW(sync(false), DaxelException);
    sync(false);
    EXPECT_EQ(myXPIDs->front()->name, "Last name");
}

TEST_F(SessionSync, BringsANewPasswordThroughAConflict)
{
    std::string const conflict = R"({"reason":"Revision","Message":"Newer"})";
    answer("user/1/", 409, conflict, 1);
    changePassword("old", "new");
    EXPECT_EQ(myUser->newSproxy, "");
    sync(false);

    // Twenty conflicts outlast the retries of changePassword(), which then gives up. The password
    // "new" must go on working.
    for (int attempt = 1; attempt <= 20; ++attempt)
        answer("user/1/", 409, conflict, attempt);
    EXPECT_THAT(
        [] { changePassword("new", "newest"); },
        testing::Throws<DaxelException>(testing::Field(&DaxelException::message, "Server did not save SID change")));
    sync(false);
    // Puts the session into a temporary that is discarded at once, so the login has to make do
    // with what the service has.
    Dataset().freeze();
    EXPECT_TRUE(login("owner@example.org", "new"));
}

TEST_F(SessionSync, BringsANewPasswordPastANameThatTheServiceRefuses)
{
    myPID->name = "Too long";
    myPID->changed();
    // The refused name is still waiting when the password changes. Its 400 must not stop the
    // upload of the new password.
    answer("pid/1/", 400, R"({"Message":"Too long"})");
    changePassword("old", "new");
    mdClearAll();
    forgetPrivateKey();
    EXPECT_TRUE(login("owner@example.org", "new"));
}

// Whoever has put it there: the user has to log in again to go on.
TEST_F(SessionSync, AsksForThePasswordWhenTheSproxyIsAnother)
{
    Json::Value sproxy;
    sproxy["sproxy"] = "V2-another";
    overwriteUser("signed", sproxy);
    sync(true);
    EXPECT_TRUE(postSyncDidPasswordChange());
    EXPECT_FALSE(loggedIn());
}

// It doesn't know how often the other one has changed its mind.
TEST_F(SessionSync, WithdrawsAccessThatAnotherDeviceHasGranted)
{
    auto const decide = [](char const* access, int revision) {
        auto const right = boost::make_shared<AssetRight>();
        right->asset = myAssets->front()->urn;
        right->owner = right->participant = myPID->urn;
        right->access = access;
        right->revision = revision;
        *myRights = {right};
        sync(false);
    };
    // The service gets revision 3 first and then a decision with revision 1, which looks older.
    // The later decision has to win, not the higher number.
    decide("allow", 3);
    decide("deny", 1);
    EXPECT_EQ(AssetRight::queryAll()->front()->access, "deny");
}

TEST_F(SessionSync, KeepsWhatItHasJustUploadedWhenReadsLagBehind)
{
    // The lists that sync(true) reads don't show yet what it has uploaded a moment before. Being
    // absent from them must not count as being deleted.
    lagReads(60000);
    auto request = allowAndDeny();
    sync(true);
    EXPECT_EQ(myAssets->back()->urn, request->asset);
    EXPECT_TRUE(myKeys->back()->allowed);
    EXPECT_THAT(*myRights, testing::SizeIs(1));
}

TEST_F(SessionSync, GoesByTheLastAnswerAlsoWhenAListHidesTheOneBefore)
{
    auto request = allowAndDeny();
    sync(false);
    myRights->clear(); // as after a list that lags behind
    // With the list empty, the session can't see that a denial went up, and makes a fresh right.
    // That one has to replace the denial at the service.
    respondToRequest(request, "allow");
    sync(false);
    EXPECT_EQ(AssetRight::queryAll()->front()->access, "allow");
}

// Neither a mistyped invitation nor an asset that another device has made meanwhile holds anything back.
TEST_F(SessionSync, WithdrawsAccessWhateverHappensToOtherRecords)
{
    auto const right = boost::make_shared<AssetRight>();
    right->asset = findOrAddAsset("Docs", "dropbox", "c1")->urn;
    right->owner = right->participant = myPID->urn;
    right->access = "allow";
    myRights->push_back(right);
    sync(true);

    // Despite its name this keeps the session of the first device, while the login below plays the
    // second. use() brings the first one back.
    Dataset otherDevice;
    otherDevice.freeze();
    login("owner@example.org", "old");
    sync(true);
    findOrAddAsset("Photos", "dropbox", "c2");
    sync(false);
    Dataset().freeze();
    otherDevice.use();

    boost::shared_ptr<AssetRight> argument = right;
    changeAccess(argument, "deny");
    // At the service the cookie "c2" already belongs to "Photos", so this upload collides, and the
    // asset of the other device is taken over under its name.
    findOrAddAsset("Pictures", "dropbox", "c2");
    askForAsset("mistyped");
    for (int i = 0; i < 2; ++i) {
        EXPECT_THAT([] { sync(false); }, testing::Throws<DaxelException>(
                                             testing::Field(&DaxelException::message, "HTTP Error: Unknown asset")));
        EXPECT_EQ(AssetRight::queryAll()->front()->access, "deny");
        EXPECT_EQ(myAssets->back()->name, "Photos");
        // One key each for the first asset and for "Docs", and two for "c2": the one from the
        // other device and the one made here.
        EXPECT_THAT(*myKeys, testing::SizeIs(4));
    }
    myRequests->clear();
    sync(false);
}

TEST_F(SessionSync, ListsAnAssetOnceThatIsAskedForAgain)
{
    askForAsset(myAssets->front()->urn);
    sync(false);
    EXPECT_THAT(*myAssets, testing::SizeIs(1));
}

// The other device has encrypted files with it since.
TEST_F(SessionSync, GivesUpANewKeyForTheOneThatAnotherDeviceHasUploadedFirst)
{
    Dataset otherDevice;
    otherDevice.freeze();
    login("owner@example.org", "old");
    sync(true);
    std::string const text = decryptSessionKey(issueAssetKey(myAssets->front())->keymaterial);
    sync(false);
    Dataset().freeze();
    otherDevice.use();
    // This key comes too late, as the service already has the next key of this asset from the
    // other device. Both the session and the service must end up with two keys, not three.
    issueAssetKey(myAssets->front());
    sync(false);
    for (auto const& keys : {myKeys, AssetKey::queryAll()}) {
        ASSERT_THAT(*keys, testing::SizeIs(2));
        EXPECT_EQ(decryptSessionKey(keys->back()->keymaterial), text);
    }
}

// An installation that knows nothing of the one before finds its device at the service.
TEST_F(SessionSync, GoesOnAfterAReinstall)
{
    for (int i = 0; i < 2; ++i) {
        mdClearAll();
        mdClear(myUser);
        login("owner@example.org", "old");
        myDevice->urn = "laptop";
        myDevice->changed();
        sync(false);
        // The first round creates the device at the service. The second starts from nothing with
        // the same urn and must arrive at the same id instead of a second record.
        EXPECT_EQ(myDevice->id, 1);
        EXPECT_THAT(*myAssets, testing::SizeIs(1));
    }
}

// The user deletes it there, and goes on using this one.
TEST_F(SessionSync, GoesOnWithoutTheRecordOfItsDevice)
{
    myDevice->urn = "laptop";
    myDevice->changed();
    sync(false);
    // Deletes through a copy, so that myDevice itself still carries the id of the deleted record.
    Device(*myDevice).del();
    findOrAddAsset("Docs", "dropbox", "c1");
    sync(true);
    EXPECT_THAT(*Device::queryAll(), testing::IsEmpty()) << "as the user wants it";
    EXPECT_THAT(*Asset::queryAll(), testing::SizeIs(2));
    myDevice->name = "Laptop";
    myDevice->changed();
    sync(false);
    EXPECT_THAT(*Device::queryAll(), testing::SizeIs(1));

    answer("device/", 403, "{}"); // as for somebody else's
    EXPECT_NO_THROW(sync(true));
    myDevice->changed();
    for (int i = 0; i < 2; ++i)
        answer("device/", 403, "{}");
    EXPECT_NO_THROW(sync(false));
    EXPECT_THAT(*Device::queryAll(), testing::SizeIs(1));
}

// It stays with the account that was here before.
TEST_F(SessionSync, GoesOnWhereTheServiceKnowsADeviceOnlyOnce)
{
    for (char const* const reason : {"Revision", "Exists"}) {
        myDevice->urn = "laptop";
        myDevice->changed();
        service_.requests();
        answer("device/", 409, R"({"reason":")" + std::string(reason) + R"("})");
        sync(false);
        EXPECT_THAT(service_.requests(), testing::Contains("POST device/"));
        // The refusal is taken as final: the sync after this one sends no device, until the record
        // is changed again.
        sync(false);
        EXPECT_THAT(service_.requests(), testing::ElementsAre("GET etag/1/")) << reason;
    }
}

TEST_F(SessionSync, NeedsNoSignatureWithASecretIdentity)
{
    for (int i = 0; i < 2; ++i) {
        mySID->changed();
        Json::Value stored;
        parse(mySID->toJSON(true), stored);
        stored.removeMember("signature");
        // The answer to the upload comes without a signature, and the sync must still take it for
        // the SID that was sent.
        answer("sids", 200, compactText(stored), 1);
        sync(false);
        SID read;
        EXPECT_TRUE(read.update(stored) && read.belongsUnder(mySID->shash));
    }
}

TEST_F(SessionSync, TakesWhatItCanReadFromAList)
{
    boost::shared_ptr<Asset> const asset = findOrAddAsset("Docs", "dropbox", "c1");
    sync(false);
    Json::Value spoilt;
    spoilt["word"] = "asset";
    spoilt["id"] = asset->id;
    // A number where the name should be text makes this record unreadable. The sync has to go on
    // with the rest of the list and keep its own copy of "Docs".
    spoilt["signed"]["name"] = 7;
    service_.control("overwrite", spoilt);
    adopt("unreadable records");
    Asset elsewhere;
    elsewhere.urn = elsewhere.name = "Photos";
    elsewhere.object_kind = "dropbox";
    elsewhere.post();
    Asset(*myAssets->front()).del();
    sync(true);
    std::vector<std::string> names;
    for (boost::shared_ptr<Asset> const& known : recordsOf(myAssets))
        names.push_back(known->name);
    EXPECT_THAT(names, testing::ElementsAre("Docs", "Photos", "Me-to-me")) << "which was made again";
    EXPECT_THAT(*myXPIDs, testing::SizeIs(1));
}

TEST_F(SessionSync, NeedsNoIdInAnEtag)
{
    adopt("etags without id");
    sync(false);
    Etag etag;
    etag.id = 1;
    // Were the id overwritten by an answer that has none, the second get() would ask for another
    // record.
    for (int i = 0; i < 2; ++i)
        EXPECT_TRUE(etag.get());
    etag.refresh();
    EXPECT_EQ(etag.etag, myUser->etag);
}

TEST_F(SessionSync, IsNoSuccessWithoutAnAccount)
{
    mdClearAll();
    // With the PID no longer waiting for upload, nothing would be sent that could fail, yet the
    // sync must not report success.
    myPID->remoteDirty = false;
    EXPECT_THROW(sync(false), DaxelException);
}

// The first attempt broke off, and the service refuses the second.
TEST_F(SessionSync, TellsWhyThereIsNoAccount)
{
    answer("pid/", 500, "{}");
    EXPECT_THROW(createAccount("new@example.org", "New", "secret", ""), DaxelException);
    service_.requests();
    ignoreEmailAuth(true);
    answer("pid/", 400, R"({"Message":"Bad address"})");
    // The sync takes up the creation that broke off, so the refusal it meets is the reason that
    // the user gets to see. After it, nothing else is sent.
    EXPECT_THAT([] { sync(false); },
                testing::Throws<DaxelException>(testing::Field(&DaxelException::message, "HTTP Error: Bad address")));
    EXPECT_THAT(service_.requests(), testing::ElementsAre("POST pid/"));
}

TEST_F(SessionSync, UploadsListsForConfirmedAddressesOnly)
{
    overwriteUser("authenticated", false);
    sync(true);
    findOrAddAsset("Docs", "dropbox", "c1");
    service_.requests();
    sync(false);
    EXPECT_THAT(service_.requests(), testing::ElementsAre("GET etag/1/"));
    ignoreEmailAuth(true);
    sync(false);
    // The asset goes up before its key, which refers to it.
    EXPECT_THAT(service_.requests(), testing::ElementsAre("POST asset/", "POST assetkey/", "GET etag/1/"));
}

// As one does that was set back to an old backup.
TEST_F(SessionSync, BringsBackTheKeysThatTheServiceHasLost)
{
    findOrAddAsset("Docs", "dropbox", "c1");
    sync(false);
    std::string const material = myKeys->back()->keymaterial;
    AssetKey(*myKeys->back()).del();
    sync(true);
    ASSERT_THAT(*myKeys, testing::SizeIs(2));
    EXPECT_TRUE(myKeys->back()->allowed);
    // The key was put back and not replaced by a new one: its material is the same as before the
    // loss.
    EXPECT_EQ(AssetKey::queryAll()->back()->keymaterial, material);
}

// The service has lost a key, and a device that never had it makes the next one. Containers name their key by its
// number alone: that belongs to the older one, unless the whole folder was made again.
TEST_F(SessionSync, KeepsBothKeysThatHaveGotTheSameNumber)
{
    constexpr struct {
        char const* what;
        bool isFolderLost, isNoticed;
    } cases[] = {
        {"key", false, false}, {"key, when it was about to go up again", false, true}, {"folder", true, false}};
    for (auto const& [what, isFolderLost, isNoticed] : cases) {
        SCOPED_TRACE(what);
        boost::shared_ptr<Asset> const asset = findOrAddAsset("Docs", "dropbox", what);
        sync(false);
        std::string const older = myKeys->back()->keymaterial;
        AssetKey(*myKeys->back()).del();
        if (isFolderLost)
            Asset(*asset).del();
        if (isNoticed) {
            // The refresh notices the loss, but the upload that would make up for it fails, so the
            // key is still waiting when the second device steps in.
            answer("assetkey/", 500, "{}");
            EXPECT_THROW(sync(true), DaxelException);
        }

        Dataset device, otherDevice;
        device.freeze();
        login("owner@example.org", "old");
        sync(true);
        // This device finds no key for the folder and starts again at 1, the number that the first
        // device has used already. Where the folder was deleted too, it is made again under the
        // same urn.
        findOrAddAsset("Docs", "dropbox", what);
        std::string const newer = myKeys->back()->keymaterial;
        EXPECT_EQ(myKeys->back()->keysequence, 1);
        sync(false);
        otherDevice.freeze();
        // Both devices get two turns, so that each can take in what the other has uploaded in the
        // meantime.
        for (Dataset* const current : {&device, &otherDevice, &device, &otherDevice}) {
            current->use();
            sync(false);
        }
        for (Dataset* const current : {&otherDevice, &device}) {
            current->use();
            std::map<int, std::string> keys;
            for (boost::shared_ptr<AssetKey> const& key : recordsOf(myKeys))
                if (key->asset == asset->urn && key->allowed)
                    keys[key->keysequence] = key->keymaterial;
            // Keys with the same number would fall together in the map, so 3 means three different
            // numbers: those of the two that clashed and a further one. This comes first because
            // keys[1] and keys[2] below would add entries if there were none.
            EXPECT_EQ(keys.size(), 3) << "others may know the two";
            EXPECT_EQ(keys[1], isFolderLost ? newer : older);
            EXPECT_EQ(keys[2], isFolderLost ? older : newer);
        }
    }
}

// The process was killed between the two uploads, and nobody else has the key.
TEST_F(SessionSync, GivesAnAssetWithoutKeyANewOne)
{
    AssetKey(*myKeys->back()).del();
    mdClearAll();
    forgetPrivateKey();
    login("owner@example.org", "old");
    // Neither the service nor the cleared session has the key any more, so the sync has to make a
    // new one and upload it.
    sync(true);
    EXPECT_THAT(*myAssets, testing::SizeIs(1));
    ASSERT_THAT(*myKeys, testing::SizeIs(1));
    EXPECT_TRUE(myKeys->back()->allowed);
    EXPECT_THAT(*AssetKey::queryAll(), testing::SizeIs(1));
}

TEST_F(SessionSync, KeepsKeysThatTheServiceHasMixedUp)
{
    std::string const material = myKeys->back()->keymaterial;
    Json::Value mixedUp;
    mixedUp["word"] = "assetkey";
    mixedUp["id"] = 1;
    // The record keeps its id, but the key material is another. The session's own has to win and
    // find its way back to the service.
    mixedUp["signed"]["keymaterial"] = "another";
    service_.control("overwrite", mixedUp);
    sync(true);
    EXPECT_EQ(myKeys->back()->keymaterial, material);
    sync(false);
    EXPECT_EQ(AssetKey::queryAll()->back()->keymaterial, material);
}

TEST_F(SessionSync, UploadsWhatWasMadeAgainElsewhere)
{
    boost::shared_ptr<Asset> const asset = findOrAddAsset("Docs", "dropbox", "c1");
    sync(false);
    Asset elsewhere = *asset;
    elsewhere.del();
    // With id 0, post() creates a second record for the same urn, while the session's asset still
    // carries the id of the deleted one.
    elsewhere.id = 0;
    elsewhere.post();
    asset->name = "Papers";
    asset->changed();
    // The changed name is sent to the id that is gone, which fails. The next sync has to find the
    // new record and upload the name there.
    EXPECT_THROW(sync(true), DaxelException);
    sync(false);
    EXPECT_EQ(Asset::queryAll()->back()->name, "Papers");
}

TEST_F(SessionSync, SendsNothingMoreForAnAssetThatIsDeletedElsewhere)
{
    boost::shared_ptr<Asset> const asset = findOrAddAsset("Docs", "dropbox", "c1");
    sync(false);
    Asset(*asset).del();
    boost::shared_ptr<AssetKey> const unsent = issueAssetKey(asset);
    auto const right = boost::make_shared<AssetRight>();
    right->asset = asset->urn;
    myRights->push_back(right);
    serializeAll(true);
    EXPECT_THROW(sync(true), DaxelException);
    EXPECT_TRUE(unsent->localDirty) << "or it would be sent again after a restart";
    sync(false);
    EXPECT_THAT(*myRights, testing::IsEmpty());
    // These are the key of the first asset, the one made with "Docs" and the unsent one. A right
    // to a deleted asset has no such use and goes.
    EXPECT_THAT(*myKeys, testing::SizeIs(3)) << "files may have been encrypted with them";
}

// Set back to an old backup, it knows neither. Or it has forgotten the folder for a moment only.
TEST_F(SessionSync, KeepsTheKeysOfAFolderThatTheServiceHasLost)
{
    for (bool const isForMoment : {false, true}) {
        std::string const cookie = isForMoment ? "c1" : "c2";
        boost::shared_ptr<Asset> const asset = findOrAddAsset("Docs", "dropbox", cookie);
        sync(false);
        boost::shared_ptr<AssetKey> const key = myKeys->back();
        std::string const material = key->keymaterial;
        if (isForMoment) {
            // The list of assets comes back empty once, though the service still has the folder
            // and the key. In the other case both are really deleted there.
            answer("asset", 200, "[]");
        } else {
            AssetKey(*key).del();
            Asset(*asset).del();
        }
        sync(true);
        EXPECT_THAT(*myKeys, testing::Contains(key));
        EXPECT_TRUE(key->allowed);

        // The same cookie leads back to the same urn, so the key that was kept belongs to the
        // folder again and its material is at the service afterwards.
        findOrAddAsset("Docs", "dropbox", cookie);
        sync(false);
        EXPECT_THAT(*AssetKey::query("asset", asset->urn),
                    testing::Contains(testing::Pointee(testing::Field(&AssetKey::keymaterial, material))));
    }
}

TEST_F(SessionSync, KeepsAssetsOfItsKindsOnly)
{
    findOrAddAsset("Docs", "dropbox", "c1");
    findOrAddAsset("Elsewhere", "other", "c1");
    sync(true);
    std::vector<std::string> names;
    for (boost::shared_ptr<Asset> const& asset : recordsOf(myAssets))
        names.push_back(asset->name);
    EXPECT_THAT(names, testing::ElementsAre("Me-to-me", "Docs"));
    // A key goes together with its asset: the two that are left belong to "Me-to-me" and "Docs".
    EXPECT_THAT(*myKeys, testing::SizeIs(2));
}

} // namespace
} // namespace DaxelMeta
