/*
 * Puts records into the session's lists by hand, runs one pass of StateProcessor over them and
 * checks what it has written back: the upgrade state of assets, the disposition of requests, the
 * permission of keys. No service takes part, and the user is simply "me". The lists aren't emptied
 * between the cases of a test, so each case runs with the records of the earlier ones still there.
 */
#include "session/state_processor.h"

#include "session_fixture.h"

namespace DaxelMeta {
namespace {

class StateProcessorTest : public SessionTest {
protected:
    StateProcessorTest() { myPID->urn = "me"; }

    static boost::shared_ptr<Asset> asset(std::string const& urn, std::string const& owner)
    {
        boost::shared_ptr<Asset> const asset = listed(myAssets);
        asset->urn = urn;
        asset->owner = owner;
        asset->object_kind = "dropbox";
        return asset;
    }

    static boost::shared_ptr<AssetRight> right(std::string const& asset, std::string const& participant,
                                               std::string const& access)
    {
        boost::shared_ptr<AssetRight> const right = listed(myRights);
        right->asset = asset;
        right->participant = participant;
        right->access = access;
        return right;
    }
};

TEST_F(StateProcessorTest, TheMostDemandingFeatureDecides)
{
    setScopes("Mac");
    // Compatibility counts to the letter: "optional" in lower case is an unknown word and gets the
    // strictest state, 4, while an empty one gives 3. Scopes are more lenient, as "MAC" within a
    // list matches the client's "Mac". So in the third case the "win" feature is passed over and
    // "Suggested" gives 2, not 4.
    struct {
        char const* what;
        std::vector<std::pair<char const*, char const*>> features; // scope, compatibility
        int state;
        char const* text;
    } const cases[] = {
        {"none", {}, 0, "Fully Compatible"},
        {"optional", {{"", "Optional"}}, 1, "Optional Upgrade"},
        {"not for this client", {{"win", "Mandatory"}, {"Win, MAC", "Suggested"}}, 2, "Suggested Upgrade"},
        {"read only", {{"", "ReadOnly"}, {"", "Suggested"}}, 3, "Read Only - Upgrade required"},
        {"says nothing", {{"", ""}}, 3, "Read Only - Upgrade required"},
        {"mandatory", {{"", "Mandatory"}, {"", "Optional"}}, 4, "Requires Upgrade"},
        {"of the future", {{"", "optional"}}, 4, "Requires Upgrade"},
    };
    for (auto const& [what, features, state, text] : cases) {
        // The asset bears the name of its case, which keeps the features left from earlier cases
        // from counting for it.
        boost::shared_ptr<Asset> const examined = asset(what, "me");
        for (auto const& [scope, compatibility] : features) {
            boost::shared_ptr<AssetFeature> const feature = listed(myFeatures);
            feature->asset = what;
            feature->scope = scope;
            feature->compatibility = compatibility;
        }
        StateProcessor().examineFeatures();
        EXPECT_EQ(examined->upgradeState, state) << what;
        EXPECT_EQ(examined->compatibility, text) << what;
    }
}

TEST_F(StateProcessorTest, RequestsMeanWhatTheUserHasToDoAboutThem)
{
    asset("mine", "me");
    asset("theirs", "them");
    // A right for the same asset and participant settles a request even if it says "deny". On the
    // user's own asset the request is then "answered"; for the user's own request it's "delete".
    right("mine", "answered", "deny");
    right("theirs", "me", "allow");
    constexpr struct {
        char const *asset, *participant, *disposition;
    } cases[] = {
        {"theirs", "me", "delete"},     {"unknown", "me", "waiting"},      {"mine", "answered", "answered"},
        {"mine", "somebody", "notify"}, {"theirs", "somebody", "pending"},
    };
    for (auto const& [asset, participant, disposition] : cases) {
        boost::shared_ptr<AssetRequest> const request = listed(myRequests);
        request->asset = asset;
        request->participant = participant;
        StateProcessor().examineRequests();
        EXPECT_EQ(request->disposition, disposition) << asset << " for " << participant;
        // An asset that isn't listed leaves pAsset null, which must happen for the case named
        // "unknown" alone.
        EXPECT_EQ(request->pAsset ? request->pAsset->urn : "unknown", asset);
    }
}

TEST_F(StateProcessorTest, KeysMayBeUsedWhereNothingForbidsIt)
{
    asset("plain", "them");
    asset("denied", "them");
    right("denied", "me", "deny");
    asset("private", "me")->object_kind = "priv";
    // This refusal must have no effect, as the asset is the user's own and private.
    right("private", "me", "deny");
    // Set by hand, since examineFeatures isn't called here. The limit lies between the two: 3
    // forbids the use of keys, 2 doesn't.
    asset("readOnly", "me")->upgradeState = 3;
    asset("outdated", "me")->upgradeState = 2;
    constexpr struct {
        char const *asset, *participant;
        bool allowed;
    } cases[] = {
        {"plain", "me", true},     {"plain", "somebody", false}, {"denied", "me", false},  {"private", "me", true},
        {"readOnly", "me", false}, {"outdated", "me", true},     {"unknown", "me", false},
    };
    for (auto const& [asset, participant, allowed] : cases) {
        boost::shared_ptr<AssetKey> const key = listed(myKeys, 1), unsent = listed(myKeys);
        key->asset = unsent->asset = asset;
        key->participant = unsent->participant = participant;
        // Both start with the opposite of what is expected, so the right answer can only come from
        // the pass, and a key left alone is recognized by its unchanged value.
        key->allowed = unsent->allowed = !allowed;
        key->localDirty = false;
        StateProcessor().examineKeys();
        EXPECT_EQ(key->allowed, allowed) << asset << " for " << participant;
        EXPECT_TRUE(key->localDirty);
        EXPECT_EQ(unsent->allowed, !allowed) << "not judged before the service has it";
        // A second pass comes to the same result and must not mark the key as changed again.
        key->localDirty = false;
        StateProcessor().examineKeys();
        EXPECT_FALSE(key->localDirty);
    }
}

} // namespace
} // namespace DaxelMeta
