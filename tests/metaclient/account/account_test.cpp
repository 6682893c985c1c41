#include "account/account_changes.h"
#include "account/login.h"
#include "crypto/password_cipher.h"
#include "session/dataset.h"
#include "session/session_sync.h"
#include "session_fixture.h"
#include "sharing/asset_keys.h"

namespace DaxelMeta {
namespace {

class AccountTest : public ServiceTest {
protected:
    static constexpr char const* email = "owner@example.org";

    void forgetSession()
    {
        mdClearAll();
        mdClear(myUser);
        forgetPrivateKey();
    }
};

// The first attempt has taken the address, but nobody knows.
TEST_F(AccountTest, IsFinishedByTheNextAttemptOrSync)
{
    auto const createWithoutAnswer = [&](std::string const& address) {
        answer("pid/", 500, "{}", 0, true);
        EXPECT_THROW(createAccount(address, "Owner", "secret", ""), DaxelException);
    };
    createWithoutAnswer(email);
    EXPECT_TRUE(createAccount(email, "Owner", "secret", ""));
    createWithoutAnswer("other@example.org");
    sync(false);
    for (char const* const address : {email, "other@example.org"}) {
        forgetSession();
        EXPECT_TRUE(login(address, "secret"));
    }
    createWithoutAnswer("third@example.org");
    EXPECT_TRUE(createAccount("third@example.org", "Third", "another", ""));
    forgetSession();
    EXPECT_TRUE(login("third@example.org", "another"));
    EXPECT_EQ(myPID->name, "Third");
}

// The first attempt has the address, and its only key lies in this session.
TEST_F(AccountTest, OutlivesAnAttemptToMakeItWithAnotherPassword)
{
    answer("pid/", 500, "{}", 0, true);
    EXPECT_THROW(createAccount(email, "Owner", "secret", ""), DaxelException);
    forgetPrivateKey(); // the host was started again
    EXPECT_THROW(createAccount(email, "Owner", "another", ""), DaxelException);
    EXPECT_TRUE(login(email, "secret"));
    sync(false);
    forgetSession();
    EXPECT_TRUE(login(email, "secret"));
}

TEST_F(AccountTest, OpensAfterAnAttemptToMakeItAgain)
{
    createAccount(email, "Owner", "secret", "");
    forgetSession();
    setPrefix("http://localhost:1/");
    EXPECT_THROW(createAccount(email, "Owner", "secret", ""), DaxelException);
    EXPECT_TRUE(login(email, "secret")) << "it may be made yet";
    setPrefix(service_.prefix);
    EXPECT_TRUE(login(email, "secret"));
    EXPECT_EQ(myPID->id, 1);
    sync(false);
}

// The old password still opens the account. But once the log-in with it has failed half way, a sync must not bring up
// the new sproxy without the new SID.
TEST_F(AccountTest, OutlivesAFailedLogInDuringAPasswordChange)
{
    createAccount(email, "Owner", "old", "");
    answer("sids", 500, "{}");
    EXPECT_THROW(changePassword("old", "new"), DaxelException);
    for (char const* const request : {"challenge", "pid/1/", "user/1/"}) {
        answer(request, 500, "{}");
        EXPECT_THROW(login(email, "old"), DaxelException) << request;
        EXPECT_FALSE(loggedIn());
        EXPECT_TRUE(login(email, "new")) << "the session's";
    }
    sync(false);
    forgetSession();
    EXPECT_TRUE(login(email, "new"));
}

// Whatever an answer in between has said of the old sproxy.
TEST_F(AccountTest, OpensForANewPasswordThatThisSessionAloneCanFinish)
{
    createAccount(email, "Owner", "old", "");
    answer("user/1/", 500, "{}");
    EXPECT_THROW(changePassword("old", "new"), DaxelException);
    myUser->sproxy = "of another time";
    forgetPrivateKey();
    EXPECT_TRUE(login(email, "new"));
    sync(false);
    forgetSession();
    EXPECT_TRUE(login(email, "new"));
}

// Its own change took effect, but it has not heard of that. The sproxy would lead to a SID that is gone by now.
TEST_F(AccountTest, KeepsThePasswordThatAnotherDeviceHasGivenItSince)
{
    createAccount(email, "Owner", "old", "");
    answer("user/1/", 500, "{}", 1, true);
    EXPECT_THROW(changePassword("old", "new"), DaxelException);
    Dataset device;
    device.freeze();
    login(email, "new");
    changePassword("new", "newest");
    device.use();
    sync(false);
    EXPECT_TRUE(postSyncDidPasswordChange());
    forgetSession();
    EXPECT_TRUE(login(email, "newest"));
}

// After a conflict the SID is the service's again. The new sproxy would lead to one that isn't there.
TEST_F(AccountTest, KeepsItsPasswordWhenTheServiceKeepsTheSID)
{
    createAccount(email, "Owner", "old", "");
    answer("sids", 409, R"({"reason":"Revision"})");
    EXPECT_THROW(changePassword("old", "new"), DaxelException);
    forgetSession();
    EXPECT_TRUE(login(email, "old"));
}

TEST_F(AccountTest, KeepsItsNewPasswordWhenAnotherDeviceChangesTheUser)
{
    createAccount(email, "Owner", "old", "");
    sync(true);
    Dataset otherDevice;
    otherDevice.freeze();
    login(email, "old");
    changePassword("old", "new");
    otherDevice.use();
    for (bool const pending : {true, false}) {
        myUser->email_pending = pending;
        myUser->changed();
    }
    sync(false);
    EXPECT_TRUE(postSyncDidPasswordChange());
    forgetSession();
    EXPECT_TRUE(login(email, "new"));
}

// Scripts can log in step by step, too.
TEST_F(AccountTest, KeepsItsPasswordWhenTheSIDIsReadAgain)
{
    createAccount(email, "Owner", "old", "");
    answer("sids", 500, "{}");
    EXPECT_THROW(changePassword("old", "new"), DaxelException);
    boost::shared_ptr<Sproxy> const sproxy = fetchSproxy(email);
    findMySID(sproxy->url, sproxyToHash(sproxy->sproxy, "old"));
    findMyPID(email, "old");
    sync(false);
    forgetSession();
    EXPECT_TRUE(login(email, "old"));
}

TEST_F(AccountTest, GivesNothingToTheNextOneWhenLogInFails)
{
    createAccount("other@example.org", "Other", "secret", "");
    forgetSession();
    createAccount(email, "Owner", "secret", "");
    findOrAddAsset("Never sent", "dropbox", "c1");
    for (char const* const request : {"challenge", "pid/1/"}) {
        answer(request, 500, "{}");
        EXPECT_THROW(login("other@example.org", "secret"), DaxelException) << request;
        EXPECT_EQ(myPID->id, 2);
        EXPECT_TRUE(login(email, "secret"));
        EXPECT_EQ(pubkey_b64, myPID->pubkey);
    }
    answer("user/1/", 500, "{}");
    EXPECT_THROW(login("other@example.org", "secret"), DaxelException);
    EXPECT_THAT(*myAssets, testing::IsEmpty());
    EXPECT_TRUE(login("other@example.org", "secret"));
    sync(true);
    EXPECT_EQ(myPID->id, 1);
    EXPECT_EQ(myUser->id, 1);
}

// Its sproxy would lock the account that is open by then.
TEST_F(AccountTest, LeavesNothingOfItselfWhenItWasNeverMade)
{
    createAccount(email, "Owner", "secret", "");
    answer("pid/", 500, "{}");
    EXPECT_THROW(createAccount("other@example.org", "Other", "another", ""), DaxelException);
    findOrAddAsset("Never sent", "dropbox", "c1");
    answer("user/1/", 500, "{}");
    EXPECT_THROW(login(email, "secret"), DaxelException);
    EXPECT_TRUE(login(email, "secret"));
    EXPECT_THAT(*myAssets, testing::IsEmpty());
    sync(false);
    forgetSession();
    EXPECT_TRUE(login(email, "secret"));
}

} // namespace
} // namespace DaxelMeta
