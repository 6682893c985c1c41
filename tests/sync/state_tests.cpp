#include "engine/state_files.h"
#include "killed_process.h"
#include "support/clock.h"
#include "support/md5_helper.h"
#include "synced_folders.h"

#include <Brimcore/foundation/text_conversion.h>

#include <boost/date_time/posix_time/posix_time_types.hpp>

#include <fcntl.h>
#include <functional>
#include <stdexcept>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace Daxel {
namespace {

namespace fs = std::filesystem;
using Tree = std::map<std::string, std::string>;

constexpr struct {
    char const* what;
    std::string_view line;
    char const* entry; // "path|time|hash"
} lineCases[] = {
    {"a file", "/in/a b\t1700000000\td41d8cd98f00b204e9800998ecf8427e",
     "/in/a b|1700000000|d41d8cd98f00b204e9800998ecf8427e"},
    {"without a hash", "/in/a\t-5\t", "/in/a|-5|"},
    {"several tabs in a row", "/in/a\t\t5\t0", "/in/a|5|0"},
    {"a name that isn't text", "/in/\xff\t5\t0", "/in/\xff|5|0"},
    {"cut short", "/in/a\t17000", nullptr},
    {"four fields", "/in/a\tb\t5\t0", nullptr},
    {"a damaged time", "/in/a\t12x\t0", nullptr},
    {"a time beyond all clocks", "/in/a\t99999999999999999999\t0", nullptr},
    {"the folder itself", "/in\t5\t+", nullptr},
    {"a neighbour", "/inner/a\t5\t0", nullptr},
    {"a way out of the folder", "/in/../a\t5\t0", nullptr},
    {"nothing", "", nullptr},
};

TEST(StateFile, GivesUpSingleLinesOnly)
{
    for (auto const& row : lineCases) {
        StateList list;
        readStateLine(row.line, L"/in", list);
        std::string entry;
        for (auto const& [path, state] : list)
            entry = nativeFromWide(path + L'|' + std::to_wstring(state.time) + L'|' + state.hash);
        EXPECT_EQ(entry, row.entry ? row.entry : "") << row.what;
    }
}

TEST(StateFile, MayBelongToAFolderGivenFromAnother)
{
    StateList list;
    readStateLine("/other/../in/a\t5\t0", L"/other/../in", list);
    EXPECT_EQ(list.size(), 1u);
}

class State : public SyncedFolders {
protected:
    // The pair stops before another folder, and the next start compares it instead of taking what it lacks for deleted.
    void expectComparison(Tree const& result)
    {
        cycle();
        EXPECT_FALSE(pair->isOk());
        start();
        cycle();
        EXPECT_EQ(plainTree(), result);
        EXPECT_EQ(encryptedTree(), result);
    }

