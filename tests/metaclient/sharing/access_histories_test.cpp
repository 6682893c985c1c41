// Random days of an owner with two devices and of guests who are let in and shut out, over a connection that may break
// at any request, which may be the last one of the process. However the day went, those who may open a folder hold its
// newest key in the end, and nobody else.
//
// ACCESS_SEED=7 plays one seed, ACCESS_SEED=new ever new ones until one fails.

#include "account/account_creation.h"
#include "account/login.h"
#include "session/dataset.h"
#include "session/session_persistence.h"
#include "session/session_sync.h"
#include "session_fixture.h"
#include "sharing/access_requests.h"
#include "sharing/asset_keys.h"

#include <cstdlib>
#include <map>
#include <random>
#include <set>

namespace DaxelMeta {
namespace {

class AccessHistories : public ServiceTest {
protected:
    static constexpr int guests = 3;

    AccessHistories()
    {
        makeAccount("owner");
        current_ = &owners_[0];
        sync(true);
        ownerUrn_ = myPID->urn;
        open(owners_[1]);
        login("owner@example.org", "owner");
        sync(true);
        for (int guest = 0; guest < guests; ++guest) {
            open(guests_[guest]);
            makeAccount("guest " + std::to_string(guest));
            guestUrns_.push_back(myPID->urn);
        }
    }

    static void makeAccount(std::string const& name) { createAccount(name + "@example.org", name, name, ""); }

    // Each device has a session of its own; one of them is at work.
    void open(Dataset& device)
    {
        if (current_ == &device)
            return;
        current_->freeze();
        device.use();
        current_ = &device;
    }

    int upTo(int count) { return std::uniform_int_distribution(0, count - 1)(random_); }

    void play(unsigned seed)
    {
        SCOPED_TRACE("ACCESS_SEED=" + std::to_string(seed));
        random_.seed(seed);
        intended_.clear();
        hasDied_ = false;
        shareFolder("folder " + std::to_string(seed));
        // Where each guest is one device's business, the user's last word counts. Else that of the service does.
        bool const isDivided = upTo(2) == 0;
        for (int step = 0; step < 14; ++step) {
            int const device = upTo(2), guest = upTo(guests);
            if (upTo(2) == 0) {
                open(owners_[isDivided ? guest % 2 : device]);
                decide(guest, upTo(2) == 0 ? "allow" : "deny");
            } else if (upTo(4) == 0) {
                open(owners_[device]);
                syncInDyingProcess();
            } else {
                open(upTo(4) == 0 ? guests_[guest] : owners_[device]);
                syncOverBadConnection();
            }
        }
        settle();
        expectNewestKeyWithTheAllowed(isDivided);
    }

    void shareFolder(std::string const& name)
    {
        open(owners_[0]);
        folder_ = findOrAddAsset(name, "dropbox", name)->urn;
        sync(false);
        for (Dataset& guest : guests_) {
            open(guest);
            askForAsset(folder_);
            sync(false);
        }
        for (Dataset& owner : owners_) {
            open(owner);
            sync(false);
        }
    }

    void decide(int guest, std::string const& access)
    {
        auto const isMeant = [&](auto const& record) {
            return record.asset == folder_ && record.participant == guestUrns_[guest];
        };
        if (boost::shared_ptr<AssetRight> right = findRecord(myRights, isMeant))
            changeAccess(right, access);
        else if (boost::shared_ptr<AssetRequest> request = findRecord(myRequests, isMeant))
            respondToRequest(request, access);
        else
            return;
        intended_[guestUrns_[guest]] = access;
    }

    void syncOverBadConnection()
    {
        if (upTo(2) == 0)
            answer("", upTo(2) == 0 ? 500 : 0, "{}", upTo(14), upTo(2) == 0);
        try {
            sync(false);
        } catch (DaxelException const&) {
        }
        service_.control("forget_prepared_answers");
    }

    // The next one knows what the host has stored before.
    void syncInDyingProcess()
    {
        hasDied_ = true;
        boost::shared_ptr<SerialList> const stored = serializeAll(false);
        syncOverBadConnection();
        mdClearAll();
        mdClear(myUser);
        mdClear(myFeatures);
        restoreAll(*stored);
        login("owner@example.org", "owner");
    }

    // Until nobody has anything new for the others.
    void settle()
    {
        service_.requests();
        for (int round = 0, requests = 0; requests != 2; ++round) { // the change counter for each device
            ASSERT_LT(round, 9) << "The devices find no end";
            for (Dataset& owner : owners_) {
                open(owner);
                sync(false);
            }
            requests = service_.requests().size();
        }
        for (Dataset& guest : guests_) {
            open(guest);
            sync(false);
        }
    }

    void expectNewestKeyWithTheAllowed(bool isDivided)
    {
        open(owners_[0]);
        std::set<std::string> allowed = {ownerUrn_}, holders;
        for (auto const& right : recordsOf(AssetRight::query("asset", folder_))) {
            if (right->access == "allow")
                allowed.insert(right->participant);
            // A process that has died may have made two decisions look equally new.
            bool const isDoubtful = hasDied_ && right->access == "deny";
            if (isDivided && !isDoubtful) {
                EXPECT_EQ(right->access, intended_[right->participant]);
            }
        }
        int newest = 0;
        for (auto const& key : recordsOf(AssetKey::query("asset", folder_)))
            if (key->participant == ownerUrn_)
                newest = std::max(newest, key->keysequence);
        for (auto const& key : recordsOf(AssetKey::query("asset", folder_)))
            if (key->keysequence >= newest)
                holders.insert(key->participant);
        EXPECT_EQ(holders, allowed);

        std::string const key = newestUsableKey();
        EXPECT_NE(key, "");
        open(owners_[1]);
        EXPECT_EQ(newestUsableKey(), key);
        for (int guest = 0; guest < guests; ++guest) {
            open(guests_[guest]);
            EXPECT_EQ(newestUsableKey() == key, allowed.contains(guestUrns_[guest]));
        }
    }

    std::string newestUsableKey() const
    {
        boost::shared_ptr<AssetKey> newest;
        for (boost::shared_ptr<AssetKey> const& key : recordsOf(myKeys))
            if (key->asset == folder_ && key->allowed && (!newest || key->keysequence > newest->keysequence))
                newest = key;
        return newest ? decryptSessionKey(newest->keymaterial) : "";
    }

    Dataset owners_[2], guests_[guests];
    Dataset* current_ = nullptr;
    std::string ownerUrn_, folder_;
    std::vector<std::string> guestUrns_;
    std::map<std::string, std::string> intended_; // by the guest's urn
    bool hasDied_ = false;
    std::mt19937 random_;
};

TEST_F(AccessHistories, EndWithTheNewestKeyInTheRightHands)
{
    char const* const seed = std::getenv("ACCESS_SEED");
    if (!seed)
        for (unsigned fixed = 0; fixed < 12 && !HasFailure(); ++fixed)
            play(fixed);
    else if (std::string_view(seed) != "new")
        play(static_cast<unsigned>(std::atol(seed)));
    else
        for (std::random_device random; !HasFailure();)
            play(random());
}

} // namespace
} // namespace DaxelMeta
