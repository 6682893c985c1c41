/*
 * Tests how renames and moves on one side of a folder pair reach the other side without encrypting
 * files anew, and when they have to be treated as something else. A test puts plain files below
 * inside and containers below outside, runs cycles, renames something on either side and compares
 * the two trees. Where a change must fall at a certain moment, the test calls the scan and sync
 * steps one by one or hangs a function on the handler or the clock. lstat and readdir are replaced
 * for the whole test program and obey the variables at the top, so a test that turns one of these
 * switches has to turn it back, or later tests run on the altered disk.
 */
#include "synced_folders.h"

#include "support/clock.h"
#include "support/log.h"
#include "support/md5_helper.h"

#include <gmock/gmock.h>
#include <log4cplus/loggingmacros.h>

#include <cerrno>
#include <dirent.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <strings.h>
#include <sys/stat.h>

namespace {

// Plays a disk that takes letters of either case; empty for none.
std::filesystem::path folderOfEitherCase;
bool tellsNumbers = true; // of what it lists
std::string unlisted;     // but there
// Goes up with each call of readdir and is never reset there, so a test sets it to 0 right before
// the step that it measures.
int listedItems = 0;

} // namespace

// The engine's code calls this one, as it is linked into the tests.
extern "C" int lstat(char const* path, struct stat* status) noexcept
{
    // With these arguments fstatat does the work of lstat. Calling lstat by its name would lead
    // back into this function.
    int const result = fstatat(AT_FDCWD, path, status, AT_SYMLINK_NOFOLLOW);
    std::filesystem::path const asked = path;
    // Only names directly in that folder get a second try. When it is inside, a lookup of
    // inside/Docs finds inside/docs, but one of inside/Docs/a still fails, because its parent is a
    // different path.
    if (result == 0 || errno != ENOENT || folderOfEitherCase.empty() || asked.parent_path() != folderOfEitherCase)
        return result;
    for (auto const& entry : std::filesystem::directory_iterator(folderOfEitherCase))
        if (strcasecmp(entry.path().c_str(), path) == 0)
            return fstatat(AT_FDCWD, entry.path().c_str(), status, AT_SYMLINK_NOFOLLOW);
    // Listing the folder may have changed errno, and whoever gets the -1 looks there for the
    // reason.
    errno = ENOENT;
    return -1;
}

// Passes on the C library's entries, except that it can leave out one name, blur the inode numbers
// and count the calls.
extern "C" dirent* readdir(DIR* folder)
{
    // RTLD_NEXT finds the library's function behind this one, and the static keeps the result for
    // later calls. The cast needs dirent and dirent64 to have the same layout, as they do on
    // 64-bit Linux.
    static auto* const next = reinterpret_cast<dirent* (*)(DIR*)>(dlsym(RTLD_NEXT, "readdir64"));
    dirent* entry = next(folder);
    while (entry && entry->d_name == unlisted)
        entry = next(folder);
    // All entries get the same inode number, so a file can't be recognised by the number in a
    // listing. lstat still tells the real one.
    if (entry && !tellsNumbers)
        entry->d_ino = 0xffffffff;
    // The call that ends a listing with null counts too, whereas a name that was left out doesn't.
    ++listedItems;
    return entry;
}