    // The state's disk takes nothing while the pair deletes a container, so nobody notes that it did.
    void deleteAndTakeBackWithoutState(std::string const& name)
    {
        fs::rename(state, top / "elsewhere");
        fs::rename(inside / name, top / name);
        EXPECT_ANY_THROW(cycle());
        fs::rename(top / name, inside / name);
        fs::rename(top / "elsewhere", state);
    }
};

TEST_F(State, SurvivesARestart)
{
    std::string const longName(200, 'n');
    savePlain(longName + '/' + longName + "/a", "text");
    savePlain("tab\tand\nline", "text");
    savePlain("b", "text");
    cycle();
    fs::remove(inside / "b");
    start();
    handler->duringCopy = [](boost::filesystem::path const& source) {
        EXPECT_FALSE(source.filename().native().starts_with('a')) << source;
        return true;
    };
    cycle();
    EXPECT_EQ(container("b"), std::nullopt);
    EXPECT_EQ(container("tab\tand\nline"), "text");
    EXPECT_EQ(plainTree(), encryptedTree());
}

TEST_F(State, KnowsNamesThatWouldBreakItsLines)
{
    savePlain("tab\tand\nline/deleted\t", "text");
    savePlain("restored\n", "new text");
    cycle();
    fs::remove(inside / "tab\tand\nline/deleted\t");
    savePlain("restored\n", "old text");
    setTime(inside / "restored\n", now - 1000);
    start();
    cycle();
    EXPECT_EQ(plainTree(), (Tree{{"restored\n", "old text"}, {"tab\tand\nline/", ""}}));
    EXPECT_EQ(encryptedTree(), plainTree());
}

// Works with a state until it's ended.
class OtherProcess {
public:
    explicit OtherProcess(std::function<void()> const& takeState)
    {
        int begun[2];
        char byte = 0;
        if (::pipe(begun) != 0 || ::pipe(ended_) != 0)
            throw std::runtime_error("No pipe");
        process_ = ::fork();
        if (process_ == 0) {
            takeState();
            ::close(ended_[1]);
            bool const isSteered = ::write(begun[1], &byte, 1) == 1 && ::read(ended_[0], &byte, 1) == 0;
            ::_exit(!isSteered);
        }
        ::close(begun[1]);
        EXPECT_EQ(::read(begun[0], &byte, 1), 1);
        ::close(begun[0]);
        ::close(ended_[0]);
    }

