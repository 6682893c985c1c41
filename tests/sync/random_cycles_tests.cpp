#include "helpers/temporary_folder.h"
#include "killed_process.h"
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
    // Watched, it logs all that the engine does, between the events of the story.
    RandomRun(unsigned seed, bool isReal, bool isWatched)
        : containers_(isReal ? realContainers(folder_ / "device") : standInContainers(seed)),
          users_(seed, inside_, outside_, *containers_),
          logLevel_(isWatched ? log4cplus::DEBUG_LOG_LEVEL : log4cplus::OFF_LOG_LEVEL)
    {
        for (fs::path const& path : {inside_, outside_, state_})
            fs::create_directory(path);
        Clock::now = [this] { return users_.now; };
        Clock::sleep = [this](std::chrono::milliseconds time) {
            slept_ += time;
            users_.now += slept_ / std::chrono::seconds(1);
            slept_ %= std::chrono::seconds(1);
            users_.copied.clear();
            mayEnd();
            disturb(1);
        };
        users_.isKilled = seed % 2 == 0;
        isDiskBad_ = seed % 3 == 0;
        users_.isMoved = seed % 5 == 0;
        start();
    }
    ~RandomRun()
    {
        KilledProcess::dieAt(0);
        KilledProcess::failAt(0);
    }

    // Nothing, or what went wrong.
    std::string play()
    try {
        for (int cycle = 2 + users_.random(5); cycle > 0; --cycle) {
            disturb(4);
            this->cycle();
        }
        users_.note("everybody rests");
        isQuiet_ = true;
        for (int cycle = 0; cycle < 5; ++cycle) {
            users_.now += 2;
            copies_ = 0;
            this->cycle();
        }
        return complaint();
    } catch (std::exception const& error) {
        return error.what();
    }

    std::string const& story() const { return users_.story(); }