namespace Daxel {
namespace {

namespace fs = std::filesystem;
using Tree = std::map<std::string, std::string>;

class Renames : public SyncedFolders {
protected:
    // Folders are keys that end in a slash and have no text, files map to their text. Both sides
    // are compared with the same tree, so a container b.daxel appears in it as b.
    void expectBoth(Tree const& tree)
    {
        EXPECT_EQ(plainTree(), tree);
        EXPECT_EQ(encryptedTree(), tree);
    }
    // The hook stays in place until a test sets another one, so it covers all cycles that follow,
    // not just the next.
    void expectNoCopy()
    {
        handler->duringCopy = [](boost::filesystem::path const& source) {
            ADD_FAILURE() << source << " was copied";
            return true;
        };
    }
};

// Moves a file into a new folder and renames a folder both by itself and further down, all before
// one cycle: old/deep/b ends up as renamed/deeper/b.
TEST_F(Renames, MoveContainersWithoutEncryptingAnew)
{
    savePlain("a", "one");
    savePlain("old/deep/b", "two");
    savePlain("old/deep/c", "three");
    cycle();
    // The second cycle lets the pair settle, so that what is reported later comes from the renames
    // alone.
    cycle();
    pair->clearNotifications();
    expectNoCopy();
    fs::create_directory(inside / "new");
    fs::rename(inside / "a", inside / "new/a2");
    fs::rename(inside / "old", inside / "renamed");
    fs::rename(inside / "renamed/deep", inside / "renamed/deeper");
    cycle();
    expectBoth({{"new/", ""},
                {"new/a2", "one"},
                {"renamed/", ""},
                {"renamed/deeper/", ""},
                {"renamed/deeper/b", "two"},
                {"renamed/deeper/c", "three"}});
    // One message for each thing that was renamed, under the last part of its old name. The files
    // b and c, which only went along with their folders, get none.
    EXPECT_EQ(messages(), (std::multiset<std::wstring>{L"Renamed a", L"Renamed old", L"Renamed deep"}));
    pair->clearNotifications();
    // A rename that was carried out must not be found and reported once more.
    cycle();
    EXPECT_TRUE(messages().empty());
}

TEST_F(Renames, MovePlainFilesAfterTheirContainers)
{
    savePlain("docs/a", "text");
    savePlain("docs/b", "text"); // the same again: containers still differ
    cycle();
    expectNoCopy();
    fs::rename(outside / "docs", outside / "papers");
    cycle();
    expectBoth({{"papers/", ""}, {"papers/a", "text"}, {"papers/b", "text"}});
}

// Folder rights exist on the plain side, while the renames happen on the encrypted one. The plain
// folder therefore has to be moved along with its rights, not made anew.
TEST_F(Renames, LetNobodyIntoAPrivateFolder)
{
    auto const rightsOf = [&](char const* name) { return fs::status(inside / name).permissions(); };
    savePlain("home/private/deep/a", "one");
    savePlain("home/private/b", "two");
    fs::permissions(inside / "home/private", fs::perms::owner_all);
    fs::perms const usual = rightsOf("home");
    cycle();
    // Two nested renames in one cycle: home/private becomes home/papers and then moved/papers.
    fs::rename(outside / "home/private", outside / "home/papers");
    fs::rename(outside / "home", outside / "moved");
    cycle();
    EXPECT_EQ(rightsOf("moved/papers"), fs::perms::owner_all);
    EXPECT_EQ(rightsOf("moved/papers/deep"), usual);
    // What only some of its files go to is another folder, and may be meant for everybody.
    fs::create_directory(outside / "shown");
    // Only b leaves the private folder, as deep stays behind. The plain folder shown must
    // therefore start with the usual rights and not inherit those of moved/papers.
    fs::rename(outside / "moved/papers/b.daxel", outside / "shown/b.daxel");
    cycle();
    expectBoth({{"moved/", ""},
                {"moved/papers/", ""},
                {"moved/papers/deep/", ""},
                {"moved/papers/deep/a", "one"},
                {"shown/", ""},
                {"shown/b", "two"}});
    EXPECT_EQ(rightsOf("shown"), usual);
}

// A refused rename must cost no more than the extra copying: the new names arrive and the old ones
// disappear on both sides. That is why copies aren't forbidden here.
TEST_F(Renames, AreCopiedAndDeletedWhenTheHandlerRefuses)
{
    savePlain("a", "one");
    savePlain("docs/b", "two");
    cycle();
    handler->allowRename = [](auto const&, auto const&) { return false; };
    fs::rename(inside / "a", inside / "a2");
    fs::rename(inside / "docs", inside / "papers");
    cycle();
    expectBoth({{"a2", "one"}, {"papers/", ""}, {"papers/b", "two"}});
}

TEST_F(Renames, NoticeASaveUnderTheNewName)
{
    savePlain("a", "old");
    savePlain("docs/b", "old");
    cycle();
    fs::rename(inside / "a", inside / "a2");
    fs::rename(inside / "docs", inside / "papers");
    ++now;
    // The steps are called singly so that the saves fall between the scan that sees the new names
    // and the sync that acts on them. A sync that trusted the scan alone would move the old
    // containers and lose sight of the new text.
    pair->scanSrcChanges();
    savePlain("a2", "new");
    savePlain("papers/b", "new");
    pair->scanDestChanges();
    pair->syncChanges();
    pair->syncEnd();
    cycle();
    expectBoth({{"a2", "new"}, {"papers/", ""}, {"papers/b", "new"}});
}

// The file has taken another one's place, whose folder then got a new name.
TEST_F(Renames, SpareASaveUnderTheOldName)
{
    savePlain("folder/a", "replaced");
    savePlain("b", "text");
    cycle();
    // This replaces folder/a, so after the next line the file that was b is renamed/a, and the
    // text "replaced" is gone.
    fs::rename(inside / "b", inside / "folder/a");
    fs::rename(inside / "folder", inside / "renamed");
    // The container b now holds somebody else's text. Moving it along to renamed/a would take that
    // text away from its name and put it in the place of the user's.
    saveContainer("b", "from another device");
    now += 10;
    cycle();
    cycle();
    expectBoth({{"b", "from another device"}, {"renamed/", ""}, {"renamed/a", "text"}});
}

// Another device has made a file of the new name meanwhile: neither may take the other's place unseen.
TEST_F(Renames, DontOverwriteWhatHasTheNewName)
{
    savePlain("a", "of the user");
    cycle();
    fs::rename(inside / "a", inside / "b");
    now += 10;
    saveContainer("b", "of the other device, newer");
    cycle();
    // The conflict copies carry the time of the cycle, so now must not be changed between the
    // cycle and this line.
    std::string const conflict = "." + std::to_string(now) + ".daxel_conflict";
    // Each side keeps its own file under the name b and gets the other side's text beside it. On
    // the encrypted side the suffix follows .daxel, which therefore remains in the name.
    EXPECT_EQ(plainTree(), (Tree{{"b", "of the user"}, {"b" + conflict, "of the other device, newer"}}));
    EXPECT_EQ(encryptedTree(), (Tree{{"b", "of the other device, newer"}, {"b.daxel" + conflict, "of the user"}}));
}

TEST_F(Renames, AreNoneWhenTheOldNameIsBack)
{
    savePlain("docs/a", "text");
    cycle();
    fs::rename(inside / "docs", inside / "papers");
    // Starts the list of changes from nothing, so that it holds just what the next two scans find.
    parts().source.changes.clear();
    ++now;
    scanForUpdates(parts(), parts().source, 500);
    scanForDeletes(parts(), parts().source, 500);
    // The scans have seen docs as gone and papers as new. Now docs exists again before the two are
    // paired, so papers must be treated as a new folder and docs must keep its new file.
    savePlain("docs/b", "in a new folder of the old name");
    resolveRename(parts(), parts().source, parts().dest);
    pair->syncChanges();
    cycle();
    expectBoth({{"docs/", ""}, {"docs/b", "in a new folder of the old name"}, {"papers/", ""}, {"papers/a", "text"}});
}

// Files beyond the hashed length may differ behind it.
TEST_F(Renames, PairLargeFilesByTheirTimeToo)
{
    // All three files share the whole part that is hashed, so their hashes are equal and only the
    // time can tell that c isn't a with a new name. Taken for a rename, c would get the container
    // with "old" at its end.
    std::string const start(Md5Helper::MaxHashReadSize(), 'x');
    savePlain("a", start + "old");
    savePlain("b", start + "stays");
    cycle();
    fs::remove(inside / "a");
    ++now;
    savePlain("c", start + "new");
    cycle();
    EXPECT_EQ(container("c"), start + "new");
}

// Before a scan could ask the container for the check sum of all that the hash leaves out.
TEST_F(Renames, MoveLargeFilesThatWereJustCopied)
{
    // The texts differ only behind the hashed length, and one file is renamed on each side in the
    // same cycle.
    std::string const text(Md5Helper::MaxHashReadSize() + 1, 'x');
    savePlain("a", text + "of the user");
    saveContainer("b", text + "of another device");
    cycle();
    expectNoCopy();
    fs::rename(inside / "a", inside / "c");
    fs::rename(outside / "b.daxel", outside / "d.daxel");
    cycle();
    cycle();
    EXPECT_EQ(plainTree(), encryptedTree());
}

// Browsers write to a file until it's complete, and only then give it its name. Others fill it in any order.
TEST_F(Renames, LeaveNoUnfinishedDownloadBehind)
{
    handler->readsLate = true;
    // In the first round the file grows from 1 to 12 to 123. In the second it goes from 1 to .2.
    // to 123, so the half-filled file already has its final size and the size can't show that it
    // is incomplete.
    for (std::string const half : {"12", ".2."}) {
        savePlain("film.part", "1");
        auto const goOn = [&](std::string const& text) {
            ++now;
            // The hooks also run in the cycles after the rename. Without this check they would
            // create film.part again.
            if (fs::exists(inside / "film.part"))
                savePlain("film.part", text);
        };
        // Both hooks refer to variables of this round, so each round has to set them again before
        // its first cycle.
        handler->duringCopy = [&](auto const&) {
            goOn(half);
            return true;
        };
        handler->afterCopy = [&] { goOn("123"); };
        cycle();
        fs::rename(inside / "film.part", inside / "film");
        cycle();
        cycle();
        expectBoth({{"film", "123"}});
    }
}

TEST_F(Renames, AreRecognisedAfterARunThatWasCutShort)
{
    savePlain("docs/a", "text");
    savePlain("b", "other text");
    cycle();
    cycle();
    // Both sides already have the new names, but the pair has yet to learn of them, as after a run
    // that ended between the renaming and the recording.
    for (fs::path const& root : {inside, outside})
        fs::rename(root / "docs", root / "papers");
    fs::rename(inside / "b", inside / "c");
    fs::rename(outside / "b.daxel", outside / "c.daxel");
    expectNoCopy();
    cycle();
    expectBoth({{"c", "other text"}, {"papers/", ""}, {"papers/a", "text"}});
}

// Unpacked together, the two have the same time. Only one of them has room in the encrypted folder.
TEST_F(Renames, ArentSeenInNamesThatDifferInCase)
{
    savePlain("Makefile", "one");
    savePlain("makefile", "another");
    folderOfEitherCase = outside;
    cycle();
    // The lookup of makefile.daxel finds Makefile.daxel, so the second file has no place of its
    // own.
    EXPECT_TRUE(messages().contains(L"Could not copy makefile"));
    // Without its saved state the pair has to work out again which file belongs to the one
    // container.
    fs::remove_all(state);
    fs::create_directory(state);
    start();
    cycle();
    cycle();
    fs::rename(inside / "Makefile", inside / "MAKEFILE");
    pair->clearNotifications();
    cycle();
    EXPECT_FALSE(messages().contains(L"Could not copy MAKEFILE"));
    folderOfEitherCase.clear();
    EXPECT_EQ(plainTree(), (Tree{{"MAKEFILE", "one"}, {"makefile", "another"}}));
}

// The old name still leads to the file. Taken for a second one, it would be deleted with its double.
TEST_F(Renames, MayOnlyChangeTheCaseOfLetters)
{
    // The first half goes without usable inode numbers and changes names on the plain side. The
    // second half has them and changes a name on the encrypted side.
    tellsNumbers = false;
    savePlain("letter", "text");
    savePlain("Docs/a", "text");
    cycle();
    expectNoCopy();
    folderOfEitherCase = inside;
    fs::rename(inside / "letter", inside / "Letter");
    fs::rename(inside / "Docs", inside / "docs");
    cycle();
    expectBoth({{"Letter", "text"}, {"docs/", ""}, {"docs/a", "text"}});
    tellsNumbers = true;
    folderOfEitherCase = outside;
    fs::rename(outside / "Letter.daxel", outside / "LETTER.daxel");
    cycle();
    cycle();
    folderOfEitherCase.clear();
    expectBoth({{"LETTER", "text"}, {"docs/", ""}, {"docs/a", "text"}});
}

// People read there why a renamed folder was uploaded anew.
TEST_F(Renames, AreExplainedInTheLog)
{
    savePlain("a", "one");
    savePlain("docs/b", "two");
    cycle();
    Log::init(boost::filesystem::path(top.native()));
    log4cplus::Logger::getRoot().setLogLevel(log4cplus::DEBUG_LOG_LEVEL);
    fs::rename(inside / "docs", inside / "papers");
    cycle();
    handler->allowRename = [](auto const&, auto const&) { return false; };
    fs::rename(inside / "papers", inside / "shared");
    cycle();
    // By now shared is a folder, and a file can't be renamed onto one. This call therefore has to
    // return false and leave the lines about the failure in the log.
    EXPECT_FALSE(parts().renameHandler((outside / "a.daxel").wstring(), (outside / "shared").wstring()));
    // Logging is switched off before the file is read, and so that later tests don't write to it.
    log4cplus::Logger::getRoot().removeAllAppenders();
    log4cplus::Logger::getRoot().setLogLevel(log4cplus::OFF_LOG_LEVEL);

    std::string const log = readFile(top / "syncpair.log"), in = inside.native(), out = outside.native();
    // The elements of such a list must have one type, hence the std::string around plain literals.
    // The texts have to match the log to the letter, including the run of spaces.
    for (std::string const& line : {
             "moveFile() src = " + out + "/docs\n",
             "moveFile() dest = " + out + "/papers\n",
             std::string("moveFile() boofs::rename() succeeded\n"),
             "updateStateListByParent() 'tmp' AFTER = " + in + "/papers/b\n",
             std::string("purgeSyncListByPrefix() delete from syncList: /docs/\n"),
             "purgeFileRenameListByPrefix() delete from rename list: " + in + "/docs/b\n",
             in + "/papers counts as deleted, not renamed: the new place has other keys or is shared with others\n",
             std::string("moveFile() rename() failed, resorting to manual             (copy/delete in dest).\n"),
             std::string("moveFile() filesystem_error: "),
         })
        EXPECT_THAT(log, testing::HasSubstr(line));
}

// Disks behind a network remember their lists for a while, and one may be from the moment when an editor saved the
// file.
TEST_F(Renames, ArentSeenInAnOldList)
{
    savePlain("a", "text");
    savePlain("b", "other text");
    cycle();
    tellsNumbers = false;
    // The name has to match exactly, so a vanishes from listings while its container a.daxel is
    // still listed. A direct lookup would also find a. The cycle must neither delete it nor take b
    // for it.
    unlisted = "a";
    cycle();
    tellsNumbers = true;
    unlisted.clear();
    expectBoth({{"a", "text"}, {"b", "other text"}});
}

// The user has deleted a folder and taken that back before the cycle's end.
TEST_F(Renames, ArentLookedForInTheWholeFolderForEachFileThatIsBack)
{
    constexpr int files = 200;
    for (int i = 0; i < files; ++i)
        savePlain("photos/img" + std::to_string(i), "text " + std::to_string(i));
    cycle();
    Tree const before = plainTree();
    // The source is scanned while the folder is away, so the scan sees 200 deleted files that are
    // back by the time of the sync.
    fs::rename(inside / "photos", top / "trash");
    pair->scanSrcChanges();
    fs::rename(top / "trash", inside / "photos");
    pair->scanDestChanges();
    listedItems = 0;
    pair->syncChanges();
    // Listing the folder once for each file would come to about 200 * 200 = 40000 items. The limit
    // of 2000 leaves room for a few listings only.
    EXPECT_LT(listedItems, 10 * files);
    pair->syncEnd();
    cycle();
    expectBoth(before);
}

// By the clock of the device that has encrypted it once more, the text that the user takes up again is the newest.
TEST_F(Renames, LetNoOlderTextReplaceASaveUnderTheOldName)
{
    // The file leaves its name in two ways: a goes to another name inside the pair, b goes out of
    // it.
    std::map<std::string, fs::path> const newPlaces{{"a", inside / "c"}, {"b", top / "outside the pair"}};
    for (auto const& [name, newPlace] : newPlaces) {
        std::string const text = "text of " + name;
        savePlain(name, text);
        cycle();
        fs::rename(inside / name, newPlace);
        saveContainer(name, text);
        // The container has the same text but a time 500 ahead. The user's later save comes after
        // now has moved on by 10, so it still looks 490 older and must win all the same.
        setTime(outside / (name + ".daxel"), now + 500);
        // Puts the text back under the old name during a pause of the cycle, when the rename or
        // deletion may already have been noticed.
        Clock::sleep = [&](auto) {
            if (!plain(name))
                savePlain(name, text);
        };
        cycle();
        now += 10;
        savePlain(name, "mine");
        cycle();
        EXPECT_EQ(plain(name), "mine") << name;
    }
}

} // namespace
} // namespace Daxel
