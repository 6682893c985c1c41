// What the random runs have found.

#include "killed_process.h"
#include "synced_folders.h"

#include <boost/system/system_error.hpp>

#include <gmock/gmock.h>

#include <algorithm>
#include <fcntl.h>
#include <fstream>
#include <sys/stat.h>

namespace Daxel {
namespace {

namespace fs = std::filesystem;

class RareMoments : public SyncedFolders {
protected:
    // Thrown where the engine's process ends.
    struct Killed {};

    // A cycle in which the engine's process ends right after the first copy.
    void endAfterCopy()
    {
        handler->afterCopy = [] { throw Killed(); };
        EXPECT_THROW(cycle(), Killed);
    }
    // One whose plain tree was scanned by hand.
    void endScannedCycle()
    {
        resolveRename(parts(), parts().source, parts().dest);
        pair->scanDestChanges();
        pair->syncChanges();
        pair->syncEnd();
    }
    void expectAgreement(std::map<std::string, std::string> const& tree)
    {
        EXPECT_EQ(plainTree(), tree);
        EXPECT_EQ(encryptedTree(), tree);
    }
    // Under whatever names.
    void expectTexts(std::set<std::string> const& expected)
    {
        for (auto const& tree : {plainTree(), encryptedTree()}) {
            std::set<std::string> texts;
            for (auto const& [name, text] : tree)
                texts.insert(text);
            EXPECT_EQ(texts, expected);
        }
    }
};

TEST_F(RareMoments, ASaveBetweenTwoAttemptsToCopy)
{
    savePlain("a", "first");
    int attempts = 0;
    handler->duringCopy = [&](boost::filesystem::path const&) {
        if (++attempts > 1)
            return true;
        ++now;
        savePlain("a", "second");
        ++now;
        throw boost::system::system_error(make_error_code(boost::system::errc::io_error));
    };
    cycle();
    cycle();
    EXPECT_EQ(attempts, 2);
    expectAgreement({{"a", "second"}});
}

// The folder got its counterpart only because a file had moved into it.
TEST_F(RareMoments, AFolderThatVanishesBeforeItWasSeen)
{
    savePlain("letter", "text");
    cycle();
    fs::create_directory(inside / "b");
    fs::rename(inside / "letter", inside / "b/letter");
    ++now;
    pair->scanSrcChanges();
    fs::remove_all(inside / "b");
    pair->scanDestChanges();
    pair->syncChanges();
    pair->syncEnd();
    savePlain("b", "a file now");
    cycle();
    cycle();
    expectAgreement({{"b", "a file now"}});
}

// Saved in the very second of its copy, the plain file is due for another look.
TEST_F(RareMoments, AFolderTakesTheNameOfAJustCopiedContainer)
{
    savePlain("b", "text");
    --now;
    cycle();
    fs::remove(outside / "b.daxel");
    saveContainer("b/c", "from another device");
    cycle();
    cycle();
    expectAgreement({{"b/", ""}, {"b/c", "from another device"}});
}

TEST_F(RareMoments, AFileTakesTheNameOfAFolderWithAJustCopiedFile)
{
    saveContainer("a/b", "text");
    --now;
    cycle();
    fs::remove_all(inside / "a");
    savePlain("a", "a file now");
    cycle();
    cycle();
    expectAgreement({{"a", "a file now"}});
}

TEST_F(RareMoments, AnOldNameIsUsedAgainAfterTheEngineWasKilled)
{
    savePlain("a", "text");
    cycle();
    fs::rename(inside / "a", inside / "b");
    ++now;
    pair->scanSrcChanges();
    start();
    fs::remove(inside / "b");
    ++now;
    pair->scanSrcChanges();
    pair->scanDestChanges();
    resolveSync(parts(), parts().source, parts().dest);
    saveContainer("a", "from another device");
    start();
    cycle();
    cycle();
    expectAgreement({{"a", "from another device"}});
}

TEST_F(RareMoments, ASaveInTheSecondOfItsCopy)
{
    int copies = 0;
    handler->duringCopy = [&](boost::filesystem::path const&) { return ++copies > 0; };
    savePlain("a", "first");
    --now;
    cycle();
    cycle();
    EXPECT_EQ(copies, 1);

    savePlain("a", "second");
    --now;
    cycle();
    savePlain("a", "third");
    cycle();
    EXPECT_EQ(container("a"), "third");
}

// Another device's clock is wrong, and beside its date everything that is saved today looks old.
TEST_F(RareMoments, ASaveOverAFileFromTheFuture)
{
    saveContainer("a", "first");
    setTime(outside / "a.daxel", now + 1000);
    cycle();
    savePlain("a", "second");
    cycle();
    expectAgreement({{"a", "second"}});
}

// The copy of the second text was the last thing that the engine did, and nobody wrote it down.
TEST_F(RareMoments, ARenamedFileWhoseOldNameHoldsSomethingElse)
{
    saveContainer("a", "first");
    cycle();
    fs::rename(outside / "a.daxel", outside / "b.daxel");
    ++now;
    savePlain("a", "second");
    start();
    cycle();
    cycle();
    EXPECT_EQ(plain("b"), "first");
    EXPECT_EQ(container("b"), "first");
}

// Nobody knows which came first, so the one that can be undone has to win.
TEST_F(RareMoments, ADeletionAndASaveBeforeTheStart)
{
    savePlain("a", "text");
    saveContainer("b", "text");
    cycle();
    fs::remove(inside / "a");
    fs::remove(outside / "b.daxel");
    ++now;
    saveContainer("a", "from another device");
    savePlain("b", "from the user");
    ++now;
    start();
    cycle();
    cycle();
    expectAgreement({{"a", "from another device"}, {"b", "from the user"}});
}

// Missed anew by the next one, the file would seem to have been deleted after the save.
TEST_F(RareMoments, ACycleThatWasEndedAfterItHadMissedAFile)
{
    savePlain("a", "text");
    cycle();
    fs::remove(inside / "a");
    ++now;
    pair->scanSrcChanges();
    pair->syncEnd();
    ++now;
    saveContainer("a", "from another device");
    cycle();
    cycle();
    expectAgreement({{"a", "from another device"}});
}

TEST_F(RareMoments, AFolderTakesTheNameOfARenamedFile)
{
    savePlain("a", "first");
    savePlain("b", "second");
    cycle();
    fs::rename(inside / "b", inside / "c");
    fs::create_directory(inside / "b");
    fs::rename(inside / "a", inside / "b/a");
    ++now;
    pair->scanSrcChanges();
    fs::rename(inside / "b", inside / "d");
    pair->scanDestChanges();
    pair->syncChanges();
    pair->syncEnd();
    cycle();
    cycle();
    expectAgreement({{"c", "second"}, {"d/", ""}, {"d/a", "first"}});
}

// The engine has looked at the first text and copied the second, which mustn't go by the name of the first.
TEST_F(RareMoments, ASaveRightBeforeAFileIsReadBesideItsOldCopy)
{
    saveContainer("a", "first");
    handler->readsLate = true;
    handler->duringCopy = [&](boost::filesystem::path const&) {
        if (!fs::exists(outside / "b.daxel")) {
            fs::copy_file(outside / "a.daxel", outside / "b.daxel");
            setTime(outside / "b.daxel", now - 1);
            ++now;
            saveContainer("a", "second");
        }
        return true;
    };
    cycle();
    fs::rename(outside / "a.daxel", outside / "c.daxel");
    cycle();
    cycle();
    expectAgreement({{"b", "first"}, {"c", "second"}});
}

TEST_F(RareMoments, ASaveUnderTheOldNameOfAFileThatReplacedAnother)
{
    savePlain("a", "first");
    savePlain("b", "second");
    cycle();
    fs::rename(outside / "a.daxel", outside / "b.daxel");
    setTime(outside / "b.daxel", ++now);
    savePlain("a", "from the user");
    cycle();
    cycle();
    expectAgreement({{"a", "from the user"}, {"b", "first"}});
}

TEST_F(RareMoments, ARenamedFolderTakesTheNameOfADeletedFile)
{
    savePlain("a", "text");
    savePlain("b/c", "another");
    cycle();
    fs::remove(inside / "a");
    fs::rename(inside / "b", inside / "a");
    cycle();
    cycle();
    expectAgreement({{"a/", ""}, {"a/c", "another"}});
}

TEST_F(RareMoments, ARenamedFolderTakesTheNameOfAFileThatWasSavedAndDeleted)
{
    savePlain("a", "text");
    savePlain("b/c", "another");
    cycle();
    ++now;
    savePlain("a", "saved once more");
    scanForUpdates(parts(), parts().source, 500);
    fs::remove(inside / "a");
    fs::rename(inside / "b", inside / "a");
    scanForUpdates(parts(), parts().source, 500);
    scanForDeletes(parts(), parts().source, 500);
    endScannedCycle();
    for (int i = 0; i < 3; ++i)
        cycle();
    EXPECT_EQ(plainTree(), encryptedTree());
    EXPECT_EQ(plain("a/c"), "another");
}

// By the time of the second renaming the scan has been there.
TEST_F(RareMoments, ASaveInAFolderThatIsRenamedTwice)
{
    savePlain("a/b", "text");
    cycle();
    fs::rename(inside / "a", inside / "c");
    ++now;
    saveContainer("a/b", "from another device");
    ++now;
    scanForUpdates(parts(), parts().source, 500);
    scanForDeletes(parts(), parts().source, 500);
    fs::rename(inside / "c", inside / "d");
    endScannedCycle();
    cycle();
    cycle();
    expectAgreement({{"a/", ""}, {"a/b", "from another device"}, {"d/", ""}, {"d/b", "text"}});
}

// Beside that save it would look old, and be gone under both of its names.
TEST_F(RareMoments, AnOldFileIsMovedOverOneThatWasSavedElsewhere)
{
    savePlain("draft", "old but good");
    ++now;
    savePlain("letter", "new");
    cycle();
    savePlain("letter", "newer");
    ++now;
    fs::rename(outside / "draft.daxel", outside / "letter.daxel");
    cycle();
    cycle();
    expectTexts({"newer", "old but good"});
}

// They are newer than what the engine knows there, but the saves are newer still.
TEST_F(RareMoments, FilesAreMovedOverOlderOnesThatWereSavedElsewhere)
{
    savePlain("letter 1", "old");
    savePlain("letter 2", "old");
    ++now;
    savePlain("draft 1", "good");
    savePlain("draft 2", "good, too");
    cycle();
    savePlain("letter 1", "newer");
    savePlain("letter 2", "newer, too");
    ++now;
    for (std::string const number : {"1", "2"})
        fs::rename(outside / ("draft " + number + ".daxel"), outside / ("letter " + number + ".daxel"));
    saveContainer("draft 2", "the next one");
    cycle();
    cycle();
    expectTexts({"newer", "newer, too", "good", "good, too", "the next one"});
}

// It brings its own, older time along.
TEST_F(RareMoments, AnOldFileIsMovedOverANewerOne)
{
    savePlain("draft", "old but good");
    saveContainer("draft 2", "old as well");
    now += 10;
    savePlain("letter", "new");
    saveContainer("letter 2", "new");
    cycle();
    fs::rename(inside / "draft", inside / "letter");
    fs::rename(outside / "draft 2.daxel", outside / "letter 2.daxel");
    cycle();
    expectAgreement({{"letter", "old but good"}, {"letter 2", "old as well"}});
}

TEST_F(RareMoments, FilesAreMovedToNamesThatWereJustMissed)
{
    savePlain("draft 1", "old but good");
    savePlain("draft 2", "to be saved once more");
    ++now;
    for (char const* const letter : {"letter 1", "letter 2", "letter 3"})
        savePlain(letter, "new");
    ++now;
    savePlain("draft 3", "good, too");
    cycle();
    ++now;
    saveContainer("letter 1", "newer");
    saveContainer("letter 2", "newer, too");
    for (char const* const letter : {"letter 1", "letter 2", "letter 3"})
        fs::remove(inside / letter);
    ++now;
    savePlain("draft 2", "just saved");
    scanForUpdates(parts(), parts().source, 500);
    scanForDeletes(parts(), parts().source, 500);
    for (std::string const number : {"1", "2", "3"})
        fs::rename(inside / ("draft " + number), inside / ("letter " + number));
    scanForUpdates(parts(), parts().source, 500);
    scanForDeletes(parts(), parts().source, 500);
    endScannedCycle();
    ++now;
    saveContainer("letter 3", "newest");
    cycle();
    cycle();
    expectTexts({"newer", "newer, too", "newest", "old but good", "just saved", "good, too"});
}

// Its time is older than the save that it meets under the new name, and by then nobody knows the text any more.
TEST_F(RareMoments, AMovedFileThatCouldNotBeCarriedOverAtOnce)
{
    savePlain("draft 2", "good, too");
    ++now;
    savePlain("letter 2", "new");
    cycle();
    savePlain("draft 1", "old but good");
    fs::rename(inside / "draft 2", inside / "letter 2");
    ++now;
    saveContainer("letter 2", "newer, too");
    handler->duringCopy = [&](boost::filesystem::path const&) {
        if (fs::exists(inside / "draft 1")) {
            fs::rename(inside / "draft 1", inside / "letter 1");
            saveContainer("letter 1", "newer");
        }
        return false;
    };
    cycle();
    handler->duringCopy = {};
    cycle();
    cycle();
    expectTexts({"old but good", "newer", "good, too", "newer, too"});
}

// The clock of the laptop that it comes from is minutes ahead, and beside its date any save looks old.
TEST_F(RareMoments, ASaveRightAfterTheCopyOfATextFromTheFuture)
{
    saveContainer("a", "from another device");
    setTime(outside / "a.daxel", now + 300);
    handler->afterCopy = [&] {
        if (plain("a") == "from another device")
            savePlain("a", "from the user");
    };
    cycle();
    cycle();
    expectAgreement({{"a", "from the user"}});
}

// Cloud clients keep whole seconds, and there is no state yet that would know either text.
TEST_F(RareMoments, TwoTextsOfOneSecondBeforeTheFirstCycle)
{
    savePlain("a", "from the user");
    timespec const times[] = {{now, 500}, {now, 500}};
    utimensat(AT_FDCWD, (inside / "a").c_str(), times, 0);
    saveContainer("a", "from another device");
    start();
    cycle();
    cycle();
    expectTexts({"from the user", "from another device"});
}

// The other device's clock is ahead, so the save looks older than the text in whose place it was made.
TEST_F(RareMoments, ASaveOverACopyThatNobodyHasWrittenDown)
{
    savePlain("b", "text");
    cycle();
    for (std::string const name : {"a", "b"})
        saveContainer(name, "from another device");
    for (std::string const name : {"a", "b"})
        setTime(outside / (name + ".daxel"), now + 300);
    int copies = 0;
    handler->afterCopy = [&] {
        if (++copies == 2)
            throw Killed();
    };
    EXPECT_THROW(cycle(), Killed);
    savePlain("a", "from the user");
    savePlain("b", "from the user, too");
    start();
    cycle();
    cycle();
    expectTexts({"from another device", "from the user", "from the user, too"});
}

// Nobody else has had a hand in it, so there is nothing to keep beside it.
TEST_F(RareMoments, ASaveOfAFileWhoseCopyNobodyHasWrittenDown)
{
    savePlain("a", "text");
    cycle();
    ++now;
    savePlain("a", "newer");
    endAfterCopy();
    ++now;
    savePlain("a", "newest");
    start();
    cycle();
    expectAgreement({{"a", "newest"}});
}

// The cloud client has put another device's container in place of that copy.
TEST_F(RareMoments, AContainerInPlaceOfOneThatNobodyHasWrittenDown)
{
    savePlain("b", "text");
    cycle();
    ++now;
    saveContainer("a", "from another device");
    fs::rename(outside / "a.daxel", outside / "a.part");
    savePlain("a", "from the user");
    setTime(inside / "a", now + 10);
    endAfterCopy();
    fs::rename(outside / "a.part", outside / "a.daxel");
    start();
    cycle();
    cycle();
    expectTexts({"text", "from another device", "from the user"});
}

// The engine has looked at the first text, and copied the second.
TEST_F(RareMoments, AContainerIsReplacedRightBeforeItIsRead)
{
    saveContainer("a", "first");
    handler->readsLate = true;
    handler->duringCopy = [&](boost::filesystem::path const&) {
        saveContainer("a", "second");
        setTime(outside / "a.daxel", now + 300);
        return true;
    };
    cycle();
    handler->duringCopy = {};
    savePlain("a", "from the user");
    cycle();
    expectAgreement({{"a", "from the user"}});
}

// The disk counts whole seconds, so in that of its copy the file can't be told from others by its date.
TEST_F(RareMoments, AFileOfTheSecondBeforeTakesThePlaceOfOneThatWasJustCopied)
{
    savePlain("draft", "the draft");
    ++now;
    savePlain("letter", "the old letter");
    pair->syncCycle();
    setTime(inside / "draft", now - 1);
    fs::rename(inside / "draft", inside / "letter");
    cycle();
    cycle();
    expectAgreement({{"letter", "the draft"}});
}

// Known for what it is, it doesn't come back under the old name.
TEST_F(RareMoments, AContainerIsDatedAnewBesideASaveRightAfterItsCopy)
{
    savePlain("a", "first");
    handler->afterCopy = [this] {
        ++now;
        savePlain("a", "second");
        setTime(outside / "a.daxel", now);
    };
    cycle();
    handler->afterCopy = {};
    fs::rename(inside / "a", inside / "b");
    cycle();
    cycle();
    expectAgreement({{"b", "second"}});
}

// Cloud clients keep whole seconds, so the two can't be told from each other by their dates.
TEST_F(RareMoments, AFileOfTheSameSecondTakesThePlaceOfAFreshCopy)
{
    savePlain("b", "from the user");
    saveContainer("a", "from another device");
    handler->afterCopy = [this] {
        if (plain("a") == "from another device")
            fs::rename(inside / "b", inside / "a");
    };
    cycle();
    handler->afterCopy = {};
    cycle();
    cycle();
    EXPECT_EQ(plain("a"), "from the user");
    EXPECT_EQ(container("a"), "from the user");
}

// He has seen the text and put it elsewhere, so the new file isn't older than it.
TEST_F(RareMoments, ANewFileWhereACopyWasMovedAwayBeforeTheEnd)
{
    savePlain("other", "text");
    cycle();
    saveContainer("a", "from another device");
    setTime(outside / "a.daxel", now + 300);
    handler->afterCopy = [&] {
        fs::rename(inside / "a", inside / "b");
        throw Killed();
    };
    EXPECT_THROW(cycle(), Killed);
    start();
    savePlain("a", "from the user");
    cycle();
    cycle();
    expectTexts({"text", "from another device", "from the user"});
}

// Taken for another text, it would stand against the user's next save.
TEST_F(RareMoments, AContainerIsDatedAnewWhileItIsCopied)
{
    saveContainer("a", "from another device");
    handler->duringCopy = [&](boost::filesystem::path const& source) {
        setTime(source.native(), now + 300);
        return true;
    };
    cycle();
    handler->duringCopy = {};
    savePlain("a", "from the user");
    cycle();
    expectAgreement({{"a", "from the user"}});
}

// Its date is a whole second, which many files share.
TEST_F(RareMoments, AContainerIsDeletedRightAfterItsCopy)
{
    saveContainer("a", "from another device");
    handler->afterCopy = [this] { fs::remove(outside / "a.daxel"); };
    cycle();
    handler->afterCopy = {};
    cycle();
    cycle();
    expectAgreement({});
}

// No list knows the file by either name, and the other device's clock is ahead.
TEST_F(RareMoments, ACopyThatNobodyHasWrittenDownIsRenamedAndSavedOver)
{
    savePlain("other", "text");
    cycle();
    saveContainer("a", "from another device");
    setTime(outside / "a.daxel", now + 300);
    endAfterCopy();
    start();
    fs::rename(inside / "a", inside / "b");
    savePlain("c", "new");
    endAfterCopy();
    ASSERT_TRUE(fs::exists(outside / "b.daxel"));
    savePlain("b", "from the user");
    start();
    cycle();
    cycle();
    expectTexts({"text", "new", "from another device", "from the user"});
}

// The engine knows what it has copied, whatever the container holds by now.
TEST_F(RareMoments, AContainerIsReplacedRightAfterItsCopyAndDeleted)
{
    saveContainer("a", "first");
    handler->afterCopy = [this] { saveContainer("a", "second"); };
    cycle();
    handler->afterCopy = {};
    fs::remove(outside / "a.daxel");
    cycle();
    cycle();
    expectAgreement({});
}

// The lists know that text under that name, so it looks as if only the container had changed.
TEST_F(RareMoments, AnOldTextTakesThePlaceOfACopiedOneThatNobodyHasWrittenDown)
{
    savePlain("a", "first");
    savePlain("b", "first");
    cycle();
    ++now;
    savePlain("a", "second");
    handler->duringCopy = [this](boost::filesystem::path const&) {
        savePlain("a", "third");
        return true;
    };
    handler->readsLate = true;
    endAfterCopy();
    fs::rename(inside / "b", inside / "a");
    start();
    cycle();
    cycle();
    expectTexts({"first", "third"});
}

// Nobody knows whether the copy ever came to its place, so the deletion isn't certain. Then another device's clock
// mustn't decide.
TEST_F(RareMoments, AFileIsMadeAnewWhereACopyVanishedBeforeTheEnd)
{
    savePlain("other", "text");
    cycle();
    saveContainer("a", "from another device");
    setTime(outside / "a.daxel", now + 300);
    endAfterCopy();
    fs::remove(inside / "a");
    start();
    pair->scanSrcChanges();
    savePlain("a", "from the user");
    pair->scanDestChanges();
    pair->syncChanges();
    pair->syncEnd();
    cycle();
    cycle();
    expectTexts({"text", "from another device", "from the user"});
}

// What the disk said was written down, and the lists no more.
TEST_F(RareMoments, AnotherTextWhenTheEndComesBetweenTwoNotes)
{
    for (int const age : {0, 1}) {
        savePlain("a", "first");
        cycle();
        std::time_t const time = ItemVersion::at((inside / "a").native()).time.tv_sec;
        writeFile(state / "Daxel_sync_state_seen.txt", "whole\n");
        saveContainer("a", "second");
        setTime(outside / "a.daxel", time - age);
        start();
        cycle();
        expectAgreement({{"a", "second"}});
    }
}

// The container holds the text between, under the date of the old one.
TEST_F(RareMoments, AFileIsSavedDuringItsCopyAndGetsItsOldTextBack)
{
    for (std::string const name : {"whole seconds", "fractions", "old date"}) {
        timespec const oldDate{now - 1, 500};
        auto const saveFirst = [&] {
            savePlain(name, "first, " + name);
            timespec const time = name == "old date" ? oldDate : timespec{now - 1, name == "fractions" ? 500 : 0};
            timespec const times[] = {time, time};
            utimensat(AT_FDCWD, (inside / name).c_str(), times, 0);
        };
        saveFirst();
        handler->readsLate = true;
        handler->duringCopy = [&](boost::filesystem::path const&) {
            savePlain(name, "second, " + name);
            return true;
        };
        handler->afterCopy = saveFirst;
        cycle();
        handler->duringCopy = {};
        handler->afterCopy = {};
        cycle();
        cycle();
        EXPECT_EQ(plain(name), "first, " + name);
    }
    expectTexts({"first, whole seconds", "first, fractions", "first, old date"});
}

// The plain file of that name is another version, which nobody has replaced.
TEST_F(RareMoments, AContainerMakesRoomAfterAConflict)
{
    for (std::string const name : {"renamed", "a folder now"}) {
        savePlain(name, "from the user, " + name);
        saveContainer(name, "from another device");
    }
    cycle();
    fs::rename(outside / "renamed.daxel", outside / "b.daxel");
    fs::create_directory(outside / "a folder now");
    pair->scanSrcChanges();
    pair->scanDestChanges();
    fs::remove(outside / "a folder now.daxel");
    pair->syncChanges();
    pair->syncEnd();
    ++now;
    saveContainer("b", "newer");
    cycle();
    cycle();
    for (auto const& tree : {plainTree(), encryptedTree()})
        for (std::string const name : {"renamed", "a folder now"})
            EXPECT_THAT(tree, testing::Contains(testing::Pair(testing::_, "from the user, " + name)));
}

// The lists know of a copy that was begun, but not of any text.
TEST_F(RareMoments, AFolderTakesTheNameOfAFileThatCouldNotBeCopiedYet)
{
    savePlain("other", "text");
    cycle();
    savePlain("a", "from the user");
    handler->duringCopy = [](boost::filesystem::path const&) -> bool { throw Killed(); };
    EXPECT_THROW(cycle(), Killed);
    saveContainer("a/b", "from another device");
    start();
    handler->duringCopy = [this](boost::filesystem::path const& source) {
        return source.native() != (inside / "a").native();
    };
    cycle();
    handler->duringCopy = {};
    cycle();
    cycle();
    expectTexts({"text", "", "from the user", "from another device"});
}

// Both bear the same date, with the fraction.
TEST_F(RareMoments, ACopyOfTheOldTextTakesThePlaceOfOneThatNobodyHasWrittenDown)
{
    savePlain("other", "text");
    cycle();
    for (std::string const name : {"a", "b"}) {
        savePlain(name, "first");
        timespec const times[] = {{now, 500}, {now, 500}};
        utimensat(AT_FDCWD, (inside / name).c_str(), times, 0);
    }
    handler->readsLate = true;
    handler->duringCopy = [this](boost::filesystem::path const&) {
        savePlain("a", "second");
        return true;
    };
    endAfterCopy();
    fs::rename(inside / "b", inside / "a");
    start();
    cycle();
    cycle();
    expectTexts({"text", "first", "second"});
}

// Nobody knows any more that the file was moved there, with a date of its own.
TEST_F(RareMoments, TheEndComesBeforeBothVersionsAreKept)
{
    savePlain("draft", "old but good");
    cycle();
    now += 10;
    saveContainer("letter", "newer");
    fs::rename(inside / "draft", inside / "letter");
    handler->duringCopy = [](boost::filesystem::path const&) -> bool { throw Killed(); };
    EXPECT_THROW(cycle(), Killed);
    start();
    cycle();
    cycle();
    expectTexts({"old but good", "newer"});
}

// The container isn't somebody else's, whatever its date.
TEST_F(RareMoments, TheOriginalOfACopyThatNobodyHasWrittenDownIsDeletedAndMadeAnew)
{
    savePlain("other", "text");
    cycle();
    savePlain("a", "first");
    setTime(inside / "a", now + 300);
    endAfterCopy();
    fs::remove(inside / "a");
    start();
    savePlain("a", "second");
    cycle();
    expectAgreement({{"other", "text"}, {"a", "second"}});
}

// The lists know that text under that name, but it isn't the file that was deleted or replaced.
TEST_F(RareMoments, AnOldTextComesBackAfterTheEngineWasKilled)
{
    for (char const* const name : {"deleted", "replaced", "copy 1", "copy 2"})
        saveContainer(name, "old");
    cycle();
    ++now;
    fs::remove(outside / "deleted.daxel");
    saveContainer("replaced", "new");
    endAfterCopy();
    // The end came before anybody noted that this was done.
    std::ofstream(state / "Daxel_sync_state_steps.txt", std::ios::app) << (inside / "deleted").native() << '\n';
    fs::rename(inside / "copy 1", inside / "deleted");
    fs::rename(inside / "copy 2", inside / "replaced");
    start();
    cycle();
    cycle();
    EXPECT_EQ(plain("deleted"), "old");
    EXPECT_EQ(container("deleted"), "old");
    EXPECT_EQ(plain("replaced"), "old");
    expectTexts({"old", "new"});
}

TEST_F(RareMoments, ACopyThatNobodyHasWrittenDownIsRenamedToAndFro)
{
    savePlain("other", "text");
    cycle();
    saveContainer("a", "from another device");
    endAfterCopy();
    start();
    fs::rename(inside / "a", inside / "b");
    savePlain("c", "new");
    endAfterCopy();
    ASSERT_TRUE(fs::exists(outside / "b.daxel"));
    fs::rename(inside / "b", inside / "a");
    start();
    cycle();
    cycle();
    EXPECT_EQ(plain("a"), "from another device");
}

// The lists know that text under that name, and miss the container that has moved away from it.
TEST_F(RareMoments, AnOldTextComesBackToANameThatAFolderIsAboutToTake)
{
    bool isKilled = true, hasComeBack = false;
    for (int call = 1; isKilled; ++call) {
        std::string const name = "file " + std::to_string(call);
        savePlain(name, name);
        cycle();
        saveContainer(name + "/b", "from another device");
        KilledProcess::dieAt(call);
        try {
            cycle();
        } catch (std::exception const&) {
        }
        isKilled = KilledProcess::isDead();
        KilledProcess::dieAt(0);
        if (!fs::exists(inside / name)) {
            hasComeBack = true;
            savePlain(name, name);
            start();
            cycle();
            cycle();
            auto const texts = plainTree();
            EXPECT_EQ(std::ranges::count(texts, name, &std::pair<std::string const, std::string>::second), 2) << call;
        }
        start();
    }
    EXPECT_TRUE(hasComeBack);
}

// The lists know an older text under that name, and nobody has seen the user move the new one away.
TEST_F(RareMoments, ANewFileWhereAKnownOneWasCopiedAnewAndMovedAwayBeforeTheEnd)
{
    saveContainer("a", "first");
    cycle();
    ++now;
    saveContainer("a", "second");
    setTime(outside / "a.daxel", now + 300);
    handler->afterCopy = [&] {
        fs::rename(inside / "a", inside / "b");
        throw Killed();
    };
    EXPECT_THROW(cycle(), Killed);
    fs::remove(state / "Daxel_sync_state_seen.txt");
    start();
    savePlain("a", "from the user");
    cycle();
    cycle();
    expectTexts({"second", "from the user"});
}

// No list knows it by its new name, and the other device's clock is ahead.
TEST_F(RareMoments, AFileThatHadToMakeRoomIsSavedOverAfterTheEngineWasKilled)
{
    savePlain("a", "known");
    cycle();
    for (std::string const name : {"a", "b"}) {
        saveContainer(name, "from another device");
        setTime(outside / (name + ".daxel"), now + 300);
        fs::create_directory(outside / name);
    }
    saveContainer("c", "last");
    handler->afterCopy = [this] {
        if (plain("c"))
            throw Killed();
    };
    EXPECT_THROW(cycle(), Killed);
    std::vector<std::string> madeRoom;
    for (auto const& [name, text] : plainTree())
        if (name.ends_with(".daxel_conflict"))
            madeRoom.push_back(name);
    ASSERT_EQ(madeRoom.size(), 2);
    for (std::string const& name : madeRoom)
        savePlain(name, "from the user, " + name);
    start();
    cycle();
    cycle();
    for (auto const& tree : {plainTree(), encryptedTree()})
        for (std::string const& name : madeRoom)
            EXPECT_THAT(tree, testing::Contains(testing::Pair(testing::_, "from the user, " + name)));
}

// The user has seen what he replaces, but the other device's clock is ahead.
TEST_F(RareMoments, AFolderTakesTheNameOfARenamedFileBeforeTheEngineIsKilled)
{
    saveContainer("a", "from another device");
    setTime(outside / "a.daxel", now + 300);
    savePlain("folder/other", "text");
    cycle();
    fs::rename(inside / "a", inside / "b");
    fs::rename(inside / "folder", inside / "a");
    savePlain("c", "new");
    endAfterCopy();
    savePlain("b", "from the user");
    start();
    cycle();
    cycle();
    EXPECT_EQ(plain("b"), "from the user");
    EXPECT_EQ(container("b"), "from the user");
}

// The copy held the second text, so that is what the user has seen. The other device's clock is ahead.
TEST_F(RareMoments, AContainerIsReplacedDuringItsCopyAndTheCopyIsSavedOver)
{
    saveContainer("a", "first");
    handler->readsLate = true;
    handler->duringCopy = [this](boost::filesystem::path const&) {
        saveContainer("a", "second");
        setTime(outside / "a.daxel", now + 300);
        return true;
    };
    handler->afterCopy = [this] { savePlain("a", "from the user"); };
    cycle();
    handler->duringCopy = {};
    handler->afterCopy = {};
    cycle();
    cycle();
    expectTexts({"from the user"});
}

// The end came between the writing of the two.
TEST_F(RareMoments, ASaveOverAFileWhoseCopyOnlyOneListKnows)
{
    savePlain("other", "text");
    cycle();
    savePlain("a", "first");
    setTime(inside / "a", now + 300);
    fs::path const list = state / "Daxel_sync_state_0.txt";
    std::string const before = readFile(list);
    cycle();
    writeFile(list, before);
    writeFile(state / "Daxel_sync_state_steps.txt", "copy " + (outside / "a.daxel").native() + '\n');
    savePlain("a", "from the user");
    start();
    cycle();
    cycle();
    EXPECT_EQ(plain("a"), "from the user");
}

// One of the lists knows that folder already.
TEST_F(RareMoments, AFileMakesRoomForAFolderBeforeTheEnd)
{
    savePlain("a", "first");
    setTime(inside / "a", now + 300);
    cycle();
    fs::rename(outside / "a.daxel", outside / "b.daxel");
    fs::remove(inside / "a");
    savePlain("b", "from the user");
    fs::path const list = state / "Daxel_sync_state_0.txt";
    std::string const renamed = (inside / "b").native() + readFile(list).substr((inside / "a").native().size());
    writeFile(list, (inside / "a").native() + "\t1\t+1\n" + renamed);
    std::ofstream(state / "Daxel_sync_state_steps.txt")
        << (inside / "a").native() << '\t' << (inside / "b").native() << "\ndone\n"
        << (outside / "a.daxel").native() << '\t' << (outside / "b.daxel").native() << "\ndone\n";
    start();
    cycle();
    cycle();
    EXPECT_EQ(plain("b"), "from the user");
}

// The lists know all of it, but the journal is still there, and speaks of a folder that had the file's name before.
TEST_F(RareMoments, TheEndComesRightAfterTheListsWereWritten)
{
    saveContainer("a", "from another device");
    setTime(outside / "a.daxel", now + 300);
    fs::create_directory(inside / "b");
    cycle();
    fs::remove_all(inside / "b");
    fs::rename(inside / "a", inside / "b");
    std::string journal;
    KilledProcess::whenDiskIsSaved = [&] { journal = readFile(state / "Daxel_sync_state_steps.txt"); };
    cycle();
    KilledProcess::whenDiskIsSaved = [] {};
    writeFile(state / "Daxel_sync_state_steps.txt", journal);
    savePlain("b", "from the user");
    start();
    cycle();
    cycle();
    EXPECT_EQ(plain("b"), "from the user");
}

// The first one came before a renaming, and by the second the disk looks as if that had been done.
TEST_F(RareMoments, TwoEndsInARow)
{
    saveContainer("a", "from another device");
    setTime(outside / "a.daxel", now + 300);
    cycle();
    writeFile(state / "Daxel_sync_state_steps.txt",
              (outside / "a.daxel").native() + '\t' + (outside / "b.daxel").native() + '\n');
    start();
    fs::rename(inside / "a", inside / "c");
    savePlain("b", "new");
    endAfterCopy();
    savePlain("c", "from the user");
    start();
    cycle();
    cycle();
    EXPECT_EQ(plain("c"), "from the user");
}

// Under its new name its date says nothing about the other text.
TEST_F(RareMoments, ASavedFileTakesANameThatTheOtherSideHasSavedSince)
{
    saveContainer("a", "first");
    saveContainer("b", "second");
    ++now;
    cycle();
    cycle();
    saveContainer("a", "saved and moved");
    ++now;
    savePlain("b", "from the user");
    fs::remove(outside / "b.daxel");
    fs::rename(outside / "a.daxel", outside / "b.daxel");
    cycle();
    cycle();
    expectTexts({"saved and moved", "from the user"});
}

// The cloud client brings a file before it takes away the folder of that name.
TEST_F(RareMoments, AFolderThatAFileWouldMakeRoomForHasGone)
{
    saveContainer("a", "text");
    cycle();
    fs::rename(outside / "a.daxel", outside / "b.daxel");
    fs::create_directory(outside / "b");
    ++now;
    pair->scanSrcChanges();
    pair->scanDestChanges();
    fs::remove(outside / "b");
    pair->syncChanges();
    pair->syncEnd();
    cycle();
    expectAgreement({{"b", "text"}});
}

// The disks hadn't saved the copies yet. Whoever took the notes at their word would see deletions, and saves of old
// texts.
TEST_F(RareMoments, APowerCutTakesCopiesBack)
{
    savePlain("a", "first");
    savePlain("b", "first");
    cycle();
    cycle();
    std::string const before = readFile(outside / "a.daxel");
    std::time_t const then = now;
    now += 100;
    savePlain("a", "from the user");
    saveContainer("b", "from another device");
    savePlain("c", "new here");
    saveContainer("d", "new there");
    saveContainer("e", "the last one");
    handler->afterCopy = [this] {
        if (plain("e"))
            throw Killed();
    };
    EXPECT_THROW(cycle(), Killed);
    writeFile(outside / "a.daxel", before);
    setTime(outside / "a.daxel", then);
    savePlain("b", "first");
    setTime(inside / "b", then);
    ASSERT_TRUE(fs::remove(outside / "c.daxel"));
    ASSERT_TRUE(fs::remove(inside / "d"));
    start();
    cycle();
    cycle();
    // The old text may stay beside the new one.
    expectTexts({"first", "from the user", "from another device", "new here", "new there", "the last one"});
}

} // namespace
} // namespace Daxel
