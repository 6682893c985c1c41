// Random days of three users with two devices each. They change their passwords, let each other into their folders and
// shut each other out, over a connection that may break at any request, in processes that may be killed at any request
// and while the host stores any entry, with a service whose reads may lag behind and which may take a second secret
// identity. Some have made their accounts while it was out of order. They put requests and devices away that have
// served, and now and then somebody invites another one into a folder that bears the name of theirs. However the day
// went, the password that was set last opens the account and no other does, those who may open a folder hold its newest
// key, and nobody else, and all use the same folder under its name.
//
// HISTORY_SEED=7 plays one seed, HISTORY_SEED=new ever new ones until one fails.

#include "account/account_creation.h"
#include "account/login.h"
#include "account/password.h"
#include "session/dataset.h"
#include "session/session_persistence.h"
#include "session/session_sync.h"
#include "session_fixture.h"
#include "sharing/access_requests.h"
#include "sharing/asset_keys.h"

#include <algorithm>
#include <cstdlib>
#include <map>
#include <random>
#include <set>
#include <thread>

namespace DaxelMeta {
namespace {

// An installation: the session of its process, and what its host has stored.
struct Device {
    Dataset session;
    std::map<std::string, std::string> store;
    std::set<std::string> knownNames;
};

struct Person {
    std::string name, urn, folder, folderName;
    Person* impostor = nullptr; // has a folder of the same name, which is older
    // The one that was set last. Behind it those of later attempts whose end nobody knows.
    std::vector<std::string> passwords;
    std::string formerPassword;
    Device devices[2];
    std::map<std::string, std::string> intended; // access to the folder, by the guest's urn

    std::string email() const { return name + "@example.org"; }
};

// Each has a service and accounts of its own. What another one has left there, its seed would not bring back.
class History : public ServiceTest {
public:
    explicit History(unsigned seed) : random_(seed)
    {
        takeSecondIdentities(fatesOfSecondIdentities[upTo(3)]);
        for (Person& person : people_) {
            person.name = "person " + std::to_string(&person - people_);
            person.passwords = {person.name};
            open(person.devices[0]);
            if (perhaps())
                createInOutage(person);
            else
                createAccount(person.email(), person.name, person.name, "");
            person.urn = myPID->urn;
            nameDevice("desktop");
            open(person.devices[1]);
            if (!loggedIn())
                logIn(person);
            nameDevice("laptop");
        }
    }

    void play(unsigned seed)
    {
        mayDie_ = perhaps();
        for (char const* const manner : {"unreadable records", "no answered requests", "etags without id"})
            adopt(manner, perhaps());
        for (Person& person : people_)
            shareFolder(person, person.name + "'s folder " + std::to_string(seed));
        // Where the process may be killed before it notices, nothing helps against the others.
        constexpr char const* faults[] = {"", "keep", "misfile", "damage"};
        sidFault_ = faults[upTo(mayDie_ ? 2 : 4)];
        // Where each guest is one device's business, the user's last word counts. Else that of the service does.
        bool const isDivided = perhaps();
        constexpr int lags[] = {0, 0, 10, 40, 100, 300};
        lag_ = lags[upTo(6)];
        lagReads(lag_);
        for (int step = 0; step < 24 && !HasFailure(); ++step) {
            Person& person = people_[upTo(3)];
            int const guest = upTo(3), device = upTo(2);
            open(person.devices[isDivided ? guest % 2 : device]);
            if (!loggedIn())
                logIn(person);
            switch (upTo(12)) {
            case 0:
            case 1:
            case 2:
                if (&people_[guest] != &person)
                    decide(person, people_[guest], perhaps() ? "allow" : "deny");
                break;
            case 3:
                work(person, [&] { renewPassword(person, "password " + std::to_string(++passwords_)); });
                break;
            case 4:
                store(person, perhaps() ? 1000 : upTo(12));
                break;
            case 5:
                work(person, deleteAnsweredRequests);
                break;
            case 6:
                findOrAddAsset("", "dropbox", people_[guest].folderName);
                break;
            case 7:
                work(person, [&] { perhaps() ? DaxelMeta::Device(*myDevice).del() : (myDevice->changed(), true); });
                break;
            default:
                work(person, [] { sync(false); });
            }
        }
        bool const isLastWordKept = isDivided && !mayDie_;
        lagReads(lag_ = 0);
        settle();
        adopt("unreadable records", false); // the queries below want to see all
        for (Person& person : people_) {
            expectPasswordToOpen(person);
            expectNewestKeyWithTheAllowed(person, isLastWordKept);
            expectOneFolderOfTheName(person);
        }
        mayDie_ = false;
        for (Person& person : people_)
            if (person.passwords.size() > 1)
                leaveOnePassword(person);
    }

private:
    void TestBody() override {}

