/*
 * Tests how a folder is scanned: which names are ignored, when the scan pauses, how it gets past
 * folders that are closed, gone or nested too deeply, and what it records to recognise files and
 * folders later. Most tests run a single scan of the plain side and look at the changes, messages
 * or pauses that it leaves; the last two run whole cycles, since there the copying counts as well.
 * Replacing Clock::sleep serves both to measure the pauses and to change the tree in the middle of
 * a scan.
 */
#include "engine/ignored_files.h"
#include "helpers/without_root.h"
#include "support/clock.h"
#include "synced_folders.h"

#include <log4cplus/logger.h>

#include <climits>
#include <unistd.h>

namespace Daxel {
namespace {

namespace fs = std::filesystem;
using enum ItemKind;

// Kind matters as much as name. README.TXT is ignored as a file in spite of its capitals, while a
// folder of that name isn't, and a link is ignored even under an ordinary name.
constexpr struct {
    std::string_view name;
    ItemKind kind;
    bool isIgnored;
} nameCases[] = {
    {"README.TXT", file, true},
    {"README.txt", folder, false},
    {"Desktop.INI", file, true},
    {".rid", file, true},
    {"Icon\rx", folder, true},
    {"Icon", file, false},
    {"icon\r", file, false},
    {".DAXEL.AKF", file, true},
    {".DAXEL.AKF", folder, false},
    {".daxel2.akf", folder, true},
    {".daxel.akf.txt", file, false},
    {"sid", folder, true},
    {"SID.txt", file, false},
    {".Dropbox.Cache", folder, true},
    {"~$budget.XLSX", file, true},
    {"~$notes.txt", file, false},
    {"~$old.doc", folder, false},
    {".~lock.Report.ODT#", file, true},
    {".~lock.report.odt", file, false},
    {"report.odt", link, true},
};

TEST(IgnoredFiles, AreKnownByNameAndKind)
{
    // Two functions share the work, so a name counts as ignored when either of them says so.
    for (auto const& [name, kind, isIgnored] : nameCases)
        EXPECT_EQ(IgnoredFiles::ignore(name, kind) || IgnoredFiles::ignoreOfficeTempFile(name, kind), isIgnored)
            << name;
}

class Scan : public SyncedFolders {};

TEST_F(Scan, PausesWhileItWorksAndUntilTheTreeIsQuiet)
{
    for (int i = 0; i < 1000; ++i)
        savePlain("f" + std::to_string(i), "x");
    std::map<long, int> pauses;
    Clock::sleep = [&](std::chrono::milliseconds time) { ++pauses[time.count()]; };
    scanForUpdates(parts(), parts().source, 500);
    // One pause of 1 ms after every ten files makes 100 for the 1000 files. The longer pauses are
    // counted by themselves.
    EXPECT_EQ(pauses, (std::map<long, int>{{1, 100}, {1000, 2}}));

    // Somebody creates a folder during each pass.
    fs::remove_all(inside);
    fs::create_directory(inside);
    pauses.clear();
    int folders = 0;
    Clock::sleep = [&](std::chrono::milliseconds time) {
        // Lets the short pauses pass, so that a folder is added only while the scan waits for the
        // tree to become quiet.
        if (time.count() < 1000)
            return;
        ++pauses[time.count()];
        savePlain("d" + std::to_string(++folders) + "/f", "x");
    };
    savePlain("d/f", "x");
    pair->scanSrcChanges();
    // The tree never becomes quiet here, so the five pauses also show that the scan gives up
    // waiting instead of going on for ever.
    EXPECT_EQ(pauses, (std::map<long, int>{{2500, 5}})); // 1500, and 500 for each of the two
}

TEST_F(Scan, GoesOnBesideAFolderThatCantBeRead)
{
    // Root may read any folder whatever its rights, so the test has to run as somebody else. The
    // temporary folder is made after this, and so belongs to that user and is removed before the
    // change is undone.
    WithoutRoot const user;
    TemporaryFolder const mine;
    fs::create_directory(mine / "closed");
    fs::create_directory(mine / "open");
    writeFile(mine / "open/a", "text");
    fs::permissions(mine / "closed", fs::perms::none);
    pair->setSourceFolder(mine.path().wstring());
    pair->setLogFolder(mine.path().wstring());
    log4cplus::Logger::getRoot().setLogLevel(log4cplus::ERROR_LOG_LEVEL);
    scanForUpdates(parts(), parts().source, 500);
    log4cplus::Logger::getRoot().removeAllAppenders();
    std::string const log = readFile(mine / "syncpair.log");
    EXPECT_NE(log.find((mine / "closed").native()), log.npos) << log;
    EXPECT_NE(log.find("Permission denied"), log.npos) << log;
    // The failure is logged, reported once and remembered by the pair, yet the folder beside the
    // closed one is still scanned.
    EXPECT_FALSE(pair->isOk());
    EXPECT_EQ(messages(), (std::multiset<std::wstring>{L"STL exception, check logs"}));
    EXPECT_TRUE(parts().source.changes.contains(L"/open/a"));
    // Without its rights back, the folder could not be opened when the temporary folder is
    // cleared.
    fs::permissions(mine / "closed", fs::perms::owner_all);
}

TEST_F(Scan, PassesOverFoldersThatVanishBeforeTheirTurn)
{
    for (char const* const name : {"deleted/a", "a file now/a", "a link now/a"})
        savePlain(name, "text");
    savePlain("elsewhere", "text");
    int entries = 0;
    Clock::sleep = [&](auto) {
        // Acts in the first pause only. The top level has 14 items, so that pause, after ten of
        // them, comes before the scan enters the folders.
        if (++entries != 1)
            return;
        fs::remove_all(inside / "deleted");
        for (char const* const name : {"a file now", "a link now"})
            fs::remove_all(inside / name);
        savePlain("a file now", "text");
        // The link leads to the folder above, which also contains this one. If the scan followed
        // it, state would turn up among the changes.
        fs::create_directory_symlink(top, inside / "a link now");
    };
    for (int i = 0; i < 10; ++i) // the first pause
        savePlain("f" + std::to_string(i), "x");
    scanForUpdates(parts(), parts().source, 500);
    EXPECT_EQ(entries, 1);
    EXPECT_TRUE(pair->isOk());
    EXPECT_FALSE(parts().source.changes.contains(L"/a link now/state/"));
}

TEST_F(Scan, GivesPlainFoldersAnIdThatGoesWithThem)
{
    savePlain("docs/a", "text");
    std::wstring const docs = (inside / "docs").wstring();
    std::wstring const hash = parts().source.generateFileHash(docs);
    // A plus sign and the 32 characters of the id. The sign keeps it apart from the MD5 of a file,
    // which has 32.
    EXPECT_EQ(hash.size(), 33u);
    EXPECT_EQ(L"+" + parts().source.getFolderRenameId(docs), hash);
    fs::rename(inside / "docs", inside / "papers");
    EXPECT_EQ(parts().source.generateFileHash((inside / "papers").wstring()), hash);

    // Whatever else is in the file isn't an id: folders with equal rubbish would be taken for each other.
    for (std::string const text :
         {"", "short", "0123456789abcdef0123456789abcdef\n", "0123456789abcdef0123456789abcdeg"}) {
        // Two of these are near misses: one has a line break after 32 good characters, the other
        // ends in g, which isn't a hexadecimal digit.
        savePlain("papers/.rid", text);
        EXPECT_EQ(parts().source.getFolderRenameId((inside / "papers").wstring()), L"") << text;
    }
}

// printf x | md5sum, and so on.
TEST_F(Scan, HashesTheBeginningOfFiles)
{
    savePlain("x", "x");
    savePlain("empty", "");
    fs::create_symlink(inside / "x", inside / "link");
    auto const hash = [this](char const* name) { return parts().source.generateFileHash((inside / name).wstring()); };
    EXPECT_EQ(hash("x"), L"9dd4e461268c8034f5c8564e155c67a6");
    // An empty file gets this mark instead of an MD5 sum.
    EXPECT_EQ(hash("empty"), L"0");
    EXPECT_EQ(hash("link"), L"");
    EXPECT_EQ(hash("missing"), L"");
}

TEST_F(Scan, GoesOnWhenFoldersAreNestedTooDeeplyForAPath)
{
    fs::path const before = fs::current_path();
    std::string const name(200, 'n');
    fs::current_path(inside);
    // 25 names of 200 characters with their slashes make 5025, more than the 4096 that Linux
    // allows for a path. The folders can only be made by stepping into each one, as no call would
    // accept the whole path.
    for (int depth = 0; depth < 25; ++depth) {
        fs::create_directory(name);
        ASSERT_EQ(chdir(name.c_str()), 0);
    }
    fs::current_path(before);
    savePlain("a", "text");
    cycle();
    EXPECT_TRUE(pair->isOk());
    // The folder is reported by its own name, while the pair stays in order and the file beside it
    // is still copied.
    EXPECT_TRUE(messages().contains(L"Could not copy " + std::wstring(200, L'n')));
    EXPECT_EQ(container("a"), "text");
    cycle();
    EXPECT_TRUE(pair->isOk());
}

// The encrypted folder has the longer path, so only the containers can't be reached any more.
TEST_F(Scan, MissesNoFileThatARenamedFolderHasPutOutOfReach)
{
    fs::path const encrypted = outside / "a folder in the folder of the cloud client";
    fs::create_directory(encrypted);
    pair->setDestFolder(encrypted.wstring());
    std::string const name(200, 'n');
    fs::path folder = "a";
    // Nests folders until one more would bring the path within 200 characters of the limit.
    while ((inside / folder / name / "file").native().size() < PATH_MAX - 200)
        folder /= name;
    savePlain((folder / "file").native(), "text");
    cycle();
    // What is left for the plain path, less one for the closing null. If the path has 3850
    // characters, room is 245; a name of 246 replaces the single a and the path becomes 4095 long,
    // the most that works. The containers' longer path then goes beyond it.
    std::size_t const room = PATH_MAX - 1 - (inside / folder / "file").native().size();
    // The new name has one character more than this, and a single name may have 255 at most.
    ASSERT_LE(room, 254u);
    fs::path const renamed(std::string(room + 1, 'b'));
    fs::rename(inside / "a", inside / renamed);
    cycle();
    cycle();
    // The plain file must survive although its container can't follow it. The relative path drops
    // the leading a, in whose place the new name stands.
    EXPECT_EQ(plain((renamed / folder.lexically_relative("a") / "file").native()), "text");
}

} // namespace
} // namespace Daxel
