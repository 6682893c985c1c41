/*
 * Runs sync cycles over two real folder trees, a plain one under `inside` and one of containers
 * under `outside`, and compares what lies in them afterwards. A test saves, deletes or moves files
 * on either side, calls cycle(), or the scans and syncChanges() one by one where something has to
 * be measured in between, and then checks trees, messages or pauses. The hook handler->duringCopy
 * gets the source of a copy: false or an exception makes the copy fail, and the hook may also
 * change files meanwhile. It stays set until it's replaced, so tests clear it before a cycle that
 * should succeed. The clock `now` and Clock::sleep are replaced too, so pauses are added up rather
 * than waited for.
 */
#include "killed_process.h"
#include "support/clock.h"
#include "support/process_exit.h"
#include "synced_folders.h"

#include <cerrno>

namespace Daxel {
namespace {

using Tree = std::map<std::string, std::string>;

class Cycle : public SyncedFolders {
protected:
    // One map describes both trees, as encryptedTree() gives names without ".daxel" and the
    // decrypted texts. Folders are keys that end in a slash and have an empty text, so a missing
    // or surplus folder fails too.
    void expectBoth(Tree const& tree)
    {
        EXPECT_EQ(plainTree(), tree);
        EXPECT_EQ(encryptedTree(), tree);
    }
};

TEST_F(Cycle, CarriesChangesBothWays)
{
    savePlain("docs/a.txt", "from the user");
    saveContainer("pictures/b.png", "from another device");
    cycle();
    expectBoth(
        {{"docs/", ""}, {"docs/a.txt", "from the user"}, {"pictures/", ""}, {"pictures/b.png", "from another device"}});
    // A multiset, since the order of the two copies doesn't matter here. A message has the
    // source's name without its folder, hence "b.png.daxel" for the container.
    EXPECT_EQ(messages(), (std::multiset<std::wstring>{L"Copied (encrypted) a.txt successfully.",
                                                       L"Copied (decrypted) b.png.daxel successfully."}));

    // Each file is now changed on the side that had only received it, so a copy has to count as a
    // full original later.
    savePlain("pictures/b.png", "retouched");
    saveContainer("docs/a.txt", "corrected");
    cycle();
    expectBoth({{"docs/", ""}, {"docs/a.txt", "corrected"}, {"pictures/", ""}, {"pictures/b.png", "retouched"}});

    std::filesystem::remove(inside / "docs/a.txt");
    std::filesystem::remove_all(outside / "pictures");
    cycle();
    expectBoth({{"docs/", ""}});
    // Only "docs/" may still be remembered on each side. An entry left over from a deleted file
    // would make a new file of that name look like one the other side has deleted.
    EXPECT_TRUE(parts().source.states.size() == 1 && parts().dest.states.size() == 1);
}

TEST_F(Cycle, RestsWhenNothingHasChanged)
{
    savePlain("a", "text");
    cycle();
    cycle(); // the state write has given the folders new ids
    pair->clearNotifications();
    auto const written = parts().lastStateWrite;
    // The clock moves on so that a state write in the next cycle would bear another time than the
    // one noted above.
    now += 1000;
    cycle();
    EXPECT_EQ(parts().lastStateWrite, written);
    EXPECT_EQ(parts().notifications.size(), 0u);
    int pause = 0;
    pair->defaultSleep(pause);
    EXPECT_EQ(pause, 50);
}

// It's tried again each time, but all else may rest.
TEST_F(Cycle, RestsBesideAFileThatCantBeCopied)
{
    savePlain("a", "text");
    savePlain("b", "text");
    handler->duringCopy = [](boost::filesystem::path const& source) { return source.filename() != "a"; };
    cycle();
    cycle();
    now += 1000;
    // By the third cycle the failing file is tried again, but nothing new has to be made durable.
    // The hook is static and would outlast this test, so it's reset right after the cycle.
    KilledProcess::whenDiskIsSaved = [] { ADD_FAILURE(); };
    cycle();
    KilledProcess::whenDiskIsSaved = [] {};
    int pause = 0;
    pair->defaultSleep(pause);
    EXPECT_EQ(pause, 50);
}

TEST_F(Cycle, CopiesBearTheirOriginalsTime)
{
    savePlain("a", "text");
    // More than 2,147,483,647, the last second that a signed 32-bit time can hold.
    setTime(inside / "a", 5'000'000'000); // after 2038
    cycle();
    EXPECT_EQ(ItemVersion::at((outside / "a.daxel").native()).time.tv_sec, 5'000'000'000);
    pair->clearNotifications();
    // The engine's own copy must not come back as a change in the next cycle.
    cycle();
    EXPECT_TRUE(messages().empty());
}

// Each of these happens while the engine reads the file, or right after the copy is in its place.
TEST_F(Cycle, NoticesWhatHappensDuringACopy)
{
    savePlain("saved", "old");
    savePlain("deleted", "text");
    savePlain("renamed", "text of its own");
    savePlain("other device", "old");
    cycle();
    for (char const* const name : {"saved", "deleted", "renamed"})
        savePlain(name, "new");
    // The files already have containers, so this concerns replacing a copy, not making the first
    // one. "other device" isn't touched and has to stay as it is.
    handler->duringCopy = [this](boost::filesystem::path const& source) {
        if (source.filename() == "saved")
            savePlain("saved", "newest");
        if (source.filename() == "deleted")
            std::filesystem::remove(inside / "deleted");
        if (source.filename() == "renamed")
            std::filesystem::rename(inside / "renamed", inside / "renamed again");
        return true;
    };
    cycle();
    handler->duringCopy = {};
    // What the first cycle leaves behind may be out of date, so the trees are compared after this
    // one. It runs without the hook, which would save "saved" anew at each copy.
    cycle();
    expectBoth({{"saved", "newest"}, {"renamed again", "new"}, {"other device", "old"}});
}

TEST_F(Cycle, LeavesATargetThatWasSavedSinceTheScan)
{
    savePlain("a", "old");
    cycle();
    savePlain("a", "of the user");
    handler->duringCopy = [this](boost::filesystem::path const&) {
        // The other device's version gets a later time than the user's, so it's the one that has
        // to win in the end.
        now += 5;
        saveContainer("a", "of the other device, later");
        return true;
    };
    cycle();
    handler->duringCopy = {};
    // The new container appeared after the scan, so the engine has to look at the target again
    // before it puts its copy there.
    EXPECT_EQ(container("a"), "of the other device, later");
    cycle();
    expectBoth({{"a", "of the other device, later"}});
}

TEST_F(Cycle, TriesAFailedCopyAgain)
{
    savePlain("a", "old");
    cycle();
    savePlain("a", "new");
    savePlain("b", "text");
    handler->duringCopy = [](boost::filesystem::path const& source) {
        // A throw in a conditional takes the type of the other branch, so the lambda still returns
        // bool: "b" fails by an exception, "a" by false. Both ways must lead to the same kind of
        // message.
        return source.filename() == "b" ? throw std::bad_alloc() : false;
    };
    pair->clearNotifications();
    cycle();
    EXPECT_EQ(messages(), (std::multiset<std::wstring>{L"Could not copy a", L"Could not copy b"}));
    // A failed copy leaves the previous container whole.
    EXPECT_EQ(container("a"), "old");
    handler->duringCopy = {};
    // Deleted before the next scan, it must still be missed.
    std::filesystem::remove(inside / "a");
    cycle();
    expectBoth({{"b", "text"}});
}

TEST_F(Cycle, ReportsANameThatLeavesNoRoomForTheExtension)
{
    // With the six characters of ".daxel", 249 makes 255, the longest name that common Linux file
    // systems take, and 250 makes 256.
    std::string const longest(249, 'n'), tooLong(250, 'n');
    savePlain(longest, "text");
    savePlain(tooLong, "text");
    handler->duringCopy = [](boost::filesystem::path const& source) {
        // The longer name has to be turned down before any copying begins, so the hook must not
        // see it.
        EXPECT_EQ(source.filename().size(), 249u);
        return true;
    };
    cycle();
    EXPECT_EQ(container(longest), "text");
    EXPECT_TRUE(messages().contains(L"Could not copy " + std::wstring(250, L'n')));
}

TEST_F(Cycle, PausesBetweenTheAttemptsAtALockedFile)
{
    savePlain("a", "text");
    savePlain("b", "text");
    int attempts = 0;
    handler->duringCopy = [&](boost::filesystem::path const& source) -> bool {
        // Attempts one to four throw and the fifth succeeds, so there are four pauses to be had
        // for this file.
        if (source.filename() == "a" && ++attempts < 5)
            throw boost::system::system_error(EBUSY, boost::system::system_category());
        // This error has no system code, and it must not keep "a" from being copied.
        if (source.filename() == "b")
            throw std::runtime_error("Only this file fails");
        return true;
    };
    // The division drops fractions, so a pause of less than a second doesn't move the clock.
    Clock::sleep = [this](std::chrono::milliseconds time) { now += time.count() / 1000; };
    // The steps are called singly so that the 16 seconds cover syncChanges() alone.
    pair->scanSrcChanges();
    std::time_t const scanned = now;
    pair->syncChanges();
    EXPECT_EQ(now - scanned, 16);
    EXPECT_EQ(container("a"), "text");
    EXPECT_EQ(container("b"), std::nullopt);
}

// Waiting won't help, and there may be hundreds of them.
TEST_F(Cycle, DoesntPauseForANameThatTheDiskRefuses)
{
    savePlain("12:30.png", "text");
    savePlain("a", "text");
    int attempts = 0;
    handler->duringCopy = [&](boost::filesystem::path const& source) -> bool {
        if (source.filename() != "12:30.png")
            return true;
        ++attempts;
        // Unlike EBUSY, which may pass, EINVAL stands here for a name that will be refused again,
        // so one attempt has to do.
        throw boost::system::system_error(EINVAL, boost::system::system_category());
    };
    cycle();
    EXPECT_EQ(attempts, 1);
    EXPECT_TRUE(messages().contains(L"Could not copy 12:30.png"));
    EXPECT_EQ(container("a"), "text");
}

// No space, quota used up, read-only, access denied, not permitted. Each code becomes part of a
// file's name, from which the hook reads it back.
constexpr int refusals[] = {ENOSPC, EDQUOT, EROFS, EACCES, EPERM};

// Twenty-five photos that nobody can take mustn't hold up all others for minutes.
TEST_F(Cycle, NamesAtOnceWhatADiskRefuses)
{
    for (int const refusal : refusals)
        savePlain("refused " + std::to_string(refusal), "text");
    savePlain("z", "text");
    handler->duringCopy = [](boost::filesystem::path const& source) {
        std::string const name = source.filename().native();
        // The prefix has eight characters, so substr(8) leaves the number: "refused 28" throws
        // error 28, which is ENOSPC on Linux.
        if (name.starts_with("refused "))
            throw boost::system::system_error(std::stoi(name.substr(8)), boost::system::system_category());
        return true;
    };
    // The first cycle may pause a little, the second hardly at all, since these files have failed
    // before. Messages are cleared each time, so every refusal has to be told again in both.
    for (bool const isFirst : {true, false}) {
        pair->clearNotifications();
        std::chrono::milliseconds slept{0};
        Clock::sleep = [&](std::chrono::milliseconds time) { slept += time; };
        cycle();
        EXPECT_LT(slept.count(), isFirst ? 4000 : 100);
        for (int const refusal : refusals)
            EXPECT_TRUE(messages().contains(L"Could not copy refused " + std::to_wstring(refusal)));
    }
    EXPECT_EQ(container("z"), "text");
}

// Each device has made something of the same name, and the plain tree can't hold both.
TEST_F(Cycle, GivesAFileWhoseNameAFolderHasAnother)
{
    savePlain("notes", "a file");
    saveContainer("notes/a", "in a folder");
    savePlain("papers/a", "in a folder");
    saveContainer("papers", "a file");
    // Both sides are scanned before anything is copied, so the engine knows of each clash from the
    // start.
    pair->scanSrcChanges();
    pair->scanDestChanges();
    std::chrono::milliseconds slept{0};
    Clock::sleep = [&](std::chrono::milliseconds time) { slept += time; };
    pair->syncChanges();
    EXPECT_EQ(slept.count(), 0); // pauses for every file in the folder would hold up all others
    // The name holds the time of the conflict, so the clock is read before another cycle. With
    // `now` at 1000 the file becomes "notes.1000.daxel_conflict". The folder keeps its name,
    // whichever side it came from.
    std::string const suffix = "." + std::to_string(now) + ".daxel_conflict";
    cycle();
    expectBoth({{"notes" + suffix, "a file"},
                {"notes/", ""},
                {"notes/a", "in a folder"},
                {"papers" + suffix, "a file"},
                {"papers/", ""},
                {"papers/a", "in a folder"}});
}

TEST_F(Cycle, KeepsBothVersionsOfTheSameSecond)
{
    // Both versions have the same time, so no date can decide and the texts are compared. "b" is
    // equal on both sides and therefore gets no second version.
    savePlain("a", "of the user");
    saveContainer("a", "of the other device");
    savePlain("b", "the same");
    saveContainer("b", "the same");
    cycle();
    EXPECT_EQ(container("b"), "the same");
    std::string const suffix = "." + std::to_string(now) + ".daxel_conflict";
    // Each tree keeps its own "a" and takes in the other's under a name made from the file it has:
    // "a" plus the suffix here, "a.daxel" plus the suffix among the containers.
    Tree const plainSide = {{"a", "of the user"}, {"a" + suffix, "of the other device"}, {"b", "the same"}};
    EXPECT_EQ(plainTree(), plainSide);
    EXPECT_EQ(container("a"), "of the other device");
    EXPECT_EQ(container("a.daxel" + suffix), "of the user");
    // The trees differ on purpose now. Another cycle must neither even them out nor carry the kept
    // versions across.
    auto const before = std::pair(plainTree(), encryptedTree());
    cycle();
    EXPECT_EQ(before, std::pair(plainTree(), encryptedTree()));
}

TEST_F(Cycle, KeepsBothVersionsInBothTreesWhenOneIsReplacedOrDeleted)
{
    for (std::string const name : {"a", "b", "c", "d"}) {
        savePlain(name, "of the user");
        saveContainer(name, "of the other device");
    }
    cycle();
    std::string const suffix = "." + std::to_string(now) + ".daxel_conflict";
    // The changes below have to be later than the conflict, else they would be of the same second
    // again.
    ++now;
    savePlain("a", "newer");
    saveContainer("b", "newer");
    std::filesystem::remove(inside / "c");
    std::filesystem::remove(outside / "d.daxel");
    cycle();
    // Before "a" is replaced here, the version it held is brought over from the plain tree, where
    // it was kept. For "b" it goes the other way. Deleting "c" or "d" removes that name on both
    // sides, but the other version survives in both.
    EXPECT_EQ(container("a" + suffix), "of the other device");
    EXPECT_EQ(plain("b.daxel" + suffix), "of the user");
    EXPECT_EQ(container("c" + suffix), "of the other device");
    EXPECT_EQ(plain("d.daxel" + suffix), "of the user");
    EXPECT_EQ(plain("b"), "newer");
    EXPECT_EQ(container("a"), "newer");
    EXPECT_FALSE(container("c"));
    EXPECT_FALSE(plain("d"));
}

// The last copy of a version has to be safe in the other tree before that one's own is replaced.
TEST_F(Cycle, ReportsAFileThatWaitsForTheCopyOfAConflict)
{
    savePlain("a", "of the user");
    saveContainer("a", "of the other device");
    cycle();
    savePlain("a", "newer");
    pair->clearNotifications();
    // Only the kept version fails to cross, while "a" itself could be copied.
    handler->duringCopy = [](auto const& source) { return source.extension() != ".daxel_conflict"; };
    cycle();
    EXPECT_EQ(container("a"), "of the other device");
    EXPECT_EQ(messages(), std::multiset<std::wstring>{L"Could not copy a"});
}

TEST_F(Cycle, GoesOnBesideAKeptVersionThatIsDamaged)
{
    savePlain("a", "of the user");
    saveContainer("a", "of the other device");
    cycle();
    handler->duringCopy = [](boost::filesystem::path const& source) {
        // The search covers the whole path, since the mark needn't be the last extension.
        return source.native().find(".daxel_conflict") == std::string::npos;
    };
    ++now;
    saveContainer("a", "the next one");
    cycle();
    // The first cycle still holds the new text back, as the user's version has no second copy in
    // the plain tree. The next one stops waiting, or a damaged file would block "a" for good.
    EXPECT_EQ(plain("a"), "of the user");
    cycle();
    EXPECT_EQ(plain("a"), "the next one");
}

TEST_F(Cycle, ReportsAVersionThatCantBeCompared)
{
    savePlain("a", "of the user");
    // Of the same second as the plain file, so the container has to be decrypted for the
    // comparison. That fails, and the message names the container and not the plain file.
    saveContainer("a", "damaged");
    handler->duringCopy = [](auto const&) { return false; };
    cycle();
    EXPECT_EQ(messages(), std::multiset<std::wstring>{L"Could not copy a.daxel"});
}

TEST_F(Cycle, ReportsANewerVersionThatCantBeOpened)
{
    savePlain("a", "of the user");
    // Now the container is later, so it's opened to replace the plain file rather than to be
    // compared. The message is the same.
    ++now;
    saveContainer("a", "damaged");
    handler->duringCopy = [](auto const&) { return false; };
    cycle();
    EXPECT_EQ(messages(), std::multiset<std::wstring>{L"Could not copy a.daxel"});
}

// Equal in all that a content hash covers.
TEST_F(Cycle, ComparesLargeFilesToTheirEnd)
{
    std::string const start(5'120'000, 'x');
    savePlain("a", start + "1");
    saveContainer("a", start + "2");
    cycle();
    // The file and its kept other version. The two differ in their last byte alone.
    EXPECT_EQ(plainTree().size(), 2u);
}

TEST_F(Cycle, LeavesTheFilesAloneWhenOneVersionCantBeKept)
{
    savePlain("a", "of the user");
    saveContainer("a", "of the other device");
    handler->duringCopy = [this](boost::filesystem::path const& source) {
        // Sources in the plain tree are refused, while decrypting still works. Even so the plain
        // tree gets no kept version: it's both or neither.
        return !source.parent_path().native().starts_with(inside.native()); // no encryption
    };
    cycle();
    EXPECT_EQ(plainTree(), (Tree{{"a", "of the user"}}));
    EXPECT_EQ(encryptedTree(), (Tree{{"a", "of the other device"}}));
    handler->duringCopy = {};
    cycle();
    // Two in each tree, once both directions work again.
    EXPECT_EQ(plainTree().size() + encryptedTree().size(), 4u);
}

TEST_F(Cycle, FollowsFilesThatBecomeFoldersAndBack)
{
    namespace fs = std::filesystem;
    savePlain("file", "text");
    savePlain("folder/old", "text");
    savePlain("other file", "text");
    savePlain("other folder/old", "text");
    cycle();

    // The first two names change their kind in the plain tree, the other two among the containers,
    // so both directions meet both kinds of change.
    fs::remove(inside / "file");
    savePlain("file/new", "in a folder");
    fs::remove_all(inside / "folder");
    savePlain("folder", "a file now");
    fs::remove(outside / "other file.daxel");
    saveContainer("other file/new", "in a folder");
    fs::remove_all(outside / "other folder");
    saveContainer("other folder", "a file now");
    cycle();
    cycle();
    expectBoth({{"file/", ""},
                {"file/new", "in a folder"},
                {"folder", "a file now"},
                {"other file/", ""},
                {"other file/new", "in a folder"},
                {"other folder", "a file now"}});
}

TEST_F(Cycle, LeavesLinksAndWhatLiesBehindThem)
{
    namespace fs = std::filesystem;
    savePlain("linked/a", "text");
    cycle();
    fs::rename(inside / "linked", top / "elsewhere");
    // The folder's name is still there, but as a link. Its file must not count as deleted, whether
    // the link leads somewhere or, as further below, nowhere.
    fs::create_directory_symlink(top / "elsewhere", inside / "linked");
    cycle();
    EXPECT_EQ(container("linked/a"), "text");

    // The other disk is away.
    fs::rename(top / "elsewhere", top / "away");
    cycle();
    EXPECT_EQ(container("linked/a"), "text");

    fs::rename(top / "away", top / "elsewhere");
    saveContainer("linked/a", "from a share");
    saveContainer("linked/b", "from a share");
    fs::create_directory(top / "elsewhere/kept");
    cycle();
    // Nothing may be written through the link: "a" keeps its text, and "b" doesn't appear behind
    // it.
    EXPECT_EQ(readFile(top / "elsewhere/a"), "text");
    EXPECT_FALSE(fs::exists(top / "elsewhere/b"));
}

// As where a signal's handler calls exit() during a cycle.
TEST(ProcessExit, DoesntWaitForItsOwnThread)
{
    // In this style the child starts the test program anew instead of going on from a fork, which
    // matters when other threads may be running.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    auto const exitAtWork = [] {
        // std::exit() doesn't destroy local objects, so this work never ends. An exit that waited
        // for it would be waiting for its own thread.
        ProcessExit::Work const work;
        std::exit(0);
    };
    auto const begin = std::chrono::steady_clock::now();
    EXPECT_EXIT(exitAtWork(), testing::ExitedWithCode(0), "");
    // The exit code alone wouldn't show a wait that gives up after a while. The limit includes the
    // start of the child.
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(3));
}

} // namespace
} // namespace Daxel