    static void nameDevice(std::string const& name)
    {
        myDevice->urn = myDevice->name = name;
        myDevice->changed();
        sync(true);
    }

    // The service can't take the secret identity, or nobody hears that it has, and the program ends. By the time that
    // it is started again, another device may have given the account a new password.
    void createInOutage(Person& person)
    {
        bool const getsOut = perhaps();
        for (int attempts = 0; attempts < 3; ++attempts)
            answer("sids", 500, "{}", 0, getsOut);
        createAccount(person.email(), person.name, person.name, "");
        service_.control("forget_prepared_answers");
        store(person, 1000);
        if (getsOut && perhaps()) {
            open(person.devices[1]);
            logIn(person);
            if (perhaps())
                renewPassword(person, "password " + std::to_string(++passwords_));
            open(person.devices[0]);
        }
        restart(person);
    }

    // Each device has a session of its own; one of them is at work.
    void open(Device& device)
    {
        if (current_ == &device)
            return;
        if (current_) {
            current_->session.freeze();
            current_->knownNames = serialNames;
        }
        device.session.use();
        serialNames = device.knownNames;
        current_ = &device;
    }

    int upTo(int count) { return std::uniform_int_distribution(0, count - 1)(random_); }
    bool perhaps() { return upTo(2) == 0; }

    void adopt(char const* manner, bool isAdopted)
    {
        Json::Value arguments;
        arguments["manner"] = manner;
        arguments["given_up"] = !isAdopted;
        service_.control("adopt", arguments);
    }

    void shareFolder(Person& owner, std::string const& name)
    {
        owner.intended.clear();
        owner.folderName = name;
        owner.impostor = &people_[upTo(3)];
        if (owner.impostor != &owner)
            inviteUnasked(*owner.impostor, owner);
        open(owner.devices[0]);
        sync(false);
        owner.folder = findOrAddAsset(name, "dropbox", name)->urn;
        sync(false);
        for (Person& guest : people_)
            if (&guest != &owner) {
                open(guest.devices[0]);
                askForAsset(owner.folder);
                sync(false);
                open(guest.devices[1]);
                if (perhaps()) // before it can know of the other one's request
                    findOrAddAsset("", "dropbox", name);
            }
        for (Device& device : owner.devices) {
            open(device);
            sync(false);
        }
    }

    // Who then writes into that folder can be read by its owner.
    void inviteUnasked(Person& impostor, Person const& victim)
    {
        open(impostor.devices[0]);
        auto const right = boost::make_shared<AssetRight>();
        right->asset = findOrAddAsset("", "dropbox", victim.folderName)->urn;
        right->owner = impostor.urn;
        right->participant = victim.urn;
        right->access = "allow";
        myRights->push_back(right);
        sync(false);
    }

    static void deleteAnsweredRequests()
    {
        for (boost::shared_ptr<AssetRequest> const& request : recordsOf(myRequests))
            if (request->disposition == "delete") {
                request->del();
                std::erase(*myRequests, request);
            }
    }

    void decide(Person& owner, Person const& guest, std::string const& access)
    {
        auto const isMeant = [&](auto const& record) {
            return record.asset == owner.folder && record.participant == guest.urn;
        };
        boost::shared_ptr<AssetRight> right = findRecord(myRights, isMeant);
        boost::shared_ptr<AssetRequest> request = findRecord(myRequests, isMeant);
        if (!right && !request)
            return;
        owner.intended[guest.urn] = access;
        try {
            if (right)
                changeAccess(right, access);
            else
                respondToRequest(request, access);
        } catch (DaxelException const& error) {
            // The host's store has lost the guest's identity. Once a sync has brought it back, the guest gets the keys.
            EXPECT_EQ(error.message, "Cannot give key(s) to recipient - XPID not found.");
        }
    }

