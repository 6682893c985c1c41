/*
 * Plays random days with a pair of folders and checks that no saved text is lost and that both
 * trees end up in step. A seed decides about the users' work, kills, disk errors and moved
 * folders. RandomRun puts its own clock in place, runs some disturbed cycles, then quiet ones, and
 * compares what is left with the users' ledger. expectNothingLost() does this for any class with
 * the same constructor, play() and story(), and prints seed and story if there is a complaint.
 */
#include "helpers/temporary_folder.h"
#include "killed_process.h"
#include "random_laptops.h"
#include "random_users.h"
#include "support/clock.h"

#include <boost/system/system_error.hpp>
#include <gtest/gtest.h>
#include <log4cplus/logger.h>

#include <algorithm>
#include <ranges>

namespace Daxel {
namespace {

namespace fs = std::filesystem;

// One pair of folders from its first cycle until both trees are quiet.
class RandomRun {
public:
    RandomRun(unsigned seed, bool isReal, bool isWatched)
        : containers_(isReal ? realContainers(folder_ / "device") : standInContainers(seed)),
          host_(folder_.path(), *containers_,
                {[this](int below) { return users_.random(below); }, [this](int most) { disturb(most); },
                 [this](std::string const& event) { users_.note(event); }}),
          users_(seed, host_, *containers_), isMoved_(seed % 5 == 0)
    {
        Clock::now = [this] { return users_.now; };
        // Nobody really waits: sleeping moves the users' clock on by whole seconds and keeps the
        // rest. Two sleeps of 700 ms add one second and leave 400 ms. Things may also happen
        // during the sleep.
        Clock::sleep = [this](std::chrono::milliseconds time) {
            slept_ += time;
            users_.now += slept_ / std::chrono::seconds(1);
            slept_ %= std::chrono::seconds(1);
            host_.interrupt();
        };
        // Seed 6 has both kills and disk errors, seed 15 disk errors and moved folders, seed 30
        // all three, seed 1 none. All of this has to be set before start(), which already reads
        // isWatched and may use the clock.
        host_.isKilled = seed % 2 == 0;
        host_.isDiskBad = seed % 3 == 0;
        host_.isWatched = isWatched;
        users_.mayMeetOldNames = !host_.isKilled && !isMoved_;
        host_.start();
    }

    // Nothing, or what went wrong.
    std::string play()
    try {
        // Two to six cycles.
        for (int cycle = 2 + users_.random(5); cycle > 0; --cycle) {
            disturb(4);
            if (isMoved_ && users_.random(4) == 0)
                moveFolder();
            host_.cycle();
        }
        users_.note("everybody rests");
        // From here on the users do nothing, copies no longer fail by chance and the disk works,
        // so the remaining cycles can bring the trees to rest.
        host_.isQuiet = true;
        for (int cycle = 0; cycle < 5; ++cycle) {
            users_.now += 2;
            host_.cycle();
        }
        return complaint();
    } catch (std::exception const& error) {
        // Returned as a complaint, so that the seed and the story are printed with it.
        return error.what();
    }

    std::string const& story() const { return users_.story(); }

private:
    // The user moves a whole folder of the pair, and the host tells the engine.
    void moveFolder()
    {
        // Adding one or two letters, as in "in" to "inm" or "inmm", always gives a name that
        // differs from the current one.
        bool const isPlain = users_.random(2) == 0;
        fs::path const& folder = isPlain ? host_.inside() : host_.outside();
        host_.moveFolder(isPlain, folder.native() + std::string(1 + users_.random(2), 'm'));
    }

    // After a conflict each tree keeps its own version, and the other one under a name that the other tree hasn't got.
    bool areInStep(ItemTree plain, ItemTree encrypted) const
    {
        // The trees are taken by value, so dropping the conflict files here doesn't hide them from
        // the listing in complaint().
        for (ItemTree* const tree : {&plain, &encrypted})
            std::erase_if(*tree, [](auto const& item) { return item.first.ends_with(".daxel_conflict"); });
        // After a conflict the contents may differ under the same name, so only the names are
        // compared.
        if (users_.hasSeenConflict())
            return std::ranges::equal(plain | std::views::keys, encrypted | std::views::keys);
        return plain == encrypted;
    }

    void disturb(int most)
    {
        KilledProcess::Bystander const users;
        if (!host_.isQuiet)
            users_.work(most);
    }

