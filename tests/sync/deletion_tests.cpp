#include "killed_process.h"
#include "support/clock.h"
#include "synced_folders.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

namespace Daxel {
namespace {

namespace fs = std::filesystem;
using Tree = std::map<std::string, std::string>;

class Deletions : public SyncedFolders {
protected:
    // The steps as a host may call them; what happens in between stands between the two.
    void scan()
    {
        ++now;
        pair->scanSrcChanges();
        pair->scanDestChanges();
    }
    void carryOver()
    {
        pair->syncChanges();
        pair->writeState();
        pair->syncEnd();
    }
};

TEST_F(Deletions, SpareWhatIsNewInAFolder)
{
    savePlain("docs/old", "text");
    savePlain("docs/sub/old", "text");
    cycle();
    fs::remove_all(outside / "docs");
    scan();
    savePlain("docs/sub/new", "just saved");
    carryOver();
    EXPECT_EQ(plainTree(), (Tree{{"docs/", ""}, {"docs/sub/", ""}, {"docs/sub/new", "just saved"}}));
    cycle();
    EXPECT_EQ(encryptedTree(), plainTree());
}

TEST_F(Deletions, TakeAlongWhatProgramsLeaveBehind)
{
    savePlain("docs/a", "text");
    savePlain("notes/a", "text");
    cycle();
    savePlain("docs/.DS_Store", "positions of icons");
    savePlain("docs/.~lock.a.odt#", "");
    savePlain("notes/README.txt", "never synchronised, but the user's");
    fs::remove_all(outside / "docs");
    fs::remove_all(outside / "notes");
    cycle();
    EXPECT_EQ(plainTree(), (Tree{{"notes/", ""}, {"notes/README.txt", "never synchronised, but the user's"}}));
}

TEST_F(Deletions, AreDroppedWhenTheItemIsBack)
{
    savePlain("a", "text");
    savePlain("docs/b", "text");
    cycle();
    fs::rename(inside / "a", top / "a");
    fs::rename(inside / "docs", top / "docs");
    scan();
    fs::rename(top / "a", inside / "a");
    fs::rename(top / "docs", inside / "docs");
    carryOver();
    EXPECT_EQ(encryptedTree(), (Tree{{"a", "text"}, {"docs/", ""}, {"docs/b", "text"}}));
}

TEST_F(Deletions, WaitForACounterpartThatWasJustSaved)
{
    savePlain("a", "old");
    cycle();
    fs::remove(outside / "a.daxel");
    scan();
    savePlain("a", "saved after the scan");
    carryOver();
    EXPECT_EQ(plain("a"), "saved after the scan");
}

// Missed anew by the next cycle, the item would seem to have been deleted after it was saved.
TEST_F(Deletions, AreForgottenWhenTheCounterpartWasJustSaved)
{
    for (char const* const name : {"a", "b", "docs/c", "docs/d"})
        savePlain(name, "old");
    cycle();
    fs::remove(inside / "a");
    fs::remove(outside / "b.daxel");
    fs::remove_all(outside / "docs");
    scan();
    saveContainer("a", "new");
    savePlain("b", "new");
    savePlain("docs/c", "new");
    carryOver();
    cycle();
    EXPECT_EQ(plainTree(), (Tree{{"a", "new"}, {"b", "new"}, {"docs/", ""}, {"docs/c", "new"}}));
    EXPECT_EQ(encryptedTree(), plainTree());
}

// The engine notes each deletion first, and on a busy disk that takes its time: here, until somebody reads the pipe.
TEST_F(Deletions, SpareAFileThatIsSavedWhileTheyAreNoted)
{
    savePlain("a", "old");
    cycle();
    fs::remove(outside / "a.daxel");
    scan();
    ++now;
    std::string const journal = parts().stateFiles.steps().native();
    mkfifo(journal.c_str(), 0600);
    int reader = -1;
    std::thread user([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        savePlain("a", "new");
        reader = open(journal.c_str(), O_RDONLY);
    });
    carryOver();
    user.join();
    ::close(reader);
    EXPECT_EQ(plain("a"), "new");
}

// The entries below a deleted folder go too: else what is made anew there would count as deleted by the other side.
TEST_F(Deletions, ForgetAllBelowAFolder)
{
    savePlain("docs/a", "old");
    cycle();
    fs::remove_all(inside / "docs");
    cycle();
    saveContainer("docs/a", "new");
    cycle();
    EXPECT_EQ(plain("docs/a"), "new");
}

TEST_F(Deletions, NeedTheFolderToBeThere)
{
    for (bool const isSource : {true, false}) {
        // An empty mount point, and those where programs have made the folder or the file that they missed.
        for (std::string const mountPoint : {"", ".", "docs", "a"}) {
            SCOPED_TRACE(testing::Message() << isSource << mountPoint);
            savePlain("a", "text");
            savePlain("docs/b", "text");
            start();
            cycle();
            Tree const before = plainTree();
            fs::path const root = isSource ? inside : outside;
            fs::rename(root, top / "unmounted");
            ++now;
            if (mountPoint == "a")
                isSource ? savePlain("a", "") : saveContainer("a", "");
            else if (!mountPoint.empty())
                fs::create_directories(root / mountPoint);
            scan();
            carryOver();
            EXPECT_FALSE(pair->isOk());
            EXPECT_EQ(isSource ? encryptedTree() : plainTree(), before);

            fs::remove_all(root);
            fs::rename(top / "unmounted", root);
            start();
            cycle();
            EXPECT_TRUE(pair->isOk());
            EXPECT_EQ(plainTree(), before);
            EXPECT_EQ(encryptedTree(), before);
        }
    }
}

TEST_F(Deletions, StopWhenADiskGoesAwayAfterTheScan)
{
    savePlain("a", "text");
    savePlain("b", "text");
    cycle();
    fs::remove(inside / "a");
    savePlain("c", "text");
    scan();
    fs::rename(outside, top / "unmounted");
    fs::create_directory(outside);
    carryOver();
    EXPECT_FALSE(pair->isOk());
    EXPECT_TRUE(fs::is_empty(outside));

    fs::remove(outside);
    fs::rename(top / "unmounted", outside);
    start();
    cycle();
    EXPECT_EQ(encryptedTree(), (Tree{{"b", "text"}, {"c", "text"}}));
    EXPECT_EQ(plainTree(), encryptedTree());
}

// It may stay like that for good.
TEST_F(Deletions, ThatAreRefusedAreToldOnceAndKeepNobodyWaiting)
{
    savePlain("notes/a", "text");
    savePlain("locked/b", "text");
    cycle();
    savePlain("notes/README.txt", "never synchronised, but the user's");
    fs::remove_all(outside / "notes");
    fs::remove(outside / "locked/b.daxel");
    KilledProcess::undeletable = (inside / "locked/b").native();
    cycle();
    EXPECT_TRUE(messages().contains(L"Could not delete notes"));
    EXPECT_TRUE(messages().contains(L"Could not delete b.daxel"));
    pair->clearNotifications();
    std::chrono::milliseconds slept{0};
    Clock::sleep = [&](std::chrono::milliseconds time) { slept += time; };
    cycle();
    KilledProcess::undeletable.clear();
    EXPECT_TRUE(messages().empty());
    EXPECT_LT(slept.count(), 100);
    cycle();
    EXPECT_EQ(plainTree(),
              (Tree{{"locked/", ""}, {"notes/", ""}, {"notes/README.txt", "never synchronised, but the user's"}}));
}

TEST_F(Deletions, ReachNothingOutsideThePair)
{
    savePlain("a", "text");
    cycle();
    for (fs::path const& path : {inside, top / "state", top / "in-other", top / "a"}) {
        fs::create_directory(path);
        EXPECT_EQ(parts().doDelete(path.wstring(), true), Deletion::refused) << path;
        EXPECT_TRUE(fs::exists(path));
    }
}

// A file that has just been deleted by the engine itself looks after a restart as if the other device had done it.
TEST_F(Deletions, AreNotTakenForTheOtherSidesAfterAKill)
{
    savePlain("a", "old");
    savePlain("tab\tand\nline", "old");
    savePlain("docs/b", "old");
    savePlain("c", "moved");
    cycle();
    fs::remove(inside / "a");
    fs::remove(inside / "tab\tand\nline");
    fs::remove_all(inside / "docs");
    fs::rename(inside / "c", inside / "d");
    scan();
    resolveSync(parts(), parts().source, parts().dest);
    EXPECT_EQ(encryptedTree(), (Tree{{"d", "moved"}}));

    savePlain("a", "new");
    savePlain("tab\tand\nline", "new");
    savePlain("docs/b", "new");
    savePlain("c", "new");
    start();
    cycle();
    EXPECT_EQ(
        plainTree(),
        (Tree{
            {"a", "new"}, {"c", "new"}, {"d", "moved"}, {"docs/", ""}, {"docs/b", "new"}, {"tab\tand\nline", "new"}}));
    EXPECT_EQ(encryptedTree(), plainTree());
}

TEST_F(Deletions, AreRememberedWhenOnlyOneListWasWritten)
{
    savePlain("a", "old");
    cycle();
    std::string const oldList = readFile(parts().stateFiles.list(true).native());
    fs::remove(outside / "a.daxel");
    scan();
    resolveSync(parts(), parts().dest, parts().source);
    std::string const journal = readFile(parts().stateFiles.steps().native());
    pair->writeState();
    writeFile(parts().stateFiles.list(true).native(), oldList);
    writeFile(parts().stateFiles.steps().native(), journal);

    savePlain("a", "new");
    start();
    cycle();
    EXPECT_EQ(plain("a"), "new");
    EXPECT_EQ(container("a"), "new");
}

// The end came between the deletion and the note that it was done.
TEST_F(Deletions, AreTakenForDoneWhenSomethingElseLiesThere)
{
    savePlain("made anew", "old");
    savePlain("still there", "old");
    cycle();
    std::string steps;
    for (std::string const name : {"made anew", "still there"}) {
        fs::remove(inside / name);
        writeFile(parts().stateFiles.steps().native(), (outside / (name + ".daxel")).native() + '\n');
        if (name == "made anew")
            saveContainer(name, "new");
        start();
        cycle();
    }
    EXPECT_EQ(plainTree(), (Tree{{"made anew", "new"}}));
    EXPECT_EQ(encryptedTree(), plainTree());
}

// The disk had failed, and could take neither the new name nor the note of that.
TEST_F(Deletions, DontFollowARenamingThatFailed)
{
    saveContainer("a", "text");
    cycle();
    fs::rename(outside / "a.daxel", outside / "b.daxel");
    writeFile(parts().stateFiles.steps().native(), (inside / "a").native() + '\t' + (inside / "b").native() + '\n');
    fs::rename(inside / "a", inside / "c");
    writeFile(inside / "c", "another");
    start();
    cycle();
    EXPECT_EQ(plain("b"), "text");
    EXPECT_EQ(container("b"), "text");
}

// A full disk has cut the last note, and the others are about folders that the pair had before.
TEST_F(Deletions, AreReadFromADamagedJournal)
{
    savePlain("a", "text");
    cycle();
    fs::remove(inside / "a");
    writeFile(parts().stateFiles.steps().native(), "/\ndone\n/b\t/c\ndone\n" + (inside / "a").native() + "\t/t");
    start();
    EXPECT_TRUE(parts().source.states.empty() && parts().dest.states.empty());
}

// It could take the step and the copy, but not that the step had failed.
TEST_F(Deletions, AreReadFromAJournalThatAFullDiskHasGapsIn)
{
    savePlain("a", "text");
    savePlain("b", "another");
    cycle();
    writeFile(parts().stateFiles.steps().native(),
              (outside / "a.daxel").native() + "\ncopy " + (outside / "b.daxel").native() + '\n');
    start();
    cycle();
    EXPECT_EQ(plainTree(), (Tree{{"a", "text"}, {"b", "another"}}));
    EXPECT_EQ(encryptedTree(), plainTree());
}

} // namespace
} // namespace Daxel