    // Over a connection that may break once, in a process that may be killed.
    void work(Person& person, auto const& task)
    {
        int const trouble = upTo(4);
        bool const getsOut = perhaps();
        isDying_ = mayDie_ && trouble == 0;
        if (isDying_)
            dieAtRequest(upTo(14), getsOut);
        else if (trouble < 2)
            answer("", perhaps() ? 500 : 0, "{}", upTo(14), getsOut);
        try {
            task();
        } catch (DaxelException const&) {
        }
        service_.control("forget_prepared_answers");
        if (!isDying_)
            return;
        Device& device = *current_;
        expectPasswordToOpen(person);
        open(device);
        // It was killed at once, or after its host had stored the outcome. Or only the connection was gone.
        if (perhaps())
            store(person, 1000);
        if (perhaps())
            restart(person);
    }

    void renewPassword(Person& person, std::string const& password)
    {
        mishandleSIDs(sidFault_);
        try {
            changePassword(person.passwords[0], password);
            person.formerPassword = person.passwords[0];
            person.passwords = {password};
        } catch (DaxelException const&) {
            if (isDying_)
                person.passwords.push_back(password);
        }
    }

    // Where the service keeps the SID before as well, a process that was killed leaves the account to both passwords.
    // The next change ends that.
    void leaveOnePassword(Person& person)
    {
        open(person.devices[0]);
        logIn(person);
        std::vector<std::string> const former = person.passwords;
        renewPassword(person, "password " + std::to_string(++passwords_));
        person.passwords.insert(person.passwords.end(), former.begin(), former.end());
        expectPasswordToOpen(person);
    }

    void mishandleSIDs(std::string const& fault)
    {
        Json::Value arguments = Json::objectValue;
        if (!fault.empty())
            arguments[fault] = 1;
        service_.control("mishandle_sids", arguments);
    }

    // The host may not get through, or be killed meanwhile.
    void store(Person& person, std::size_t count)
    {
        boost::shared_ptr<SerialList> const serials = serializeAll(true);
        for (std::size_t i = 0; i < std::min(count, serials->size()); ++i) {
            Serial const& serial = *(*serials)[i];
            if (serial.value.empty())
                current_->store.erase(serial.name);
            else
                current_->store[serial.name] = serial.value;
        }
        if (count >= serials->size())
            return;
        if (!mayDie_ || perhaps())
            changesWereNotSaved();
        else
            restart(person);
    }

    void restart(Person& person)
    {
        Dataset().freeze();
        serialNames.clear();
        SerialList serials;
        for (auto const& [name, value] : current_->store)
            serials.push_back(boost::make_shared<Serial>(Serial{name, value}));
        restoreAll(serials);
        logIn(person);
        if (current_ == &person.devices[0])
            askForFolders(person);
    }

    // As hosts do for the folders that they are to show. A device that joined later has it still to do.
    void askForFolders(Person const& guest)
    {
        for (Person const& owner : people_)
            if (&owner != &guest && !owner.folder.empty())
                askForAsset(owner.folder);
    }

    static bool opens(Person const& person, std::string const& password)
    {
        try {
            return login(person.email(), password);
        } catch (DaxelException const& error) {
            EXPECT_EQ(error.category, "Password Error");
            return false;
        }
    }

    void logIn(Person const& person)
    {
        awaitReads();
        if (perhaps()) // who has forgotten that it's another one by now
            opens(person, person.formerPassword);
        EXPECT_TRUE(
            std::ranges::any_of(person.passwords, [&](auto const& password) { return opens(person, password); }));
    }

    // Who looks too early tries again.
    void awaitReads() const { std::this_thread::sleep_for(std::chrono::milliseconds(lag_)); }

    // On a device that knows nothing.
    void expectPasswordToOpen(Person& person)
    {
        awaitReads();
        Device fresh;
        auto const isOpened = [&](std::string const& password) {
            open(fresh);
            Dataset().freeze();
            return opens(person, password);
        };
        std::string const last = person.passwords[0];
        std::erase_if(person.passwords, [&](auto const& password) { return !isOpened(password); });
        if (std::ranges::find(person.passwords, last) == person.passwords.end())
            person.formerPassword = last;
        if (sidFault_ == "keep" && mayDie_)
            EXPECT_FALSE(person.passwords.empty()); // see leaveOnePassword
        else
            EXPECT_EQ(person.passwords.size(), 1u);
        EXPECT_FALSE(isOpened(person.formerPassword));
        open(person.devices[0]);
    }