    void end()
    {
        ::close(ended_[1]);
        int status = -1;
        ::waitpid(process_, &status, 0);
        EXPECT_EQ(status, 0);
    }

private:
    pid_t process_;
    int ended_[2];
};

// The host may have been started twice.
TEST_F(State, IsLeftToTheProcessThatWorksWithIt)
{
    pair.reset();
    OtherProcess other([this] {
        start();
        pair->setStatePath(state.wstring());
    });
    start();
    fs::create_directory(top / "own state");
    for (fs::path const& folder : {top / "own state", state}) {
        pair->setStatePath(folder.wstring());
        pair->initState();
    }
    savePlain("a", "text");
    cycle();
    cycle();
    EXPECT_EQ(container("a"), std::nullopt);
    EXPECT_EQ(messages().count(L"Another program keeps these folders in step"), 2u);

    other.end();
    cycle();
    EXPECT_EQ(container("a"), "text");
    EXPECT_TRUE(pair->isOk());
}

// A host may begin with its next pair before it ends the last one. The lock goes with the first that ends.
TEST_F(State, IsSharedWithNobodyOnceAnotherPairHasEnded)
{
    std::unique_ptr<OpenPair> last = std::move(pair);
    start();
    last.reset();
    OtherProcess other([this] { start(); });
    savePlain("a", "text");
    cycle();
    EXPECT_EQ(container("a"), std::nullopt);
    other.end();
    cycle();
    EXPECT_EQ(container("a"), "text");
}

// The host prepares the pair, and goes on without it.
TEST_F(State, MayBeLeftToAForkedProcess)
{
    savePlain("a", "text");
    OtherProcess worker([this] { cycle(); });
    EXPECT_EQ(container("a"), "text");
    worker.end();
}

// The first one has crashed, or was only to begin. The others have inherited what the host knew before that.
TEST_F(State, IsReadAnewAfterTheTurnOfAForkedProcess)
{
    savePlain("a", "text");
    cycle();
    for (bool const isHostNext : {false, true}) {
        fs::rename(inside / "a", top / "trash");
        OtherProcess([this] { cycle(); }).end();
        EXPECT_EQ(container("a"), std::nullopt);
        fs::rename(top / "trash", inside / "a");
        if (isHostNext)
            cycle();
        else
            OtherProcess([this] { cycle(); }).end();
        EXPECT_EQ(plain("a"), "text");
        EXPECT_EQ(container("a"), "text");
    }
}

// The host only gives the containers another key, by what it knew when it forked.
TEST_F(State, IsntWrittenByAHostThatHasLeftThePairToAForkedProcess)
{
    savePlain("a", "text");
    savePlain("b", "text");
    cycle();
    fs::rename(inside / "a", top / "trash");
    OtherProcess([this] { cycle(); }).end();
    fs::rename(top / "trash", inside / "a");
    pair->renewContainers(outside.wstring(), [this] {
        auto const time = fs::last_write_time(outside / "b.daxel");
        saveContainer("b", "text");
        fs::last_write_time(outside / "b.daxel", time);
    });
    OtherProcess([this] { cycle(); }).end();
    EXPECT_EQ(plainTree(), (Tree{{"a", "text"}, {"b", "text"}}));
    EXPECT_EQ(encryptedTree(), plainTree());
}

TEST_F(State, IsLeftToTheForkedProcessInTheMiddleOfItsTurn)
{
    OtherProcess worker([this] { pair->scanSrcChanges(); });
    savePlain("a", "text");
    cycle();
    OtherProcess([this] { cycle(); }).end();
    EXPECT_EQ(container("a"), std::nullopt);
    worker.end();
    cycle();
    EXPECT_EQ(container("a"), "text");
}

// The user has moved on to a new folder, and the host keeps the pair and its state.
TEST_F(State, OfAFormerFolderIsForgotten)
{
    savePlain("a", "text");
    cycle();
    fs::remove_all(inside);
    fs::create_directory(top / "new");
    pair->setSourceFolder((top / "new").wstring());
    pair->initState();
    cycle();
    EXPECT_EQ(container("a"), "text");
    EXPECT_EQ(readFile(top / "new/a"), "text");
}

// One after the other, as when a user has moved both to another disk. The host tells the running pair.
TEST_F(State, OfAMovedFolderDeletesNothing)
{
    savePlain("a", "text");
    savePlain("docs/b", "text");
    cycle();
    Tree const before = plainTree();
    int copies = 0;
    handler->duringCopy = [&](auto const&) { return ++copies > 0; };
    auto const move = [this](fs::path& folder, std::string const& name, auto setFolder) {
        fs::rename(folder, top / name);
        folder = top / name;
        (pair.get()->*setFolder)(folder.wstring());
        handler->setFolders(inside.wstring(), outside.wstring());
    };
    move(inside, "plain files", &SyncPair::setSourceFolder);
    cycle();
    move(outside, "o", &SyncPair::setDestFolder);
    cycle();
    move(inside, "i", &SyncPair::setSourceFolder);
    move(outside, "containers", &SyncPair::setDestFolder);
    cycle();
    EXPECT_TRUE(pair->isOk());
    EXPECT_EQ(plainTree(), before);
    EXPECT_EQ(encryptedTree(), before);
    EXPECT_EQ(copies, 0); // not even to compare them
    fs::remove(inside / "a");
    cycle();
    EXPECT_EQ(container("a"), std::nullopt);
}

TEST_F(State, OfTwoMovedFoldersIsRebuiltAtTheNextStart)
{
    savePlain("a", "text");
    cycle();
    for (fs::path* const folder : {&inside, &outside}) {
        fs::path const place = folder->native() + " moved";
        fs::rename(*folder, place);
        *folder = place;
    }
    start();
    EXPECT_EQ(parts().source.states.size(), 1u);
    EXPECT_EQ(parts().dest.states.size(), 1u);
}

// The end came after the first list was in its place.
TEST_F(State, IsForgottenWhereOnlyOneListKnows)
{
    savePlain("deleted", "old");
    savePlain("conflict", "of the user");
    saveContainer("conflict", "of the other device");
    cycle();
    std::string const oldList = readFile(parts().stateFiles.list(true).native());
    fs::remove(inside / "deleted");
    fs::remove(outside / "deleted.daxel");
    savePlain("new", "text");
    cycle();
    auto const conflict = std::pair(plainTree().size(), encryptedTree().size());
    writeFile(parts().stateFiles.list(true).native(), oldList);
    savePlain("deleted", "made anew");
    savePlain("new", "saved since");
    start();
    cycle();
    EXPECT_EQ(plain("deleted"), "made anew");
    EXPECT_EQ(container("deleted"), "made anew");
    EXPECT_EQ(container("new"), "saved since");
    EXPECT_EQ(std::pair(plainTree().size() - 1, encryptedTree().size() - 1), conflict);
}

// Beside the new first list, an old second one would take the container's old copy for the plain file.
TEST_F(State, IsWholeAgainWhenTheEndCameBetweenTheLists)
{
    savePlain("a", "first");
    cycle();
    std::string const oldList = readFile(parts().stateFiles.list(true).native());
    fs::copy_file(outside / "a.daxel", outside / "b.daxel");
    setTime(outside / "b.daxel", now - 1);
    ++now;
    savePlain("a", "second");
    ++now;
    pair->scanSrcChanges();
    pair->syncChanges();
    pair->syncEnd();
    fs::rename(parts().stateFiles.list(true).native(), parts().stateFiles.list(true).native() + ".new");
    writeFile(parts().stateFiles.list(true).native(), oldList);
    fs::rename(outside / "a.daxel", outside / "c.daxel");
    start();
    cycle();
    cycle();
    EXPECT_EQ(plainTree(), (std::map<std::string, std::string>{{"b", "first"}, {"c", "second"}}));
    EXPECT_EQ(encryptedTree(), plainTree());
}

// Editors leave it to the system when a text gets to the disk. The container is there at once, and so is the state.
TEST_F(State, KnowsNoMoreThanTheDisksAfterAPowerCut)
{
    savePlain("a", "text");
    bool isSaved = false;
    KilledProcess::whenDiskIsSaved = [&] {
        isSaved = isSaved || (fs::exists(parts().stateFiles.list(true).native() + ".new") &&
                              !fs::exists(parts().stateFiles.list(false).native()));
    };
    cycle();
    KilledProcess::whenDiskIsSaved = [] {};
    if (!isSaved)
        fs::remove(inside / "a");
    start();
    cycle();
    EXPECT_EQ(plain("a"), "text");
    EXPECT_EQ(container("a"), "text");
}

// Its disk is a network's and can't be reached for a moment, or fails in the middle of a file.
TEST_F(State, ThatCantBeReadBringsNothingBack)
{
    savePlain("a", "text");
    savePlain("deleted", "text");
    cycle();
    fs::remove(inside / "deleted");
    Tree const plainFiles = plainTree(), containers = encryptedTree();
    auto const expectStandstill = [&](fs::path const& unreadable) {
        EXPECT_ANY_THROW({
            start();
            cycle();
        }) << unreadable;
        EXPECT_EQ(plainTree(), plainFiles) << unreadable;
        EXPECT_EQ(encryptedTree(), containers) << unreadable;
        fs::remove(unreadable);
    };
    StateFiles const files = parts().stateFiles;
    fs::path const away = top / "away";
    for (auto const& path : {files.folder(), files.list(false), files.list(true), files.seen(), files.roots(),
                             files.disks(), files.steps()}) {
        fs::path const file = path.native();
        std::error_code missing;
        fs::rename(file, away, missing);
        fs::create_symlink(file, file);
        expectStandstill(file);
        if (file != state) {
            fs::create_directory(file);
            expectStandstill(file);
        }
        fs::rename(away, file, missing);
    }
    start();
    cycle();
    EXPECT_EQ(encryptedTree(), plainFiles);
}

TEST_F(State, IsKeptNowhereWithoutAStatePath)
{
    fs::path const current = fs::current_path();
    fs::current_path(state);
    std::unique_ptr<OpenPair> const other = quietPair();
    other->setSyncCopyHandler(new StandInHandler(inside.wstring(), outside.wstring()));
    other->setSourceFolder(inside.wstring());
    other->setDestFolder(outside.wstring());
    savePlain("a", "text");
    savePlain("b", "text");
    for (char const* const ofTheFirstPair : {"Daxel_sync_state_disks.txt", "Daxel_sync_state_lock"})
        fs::remove(state / ofTheFirstPair);
    other->initState();
    other->syncCycle();
    fs::remove(inside / "b");
    ++now;
    other->syncCycle();
    EXPECT_EQ(encryptedTree(), (Tree{{"a", "text"}}));
    EXPECT_TRUE(fs::is_empty(state));
    fs::current_path(current);
}

// After a crash the user copies yesterday's backup to where the folder was.
TEST_F(State, OfTheFolderBeforeABackupWasRestoredDeletesNothing)
{
    savePlain("old", "text");
    savePlain("changed", "first");
    cycle();
    fs::path const backup = top / "backup";
    fs::copy(inside, backup, fs::copy_options::recursive);
    for (char const* const name : {"old", "changed"})
        setTime(backup / name, now - 1);
    savePlain("new", "text");
    savePlain("changed", "second");
    cycle();
    Tree const before = plainTree();
    fs::rename(inside, top / "crashed");
    fs::rename(backup, inside);
    expectComparison(before);
}

// A cloud client that is linked anew brings back what its server has, and may have sent nothing for weeks.
TEST_F(State, OfAnEncryptedFolderThatIsFetchedAnewDeletesNothing)
{
    savePlain("sent", "text");
    savePlain("not sent", "text");
    cycle();
    Tree const before = plainTree();
    std::string const sent = readFile(outside / "sent.daxel");
    fs::remove_all(outside);
    fs::create_directory(outside); // on many disks with the old one's number
    writeFile(outside / "sent.daxel", sent);
    setTime(outside / "sent.daxel", now - 1);
    expectComparison(before);
}

// Even when the host forgets to.
TEST_F(State, IsReadForEachFolderThatIsSet)
{
    savePlain("a", "text");
    cycle();
    fs::remove(inside / "a");
    std::unique_ptr<OpenPair> const other = quietPair();
    other->setSyncCopyHandler(new StandInHandler(inside.wstring(), outside.wstring()));
    other->setStatePath(state.wstring());
    other->setSourceFolder(inside.wstring());
    other->setDestFolder(outside.wstring());
    other->syncCycle();
    EXPECT_TRUE(other->isOk());
    EXPECT_EQ(container("a"), std::nullopt);
    other->setDestFolder(inside.wstring());
    savePlain("a", "text");
    other->syncCycle();
    EXPECT_FALSE(other->isOk());
    EXPECT_EQ(plainTree(), (Tree{{"a", "text"}}));
}

TEST_F(State, IsWrittenDuringALongCycle)
{
    for (char const* const name : {"a", "b", "c"})
        savePlain(name, "text");
    handler->duringCopy = [this](boost::filesystem::path const& source) {
        now += 100;
        if (source.filename() == "c")
            throw 1; // the end of the run
        return true;
    };
    EXPECT_ANY_THROW(cycle());
    fs::remove(inside / "a");
    start();
    cycle();
    EXPECT_EQ(plainTree(), (Tree{{"b", "text"}, {"c", "text"}}));
    EXPECT_EQ(encryptedTree(), plainTree());
}

// Both trees are there already, as when a second device is set up; or the state folder was removed.
TEST_F(State, IsRebuiltFromEqualTimes)
{
    savePlain("same", "text");
    saveContainer("same", "text");
    savePlain("differs", "older");
    ++now;
    saveContainer("differs", "newer");
    savePlain("a container.daxel", "strayed into the plain folder");
    savePlain("only here", "text");
    mkfifo((inside / "pipe").c_str(), 0600);
    start();
    EXPECT_EQ(parts().source.states.size(), 1u);
    cycle();
    Tree expected = {{"same", "text"}, {"differs", "newer"}, {"only here", "text"}};
    EXPECT_EQ(encryptedTree(), expected);
    EXPECT_TRUE(fs::exists(inside / "a container.daxel"));
}

// Twice within a second, and the run ended between the two saves.
TEST_F(State, DoesntTakeTwoSavesOfOneSecondForOne)
{
    savePlain("a", "second save");
    saveContainer("a", "first save");
    timespec const fractions[2][2] = {{{now, 100}, {now, 100}}, {{now, 200}, {now, 200}}};
    utimensat(AT_FDCWD, (outside / "a.daxel").c_str(), fractions[0], 0);
    utimensat(AT_FDCWD, (inside / "a").c_str(), fractions[1], 0);
    savePlain("b", "edited by a program that keeps dates");
    saveContainer("b", "as it was");
    start();
    cycle();
    EXPECT_EQ(encryptedTree().size(), 4u);
}

TEST_F(State, StaysWholeWhenItCantBeWritten)
{
    savePlain("a", "text");
    cycle();
    std::string const before = readFile(parts().stateFiles.list(false).native());
    savePlain("b", "text");
    fs::create_directory(state / "Daxel_sync_state_1.txt.new"); // no new file can be made there
    EXPECT_ANY_THROW(cycle());
    EXPECT_TRUE(parts().dirty);
    EXPECT_EQ(parts().phase, 7);
    EXPECT_EQ(readFile(parts().stateFiles.list(false).native()), before);
    fs::remove(state / "Daxel_sync_state_1.txt.new");
    pair->writeState();
    EXPECT_NE(readFile(parts().stateFiles.list(false).native()), before);
}

// Its folder lies on a disk that is plugged in later, and in the meantime that of the plain files is unplugged.
TEST_F(State, IsKeptInMemoryUntilItCanBeWritten)
{
    savePlain("a", "text");
    saveContainer("a", "text");
    savePlain("b", "text");
    fs::remove_all(state);
    start();
    EXPECT_TRUE(pair->isOk());
    EXPECT_EQ(messages().count(L"STL exception, check logs"), 1u);
    EXPECT_ANY_THROW(cycle());
    fs::remove(inside / "a");
    EXPECT_ANY_THROW(cycle());
    EXPECT_EQ(encryptedTree(), (Tree{{"b", "text"}}));

    fs::rename(inside, top / "unplugged");
    fs::create_directory(inside);
    cycle();
    EXPECT_FALSE(pair->isOk());
    EXPECT_EQ(encryptedTree(), (Tree{{"b", "text"}}));
    fs::remove(inside);
    fs::rename(top / "unplugged", inside);

    start();
    fs::create_directory(state);
    cycle();
    fs::remove(inside / "b");
    start();
    cycle();
    EXPECT_TRUE(encryptedTree().empty());
}

// The older file has taken the name after the container was made, and its text lies nowhere else.
TEST_F(State, ThatCouldNeverBeWrittenCostsNoText)
{
    fs::remove_all(state);
    savePlain("old", "old text");
    start();
    now += 5;
    savePlain("a", "new text");
    EXPECT_ANY_THROW(cycle());
    fs::rename(inside / "old", inside / "a");
    fs::remove(outside / "old.daxel");

    start();
    fs::create_directory(state);
    for (int i = 0; i < 3; ++i)
        cycle();
    EXPECT_EQ(plain("a"), "old text");
    EXPECT_EQ(container("a"), "new text");
    EXPECT_EQ(plainTree().size(), 2u);
    EXPECT_EQ(encryptedTree().size(), 2u);
}

// An older file has taken the name of a newer one after the engine had copied that, and its text lies nowhere else.
TEST_F(State, ThatCouldNotBeWrittenForAWhileCostsNoText)
{
    savePlain("known", "text");
    cycle();
    fs::rename(state, top / "elsewhere");
    now += 5;
    savePlain("new", "new text");
    savePlain("known", "new text");
    EXPECT_ANY_THROW(cycle());
    for (char const* const name : {"new", "known"}) {
        savePlain(name, "old text");
        setTime(inside / name, now - 1000);
    }
    fs::rename(top / "elsewhere", state);

    start();
    for (int i = 0; i < 3; ++i)
        cycle();
    for (char const* const name : {"new", "known"}) {
        EXPECT_EQ(plain(name), "old text");
        EXPECT_EQ(container(name), "new text");
    }
    EXPECT_EQ(plainTree().size(), 4u);
    EXPECT_EQ(encryptedTree().size(), 4u);
}

// The folders were elsewhere when their containers were deleted, and the end came before these were made anew.
TEST_F(State, ThatCouldNotBeWrittenForAWhileDeletesNothingFromMovedFolders)
{
    savePlain("renamed/a", "text");
    savePlain("back/in/a", "text");
    cycle();
    fs::rename(state, top / "elsewhere");
    fs::create_directory(top / "away");
    for (char const* const name : {"renamed", "back"})
        fs::rename(inside / name, top / "away" / name);
    EXPECT_ANY_THROW(cycle());
    EXPECT_TRUE(encryptedTree().empty());
    fs::rename(top / "away" / "renamed", inside / "new name");
    fs::rename(top / "away" / "back", inside / "back");
    saveContainer("renamed/b", "text");
    fs::rename(top / "elsewhere", state);

    start();
    for (int i = 0; i < 3; ++i)
        cycle();
    EXPECT_EQ(plain("new name/a"), "text");
    EXPECT_EQ(plain("back/in/a"), "text");
    EXPECT_EQ(encryptedTree(), plainTree());
}

// The disk with the containers isn't there yet when the system starts, but its empty mount point is.
TEST_F(State, ThatCouldNotBeWrittenForAWhileStillTellsAMissingDisk)
{
    savePlain("a", "text");
    savePlain("back", "text");
    cycle();
    deleteAndTakeBackWithoutState("back");
    savePlain("a", "new text");
    fs::rename(outside, top / "unplugged");
    fs::create_directory(outside);

    start();
    cycle();
    EXPECT_FALSE(pair->isOk());
    EXPECT_TRUE(encryptedTree().empty());
    start();
    fs::remove_all(outside);
    fs::rename(top / "unplugged", outside);
    cycle();
    cycle();
    EXPECT_EQ(encryptedTree(), (Tree{{"a", "new text"}, {"back", "text"}}));
    EXPECT_EQ(encryptedTree(), plainTree());
}

// The disk with the plain files comes after the start, and only it knows that there are steps which nobody has noted.
TEST_F(State, ThatCouldNotBeWrittenForAWhileWaitsForTheDiskThatKnows)
{
    savePlain("back", "text");
    savePlain("a", "text");
    cycle();
    deleteAndTakeBackWithoutState("back");
    fs::rename(inside, top / "unplugged");
    fs::create_directory(inside);

    start();
    fs::remove(inside);
    fs::rename(top / "unplugged", inside);
    cycle();
    EXPECT_EQ(plainTree(), (Tree{{"a", "text"}, {"back", "text"}}));
    EXPECT_EQ(encryptedTree(), plainTree());
}

// Some programs give a file that they have changed its old date back.
TEST_F(State, ThatCouldNotBeWrittenForAWhileStillTellsChangedFiles)
{
    std::string const beginning(Md5Helper::MaxHashReadSize() + 1, 'x');
    timespec const times[] = {{now, 5}, {now, 5}};
    auto const saveLarge = [&](std::string const& end) {
        savePlain("large", beginning + end);
        ::utimensat(AT_FDCWD, (inside / "large").c_str(), times, 0);
    };
    saveLarge("old");
    cycle();
    cycle();
    fs::rename(state, top / "elsewhere");
    savePlain("a", "text");
    EXPECT_ANY_THROW(cycle());
    fs::rename(top / "elsewhere", state);
    saveLarge("new");

    start();
    cycle();
    EXPECT_TRUE(container("large") == beginning + "new");
}

// Between the two runs another one could write nowhere, and has deleted a file on both sides.
TEST_F(State, OfTheLastRunButOneDeletesNothingThatIsBack)
{
    std::time_t const saved = now;
    savePlain("back", "text");
    savePlain("deleted", "text");
    cycle();
    fs::rename(state, top / "unplugged");
    start();
    fs::remove(inside / "back");
    EXPECT_ANY_THROW(cycle());
    EXPECT_EQ(container("back"), std::nullopt);
    fs::rename(top / "unplugged", state);

    savePlain("back", "text");
    setTime(inside / "back", saved);
    fs::remove(inside / "deleted");
    start();
    cycle();
    EXPECT_EQ(plainTree(), (Tree{{"back", "text"}}));
    EXPECT_EQ(encryptedTree(), plainTree());
    EXPECT_FALSE(fs::exists(inside / ".rid"));
}

constexpr struct {
    char const* what;
    char const *source, *dest, *temp = nullptr; // below the test's folder; null: never set
} folderCases[] = {
    {"no source", nullptr, "out"},
    {"no destination", "in", nullptr},
    {"one in the other", "in", "in/encrypted"},
    {"one in the other through a link", "link", "in/encrypted"},
    {"twice the same", "out", "out"},
    {"plain copies in the encrypted one", "in", "out", "out/temp"},
};

TEST_F(State, NeedsTwoSeparateFolders)
{
    savePlain("encrypted/a", "text");
    fs::create_directory_symlink(inside, top / "link");
    for (auto const& row : folderCases) {
        std::unique_ptr<OpenPair> const other = quietPair();
        other->setSyncCopyHandler(new StandInHandler(inside.wstring(), outside.wstring()));
        other->setStatePath(state.wstring());
        if (row.source)
            other->setSourceFolder((top / row.source).wstring());
        if (row.dest)
            other->setDestFolder((top / row.dest).wstring());
        if (row.temp)
            other->setTempFolder((top / row.temp).wstring());
        other->initState();
        EXPECT_FALSE(other->isOk()) << row.what;
        EXPECT_EQ(other->parts().notifications.size(), 1u) << row.what;
        other->scanSrcChanges();
        other->scanDestChanges();
        other->syncChanges();
        EXPECT_EQ(plainTree(), (Tree{{"encrypted/", ""}, {"encrypted/a", "text"}})) << row.what;
        EXPECT_TRUE(encryptedTree().empty()) << row.what;
    }
}

constexpr struct {
    long age, quiet;
    int phase, pause;
} pauseCases[] = {
    {100, 100, 7, 10},  {299, 299, 7, 10},  {300, 300, 7, 25},  {1000, 601, 7, 50}, {1000, 600, 7, 35},
    {1000, 301, 7, 35}, {1000, 121, 7, 25}, {1000, 120, 7, 10}, {1000, 601, 6, 0},
};

TEST_F(State, AdvisesLongerPausesTheLongerNothingWasWritten)
{
    for (auto const& row : pauseCases) {
        boost::posix_time::ptime const present = localTime();
        parts().startTime = present - boost::posix_time::seconds(row.age);
        parts().lastStateWrite = present - boost::posix_time::seconds(row.quiet);
        parts().phase = row.phase;
        int pause = -1;
        pair->defaultSleep(pause);
        EXPECT_EQ(pause, row.pause) << row.age << ' ' << row.quiet;
    }
}

TEST_F(State, NotificationsAreJson)
{
    EXPECT_EQ(pair->getNotificationsJSON(), L"{\"notifications\":[]}");
    pair->putNotification(L"SYNC", L"Deleted \"a\\b\"\n\u00e4");
    pair->putNotification(L"ERROR", L"x");
    EXPECT_EQ(pair->getNotificationsJSON(),
              L"{\"notifications\":[{\"type\":\"SYNC\",\"message\":\"Deleted \\\"a\\\\b\\\"\\u000a\u00e4\"},"
              L"{\"type\":\"ERROR\",\"message\":\"x\"}]}");
}

} // namespace
} // namespace Daxel
