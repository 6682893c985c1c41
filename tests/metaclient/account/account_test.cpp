#include "account/account_creation.h"
#include "account/login.h"
#include "account/password.h"
#include "crypto/password_cipher.h"
#include "session/dataset.h"
#include "session/session_persistence.h"
#include "session/session_sync.h"
#include "session_fixture.h"
#include "sharing/asset_keys.h"
#include "text_coding.h"

#include <thread>

namespace DaxelMeta {
namespace {

class AccountTest : public ServiceTest {
protected:
    static constexpr char const* email = "owner@example.org";

    static void forgetSession() { Dataset().freeze(); }

    // On a device that knows nothing.
    static std::vector<std::string> passwordsOf(std::string const& address, std::vector<std::string> const& candidates)
    {
        std::vector<std::string> found;
        for (std::string const& password : candidates) {
            forgetSession();
            try {
                login(address, password);
                found.push_back(password);
            } catch (DaxelException const& error) {
                EXPECT_EQ(error.category, "Password Error");
            }
        }
        return found;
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

// The process ends at some request. Its host may be killed once it has stored the two identities, and be started again
// before there is a connection.
TEST_F(AccountTest, IsFinishedByWhateverHoldsItsKey)
{
    constexpr struct {
        char const* name;
        std::size_t stored;
        bool isAskedForAgain, isOffline;
    } ways[] = {{"again", 2, true, false},
                {"log-in", 2, false, false},
                {"all-stored", 1000, false, false},
                {"offline", 2, false, true}};
    bool isFinished = false;
    for (int place = 0; !isFinished; ++place)
        for (bool const getsOut : {false, true})
            for (auto const& way : ways) {
                std::string const address =
                    std::to_string(place) + "-" + std::to_string(getsOut) + "-" + way.name + "@example.org";
                SCOPED_TRACE(address);
                forgetSession();
                service_.requests();
                dieAtRequest(place, getsOut);
                try {
                    createAccount(address, "Owner", "secret", "");
                } catch (DaxelException const&) {
                }
                isFinished = service_.requests().size() <= std::size_t(place);
                if (!way.isOffline)
                    service_.control("forget_prepared_answers");

                SerialList serials = *serializeAll(true);
                serials.resize(std::min(way.stored, serials.size()));
                forgetSession();
                restoreAll(serials);
                // An account that is complete can't be made again.
                EXPECT_TRUE(way.isAskedForAgain && mySID->remoteDirty ? createAccount(address, "Owner", "secret", "")
                                                                      : login(address, "secret"));
                service_.control("forget_prepared_answers");
                sync(false);
                if (!loggedIn()) // the service has another sproxy than the one that was made offline
                    login(address, "secret");
                sync(false);
                EXPECT_TRUE(myUser->authenticated) << "nothing else would be uploaded";
                EXPECT_THAT(passwordsOf(address, {"secret"}), testing::SizeIs(1));
            }
}

// The first attempt has the address, and its only key lies in this session.
TEST_F(AccountTest, OutlivesAttemptsToMakeItWithAnotherPassword)
{
    answer("pid/", 500, "{}", 0, true);
    EXPECT_THROW(createAccount(email, "Owner", "secret", ""), DaxelException);
    forgetPrivateKey(); // the host was started again
    for (int place = 0; place < 4; ++place) {
        dieAtRequest(place, false);
        EXPECT_THROW(createAccount(email, "Owner", "another", ""), DaxelException);
        service_.control("forget_prepared_answers");
    }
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

// One device dies in the middle of a change, and its host has stored nothing of it. The other one, still logged in,
// changes the password as well.
TEST_F(AccountTest, HasOnePasswordAtEveryMomentOfAChange)
{
    createAccount(email, "Owner", "first", "");
    std::string password = "first";
    int place = 0;
    for (bool isFinished = false; !isFinished; ++place) {
        for (bool const getsOut : {false, true}) {
            SCOPED_TRACE("request " + std::to_string(place) + (getsOut ? ", which gets out" : ""));
            forgetSession();
            login(email, password);
            sync(true);
            Dataset other;
            other.freeze();
            login(email, password);
            sync(true);

            std::string const attempts[] = {"X " + std::to_string(place) + std::to_string(getsOut),
                                            "Y " + std::to_string(place) + std::to_string(getsOut)};
            auto const change = [&](std::string const& newPassword) {
                try {
                    changePassword(password, newPassword);
                    return true;
                } catch (DaxelException const&) {
                    return false;
                }
            };
            dieAtRequest(place, getsOut);
            isFinished = change(attempts[0]);
            service_.control("forget_prepared_answers");
            std::vector<std::string> found = passwordsOf(email, {password, attempts[0]});
            ASSERT_THAT(found, testing::SizeIs(1));
            EXPECT_TRUE(!isFinished || found[0] == attempts[0]);

            other.use();
            bool const isChanged = change(attempts[1]);
            EXPECT_EQ(isChanged, found[0] == password);
            EXPECT_EQ(loggedIn(), isChanged) << "else the password is asked for";
            found = passwordsOf(email, {password, attempts[0], attempts[1]});
            ASSERT_THAT(found, testing::SizeIs(1));
            EXPECT_EQ(found[0] == attempts[1], isChanged);
            password = found[0];
            other.use();
            login(email, password);
            sync(false);
        }
    }
    EXPECT_GT(place, 5);
}

// Whatever the service makes of the secret identity, and whatever the connection does besides.
TEST_F(AccountTest, HasThePasswordThatAChangeReports)
{
    constexpr struct {
        char const* what;
        bool keep, misfile;
        int damage;
        char const* message; // when nothing gets lost; none for a success
    } services[] = {
        {"keeps the one before, too", true, false, 0, ""},
        {"files it under the old key", false, true, 0, "Server did not report updated SID ID correctly"},
        {"cuts it once", false, false, 1, ""},
        {"cuts it", false, false, 3, "Server did not save SID change"},
        {"cuts it and keeps the one before", true, false, 3, "Server did not save SID change"},
    };
    enum Loss { ofRequest, ofAnswer, ofConnection };
    createAccount(email, "Owner", "0", "");
    std::string password = "0";
    for (auto const& service : services) {
        Json::Value manner;
        manner["keep"] = service.keep;
        manner["misfile"] = service.misfile;
        manner["damage"] = service.damage;
        bool isUndisturbed = false;
        for (int place = 4; !isUndisturbed; ++place) // the first that touches the secret identity
            for (Loss const loss : {ofRequest, ofAnswer, ofConnection}) {
                SCOPED_TRACE(service.what + (", request " + std::to_string(place)) + ", loss " + std::to_string(loss));
                std::string const next = std::to_string(std::stoi(password) + 1);
                service_.control("mishandle_sids", manner);
                service_.requests();
                if (loss == ofConnection)
                    dieAtRequest(place, true);
                else
                    answer("", 500, "{}", place, loss == ofAnswer);
                std::string message;
                try {
                    changePassword(password, next);
                } catch (DaxelException const& error) {
                    message = error.message;
                }
                isUndisturbed = service_.requests().size() <= std::size_t(place);
                if (isUndisturbed) {
                    EXPECT_EQ(message, service.message);
                    EXPECT_TRUE(loggedIn());
                }
                service_.control("forget_prepared_answers");
                service_.control("mishandle_sids");
                if (loss == ofConnection)
                    sync(false);

                Dataset device;
                device.freeze();
                std::vector<std::string> const found = passwordsOf(email, {password, next});
                ASSERT_THAT(found, testing::SizeIs(1)) << message;
                if (loss != ofConnection || message.empty()) {
                    EXPECT_EQ(found[0], message.empty() ? next : password) << message;
                }
                password = found[0];
                device.use();
                login(email, password);
                sync(false);
            }
    }
}

// Its copies of what it has may lag behind, so that the old key seems to lead somewhere still.
TEST_F(AccountTest, OpensWhenTheServiceAnswersWithASecretIdentityOfThePast)
{
    createAccount(email, "Owner", "0", "");
    std::string password = "0";
    bool isUndisturbed = false;
    for (int place = 5; !isUndisturbed; ++place) {
        SCOPED_TRACE("request " + std::to_string(place));
        sync(true);
        std::string const next = std::to_string(std::stoi(password) + 1);
        answer(urlencode(mySID->shash), 200, mySID->toJSON(true), 1);
        dieAtRequest(place, true);
        try {
            changePassword(password, next);
            isUndisturbed = true;
        } catch (DaxelException const&) {
        }
        service_.control("forget_prepared_answers");
        std::vector<std::string> const found = passwordsOf(email, {password, next});
        ASSERT_THAT(found, testing::SizeIs(1));
        password = found[0];
        login(email, password);
    }
}

// Reads come from copies that lag behind what was written.
TEST_F(AccountTest, HasOnePasswordHoweverFarReadsLagBehind)
{
    int created = 0;
    for (int const milliseconds : {10, 40, 100, 300}) {
        SCOPED_TRACE(std::to_string(milliseconds) + " ms");
        lagReads(milliseconds);
        std::string const address = std::to_string(++created) + "@example.org";
        forgetSession();
        ASSERT_TRUE(createAccount(address, "Owner", "0", ""));
        EXPECT_TRUE(loggedIn());
        EXPECT_FALSE(mySID->remoteDirty) << "no other device could log in";
        std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
        std::vector<std::string> passwords = {"0"};
        for (int change = 0; change < 7; ++change) {
            std::string const next = std::to_string(passwords.size());
            try {
                changePassword(passwords.back(), next);
            } catch (DaxelException const& error) {
                ADD_FAILURE() << next << ": " << error.category << ": " << error.message;
            }
            passwords.push_back(next);
            sync(false);
            EXPECT_TRUE(loggedIn());
        }
        lagReads(0);
        EXPECT_THAT(passwordsOf(address, passwords), testing::ElementsAre(passwords.back()));
    }
}

TEST_F(AccountTest, KeepsItsNewPasswordWhenAnotherDeviceHasNotSeenItYet)
{
    for (char const* const fate : fatesOfSecondIdentities) {
        SCOPED_TRACE(fate);
        takeSecondIdentities(fate);
        std::string const address = fate + std::string("@example.org");
        createAccount(address, "Owner", "old", "");
        sync(true);
        Dataset other;
        other.freeze();
        login(address, "old");
        lagReads(3000);
        changePassword("old", "new");
        other.use();
        EXPECT_THROW(changePassword("old", "newest"), DaxelException);
        lagReads(0);
        EXPECT_THAT(passwordsOf(address, {"old", "new", "newest"}), testing::ElementsAre("new"));
    }
}

// The next sync puts it right, also after a restart of the host.
TEST_F(AccountTest, KeepsTheOldPasswordHoweverOftenTheServiceCutsItsSecretIdentity)
{
    createAccount(email, "Owner", "old", "");
    sync(false);
    for (bool const isRestarted : {false, true})
        for (int const damaged : {3, 4, 5, 6, 99}) {
            SCOPED_TRACE(std::to_string(damaged) + (isRestarted ? ", restarted" : ""));
            Json::Value manner;
            manner["damage"] = damaged;
            service_.control("mishandle_sids", manner);
            EXPECT_THROW(changePassword("old", "new"), DaxelException);
            EXPECT_TRUE(loggedIn());
            service_.control("mishandle_sids");
            if (isRestarted) {
                boost::shared_ptr<SerialList> const serials = serializeAll(false);
                forgetSession();
                restoreAll(*serials);
                EXPECT_TRUE(login(email, "old"));
            }
            sync(false);
            EXPECT_TRUE(loggedIn());
            Dataset device;
            device.freeze();
            EXPECT_THAT(passwordsOf(email, {"old", "new"}), testing::ElementsAre("old"));
            device.use();
        }
}

// The service had the new one already, beside the old one, and the user tries that first.
TEST_F(AccountTest, HasOnePasswordAfterAChangeWhoseEndNobodyHasSeen)
{
    for (bool const keepsOld : {false, true}) {
        std::string const address = std::to_string(keepsOld) + "@example.org";
        createAccount(address, "Owner", "old", "");
        Json::Value manner;
        manner["keep"] = keepsOld;
        service_.control("mishandle_sids", manner);
        dieAtRequest(4, true);
        EXPECT_THROW(changePassword("old", "new"), DaxelException);
        service_.control("forget_prepared_answers");
        char const* const password = keepsOld ? "old" : "new";
        try {
            login(address, "new");
            EXPECT_FALSE(keepsOld);
        } catch (DaxelException const& error) {
            EXPECT_EQ(error.category, "Password Error");
        }
        EXPECT_THAT(passwordsOf(address, {"old", "new"}), testing::ElementsAre(password));
    }
}

// Such a service leaves the old one where it is, and the user has tried the new password without a connection.
TEST_F(AccountTest, HasOnePasswordAfterAnAttemptToLogInOffline)
{
    createAccount(email, "Owner", "old", "");
    sync(true);
    Json::Value manner;
    manner["keep"] = true;
    service_.control("mishandle_sids", manner);
    dieAtRequest(5, true);
    EXPECT_THROW(changePassword("old", "new"), DaxelException);
    EXPECT_THROW(login(email, "new"), DaxelException);
    service_.control("forget_prepared_answers");
    for (char const* const password : {"new", "old"})
        try {
            login(email, password);
            sync(false);
            break;
        } catch (DaxelException const& error) {
            EXPECT_EQ(error.category, "Password Error");
        }
    EXPECT_THAT(passwordsOf(email, {"old", "new"}), testing::SizeIs(1));
}

// A device that was lost mustn't stay logged in because it knows more than the backup.
TEST_F(AccountTest, TellsAllDevicesOfItsNewPasswordAlsoAfterTheServiceWasSetBack)
{
    createAccount(email, "Owner", "old", "");
    sync(true);
    service_.control("keep_backup");
    for (int changes = 0; changes < 3; ++changes) {
        myUser->changed();
        sync(false);
    }
    service_.control("set_back");
    Dataset lost;
    lost.freeze();
    login(email, "old");
    changePassword("old", "new");
    lost.use();
    sync(true);
    EXPECT_TRUE(postSyncDidPasswordChange());
    EXPECT_FALSE(loggedIn());
}

TEST_F(AccountTest, OpensEverywhereAlthoughTheServiceHasCutItsSecretIdentity)
{
    for (int const damaged : {1, 3}) {
        std::string const address = std::to_string(damaged) + "@example.org";
        Json::Value manner;
        manner["damage"] = damaged;
        service_.control("mishandle_sids", manner);
        if (damaged == 1) {
            createAccount(address, "Owner", "secret", "");
        } else {
            EXPECT_THROW(createAccount(address, "Owner", "secret", ""), DaxelException);
            sync(false);
        }
        EXPECT_THAT(passwordsOf(address, {"secret"}), testing::SizeIs(1));
    }
}

// It lets the new one lead to a SID of its own first, so that for a moment its session alone can finish the change.
TEST_F(AccountTest, GetsOverPasswordChangesOfOlderClients)
{
    for (bool const isFiled : {false, true})
        for (char const* const typed : {"old", "new"}) {
            std::string const address = typed + std::to_string(isFiled) + "@example.org";
            SCOPED_TRACE(address);
            forgetSession();
            createAccount(address, "Owner", "old", "");
            mySID->prikey = prikeyEncrypt(prikey_der, "new");
            generateSinfo("new");
            if (isFiled)
                mySID->sync();
            forgetPrivateKey();
            if (isFiled && std::string_view(typed) == "old") {
                EXPECT_THROW(login(address, typed), DaxelException);
                continue;
            }
            EXPECT_TRUE(login(address, typed));
            sync(false);
            EXPECT_THAT(passwordsOf(address, {"old", "new"}), testing::ElementsAre(typed));
        }
}

// The service has lost it, or an older client has moved it away and died.
TEST_F(AccountTest, GetsItsSecretIdentityBackFromASession)
{
    createAccount(email, "Owner", "secret", "");
    service_.control("lose_secret_identity");
    EXPECT_THROW(changePassword("secret", "new"), DaxelException);
    EXPECT_FALSE(loggedIn()) << "only a log-in brings it back";
    EXPECT_TRUE(login(email, "secret"));
    EXPECT_THAT(passwordsOf(email, {"secret"}), testing::SizeIs(1));
}

// Nobody can find the new one. What is left of the account are the sessions of the other devices.
TEST_F(AccountTest, StaysOpenWhereAnOlderClientHasDiedDuringAPasswordChange)
{
    createAccount(email, "Owner", "old", "");
    Dataset other;
    other.freeze();
    login(email, "old");
    mySID->prikey = prikeyEncrypt(prikey_der, "new");
    generateSinfo("new");
    mySID->sync();
    other.use();
    for (int i = 0; i < 2; ++i) {
        EXPECT_TRUE(login(email, "old"));
        sync(true);
        EXPECT_THROW(changePassword("old", "newest"), DaxelException);
    }
    EXPECT_TRUE(login(email, "old"));
}

TEST_F(AccountTest, OutlivesAFailedLogInBeforeItIsComplete)
{
    answer("sids", 500, "{}");
    EXPECT_TRUE(createAccount(email, "Owner", "secret", ""));
    EXPECT_THROW(login(email, "wrong"), DaxelException);
    EXPECT_FALSE(loggedIn());
    EXPECT_TRUE(login(email, "secret"));
    sync(false);
    EXPECT_THAT(passwordsOf(email, {"secret"}), testing::SizeIs(1));
}

// Its own change took effect, but the connection was gone before it heard of that.
TEST_F(AccountTest, KeepsThePasswordThatAnotherDeviceHasGivenItSince)
{
    for (char const* const fate : fatesOfSecondIdentities)
        for (bool const isChangedAgain : {false, true}) {
            std::string const address = fate + std::to_string(isChangedAgain) + "@example.org";
            SCOPED_TRACE(address);
            takeSecondIdentities(fate);
            createAccount(address, "Owner", "old", "");
            sync(false);
            dieAtRequest(4, true);
            EXPECT_THROW(changePassword("old", "new"), DaxelException);
            service_.control("forget_prepared_answers");
            boost::shared_ptr<SerialList> const serials = serializeAll(false);
            Dataset device;
            device.freeze();
            login(address, "new");
            if (isChangedAgain)
                changePassword("new", "newest");
            device.use();
            sync(false);
            EXPECT_TRUE(postSyncDidPasswordChange());
            forgetSession();
            restoreAll(*serials);
            EXPECT_THROW(login(address, "old"), DaxelException);
            EXPECT_THAT(passwordsOf(address, {"old", "new", "newest"}),
                        testing::ElementsAre(isChangedAgain ? "newest" : "new"));
        }
}

TEST_F(AccountTest, KeepsItsPasswordWhenAChangeIsToldAsFailed)
{
    for (char const* const fate : fatesOfSecondIdentities) {
        SCOPED_TRACE(fate);
        takeSecondIdentities(fate);
        std::string const address = fate + std::string("@example.org");
        createAccount(address, "Owner", "old", "");
        sync(false);
        for (int lost = 0; lost < 3; ++lost)
            answer("sids", 500, "{}", 0, true);
        EXPECT_THROW(changePassword("old", "new"), DaxelException);
        EXPECT_TRUE(loggedIn());
        EXPECT_THAT(passwordsOf(address, {"old", "new"}), testing::ElementsAre("old"));
    }
}

// The connection was gone for the answer and for the question whether the change took effect.
TEST_F(AccountTest, HasItsNewPasswordAlsoWhenThatIsHeardLate)
{
    createAccount(email, "Owner", "old", "");
    sync(false);
    answer("sids", 500, "{}", 0, true);
    answer("sids", 500, "{}");
    changePassword("old", "new");
    EXPECT_TRUE(loggedIn());
    sync(false);
    changePassword("new", "newest");
    EXPECT_THAT(passwordsOf(email, {"old", "new", "newest"}), testing::ElementsAre("newest"));
}

// Another device has changed it and changed it back.
TEST_F(AccountTest, TakesANewPasswordInPlaceOfANewerSecretIdentity)
{
    createAccount(email, "Owner", "old", "");
    int const revision = mySID->revision;
    changePassword("old", "other");
    changePassword("other", "old");
    mySID->revision = revision;
    changePassword("old", "new");
    EXPECT_THAT(passwordsOf(email, {"old", "new"}), testing::ElementsAre("new"));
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

TEST_F(AccountTest, RefusesAFormerPasswordAlsoAfterAnotherSessionWasOpen)
{
    createAccount(email, "Owner", "old", "");
    sync(true);
    Dataset device, empty;
    device.freeze();
    login(email, "old");
    changePassword("old", "new");
    device.use();
    sync(false);
    login(email, "new");
    empty.use();
    device.use();
    EXPECT_THROW(login(email, "old"), DaxelException);
    EXPECT_TRUE(login(email, "new"));
}

// Its making was reported as done, although the connection broke before the end.
TEST_F(AccountTest, IsCompletedBeforeAnotherOneTakesItsPlace)
{
    createAccount(email, "Owner", "secret", "");
    for (bool const isNextNew : {false, true}) {
        std::string const address = std::to_string(isNextNew) + "@example.org";
        answer("sids", 500, "{}");
        EXPECT_TRUE(createAccount(address, "Owner", "secret", ""));
        EXPECT_TRUE(isNextNew ? createAccount("next@example.org", "Next", "secret", "") : login(email, "secret"));
        EXPECT_THAT(passwordsOf(address, {"secret"}), testing::SizeIs(1));
    }
}

// Scripts can log in step by step, too.
TEST_F(AccountTest, KeepsItsPasswordWhenTheSIDIsReadAgain)
{
    createAccount(email, "Owner", "old", "");
    dieAtRequest(4, false);
    EXPECT_THROW(changePassword("old", "new"), DaxelException);
    service_.control("forget_prepared_answers");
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

TEST_F(AccountTest, GetsTheDeviceOfTheOneBefore)
{
    createAccount("other@example.org", "Other", "secret", "");
    forgetSession();
    createAccount(email, "Owner", "secret", "");
    for (char const* const name : {"Laptop", "New laptop"}) {
        boost::shared_ptr<Device> const device = myDevice;
        device->urn = "laptop";
        device->name = name;
        device->owner = myPID->urn;
        device->owner_disabled = true;
        device->recovery_code = "known to " + myPID->email;
        device->changed();
        sync(false);
        login(myPID->email == email ? "other@example.org" : email, "secret");
        EXPECT_EQ(myDevice, device);
        EXPECT_EQ(device->recovery_code, "");
        EXPECT_EQ(device->id, 0);
        EXPECT_EQ(device->owner, myPID->urn);
        EXPECT_FALSE(device->owner_disabled) << "that was for the other account";
        sync(false);
        EXPECT_THAT(*Device::queryAll(), testing::ElementsAre(testing::Pointee(testing::Field(&Device::name, name))));
    }
    EXPECT_EQ(Device::queryAll()->front()->recovery_code, std::string("known to ") + email);
}

// The service knows an installation once, and its record is this account's already.
TEST_F(AccountTest, GoesOnWithItsRecordOfADeviceThatAnotherOneHasUsed)
{
    createAccount("other@example.org", "Other", "secret", "");
    forgetSession();
    createAccount(email, "Owner", "secret", "");
    auto const setCode = [](char const* code) {
        myDevice->urn = "laptop";
        myDevice->recovery_code = code;
        myDevice->changed();
    };
    setCode("first");
    sync(true);
    for (char const* const address : {"other@example.org", email}) {
        login(address, "secret");
        answer("device/", 409, R"({"reason":"Exists"})");
        sync(true);
    }
    EXPECT_EQ(myDevice->recovery_code, "first");
    setCode("second");
    sync(true);
    service_.control("forget_prepared_answers");
    EXPECT_EQ(Device::queryAll()->front()->recovery_code, "second");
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