    // Until nobody has anything new for the others.
    void settle()
    {
        service_.requests();
        bool areAllOpen = false; // one may only find out now that the password is another one
        for (int round = 0, requests = 0; requests != 6 || !areAllOpen; ++round) { // the change counter for each device
            ASSERT_LT(round, 12) << "The devices find no end";
            areAllOpen = true;
            for (Person& person : people_)
                for (Device& device : person.devices) {
                    open(device);
                    if (!loggedIn())
                        logIn(person);
                    sync(false);
                    areAllOpen = areAllOpen && loggedIn();
                }
            requests = service_.requests().size();
        }
    }

    void expectNewestKeyWithTheAllowed(Person& owner, bool isLastWordKept)
    {
        open(owner.devices[0]);
        std::set<std::string> allowed = {owner.urn}, holders;
        for (auto const& right : recordsOf(AssetRight::query("asset", owner.folder))) {
            if (right->access == "allow")
                allowed.insert(right->participant);
            if (isLastWordKept) {
                EXPECT_EQ(right->access, owner.intended[right->participant]);
            }
        }
        int newest = 0;
        for (auto const& key : recordsOf(AssetKey::query("asset", owner.folder)))
            if (key->participant == owner.urn)
                newest = std::max(newest, key->keysequence);
        for (auto const& key : recordsOf(AssetKey::query("asset", owner.folder)))
            if (key->keysequence >= newest)
                holders.insert(key->participant);
        EXPECT_EQ(holders, allowed);

        std::string const key = newestUsableKey(owner);
        EXPECT_NE(key, "");
        for (Person& person : people_)
            for (Device& device : person.devices) {
                open(device);
                EXPECT_EQ(newestUsableKey(owner) == key, allowed.contains(person.urn)) << person.name;
            }
    }

    // Or the others could not open what somebody puts into another one. But who has had one of that name keeps it.
    void expectOneFolderOfTheName(Person const& owner)
    {
        for (Person& person : people_)
            for (Device& device : person.devices) {
                open(device);
                if (&device == &person.devices[1])
                    askForFolders(person);
                std::string const expected = folderOf(person, owner);
                EXPECT_EQ(findOrAddAsset("", "dropbox", owner.folderName)->urn, expected) << person.name;
            }
    }

    static std::string folderOf(Person const& person, Person const& owner)
    {
        std::string const own = generateAssetUrn("dropbox", owner.folderName, person.urn);
        for (auto const& key : recordsOf(AssetKey::query("participant", person.urn))) // in the order of their making
            if (key->asset == owner.folder || key->asset == own)
                return key->asset;
        return findRecord(myAssets, [&](Asset const& asset) { return asset.urn == own; }) ? own : owner.folder;
    }

    static std::string newestUsableKey(Person const& owner)
    {
        boost::shared_ptr<AssetKey> newest;
        for (boost::shared_ptr<AssetKey> const& key : recordsOf(myKeys))
            if (key->asset == owner.folder && key->allowed && (!newest || key->keysequence > newest->keysequence))
                newest = key;
        return newest ? decryptSessionKey(newest->keymaterial) : "";
    }

    Person people_[3];
    Device* current_ = nullptr;
    int passwords_ = 0, lag_ = 0; // ms
    bool mayDie_ = false, isDying_ = false;
    std::string sidFault_;
    std::mt19937 random_;
};

void play(unsigned seed)
{
    SCOPED_TRACE("HISTORY_SEED=" + std::to_string(seed));
    try {
        History(seed).play(seed);
    } catch (std::exception const& error) {
        ADD_FAILURE() << error.what(); // here, where the seed is still told
    }
}

TEST(Histories, EndWithOnePasswordAndTheNewestKeysInTheRightHands)
{
    char const* const seed = std::getenv("HISTORY_SEED");
    if (!seed)
        for (unsigned fixed = 0; fixed < 8 && !HasFailure(); ++fixed)
            play(fixed);
    else if (std::string_view(seed) != "new")
        play(static_cast<unsigned>(std::atol(seed)));
    else
        for (std::random_device random; !HasFailure();)
            play(random());
}

} // namespace
} // namespace DaxelMeta