private:
    void start()
    {
        pair_ = std::make_unique<OpenPair>();
        log4cplus::Logger::getRoot().setLogLevel(logLevel_);
        containers_->duringCopy = [this](boost::filesystem::path const& source) {
            ++copies_;
            users_.copied = source.native();
            users_.note("copying " + source.native().substr(folder_.path().native().size()));
            mayEnd();
            disturb(1);
            int const fate = isQuiet_ ? 0 : users_.random(20);
            if (fate == 1)
                throw boost::system::system_error(boost::system::errc::make_error_code(boost::system::errc::io_error));
            return fate != 2;
        };
        containers_->afterCopy = [this] {
            mayEnd();
            disturb(1);
        };
        pair_->setSyncCopyHandler(containers_->newHandler(inside_, outside_));
        pair_->setStatePath(state_.wstring());
        pair_->setSourceFolder(inside_.wstring());
        pair_->setDestFolder(outside_.wstring());
        pair_->setTempFolder((folder_ / "temp").wstring());
        users_.pair = pair_.get();
        pair_->initState();
    }

    // Thrown once the process has been killed: before any call that changes something, or at any other moment.
    struct Killed {};

    void mayEnd()
    {
        if (KilledProcess::isDead() || (mayBeKilled() && users_.random(40) == 0))
            throw Killed();
    }

    bool mayBeKilled() { return !isQuiet_ && users_.isKilled; }

    // Few cycles have more calls than that.
    void chooseItsEnd() { KilledProcess::dieAt(mayBeKilled() && users_.random(2) == 0 ? 1 + users_.random(80) : 0); }

    void cycle()
    {
        chooseItsEnd();
        KilledProcess::failAt(!isQuiet_ && isDiskBad_ ? 1 + users_.random(80) : 0);
        try {
            runCycle();
            if (KilledProcess::isDead())
                throw Killed();
            ++users_.cycles;
        } catch (Killed const&) {
            restart();
        } catch (std::exception const&) {
            if (KilledProcess::isDead())
                restart();
            else if (!isDiskBad_)
                throw;
        }
        KilledProcess::dieAt(0);
    }

    void restart()
    {
        for (bool isKilled = true; isKilled;) {
            users_.noteKill();
            pair_.reset();
            KilledProcess::dieAt(0);
            disturb(4);
            chooseItsEnd();
            try {
                start();
                isKilled = KilledProcess::isDead();
            } catch (std::exception const&) {
                isKilled = KilledProcess::isDead() || isDiskBad_;
                if (!isKilled)
                    throw;
            }
        }
    }

    void runCycle()
    {
        users_.note("cycle");
        if (!isQuiet_ && users_.isMoved && users_.random(4) == 0)
            moveFolder(RandomUsers::Side(users_.random(2)));
        if (users_.random(2) == 0) {
            pair_->syncCycle();
            return;
        }
        pair_->scanSrcChanges();
        disturb(2);
        pair_->scanDestChanges();
        disturb(2);
        pair_->syncChanges();
        disturb(2);
        pair_->writeState();
        pair_->syncEnd();
    }

    // The user moves a whole folder of the pair, and the host tells the engine.
    void moveFolder(RandomUsers::Side side)
    {
        KilledProcess::Bystander const user;
        fs::path& folder = side == RandomUsers::user ? inside_ : outside_;
        fs::path const place = folder.native() + std::string(1 + users_.random(2), 'm');
        fs::rename(folder, place);
        folder = place;
        users_.setRoot(side, place);
        containers_->setFolders(inside_, outside_);
        side == RandomUsers::user ? pair_->setSourceFolder(place.wstring()) : pair_->setDestFolder(place.wstring());
    }

    // After a conflict each tree keeps its own version, and the other one under a name that the other tree hasn't got.
    bool areInStep(RandomUsers::Tree plain, RandomUsers::Tree encrypted) const
    {
        for (RandomUsers::Tree* const tree : {&plain, &encrypted})
            std::erase_if(*tree, [](auto const& item) { return item.first.ends_with(".daxel_conflict"); });
        if (users_.hasSeenConflict())
            return std::ranges::equal(plain | std::views::keys, encrypted | std::views::keys);
        return plain == encrypted;
    }

    void disturb(int most)
    {
        KilledProcess::Bystander const users;
        if (!isQuiet_)
            users_.work(most);
    }

    std::string complaint()
    {
        std::string text;
        auto const plain = users_.tree(RandomUsers::user), encrypted = users_.tree(RandomUsers::device);
        for (std::string const& saved : users_.ledger())
            for (auto const& [where, tree] : {std::pair("plain", &plain), {"encrypted", &encrypted}})
                if (std::ranges::none_of(*tree, [&](auto const& item) { return item.second == saved; }))
                    text += saved + " is lost in the " + where + " tree\n";
        if (!areInStep(plain, encrypted))
            text += "the trees differ:\n";
        if (!pair_->isOk())
            text += "the pair has given up\n";
        if (copies_ > 0)
            text += "the engine copies for ever\n";
        if (!text.empty())
            for (auto const& [where, tree] : {std::pair("plain", &plain), {"encrypted", &encrypted}})
                for (auto const& [name, content] : *tree)
                    text += std::string(where) + ' ' + name + ": " + content + '\n';
        return text;
    }

    TemporaryFolder const folder_{"/dev/shm"};
    fs::path inside_ = folder_ / "in", outside_ = folder_ / "out";
    fs::path const state_ = folder_ / "state";
    std::unique_ptr<RandomContainers> const containers_;
    RandomUsers users_;
    log4cplus::LogLevel const logLevel_;
    std::unique_ptr<OpenPair> pair_;
    std::chrono::milliseconds slept_{0};
    int copies_ = 0; // in this cycle, once everybody rests
    bool isDiskBad_ = false;
    bool isQuiet_ = false;
};

void expectNothingLost(unsigned seed, bool isReal, bool isWatched = false)
{
    RandomRun run(seed, isReal, isWatched);
    std::string const complaint = run.play();
    ASSERT_TRUE(complaint.empty()) << "seed " << seed << '\n' << run.story() << complaint;
}

class RandomCycles : public testing::TestWithParam<unsigned> {};

TEST_P(RandomCycles, LoseNothing)
{
    constexpr unsigned seeds = 500;
    for (unsigned i = 0; i < seeds && !HasFatalFailure(); ++i)
        expectNothingLost(GetParam() * seeds + i, false);
}

INSTANTIATE_TEST_SUITE_P(Seeds, RandomCycles, testing::Range(0u, 6u));

TEST(RandomCyclesWithRealContainers, LoseNothing)
{
    for (unsigned seed = 0; seed < 100 && !HasFatalFailure(); ++seed)
        expectNothingLost(seed, true);
}

// SYNC_SEED=7 plays one seed and logs it, SYNC_SEED=new ever new ones until one fails, as ./test --new-seeds does. With
// SYNC_REAL=1 the containers are real.
TEST(RandomCyclesOnDemand, LoseNothing)
{
    char const* const seed = std::getenv("SYNC_SEED");
    if (!seed)
        GTEST_SKIP() << "No SYNC_SEED";
    bool const isReal = std::getenv("SYNC_REAL");
    if (std::string_view(seed) != "new")
        expectNothingLost(static_cast<unsigned>(std::atol(seed)), isReal, true);
    else
        for (std::random_device random; !HasFatalFailure();)
            expectNothingLost(random(), isReal);
}

} // namespace
} // namespace Daxel