    std::string complaint()
    {
        std::string text;
        auto const plain = users_.tree(RandomUsers::user), encrypted = users_.tree(RandomUsers::device);
        // Each text in the ledger must be in both trees, under whatever name.
        for (std::string const& saved : users_.ledger())
            for (auto const& [where, tree] : {std::pair("plain", &plain), {"encrypted", &encrypted}})
                if (std::ranges::none_of(*tree, [&](auto const& item) { return item.second == saved; }))
                    text += saved + " is lost in the " + where + " tree\n";
        if (!areInStep(plain, encrypted))
            text += "the trees differ:\n";
        if (!host_.pair()->isOk())
            text += "the pair has given up\n";
        // The count starts anew with each cycle, so this is about the last quiet one: if that
        // still copies, the pair hasn't come to rest.
        if (host_.copies() > 0)
            text += "the engine copies for ever\n";
        if (!text.empty())
            for (auto const& [where, tree] : {std::pair("plain", &plain), {"encrypted", &encrypted}})
                for (auto const& [name, content] : *tree)
                    text += std::string(where) + ' ' + name + ": " + content + '\n';
        return text;
    }

    // The order of these members matters: the containers and the host need the folder, and the
    // users need both host and containers. The host gets callbacks to users_ before that exists,
    // which works because its constructor only stores them.
    TemporaryFolder const folder_{"/dev/shm"};
    std::unique_ptr<RandomContainers> const containers_;
    RandomHost host_;
    RandomUsers users_;
    bool const isMoved_; // the folders, now and then
    std::chrono::milliseconds slept_{0};
};

// A failed ASSERT only leaves this function, so the loops that call it have to check
// HasFatalFailure() themselves.
template <class Run>
void expectNothingLost(unsigned seed, bool isReal, bool isWatched = false)
{
    Run run(seed, isReal, isWatched);
    std::string const complaint = run.play();
    ASSERT_TRUE(complaint.empty()) << "seed " << seed << '\n' << run.story() << complaint;
}

class RandomCycles : public testing::TestWithParam<unsigned> {};

TEST_P(RandomCycles, LoseNothing)
{
    // Parameter 2 plays the seeds 1000 to 1499. All six together cover 0 to 2999 without overlap.
    constexpr unsigned seeds = 500;
    for (unsigned i = 0; i < seeds && !HasFatalFailure(); ++i)
        expectNothingLost<RandomRun>(GetParam() * seeds + i, false);
}

INSTANTIATE_TEST_SUITE_P(Seeds, RandomCycles, testing::Range(0u, 6u));

TEST(RandomCyclesWithRealContainers, LoseNothing)
{
    for (unsigned seed = 0; seed < 100 && !HasFatalFailure(); ++seed)
        expectNothingLost<RandomRun>(seed, true);
}

TEST(RandomDaysWithACloudClient, LoseNothing)
{
    // Every tenth seed uses real containers.
    for (unsigned seed = 0; seed < 100 && !HasFatalFailure(); ++seed)
        expectNothingLost<RandomLaptops>(seed, seed % 10 == 0);
}

// The upper half of all seeds are days with two laptops.
void playOnDemand(unsigned seed, bool isWatched)
{
    // Any value counts, even "0", as only the presence of the variable is checked.
    bool const isReal = std::getenv("SYNC_REAL");
    // The top bit decides: seeds from 2147483648 on.
    if (seed >> 31)
        expectNothingLost<RandomLaptops>(seed, isReal, isWatched);
    else
        expectNothingLost<RandomRun>(seed, isReal, isWatched);
}

// SYNC_SEED=7 plays one seed and logs it, SYNC_SEED=new ever new ones until one fails, as ./test --new-seeds does. With
// SYNC_REAL=1 the containers are real.
TEST(RandomCyclesOnDemand, LoseNothing)
{
    char const* const seed = std::getenv("SYNC_SEED");
    if (!seed)
        GTEST_SKIP() << "No SYNC_SEED";
    // Text that isn't a number is read as seed 0. For "new", LAPTOPS sets the top bit, so that all
    // days have two laptops; otherwise chance decides. That loop ends only with a failure.
    if (std::string_view(seed) != "new")
        playOnDemand(static_cast<unsigned>(std::atol(seed)), true);
    else
        for (std::random_device random; !HasFatalFailure();)
            playOnDemand(random() | (std::getenv("LAPTOPS") ? 1U << 31 : 0), false);
}

} // namespace
} // namespace Daxel
