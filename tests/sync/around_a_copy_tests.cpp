// What becomes of a file that is changed in the very moments around its copy.

#include "synced_folders.h"

#include "support/clock.h"

#include <algorithm>
#include <fcntl.h>
#include <random>
#include <sys/stat.h>
#include <utility>

namespace Daxel {
namespace {

namespace fs = std::filesystem;

class AroundACopy : public SyncedFolders {
protected:
    std::string const large = std::string(6'000'000, 'x');
};

// The handler waits for it to rest, and packs the finished text.
TEST_F(AroundACopy, ALargeFileIsFinishedWhileItsCopyWaitsForIt)
{
    savePlain("film.part", large);
    int copies = 0;
    handler->readsLate = true;
    handler->duringCopy = [&](boost::filesystem::path const&) {
        if (++copies == 1)
            savePlain("film.part", large + "the end");
        return true;
    };
    cycle();
    cycle();
    EXPECT_EQ(copies, 1);
    fs::rename(inside / "film.part", inside / "film");
    cycle();
    cycle();
    EXPECT_EQ(copies, 1);
    EXPECT_TRUE(container("film") == large + "the end");
}

// Another participant has only encrypted it once more, before it is read or behind the reader. Unpacked again, a film
// takes minutes.
TEST_F(AroundACopy, AContainerIsEncryptedAnewWhileItIsCopied)
{
    for (bool const readsLate : {true, false}) {
        std::string const name = readsLate ? "late" : "early";
        saveContainer(name, "text");
        int copies = 0;
        handler->readsLate = readsLate;
        handler->duringCopy = [&](boost::filesystem::path const&) {
            if (++copies == 1)
                saveContainer(name, "text");
            return true;
        };
        cycle();
        cycle();
        EXPECT_EQ(copies, 1) << name;
    }
}

// The first of the two copies is there while the second one is still being made.
TEST_F(AroundACopy, TheCopyThatAConflictLeavesIsSavedAtOnce)
{
    savePlain("a", "from the user");
    saveContainer("a", "from another device");
    std::string merged;
    auto const save = [&] {
        for (auto const& [name, text] : plainTree())
            if (name.ends_with(".daxel_conflict") && merged.empty()) {
                merged = name;
                savePlain(name, "both in one");
            }
    };
    handler->afterCopy = save;
    cycle();
    handler->afterCopy = {};
    ASSERT_FALSE(merged.empty());
    cycle();
    cycle();
    EXPECT_EQ(plain(merged), "both in one");
    EXPECT_EQ(container(merged), "both in one");
}

// A program deletes the old file and writes a new one, right between two looks.
TEST_F(AroundACopy, AFileThatWasMissedForAMomentIsSavedAgainMuchLater)
{
    savePlain("a", "first");
    cycle();
    fs::remove(inside / "a");
    ++now;
    pair->scanSrcChanges();
    savePlain("a", "second");
    pair->scanDestChanges();
    pair->syncChanges();
    pair->syncEnd();
    now += 10;
    saveContainer("a", "from another device");
    now += 10;
    savePlain("a", "the latest");
    cycle();
    cycle();
    EXPECT_EQ(plainTree(), (std::map<std::string, std::string>{{"a", "the latest"}}));
    EXPECT_EQ(container("a"), "the latest");
}

// The disk fails for a moment when the engine wants to see what it has copied. Then the user takes the change back, or
// moves an older file over it.
TEST_F(AroundACopy, AnotherTextFollowsAfterTheDiskHasFailedBehindTheCopy)
{
    for (int i = 0; i < 12; ++i) {
        std::string const folder = std::to_string(i), name = folder + "/a";
        saveContainer(name, "old " + name);
        cycle();
        cycle();
        int callsLeft = 0;
        bool isBroken = false;
        Clock::now = [&] {
            if (std::exchange(isBroken, false)) {
                fs::remove(inside / folder);
                fs::rename(inside / "away", inside / folder);
            }
            if (callsLeft > 0 && --callsLeft == 0) {
                fs::rename(inside / folder, inside / "away");
                fs::create_symlink(folder, inside / folder); // leads to itself: no path through it can be examined
                isBroken = true;
            }
            return now;
        };
        now += 100;
        saveContainer(name, "new " + name);
        handler->afterCopy = [&] { callsLeft = 1 + i / 2; };
        cycle();
        handler->afterCopy = {};
        callsLeft = 0;
        Clock::now();
        Clock::now = [this] { return now; };
        ASSERT_EQ(plain(name), "new " + name);
        bool const isOlder = i % 2 != 0;
        now += 100;
        savePlain(name, "old " + name);
        setTime(inside / name, isOlder ? now - 150 : now);
        cycle();
        cycle();
        EXPECT_EQ(plain(name), "old " + name) << i;
        EXPECT_EQ(container(name), "old " + name) << i;
    }
}

// As clients do with what has just come.
TEST_F(AroundACopy, AContainerGetsAttributesWhileItIsComparedWithAnEqualFile)
{
    savePlain("a", "text");
    saveContainer("a", "text");
    handler->duringCopy = [this](boost::filesystem::path const&) {
        fs::permissions(outside / "a.daxel", fs::perms::owner_exec, fs::perm_options::add);
        return true;
    };
    cycle();
    handler->duringCopy = {};
    fs::remove(inside / "a");
    cycle();
    cycle();
    EXPECT_EQ(plainTree().size(), 0);
    EXPECT_EQ(encryptedTree().size(), 0);
}

// The service's clock is ahead of this one.
TEST_F(AroundACopy, AContainerIsDatedAnewRightAfterItWasMade)
{
    struct Killed {};
    std::mt19937 random(5);
    for (std::string const name : {"a", "written down after a restart"}) {
        savePlain(name, "first");
        fs::path const made = outside / (name + ".daxel");
        handler->afterCopy = [&] {
            setTime(made, now + 50);
            if (name != "a")
                throw Killed();
        };
        try {
            cycle();
        } catch (Killed const&) {
            start();
        }
        handler->afterCopy = {};
        writeFile(made, StandInHandler::containerOf("from another device", random, now + 10));
        setTime(made, now + 60);
        now += 20;
        savePlain(name, "the latest");
        cycle();
        cycle();
        EXPECT_EQ(plain(name), "the latest");
    }
    EXPECT_EQ(plainTree().size(), 2);
}

class DamagedContainers : public StandInHandler {
public:
    using StandInHandler::StandInHandler;
    std::optional<std::uint32_t> checkSumOf(std::wstring const&) override { return std::nullopt; }
};

// Nothing is known of either text.
TEST_F(AroundACopy, AFileVanishesWhileItIsComparedWithADamagedContainer)
{
    savePlain("a", "from the user");
    saveContainer("a", "from another device, damaged");
    pair = quietPair();
    handler = new DamagedContainers(inside.wstring(), outside.wstring());
    pair->setSyncCopyHandler(handler);
    pair->setStatePath(state.wstring());
    pair->setSourceFolder(inside.wstring());
    pair->setDestFolder(outside.wstring());
    pair->setTempFolder((top / "temp").wstring());
    int calls = 0;
    handler->duringCopy = [](boost::filesystem::path const&) { return false; };
    Clock::now = [&] {
        if (++calls == 1)
            fs::rename(inside / "a", top / "a");
        return now;
    };
    pair->initState();
    Clock::now = [this] { return now; };
    EXPECT_FALSE(fs::exists(inside / "a"));
    cycle();
    cycle();
    EXPECT_TRUE(fs::exists(outside / "a.daxel"));
}

// While a long film is unpacked, the user writes a title into the old one. Clients only set attributes.
TEST_F(AroundACopy, AFileIsSavedUnderItsOldDateWhileANewTextIsOnItsWay)
{
    savePlain("a", "first");
    savePlain("b", "first");
    cycle();
    cycle();
    now += 10;
    saveContainer("a", "from another device");
    saveContainer("b", "from another device");
    handler->duringCopy = [&](boost::filesystem::path const& source) {
        std::time_t const date = ItemVersion::at((inside / "a").native()).time.tv_sec;
        if (source.filename() == "a.daxel") {
            savePlain("a", "title");
            setTime(inside / "a", date);
        } else {
            fs::permissions(inside / "b", fs::perms::owner_exec, fs::perm_options::add);
        }
        return true;
    };
    cycle();
    handler->duringCopy = {};
    EXPECT_EQ(plain("a"), "title");
    EXPECT_EQ(plain("b"), "from another device");
}

// As programs do that write a title into music or photos.
TEST_F(AroundACopy, ALargeFileIsSavedUnderItsOldDateRightAfterItCame)
{
    for (long const fraction : {0, 123456789}) {
        std::string const name = std::to_string(fraction);
        saveContainer(name, large + "from another device");
        timespec const date{now, fraction}, dates[] = {date, date};
        utimensat(AT_FDCWD, (outside / (name + ".daxel")).c_str(), dates, 0);
        handler->afterCopy = [&] {
            savePlain(name, large + "from the user......");
            utimensat(AT_FDCWD, (inside / name).c_str(), dates, 0);
        };
        cycle();
        handler->afterCopy = {};
        cycle();
        cycle();
        EXPECT_TRUE(plain(name) == large + "from the user......");
        EXPECT_TRUE(container(name) == large + "from the user......");
    }
}

// During its copy. Then another device saves the container, or only encrypts it once more, which is no news.
TEST_F(AroundACopy, AFileIsSavedUnderItsOldDateBeforeItsContainerChanges)
{
    struct Killed {};
    for (std::string const what : {"running", "restarted", "killed"})
        for (std::string const text : {"first", "theirs"}) {
            std::string const name = what + ' ' + text;
            savePlain(name, "first");
            std::time_t const date = now;
            handler->duringCopy = [&](boost::filesystem::path const&) {
                savePlain(name, "saved");
                setTime(inside / name, date);
                return true;
            };
            if (what == "killed")
                handler->afterCopy = [] { throw Killed(); };
            try {
                cycle();
            } catch (Killed const&) {
            }
            if (what != "running") {
                pair.reset();
                start();
            }
            handler->duringCopy = {};
            handler->afterCopy = {};
            now += 10;
            saveContainer(name, text);
            cycle();
            cycle();
            auto const tree = plainTree();
            EXPECT_TRUE(std::ranges::any_of(tree, [&](auto const& item) {
                return item.first.starts_with(name) && item.second == "saved";
            })) << name;
            EXPECT_TRUE(text != "first" || container(name) == "saved") << name;
        }
}

// What makes room is made writable before.
TEST_F(AroundACopy, AReadOnlyFileGivesWayAtOnce)
{
    for (bool const isPlainNewer : {false, true}) {
        std::string const name = isPlainNewer ? "p" : "c";
        savePlain(name, "first");
        cycle();
        cycle();
        auto const save = [&](bool isPlain, char const* text) {
            now += 10;
            isPlain ? savePlain(name, text) : saveContainer(name, text);
        };
        save(!isPlainNewer, "older");
        fs::permissions(isPlainNewer ? outside / (name + ".daxel") : inside / name, fs::perms::owner_read);
        save(isPlainNewer, "newer");
        cycle();
        EXPECT_EQ(plain(name), "newer");
        EXPECT_EQ(container(name), "newer");
    }
}

// The state comes from an older run. While the engine was off, another device has changed the film.
TEST_F(AroundACopy, AReadOnlyLargeFileGivesWayWithoutNotesOfWhatWasSeen)
{
    savePlain("a", large + "first");
    cycle();
    cycle();
    fs::permissions(inside / "a", fs::perms::owner_read);
    pair.reset();
    fs::remove(state / "Daxel_sync_state_seen.txt");
    now += 10;
    saveContainer("a", large + "newer");
    now += 10;
    start();
    cycle();
    cycle();
    EXPECT_EQ(plainTree().size(), 1);
    EXPECT_TRUE(plain("a") == large + "newer");
}

// Nobody has deleted it. The other side goes on under the old name.
TEST_F(AroundACopy, AFileIsSavedAndRenamedDuringItsCopy)
{
    for (bool const isFromPlain : {true, false}) {
        std::string const name = isFromPlain ? "p" : "c";
        auto const save = [&](bool isPlain, char const* text) {
            isPlain ? savePlain(name, text) : saveContainer(name, text);
        };
        save(isFromPlain, "first");
        handler->duringCopy = [&](boost::filesystem::path const& source) {
            save(isFromPlain, "saved");
            fs::rename(source.native(), source.parent_path().native() + "/new " + source.filename().native());
            return true;
        };
        cycle();
        handler->duringCopy = {};
        save(!isFromPlain, "from the other side");
        cycle();
        cycle();
        EXPECT_EQ(plain(name), "from the other side");
        EXPECT_EQ(plain("new " + name), "saved");
    }
}

// As browsers do: the file gets the server's date at its end, and then its name.
TEST_F(AroundACopy, AFinishedDownloadIsDatedDuringItsCopyAndThenRenamed)
{
    savePlain("film.part", large);
    int copies = 0;
    handler->duringCopy = [&](boost::filesystem::path const& source) {
        if (++copies == 1)
            setTime(source.native(), now - 1000);
        return true;
    };
    cycle();
    fs::rename(inside / "film.part", inside / "film");
    cycle();
    cycle();
    EXPECT_EQ(copies, 1);
    EXPECT_TRUE(container("film") == large);
}

} // namespace
} // namespace Daxel
