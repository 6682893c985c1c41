/*
 * Unpacks archives made on the spot and compares what then lies on the disk, and what was reported
 * as failed, with what should be there. Most tests write an archive, prepare the destination and
 * call the fixture's extract, which opens the archive anew, logs failures and returns how many
 * items came out. Tests that need one reader for several calls open it themselves. Many cases run
 * twice, once by way of the directory and once front to back, since the two ways may differ in
 * what they know. Recurring questions are whether the old file survives a failure and whether
 * anything stray is left behind.
 */
#include "archive/extract/extract_archive_file.h"
#include "archive/hostile_zip.h"
#include "archive/memory_archive.h"
#include "helpers/cancelling_listener.h"
#include "helpers/full_disk.h"
#include "helpers/stream_helpers.h"
#include "helpers/without_root.h"
#include "zip/zip_fixture.h"

#include <Brimcore/archive/filter_listener.h>
#include <Brimcore/archive/items/item_set.h>
#include <Brimcore/archive/options/item_filter.h>

#include <sys/stat.h>
#include <sys/sysmacros.h>

#include <functional>
#include <thread>

namespace {

namespace fs = std::filesystem;

using ZuExtractFileFlag::wholeTree;

// Tells all there is to know of a folder's content.
std::string describe(fs::path const& folder)
{
    // Name, kind, mode, date, link target and number of links, then a checksum for each file. Both
    // lists are sorted, as the order in which find meets files isn't fixed. The folder's own line
    // is among them, so its date counts, too.
    return runCommand(
               "cd '" + folder.native() +
               "' && find . -printf '%P %y %m %T@ %l %n\n' | LC_ALL=C sort && find . -type f -exec md5sum {} + | sort")
        .output;
}

// The log and the listener are shared state: extract puts a new log in place at each call, so log
// speaks of the latest one, while a listener stays until it is replaced.
class Extraction : public ZipTest {
protected:
    static ZuPtr<ZuItemOptions> extracting(ZU_OVERWRITE rule = ZU_OVERWRITE_ALWAYS, unsigned short flags = 3)
    {
        ZuPtr<ZuItemOptions> const options = zuCreateItemOptions(ZU_ARCHIVE_ZIP);
        options->setOverwrite(rule);
        options->setOptionFlags(flags);
        return options;
    }

    // Front to back asks for the sequential option, and otherwise the flags are cleared.
    ZuPtr<ZuExtractArchiveFile> open(ZuArchiveContext* context, bool frontToBack = false)
    {
        ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
        options->setFlags(frontToBack ? ZuArchiveOption::sequential : 0);
        return zuOpenArchiveFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, options);
    }

    unsigned int extract(ZuItemOptions* options, unsigned int flags = wholeTree, bool frontToBack = false,
                         ZuArchiveContext* context = nullptr)
    {
        // A context passed in is used as it is and gets the log as one more listener, beside those
        // that the test has added. Without one, each call has a fresh context.
        ZuPtr<ZuArchiveContext> const used = context ? ZuPtr(context) : newContext();
        log = makeObject<ExtractionLog>();
        used->addProgressListener(log);
        used->setFilterListener(listener);
        return open(used, frontToBack)
            ->extractFilePattern(used, L"*", wide(target).c_str(), nullptr, options, nullptr, flags);
    }

    // Not made beforehand. Tests that need something to lie there create it, and the others leave
    // that to the extraction.
    fs::path const target = folder / "target";
    ZuPtr<ZuItemFilterListener> listener;
};

// Refuses the name "unwanted", accepts the others, and hands conflicts to a function that the test
// supplies.
class Answers : public ZuCounted<ZuItemFilterListener> {
public:
    // Must be set before a conflict can come up, as calling an empty std::function throws.
    std::function<unsigned int(std::string const& path, ZuString& newName)> onConflict;
    std::vector<std::string> asked;

    void* getInterface(unsigned int) override { return nullptr; }
    unsigned int filterItem(ZuArchiveRootFolder*, wchar_t const* path, ZuStat&, unsigned int direction) override
    {
        EXPECT_EQ(direction, +extracting);
        asked.push_back(fs::path(nativeFromWide(path)).filename());
        // The name has just been appended, so the last one is the one in question. A 1 leaves the
        // item out.
        return asked.back() == "unwanted" ? 1U : +accept;
    }
    unsigned int resolveConflict(ZuArchiveRootFolder*, wchar_t const* path, ZuStat const&, ZuStat const&, unsigned int,
                                 ZuString& newName) override
    {
        return onConflict(nativeFromWide(path), newName);
    }
};

} // namespace

// However an archive tries to get out of its destination: nothing beside it changes, and every extraction ends.
TEST_F(Extraction, StaysInsideTheDestination)
{
    // Unix modes with the file type in the upper digits: 012 is a symbolic link, 010 a regular
    // file and 004 a folder.
    constexpr unsigned int link = 0120777, file = 0100644, directory = 0040777;
    fs::path const outside = folder / "outside";
    std::string const away = outside.native();
    // An earlier archive may have prepared the way.
    struct {
        std::vector<ZipEntry> first, second;
    } const attempts[] = {
        {{}, {{"../outside/canary", "x"}, {"a/../../outside/canary", "x"}, {"./../outside/new", "x"}}},
        {{}, {{away + "/canary", "x"}, {"/" + away + "/new", "x"}, {"..\\outside\\canary", "x"}}},
        {{{"s", "../outside", link}}, {{"s/canary", "x"}, {"s/new", "x"}, {"s/sub/", "", directory}}},
        {{{"s", away, link}, {"a/b", "../..", link}}, {{"s/", "", 0040000}, {"a/b/outside/canary", "x"}}},
        {{{"s", away + "/canary", link}, {"t", "../outside/new", link}}, {{"s", "x"}, {"t", "x"}}},
        {{}, {{"s", away, link}, {"s/canary", "x"}, {"s", "", 0040000}}},
        {{}, {{"s", "", link, away}, {"s/canary", "x"}, {"d/", "", directory}, {"d", "../outside", link}}},
        {{}, {{"h", "", file, "../outside/canary", true}, {"h", "x"}, {"i", "", file, away + "/canary", true}}},
        {{{"s", away + "/canary", link}}, {{"h", "", file, "s", true}, {"s", "", file, "s", true}, {"flat/h", "x"}}},
        {{}, {{"self", "self", link}, {"self/x", "x"}, {"loop/l", "../loop", link}, {"loop/x", "x"}}},
        {{}, {{"loop/l", "", file, "loop", true}, {"loop/m", "", link, "../loop"}, {"loop/x", "x"}}},
    };
    // The place that nothing may reach. Its file is there for attempts to overwrite, and names
    // like new are for attempts to add.
    fs::create_directory(outside);
    writeFile(outside / "canary", "untouched");
    // Old dates on the file and then on its folder. Even a file that was made and removed again
    // would leave the folder with a new date, and describe would show it.
    ASSERT_EQ(runCommand("touch -d '2020-01-01' '" + away + "/canary' '" + away + "'").status, 0);
    std::string const before = describe(outside);
    fs::path preparing = folder / "first.zip";
    for (auto const& [first, second] : attempts) {
        SCOPED_TRACE(second[0].name + ' ' + second[0].data);
        makeZip(preparing, first);
        makeZip(archive, second);
        // Three bits give eight ways: bit 0 chooses the option flags, bit 1 whole paths or none,
        // bit 2 the direction. Number 5 has bits 0 and 2, so it uses flags 0x03, drops the paths
        // and reads front to back.
        for (unsigned int variant = 0; variant < 8; ++variant) {
            removeTree(target);
            // extract reads the path in archive, so the preparing one is swapped in for a single
            // call and then back.
            std::swap(archive, preparing);
            extract(extracting());
            std::swap(archive, preparing);
            // The second round meets what the first has left, such as links that the same archive
            // has planted.
            for (int round = 0; round < 2; ++round)
                extract(extracting(ZU_OVERWRITE_ALWAYS, variant & 1 ? 0x03 : 0x33),
                        variant & 2 ? wholeTree : +ZuExtractFileFlag::recurse, variant & 4);
        }
        ASSERT_EQ(describe(outside), before);
        // The outside folder, the two archives and the destination. A fifth entry would be
        // something written beside them.
        ASSERT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 4);
    }
}

TEST_F(Extraction, ExistingFilesFollowTheRules)
{
    // Also the index into the dates below. The entry itself is dated 12:30:58, so 12:30:50 is
    // older and 12:31:10 newer.
    enum Target { missing, older, same, newer };
    struct {
        ZU_OVERWRITE rule;
        ZU_PROCESS_MODE mode;
        Target existing;
        // 0 means that the file was written; other numbers are the status expected in the log.
        unsigned int result;
    } const cases[] = {
        {ZU_OVERWRITE_NEVER, ZU_PROCESS_ALL, missing, 0},      {ZU_OVERWRITE_NEVER, ZU_PROCESS_ALL, older, 13},
        {ZU_OVERWRITE_NEVER_1, ZU_PROCESS_ALL, newer, 13},     {ZU_OVERWRITE_ALWAYS, ZU_PROCESS_ALL, newer, 0},
        {ZU_OVERWRITE_ALWAYS_3, ZU_PROCESS_ALL, older, 0},     {ZU_OVERWRITE_ASK, ZU_PROCESS_ALL, missing, 0},
        {ZU_OVERWRITE_ASK, ZU_PROCESS_ALL, older, 13},         {ZU_OVERWRITE_ASK_6, ZU_PROCESS_ALL, older, 13},
        {ZU_OVERWRITE_NEVER, ZU_PROCESS_FRESHEN, missing, 12}, {ZU_OVERWRITE_NEVER, ZU_PROCESS_FRESHEN, older, 0},
        {ZU_OVERWRITE_ALWAYS, ZU_PROCESS_FRESHEN, same, 15},   {ZU_OVERWRITE_ALWAYS, ZU_PROCESS_FRESHEN, newer, 14},
        {ZU_OVERWRITE_NEVER, ZU_PROCESS_UPDATE, missing, 0},   {ZU_OVERWRITE_NEVER, ZU_PROCESS_UPDATE, older, 0},
        {ZU_OVERWRITE_ALWAYS, ZU_PROCESS_UPDATE, same, 15},    {ZU_OVERWRITE_ALWAYS, ZU_PROCESS_UPDATE, newer, 14},
    };
    makeZip(archive, {{"file", "from the archive"}});
    fs::create_directory(target);
    for (auto const& [rule, mode, existing, result] : cases) {
        SCOPED_TRACE(testing::Message() << rule << ' ' << mode << ' ' << existing);
        // The cases share one destination, so the file of the case before has to go.
        fs::remove(target / "file");
        if (existing != missing) {
            writeFile(target / "file", "old");
            char const* const dates[] = {"", "12:30:50", "12:30:58", "12:31:10"};
            runCommand("touch -d '2024-02-29 " + std::string(dates[existing]) + "' '" + target.native() + "/file'");
        }
        ZuPtr<ZuItemOptions> const options = extracting(rule);
        // With freshen and update the dates decide and the rule gives way: an older file is
        // replaced in spite of "never", and a newer one stays in spite of "always".
        options->setProcessMode(mode);
        EXPECT_EQ(extract(options), result == 0 ? 1U : 0U);
        EXPECT_EQ(log->failures, result ? (std::map<std::string, unsigned int>{{"file", result}})
                                        : (std::map<std::string, unsigned int>{}));
        // This status belongs to the one case where nothing was there and nothing may be made.
        // With the other failures the old file must still have its text.
        if (result == 12)
            EXPECT_FALSE(fs::exists(target / "file"));
        else
            EXPECT_EQ(readFile(target / "file"), result ? "old" : "from the archive");
    }
}

TEST_F(Extraction, ListenerDecidesAboutExistingFiles)
{
    fs::path const elsewhere = folder / "elsewhere";
    // The answer decides first: 0 writes, 1 keeps, and 17 looks for a free number, where r(1).txt
    // is taken and so r(2).txt is used. A new name together with 0 sends the file there and leaves
    // the old one alone.
    struct {
        char const* what;
        unsigned int answer;
        std::string newName;
        Files files;
    } const cases[] = {
        {"replaced", 0, "", {{"target/r.txt", "new"}, {"target/r(1).txt", "taken"}}},
        {"kept", 1, "", {{"target/r.txt", "old"}, {"target/r(1).txt", "taken"}}},
        {"numbered", 17, "", {{"target/r.txt", "old"}, {"target/r(1).txt", "taken"}, {"target/r(2).txt", "new"}}},
        {"renamed",
         0,
         (elsewhere / "deep/name").native(),
         {{"target/r.txt", "old"}, {"target/r(1).txt", "taken"}, {"elsewhere/deep/name", "new"}}},
    };
    // The second entry is refused by the filter, so it must not turn up in the files of any case.
    makeZip(archive, {{"r.txt", "new"}, {"unwanted", "x"}});
    for (auto const& [what, answer, newName, files] : cases) {
        SCOPED_TRACE(what);
        // Clears just the destination. The case that writes elsewhere therefore comes last, or its
        // file would show up in those after it.
        fs::remove_all(target);
        fs::create_directory(target);
        writeFile(target / "r.txt", "old");
        writeFile(target / "r(1).txt", "taken");
        ZuPtr<Answers> const answers = makeObject<Answers>();
        answers->onConflict = [&](std::string const& path, ZuString& name) {
            EXPECT_EQ(path, target / "r.txt");
            // An empty name in the table leaves the parameter as it came.
            if (!newName.empty())
                name = wideFromNative(newName).c_str();
            return answer;
        };
        listener = answers;
        extract(extracting(ZU_OVERWRITE_ASK));
        Files found;
        // Walks the whole temporary folder and not just the destination, so a file that went
        // astray is found, too.
        for (auto const& entry : fs::recursive_directory_iterator(folder.path())) {
            if (entry.is_regular_file() && entry.path() != archive)
                found[entry.path().lexically_relative(folder.path())] = readFile(entry.path());
        }
        EXPECT_EQ(found, files);
    }
    ZuPtr<Answers> const answers = makeObject<Answers>();
    // The last case has left r.txt in place, so the question comes up again, and this answer has
    // to end the whole call with an exception.
    answers->onConflict = [](std::string const&, ZuString&) { return ZuStatus::cancelled; };
    listener = answers;
    EXPECT_THROW(extract(extracting(ZU_OVERWRITE_ASK)), ZuException);
}

TEST_F(Extraction, ListenerCanSendItemsElsewhere)
{
    // Offers the second version of the listener, which may change the path and not just judge it.
    class Redirecting : public ZuCounted<ZuItemFilterListener2> {
    public:
        std::map<std::string, fs::path> places;

        // Hands out the second version on request. That is how the extraction can learn that there
        // is more than filterItem.
        void* getInterface(unsigned int id) override { return partOf<ZuItemFilterListener2>(this, id); }
        // Refuses everything. If the older method were asked instead of filterItemPath, no file
        // would arrive and the test would fail.
        unsigned int filterItem(ZuArchiveRootFolder*, wchar_t const*, ZuStat&, unsigned int) override { return 1; }
        unsigned int filterItemPath(ZuArchiveRootFolder*, ZuString& path, ZuStat&, unsigned int) override
        {
            // Looks up the last part of the path alone; items without a place of their own go
            // where they would have gone.
            auto const place = places.find(fs::path(nativeFromWide(path.view())).filename());
            if (place != places.end())
                path = wideFromNative(place->second.native()).c_str();
            return accept;
        }
        unsigned int resolveConflict(ZuArchiveRootFolder*, wchar_t const*, ZuStat const&, ZuStat const&, unsigned int,
                                     ZuString&) override
        {
            return accept;
        }
    };
    fs::create_directories(folder / "real");
    // Two links to the same folder: this one beside the destination, the other inside it. The
    // first may be followed, the second may not.
    fs::create_directory_symlink("real", folder / "link");
    fs::create_directories(target);
    fs::create_directory_symlink("../real", target / "planted");
    makeZip(archive, {{"d/e/file", "in the folder"}, {"d/single", "alone"}, {"d/misled", "x"}});
    ZuPtr<Redirecting> const redirecting = makeObject<Redirecting>();
    redirecting->places = {
        {"e", folder / "link/new"}, {"single", folder / "link/renamed"}, {"misled", target / "planted/file"}};
    ZuPtr<ZuArchiveContext> const context = newContext();
    context->setFilterListener(redirecting);
    log = makeObject<ExtractionLog>();
    context->addProgressListener(log);
    ZuPtr<ZuExtractArchiveFile> const reader = open(context);
    // Begins at d and not with a pattern. The folder e is sent away, and its file has to follow
    // without being named in the places.
    reader->extractFile(context, reader->findItem(L"d", ZuItemFlag::any), wide(target).c_str(), nullptr, extracting(),
                        nullptr, wholeTree);
    EXPECT_EQ(readFile(folder / "real/new/file"), "in the folder");
    EXPECT_EQ(readFile(folder / "real/renamed"), "alone");
    // Inside the destination a link may be the work of an archive.
    EXPECT_FALSE(fs::exists(folder / "real/file"));
    EXPECT_EQ(log->failures, (std::map<std::string, unsigned int>{{"d/misled", ZuStatus::accessDenied}}));
}

// Data that turn out wrong must not cost the file that they were to replace.
TEST_F(Extraction, DamagedItemsLeaveTheOldFile)
{
    ZuPtr<ZuArchiveContext> const writing = newContext();
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(writing);
    add(writing, writer, L"deflated", compressible(50'000), itemOptions());
    add(writing, writer, L"stored", incompressible(50'000), itemOptions(ZU_METHOD_STORE));
    add(writing, writer, L"secret", "text", itemOptions(ZU_METHOD_DEFLATE, ZU_ENCRYPT_AES_256));
    add(writing, writer, L"good", "good", itemOptions());
    writer->saveFile(writing, 0);
    std::string bytes = readFile(archive);
    // Changes packed data of the first entry.
    bytes[100] ^= 0x55;
    // Stored data lie in the archive as they are, so their first 20 bytes find them. One bit at
    // 30,000 of 50,000 is turned: the data can be read to the end, and just the check value tells
    // that they are wrong.
    bytes[bytes.find(incompressible(50'000).substr(0, 20)) + 30'000] ^= 1;
    writeFile(archive, bytes);

    for (bool const frontToBack : {false, true}) {
        fs::remove_all(target);
        fs::create_directory(target);
        for (char const* const name : {"deflated", "stored", "secret", "good"})
            writeFile(target / name, "old");
        // The password is wrong for the third entry, while "good" has none and is the one item
        // that counts.
        EXPECT_EQ(extract(extracting(), wholeTree, frontToBack, newContext({"wrong"})), 1U)
            << testing::PrintToString(log->failures);
        EXPECT_EQ(log->failures.size(), 3U) << testing::PrintToString(log->failures);
        for (char const* const name : {"deflated", "stored", "secret"})
            EXPECT_EQ(readFile(target / name), "old") << name;
        EXPECT_EQ(readFile(target / "good"), "good");
        // The same four names as before, so no half-written file stays beside them.
        EXPECT_EQ(std::distance(fs::directory_iterator(target), {}), 4);
    }
}

TEST_F(Extraction, FullDiskEndsItAndLeavesTheOldFile)
{
    ZuPtr<ZuArchiveContext> const writing = newContext();
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(writing);
    // The map sorts by name, so one small file comes before the large one and another after it.
    // The latter shows whether the extraction went on.
    for (auto const& [name, content] : Files{{"a", "x"}, {"large", incompressible(300'000)}, {"z", "x"}})
        add(writing, writer, wideFromNative(name), content, itemOptions());
    writer->saveFile(writing, 0);
    for (bool const frontToBack : {false, true}) {
        fs::remove_all(target);
        fs::create_directory(target);
        writeFile(target / "large", "old");
        writeFile(target / "z", "old");
        {
            // The 300,000 bytes can't be packed smaller and don't fit. The limit ends with the
            // block, before the results are looked at.
            FullDisk const limit(100'000);
            unsigned int const status = statusOf([&] { extract(extracting(), wholeTree, frontToBack); });
            // By way of the directory the call ends with the failure. Front to back it goes on to
            // the end, and the failure stands in the log alone.
            EXPECT_EQ(status, frontToBack ? 0U : ZuStatus::fileTooLarge);
        }
        EXPECT_EQ(log->failures, (std::map<std::string, unsigned int>{{"large", ZuStatus::fileTooLarge}}));
        EXPECT_EQ(readFile(target / "large"), "old");
        // Comes after the large file, so it is replaced where the walk went on and still old where
        // it ended.
        EXPECT_EQ(readFile(target / "z"), frontToBack ? "x" : "old");
        EXPECT_EQ(std::distance(fs::directory_iterator(target), {}), 3);
    }
}

// A folder stands where a file should go: that is told, whichever way the archive is read.
TEST_F(Extraction, FailureToOpenATargetIsToldAsItIs)
{
    makeZip(archive, {{"name", "x"}, {"z", "x"}});
    // The folder has the name of the first entry. The second entry has nothing in its way and is
    // the one that counts.
    fs::create_directories(target / "name");
    for (bool const frontToBack : {false, true}) {
        EXPECT_EQ(extract(extracting(), wholeTree, frontToBack), 1U);
        EXPECT_EQ(log->failures, (std::map<std::string, unsigned int>{{"name", ZuStatus::pathIsFolder}}))
            << frontToBack;
    }
}

// An entry that asks for a newer program is no empty file, whatever way it is read.
TEST_F(Extraction, WhatCantBeReadIsAFailure)
{
    makeZip(archive, {{"new", "content"}});
    std::string bytes = readFile(archive);
    // Where the version needed to extract stands, counted from the start of each header. The local
    // header opens the archive, and the central one begins with PK\1\2.
    constexpr std::size_t localVersion = 4, centralVersion = 6;
    // Both headers are changed, so that they agree and neither way of reading finds a lower
    // version.
    bytes[localVersion] = bytes[bytes.find("PK\1\2") + centralVersion] = 99;
    writeFile(archive, bytes);
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuExtractArchiveFile> const reader = open(context);
    constexpr unsigned int decoded = ZuExtractFlag::verify | 0x2;
    ZuPtr<ZuStream> const target = zuCreateMemoryStream(nullptr, 100);
    EXPECT_EQ(
        statusOf([&] { reader->extractToStream(context, reader->findItem(L"new", ZuItemFlag::any), target, decoded); }),
        ZuStatus::missingObject);
    unsigned int result = 0;
    // A plain function pointer can't capture anything, so the result travels through the last
    // parameter. The returned 0 lets the walk go on.
    ZuExtractCallback* const keepResult = [](ZuArchiveContext*, ZuArchiveItem*, unsigned int, ZuPtr<ZuStream>&,
                                             unsigned int ended, void* kept) {
        *static_cast<unsigned int*>(kept) = ended;
        return 0U;
    };
    // No item counts, and yet the call itself doesn't throw: the failure reaches the callback.
    EXPECT_EQ(reader->extractArchive(context, keepResult, &result, decoded), 0U);
    EXPECT_EQ(result, ZuStatus::missingObject);
}

// Even if it is read where it lies.
TEST_F(Extraction, ArchiveInAnotherHasATreeOfItsOwn)
{
    makeZip(archive, {{"/top/absolute", "a"}, {"../climbing", "b"}});
    // The first archive is read before the second is written over it, since arguments are
    // evaluated before the call.
    makeZip(archive, {{"inner.zip", readFile(archive)}});
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuExtractArchiveFile> const outer = open(context);
    ZuPtr<ZuStream> const data =
        outer->extractStream(context, outer->findItem(L"inner.zip", ZuItemFlag::any), ZuExtractFlag::raw);
    ZuPtr<ZuExtractArchive> const inner = zuOpenArchiveStream(session, context, data, ZU_ARCHIVE_ZIP, nullptr);
    // Both archives are open at once. Two files here and one there show that neither tree has
    // taken in the items of the other.
    EXPECT_EQ(inner->itemCount(ZuItemFlag::file, true), 2U);
    EXPECT_EQ(outer->itemCount(ZuItemFlag::file, true), 1U);
    EXPECT_TRUE(inner->findItem(L"/top/absolute", ZuItemFlag::any));
    EXPECT_FALSE(inner->findItem(L"/inner.zip", ZuItemFlag::any));
}

TEST_F(Extraction, FoldersTakeTheirFilesBeforeTheirMode)
{
    // Neither folder may be written to by its owner. If the modes were set as the folders are
    // made, the inner folder and the file could no longer be created.
    makeZip(archive, {{"closed/", "", 0040555},
                      {"closed/inner/", "", 0040500},
                      {"closed/inner/file", "x", 0100400},
                      {"implied/file", "x"}});
    ::chmod(folder.path().c_str(), 0777);
    ::chmod(archive.c_str(), 0644);
    {
        // Root may write into closed folders, which would hide a wrong order. So this part runs as
        // another user, for whom folder and archive were opened just before.
        WithoutRoot const user;
        // The three entries below closed, the file in implied, and the folder implied, which has
        // no entry but counts, too.
        EXPECT_EQ(extract(extracting()), 5U) << testing::PrintToString(log->failures);
        EXPECT_EQ(readFile(target / "closed/inner/file"), "x");
    }
    auto const modeOf = [&](char const* name) {
        struct stat status {};
        ::stat((target / name).c_str(), &status);
        return status.st_mode & 07777;
    };
    EXPECT_EQ(modeOf("closed"), 0555U);
    EXPECT_EQ(modeOf("closed/inner"), 0500U);
    // No entry tells its mode, so it gets the usual one, 0777 less a umask of 022.
    EXPECT_EQ(modeOf("implied"), 0755U);
    // The date is that of the entry, although the inner folder was made in it later. So dates have
    // to be set after the content is in place.
    EXPECT_EQ(runCommand("date -r '" + target.native() + "/closed' '+%F %T'").output, "2024-02-29 12:30:58\n");

    // Files alone bring their folders along, and don't change one that is there.
    ::chmod((target / "implied").c_str(), 0700);
    // The closed modes from before would get in the way of the second extraction.
    removeTree(target / "closed");
    ZuPtr<ZuArchiveContext> const context = newContext();
    // The pattern matches the files and not the folders' own entries. The inner folder therefore
    // comes with 0755 and not with 0500.
    open(context)->extractFilePattern(context, L"*file", wide(target).c_str(), nullptr, extracting(), nullptr,
                                      wholeTree);
    EXPECT_EQ(modeOf("implied"), 0700U);
    EXPECT_EQ(modeOf("closed/inner"), 0755U);
}

// An old file is replaced by a new one beside it, where the folder takes one.
TEST_F(Extraction, WritesInPlaceWhereTheFolderIsClosed)
{
    makeZip(archive, {{"file", "new"}, {"missing", "new"}});
    ::chmod(folder.path().c_str(), 0777);
    ::chmod(archive.c_str(), 0644);
    fs::create_directory(target);
    // Longer than the new text, so that a remainder would show if the file weren't cut when
    // written in place.
    writeFile(target / "file", "old and longer");
    ::chmod((target / "file").c_str(), 0666);
    ::chmod(target.c_str(), 0555);
    {
        // Gives the closed folder its effect: the file itself may be written, but no name can be
        // added, and "missing" has to fail.
        WithoutRoot const user;
        extract(extracting());
    }
    EXPECT_EQ(readFile(target / "file"), "new");
    EXPECT_FALSE(fs::exists(target / "missing"));
    EXPECT_EQ(log->failures.at("missing"), ZuStatus::accessDenied);

    // Damage still costs nobody the old file.
    std::string bytes = readFile(archive);
    // Changes the data of the first entry, whose check value then no longer fits. Writing straight
    // into the file would have spoilt it before that was noticed.
    bytes[bytes.find("new")] = 'N';
    writeFile(archive, bytes);
    {
        WithoutRoot const user;
        extract(extracting());
    }
    EXPECT_EQ(readFile(target / "file"), "new");
    EXPECT_EQ(log->failures.at("file"), ZuStatus::wrongCheckValue);
}

TEST_F(Extraction, SpecialEntriesNeedTheRightOptions)
{
    // A pipe, a character device, a program with the set-user and set-group bits, a link to
    // nothing and a link without a target.
    makeZip(archive, {{"pipe", "", 0010640},
                      {"device", "", 0020666, std::string("\1\0\0\0\3\0\0\0", 8)},
                      {"program", "x", 0106755},
                      {"dangling", "nowhere", 0120777},
                      {"empty link", "", 0120777}});
    extract(extracting());
    // The pipe and the dangling link are made without further permission. The device is refused,
    // and an empty target is no link at all.
    EXPECT_EQ(log->failures, (std::map<std::string, unsigned int>{{"device", ZuStatus::openFailed},
                                                                  {"empty link", ZuStatus::invalidRequest}}));
    EXPECT_TRUE(fs::is_fifo(target / "pipe"));
    EXPECT_EQ(fs::read_symlink(target / "dangling"), "nowhere");
    struct stat status {};
    ::stat((target / "program").c_str(), &status);
    // The upper bits 06000 are dropped here and come back below with restoreOwner. Handed to
    // whoever unpacks, they would grant rights of another account.
    EXPECT_EQ(status.st_mode & 07777, 0755U);
    // Ordinary users can't give files away or make devices, so the rest needs root. Even root may
    // be refused a device, which is why a logged failure will do.
    if (::geteuid() == 0) {
        extract(extracting(ZU_OVERWRITE_ALWAYS, 3 | ZuItemOption::restoreOwner));
        ::stat((target / "program").c_str(), &status);
        EXPECT_EQ(status.st_mode & 07777, 06755U);
        EXPECT_TRUE(fs::is_character_file(target / "device") || log->failures.contains("device"));
    }
}

TEST_F(Extraction, NodesThatCannotBeMadeLeaveTheOldFile)
{
    // Both entries meet an old file. The link can be made by an ordinary user, the device can't.
    makeZip(archive, {{"device", "", 0020666, std::string("\1\0\0\0\3\0\0\0", 8)}, {"link", "elsewhere", 0120777}});
    fs::create_directory(target);
    for (char const* const name : {"device", "link"})
        writeFile(target / name, "old");
    // The other user must be able to make and replace names here. What fails afterwards is then
    // the making of the device and not the access to the folder.
    for (fs::path const& path : {folder.path(), target})
        ::chmod(path.c_str(), 0777);
    ::chmod(archive.c_str(), 0644);
    {
        WithoutRoot const user;
        // With restoreOwner the device is really attempted and not turned down beforehand.
        extract(extracting(ZU_OVERWRITE_ALWAYS, 3 | ZuItemOption::restoreOwner));
    }
    EXPECT_EQ(log->failures.size(), 1U);
    EXPECT_EQ(readFile(target / "device"), "old");
    EXPECT_EQ(fs::read_symlink(target / "link"), "elsewhere");
    // The two names alone: whatever was made on the way to replacing them is gone again.
    EXPECT_EQ(std::distance(fs::directory_iterator(target), {}), 2);
}

// A pipe has nobody at its other end unless somebody comes, least of all when the archive brought it.
TEST_F(Extraction, WritesIntoPipesOnlyWhereSomebodyReads)
{
    constexpr unsigned short intoNodes = 3 | ZuItemOption::specialFiles;
    makeZip(archive, {{"a/p", "", 0010666}, {"b/p", "data"}});
    // Without their folders both entries go to the same name. The pipe comes first, and the data
    // must end up in a file in its place, as nobody would read from the pipe.
    extract(extracting(ZU_OVERWRITE_ALWAYS, intoNodes), ZuExtractFileFlag::recurse);
    EXPECT_EQ(readFile(target / "p"), "data");

    fs::remove(target / "p");
    ASSERT_EQ(::mkfifo((target / "p").c_str(), 0600), 0);
    makeZip(archive, {{"p", "data"}});
    // This pipe was there before the extraction. With no reader the entry has to fail at once,
    // where an ordinary open for writing would wait for ever.
    EXPECT_EQ(extract(extracting(ZU_OVERWRITE_ALWAYS, intoNodes)), 0U);
    EXPECT_EQ(log->failures, (std::map<std::string, unsigned int>{{"p", ZuStatus::openFailed}}));
    std::string received;
    // A pipe needs both ends open at the same time, so the reading goes on in a second thread
    // while the extraction writes.
    std::thread reader([&] { received = readFile(target / "p"); });
    EXPECT_EQ(extract(extracting(ZU_OVERWRITE_ALWAYS, intoNodes)), 1U);
    // The text is written by the other thread and may be looked at only once that has ended.
    reader.join();
    EXPECT_EQ(received, "data");

    // Some containers let nobody make a device, or open it.
    fs::remove(target / "p");
    if (::mknod((target / "p").c_str(), S_IFCHR | 0600, makedev(1, 3)) == 0 && std::ofstream(target / "p")) {
        EXPECT_EQ(extract(extracting(ZU_OVERWRITE_ALWAYS, intoNodes)), 1U);
        // Still a device: the data went into it, and no file took its place.
        EXPECT_TRUE(fs::is_character_file(target / "p"));
    }
}

// The mask is for permissions, and a folder's entry may hold anything.
TEST_F(Extraction, ItemsStayWhatTheyAre)
{
    makeZip(archive, {{"folder/", "content", 0040755}, {"link", "folder", 0120777}});
    ZuPtr<ZuItemOptions> const options = extracting();
    // The Unix mode stands in the upper 16 bits of the attributes. The mask lets the nine
    // permission bits through and not the type, by which a folder or link is known.
    options->setAttributeMask(0777U << 16);
    for (bool const frontToBack : {false, true}) {
        fs::remove_all(target);
        extract(options, wholeTree, frontToBack);
        EXPECT_EQ(log->failures, (std::map<std::string, unsigned int>{}));
        EXPECT_TRUE(fs::is_directory(target / "folder"));
        // Only the directory at the end tells what is a link.
        EXPECT_EQ(fs::is_symlink(target / "link"), !frontToBack);
    }
}

TEST_F(Extraction, HardLinksLeadToTheFileOfTheSameExtraction)
{
    // A chain: third leads to second, and that to first, which alone has data. The last entry
    // leads to a name that isn't there.
    makeZip(archive, {{"d/first", "content"},
                      {"d/second", "", 0100644, "d/first", true},
                      {"third", "", 0100644, "d/second", true},
                      {"lost", "", 0100644, "nowhere", true}});
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuExtractArchiveFile> const reader = open(context);
    // One reader and one context serve all the calls, so what they remember of earlier files is
    // put to the test as well.
    auto const extractTo = [&](fs::path const& place, unsigned short options) {
        return reader->extractFilePattern(context, L"*", wide(place).c_str(), nullptr,
                                          extracting(ZU_OVERWRITE_ALWAYS, options), nullptr, wholeTree);
    };
    // The same place twice, then another one: what was written before is no reason to lose anything.
    for (char const* const place : {"target", "target", "other"}) {
        SCOPED_TRACE(place);
        // The folder d and three names; the link that leads nowhere doesn't count.
        EXPECT_EQ(extractTo(folder / place, 3), 4U);
        for (char const* const name : {"d/first", "d/second", "third"}) {
            EXPECT_EQ(readFile(folder / place / name), "content");
            // Exactly three: the names share one file, and none hangs on to the file of an earlier
            // round or of the other place.
            EXPECT_EQ(fs::hard_link_count(folder / place / name), 3U);
        }
        EXPECT_FALSE(fs::exists(folder / place / "lost"));
    }
    // A link is asked back when somebody has worked on the file.
    writeFile(target / "d/first", "changed");
    fs::remove(target / "third");
    // The first file now says something else. A link to it would bring the wrong text, so the
    // content has to come from the archive again, and the changed file stays as it is.
    EXPECT_EQ(reader->extractFile(context, reader->findItem(L"third", ZuItemFlag::any), wide(target).c_str(), nullptr,
                                  extracting(ZU_OVERWRITE_ALWAYS, 3), nullptr, wholeTree),
              1U);
    EXPECT_EQ(readFile(target / "third"), "content");
    EXPECT_EQ(readFile(target / "d/first"), "changed");
    fs::remove_all(target);
    // With this flag the names become separate files, each with a link count of one.
    extractTo(target, 3 | ZuItemOption::hardLinks);
    EXPECT_EQ(readFile(target / "third"), "content");
    EXPECT_EQ(fs::hard_link_count(target / "third"), 1U);
}

TEST_F(Extraction, LeavesNoArchiveOpenWhereOneContextServesMany)
{
    // Counts the entries under /proc/self/fd. The descriptor used for counting is in both numbers
    // and so cancels out.
    auto const openFiles = [] { return std::distance(fs::directory_iterator("/proc/self/fd"), {}); };
    makeZip(archive, {{"file", "content"}, {"link", "file", 0120777}, {"twin", "", 0100644, "file", true}});
    ZuPtr<ZuArchiveContext> const context = newContext();
    auto const before = openFiles();
    // Takes turns between the two ways of reading. Five rounds on one context would add up if each
    // left its archive open.
    for (int i = 0; i < 5; ++i)
        EXPECT_EQ(extract(extracting(), wholeTree, i % 2, context), 3U);
    // The last one may be asked for a further link.
    EXPECT_LE(openFiles(), before + 1);
}

// In place of a link to a folder come all the files in it. But not for ever: links may double them at each step.
TEST_F(Extraction, CopiesWhatLinksLeadTo)
{
    constexpr unsigned int link = 0120777;
    // The link l leads to the folder d, and in d the link file leads to a beside it. So l/file
    // needs a link followed inside a folder that was itself reached by a link.
    std::vector<ZipEntry> entries = {{"d/a", "x"}, {"d/e/b", "y"}, {"l", "", link, "d"}, {"d/file", "", link, "a"}};
    makeZip(archive, entries);
    extract(extracting(ZU_OVERWRITE_ALWAYS, 0x13));
    EXPECT_TRUE(log->failures.empty()) << testing::PrintToString(log->failures);
    for (auto const& [file, content] : Files{{"l/a", "x"}, {"l/e/b", "y"}, {"l/file", "x"}})
        EXPECT_EQ(readFile(target / file), content);
    fs::remove_all(target);
    ZuPtr<ZuItemFilter> const filter = zuCreateItemFilter();
    // Matches the path under the link's name as well: l/e/b must stay away although the data come
    // from d/e/b.
    filter->addExcludePattern(L"*/b");
    ZuPtr<ZuArchiveContext> const context = newContext();
    open(context)->extractFilePattern(context, L"*", wide(target).c_str(), nullptr,
                                      extracting(ZU_OVERWRITE_ALWAYS, 0x13), filter, wholeTree);
    EXPECT_TRUE(fs::exists(target / "l/a"));
    EXPECT_FALSE(fs::exists(target / "l/e/b"));

    entries.clear();
    // Both links at each level lead to the next folder, so the paths double twenty times: 2 to the
    // power of 20 is more than a million ways to one file.
    for (int level = 0; level < 20; ++level) {
        for (char const* const name : {"/a", "/b"})
            entries.push_back({std::to_string(level) + name, "", link, "../" + std::to_string(level + 1)});
    }
    entries.push_back({"20/file", "x"});
    makeZip(archive, entries);
    // The archive has 62 items: 40 links, one file and 21 folders. The bound is 101 times that,
    // far below a million, so the copying has to stop by itself. As a mere test it writes nothing.
    EXPECT_LT(extract(extracting(ZU_OVERWRITE_ALWAYS, 0x13), wholeTree | ZuExtractFileFlag::testOnly), 101 * 62U);
}

TEST_F(Extraction, GoesDeeperThanPathsDo)
{
    std::string path;
    // A thousand folders of five characters each make 5,000, more than the 4,096 that Linux takes
    // for one path.
    for (int i = 0; i < 1000; ++i)
        path += "abcd/";
    makeZip(archive, {{path + "file", "x"}});
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuExtractArchiveFile> const reader = open(context);
    // The thousand folders and the file.
    EXPECT_EQ(reader->extractFile(context, reader->findItem(L"abcd", ZuItemFlag::any), wide(target).c_str(), nullptr,
                                  extracting(), nullptr, wholeTree),
              1001U);
    // Asked by way of find, which goes down folder by folder; opening the file by its whole path
    // would fail.
    EXPECT_EQ(runCommand("find '" + target.native() + "' -name file -size 1c | wc -l").output, "1\n");
}

TEST_F(Extraction, DestinationCanBeNamedInManyWays)
{
    makeZip(archive, {{"sub/file", "x"}, {"top", "y"}});
    fs::create_directories(folder / "here/real");
    fs::create_directory_symlink("real", folder / "here/link");
    // The current folder belongs to the whole process, so it is remembered and set again at the
    // end.
    fs::path const before = fs::current_path();
    fs::current_path(folder / "here");
    // The destination as given, and where it should lead as seen from here. The link leads on to
    // real, and an empty name means the current folder, as the dot does.
    for (auto const& [destination, result] : {std::pair(L"new/deep", "new/deep"),
                                              {L"./slash/", "slash"},
                                              {L"../here/up//", "up"},
                                              {L"link", "real"},
                                              {L".", "."},
                                              {L"", "."}}) {
        ZuPtr<ZuArchiveContext> const context = newContext();
        EXPECT_EQ(
            open(context)->extractFilePattern(context, L"*", destination, nullptr, extracting(), nullptr, wholeTree),
            3U)
            << result;
        EXPECT_EQ(readFile(folder / "here" / result / "sub/file"), "x");
        EXPECT_EQ(readFile(folder / "here" / result / "top"), "y");
        // Some names lead to the same folder, so the subfolder goes before the next one is tried.
        fs::remove_all(folder / "here" / result / "sub");
    }
    // The program's own folder may be gone.
    fs::create_directory(folder / "gone");
    fs::current_path(folder / "gone");
    fs::remove(folder / "gone");
    // The destination is an absolute path, so the extraction mustn't fail because the current
    // folder can't be found.
    EXPECT_EQ(extract(extracting()), 3U);
    fs::current_path(before);
}

TEST_F(Extraction, LeavesWhatUnzipLeaves)
{
    fs::path const source = folder / "source";
    fs::create_directories(source / "sub/été");
    fs::create_directories(source / "closed");
    writeFile(source / "program", "#!/bin/sh");
    writeFile(source / "private", "x");
    writeFile(source / "sub/read only", "x");
    writeFile(source / "sub/été/large", compressible(100'000));
    writeFile(source / "closed/inside", "x");
    fs::create_symlink("sub/été/large", source / "link");
    fs::create_symlink("nowhere", source / "sub/dangling");
    // All the seconds are even, since the old date field of a zip counts in steps of two. The
    // closed folder gets its mode last, after its content and dates are done.
    ASSERT_EQ(
        runCommand("cd '" + source.native() +
                   "' && chmod 755 program && chmod 600 private && chmod 444 'sub/read only' && "
                   "find . -exec touch -hd '2018-01-01 01:02:04' {} + && "
                   "touch -d '2021-07-01 10:20:30' program sub/été/large && touch -d '2020-12-24 18:00:00' private && "
                   "touch -d '2019-05-05 05:05:06' sub closed && chmod 500 closed")
            .status,
        0);
    std::string const in = "cd '" + source.native() + "' && ", to = " '" + archive.native() + "'";
    // Four programs that write their zips differently. The last is given three names and leaves
    // out the link and the closed folder at the top.
    for (std::string const& command :
         {in + "zip -qry" + to + " .", in + "7z a -tzip -snl" + to + " .", in + "bsdtar --format zip -cf" + to + " *",
          in + "python3 -m zipfile -c" + to + " program private sub"}) {
        SCOPED_TRACE(command);
        // Some of these programs add to an archive that is there, and entries of the one before
        // would remain.
        fs::remove(archive);
        ASSERT_EQ(runCommand(command).status, 0);
        fs::path const expected = folder / "expected";
        CommandResult const unzip = runCommand("LC_ALL=C.UTF-8 unzip -q" + to + " -d '" + expected.native() + "'");
        ASSERT_EQ(unzip.status, 0) << unzip.output;
        extract(extracting());
        EXPECT_EQ(log->failures.size(), 0U) << testing::PrintToString(log->failures);
        // A link's own date doesn't matter.
        auto const list = [](fs::path const& tree) {
            // Lists name, kind, mode and date of whatever isn't a link, and for links just the
            // target.
            return runCommand("cd '" + tree.native() +
                              "' && { find . -mindepth 1 ! -type l -printf '%P %y %m %Ts\n'; find . -type l -printf "
                              "'%P %l\n'; } "
                              "| LC_ALL=C sort")
                .output;
        };
        EXPECT_EQ(list(target), list(expected));
        // Compares the contents, and links by where they lead and not by what lies there.
        EXPECT_EQ(runCommand("diff -r --no-dereference '" + target.native() + "' '" + expected.native() + "'").output,
                  "");
        for (fs::path const& tree : {target, expected}) {
            // One folder came out without write permission for its owner, and nothing could be
            // removed from it.
            runCommand("chmod -R u+rwx '" + tree.native() + "'");
            fs::remove_all(tree);
        }
    }
    ::chmod((source / "closed").c_str(), 0700);
}

TEST_F(Extraction, FrontToBackGivesTheSameFiles)
{
    fs::path const source = folder / "source";
    fs::create_directories(source / "sub/empty");
    writeFile(source / "sub/text", compressible(200'000));
    writeFile(source / "noise", incompressible(100'000));
    ASSERT_EQ(runCommand("cd '" + source.native() + "' && touch -d '2022-02-02 02:02:02' sub/text noise && zip -qr '" +
                         archive.native() + "' .")
                  .status,
              0);
    // The files noise and sub/text, and the folders sub and sub/empty.
    EXPECT_EQ(extract(extracting(), wholeTree, true), 4U);
    EXPECT_EQ(runCommand("diff -r '" + source.native() + "' '" + target.native() + "'").output, "");

    // A file that stays is told once, and doesn't count.
    fs::remove(target / "noise");
    writeFile(target / "sub/text", "old");
    // Nobody is there to answer, so the old text stays. The two folders and the file that was
    // removed before make three.
    EXPECT_EQ(extract(extracting(ZU_OVERWRITE_ASK), wholeTree, true), 3U);
    EXPECT_EQ(readFile(target / "sub/text"), "old");
    EXPECT_EQ(log->failures, (std::map<std::string, unsigned int>{{"sub/text", 1}}));
    EXPECT_EQ(readFile(target / "noise"), incompressible(100'000));
}

TEST_F(Extraction, SinglePassRestoresLinks)
{
    auto const item = [](auto... parts) { return makeObject<MemoryItem>(parts...); };
    // The order matters, as the archive is read in one pass: the hard links name items that come
    // before them. The one to ../outside has nothing to lead to.
    ZuPtr<MemoryArchive> const solid = newMemoryArchive(
        session, {item(L"a/file", 0100640, "content"), item(L"a/same", 0100640, "", ZU_LINK_HARD, L"a/file"),
                  item(L"b/damaged", 0100644, "damaged"), item(L"b/lost", 0100644, "", ZU_LINK_HARD, L"../outside"),
                  item(L"b/pipe", 0010600, ""), item(L"b/pipe too", 0100600, "", ZU_LINK_HARD, L"b/pipe"),
                  item(L"b/told", 0120777, "", ZU_LINK_SYMBOLIC, L"../a/file"),
                  item(L"b/twice", 0100777, "", ZU_LINK_HARD, L"b/told"), item(L"b/written", 0120777, "../a/same"),
                  item(L"c", 0100644, "last")});
    ZuPtr<ZuExtractArchiveFile> const reader = ExtractArchiveFile::create(solid);
    fs::create_directories(target / "b");
    writeFile(target / "b/damaged", "old");
    writeFile(target / "b/told", "old");
    ZuPtr<ZuArchiveContext> const context = newContext();
    log = makeObject<ExtractionLog>();
    context->addProgressListener(log);
    // Twelve items with the folders a and b. The damaged one and the lost link don't count, which
    // leaves ten.
    EXPECT_EQ(
        reader->extractFilePattern(context, L"*", wide(target).c_str(), nullptr, extracting(), nullptr, wholeTree),
        10U);
    EXPECT_EQ(log->failures, (std::map<std::string, unsigned int>{{"b/damaged", ZuStatus::damagedArchive}}));
    EXPECT_EQ(readFile(target / "a/same"), "content");
    EXPECT_EQ(fs::hard_link_count(target / "a/same"), 2U);
    EXPECT_EQ(readFile(target / "b/damaged"), "old");
    EXPECT_FALSE(fs::exists(target / "b/lost"));
    EXPECT_TRUE(fs::is_fifo(target / "b/pipe"));
    EXPECT_TRUE(fs::is_fifo(target / "b/pipe too"));
    EXPECT_EQ(fs::read_symlink(target / "b/told"), "../a/file");
    // A hard link to a symbolic one must lead where that one leads, and not become a copy of the
    // file behind it.
    EXPECT_EQ(fs::read_symlink(target / "b/twice"), "../a/file");
    // Here the target stands in the data. It leads to a/same, itself a hard link, so the content
    // arrives over two steps.
    EXPECT_EQ(readFile(target / "b/written"), "content");

    // The walk ends with the last item that is wanted.
    fs::remove_all(target);
    ZuPtr<ZuArchiveItemSet> const set = zuCreateArchiveItemSet();
    set->addItem(reader->findItem(L"a/file", ZuItemFlag::any));
    // Added twice on purpose: the item still counts once.
    set->addItem(reader->findItem(L"a/file", ZuItemFlag::any));
    EXPECT_EQ(reader->extractFileSet(context, set, wide(target).c_str(), nullptr, extracting(), nullptr, wholeTree,
                                     ZuItemFlag::any, 0, 0),
              1U);
    EXPECT_EQ(readFile(target / "a/file"), "content");
}

TEST_F(Extraction, PatternsSetsAndFiltersSelect)
{
    makeZip(archive, {{"a.txt", "1"}, {"B.TXT", "2"}, {"d/c.txt", "3"}, {"d/e/f.doc", "4"}, {"d/e/g.txt", "5"}});
    // Empties the destination after listing it, so that each call reports just the extraction
    // before it.
    auto const found = [&] {
        std::vector<std::string> names;
        for (auto const& entry : fs::recursive_directory_iterator(target)) {
            if (entry.is_regular_file())
                names.push_back(entry.path().lexically_relative(target));
        }
        std::ranges::sort(names);
        fs::remove_all(target);
        fs::create_directory(target);
        return names;
    };
    using Names = std::vector<std::string>;
    fs::create_directory(target);
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuItemFilter> const filter = zuCreateItemFilter();
    filter->addExcludePattern(L"*g.txt");
    // It decides by its own date, and its own view of capitals.
    ZuPtr<ZuItemFilter> const longAgo = zuCreateItemFilter();
    longAgo->setFilterFlags(0);
    longAgo->setExcludePattern(L"B.TXT\0D/*.TXT\0");
    // With a span of zero the limit is this very day in 1980, so the date alone keeps none of the
    // entries back.
    longAgo->setRelativeDate(ZuDate(1980, 1, 2, 0, 0, 0));
    longAgo->setNewerDate(ZuDateSpan(0), ZU_DATE_MODIFY);
    for (bool const frontToBack : {false, true}) {
        ZuPtr<ZuExtractArchiveFile> const reader = open(context, frontToBack);
        auto const extractAll = [&](wchar_t const* pattern, ZuItemFilter* used, unsigned int flags) {
            open(context, frontToBack)
                ->extractFilePattern(context, pattern, wide(target).c_str(), nullptr, extracting(), used, flags);
            return found();
        };
        // B.TXT is missing, since the pattern itself goes by capitals. The star also covers
        // slashes, so d/e/g.txt is found.
        EXPECT_EQ(extractAll(L"*.txt", nullptr, wholeTree), (Names{"a.txt", "d/c.txt", "d/e/g.txt"}));
        EXPECT_EQ(extractAll(L"*.txt", filter, wholeTree), (Names{"a.txt", "d/c.txt"}));
        // The filter remembers which of its rules took effect, here the excluding pattern.
        EXPECT_EQ(filter->getUsageMask(), +ZuFilterUse::excludePatterns);
        EXPECT_EQ(extractAll(L"nothing", nullptr, wholeTree), Names());
        EXPECT_EQ(extractAll(L"*", longAgo, wholeTree), (Names{"a.txt", "d/e/f.doc"}));
        // Without the whole tree, the files of all levels end up side by side.
        EXPECT_EQ(extractAll(L"d/*", nullptr, +ZuExtractFileFlag::recurse), (Names{"c.txt", "f.doc", "g.txt"}));
    }
    ZuPtr<ZuExtractArchiveFile> const reader = open(context);
    ZuPtr<ZuArchiveItemSet> const set = zuCreateArchiveItemSet();
    set->addItem(reader->findItem(L"d/e", ZuItemFlag::any));
    set->addItem(reader->findItem(L"a.txt", ZuItemFlag::any));
    // The folder e with its two files, and a.txt.
    EXPECT_EQ(reader->extractFileSet(context, set, wide(target).c_str(), nullptr, extracting(), nullptr, wholeTree,
                                     ZuItemFlag::any, 0, 9),
              4U);
    EXPECT_EQ(found(), (Names{"a.txt", "d/e/f.doc", "d/e/g.txt"}));
    // From a folder on, its own path doesn't count.
    ZuArchiveItem* const d = reader->findItem(L"d", ZuItemFlag::any);
    // With d as the base, paths begin below it: e/f.doc and not d/e/f.doc.
    reader->extractFile(context, reader->findItem(L"d/e", ZuItemFlag::any), wide(target).c_str(),
                        interfaceOf<ZuArchiveFolder>(d), extracting(), nullptr, wholeTree);
    EXPECT_EQ(found(), (Names{"e/f.doc", "e/g.txt"}));
    // A filter goes by whole paths, wherever the extraction begins.
    ZuPtr<ZuItemFilter> const notInner = zuCreateItemFilter();
    notInner->addExcludePattern(L"d/e/*");
    // Once from the top and once from d. The base shortens the paths that are written, but the
    // pattern must go on matching d/e in both.
    for (ZuArchiveFolder* const base : {static_cast<ZuArchiveFolder*>(nullptr), interfaceOf<ZuArchiveFolder>(d)}) {
        reader->extractFile(context, d, wide(target).c_str(), base, extracting(), notInner,
                            +ZuExtractFileFlag::recurse);
        EXPECT_EQ(found(), Names{"c.txt"});
    }
    // A test decodes everything and writes nothing.
    EXPECT_EQ(reader->extractFilePattern(context, L"*", wide(target).c_str(), nullptr, extracting(), nullptr,
                                         wholeTree | ZuExtractFileFlag::testOnly),
              7U);
    // The seven items counted were the five files and the folders d and d/e, and the destination
    // is still empty.
    EXPECT_EQ(found(), Names());
}

TEST_F(Extraction, LineEndsBecomeThoseOfTheReader)
{
    // The length is given because the text has zeros in it, at which a plain literal would end.
    std::string const binary("\0\1\n\0\r\n", 6);
    makeZip(archive, {{"text", "one\ntwo\r\nthree"}, {"binary", binary}});
    ZuPtr<ZuItemOptions> const options = extracting();
    options->setEOLMode(ZU_EOL_CRLF);
    for (bool const frontToBack : {false, true}) {
        EXPECT_EQ(extract(options, wholeTree, frontToBack), 2U) << testing::PrintToString(log->failures);
        // The single line feed gets a carriage return. The pair that was complete must not get a
        // second one.
        EXPECT_EQ(readFile(target / "text"), "one\r\ntwo\r\nthree");
        // Has a single line feed, too, but the zeros show that it is no text, so not a byte may
        // change.
        EXPECT_EQ(readFile(target / "binary"), binary);
    }
}

// One answer is enough, also while data pass by that can only be read once.
TEST_F(Extraction, CancelsFrontToBackAtTheFirstAnswer)
{
    struct CancelsData : CancellingListener {
        // Goes up when a set begins and down when it ends. At 0 after the cancelling, each begun
        // set was also ended.
        int openSets = 0;
        unsigned int progressBegin(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS kind, wchar_t const*,
                                   unsigned long long) override
        {
            openSets += kind == ZU_PROGRESS_EXTRACT_SET;
            return 0;
        }
        unsigned int progress(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS kind, wchar_t const*,
                              unsigned long long, unsigned long long) override
        {
            // Lets everything pass until data are on their way, and then cancels.
            return kind == ZU_PROGRESS_EXTRACT_DATA ? ZuStatus::cancelled : 0;
        }
        unsigned int progressEnd(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS kind, wchar_t const*,
                                 unsigned int) override
        {
            openSets -= kind == ZU_PROGRESS_EXTRACT_SET;
            return 0;
        }
    };
    ZuPtr<ZuArchiveContext> const writing = newContext();
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(writing);
    // Large enough for progress to be told while its data are read. The small entry after it must
    // not be written any more.
    add(writing, writer, L"large", compressible(600'000), itemOptions());
    add(writing, writer, L"later", "x", itemOptions());
    writer->saveFile(writing, 0);
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<CancelsData> const listener = makeObject<CancelsData>();
    context->addProgressListener(listener);
    EXPECT_EQ(statusOf([&] { extract(extracting(), wholeTree, true, context); }), ZuStatus::cancelled);
    // The destination was made, but the begun file is gone and the later one never came.
    EXPECT_TRUE(fs::is_empty(target));
    EXPECT_EQ(listener->openSets, 0);
}

// Wherever the user stops it: a file is there whole, or as it was.
TEST_F(Extraction, CancellingLeavesWholeFiles)
{
    Files const files = {{"large", compressible(1'000'000)}, {"sub/small", "x"}, {"sub/text", compressible(300'000)}};
    ZuPtr<ZuArchiveContext> const writing = newContext();
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(writing);
    for (auto const& [name, content] : files)
        add(writing, writer, wideFromNative(name), content, itemOptions());
    writer->saveFile(writing, 0);
    for (bool const frontToBack : {false, true}) {
        unsigned int cancelled = 0;
        // The number of the question that is answered with a cancel. It goes up by one with each
        // run, so the stop comes a little later each time.
        for (unsigned int at = 0;; ++at) {
            fs::remove_all(target);
            fs::create_directory(target);
            writeFile(target / "large", "old");
            ZuPtr<ZuArchiveContext> const context = newContext();
            ZuPtr<CancellingListener> const cancelling =
                makeObject<CancellingListener>(at, CancellingListener::insists);
            context->addProgressListener(cancelling);
            unsigned int status = 0;
            try {
                extract(extracting(), wholeTree, frontToBack, context);
            } catch (ZuException const& failure) {
                status = failure.getStatus();
                ++cancelled;
            }
            // Both ways round: a cancel must reach the caller as such, and a run in which it
            // didn't come up must end without a failure.
            ASSERT_EQ(status, cancelling->hasAsked() ? ZuStatus::cancelled : 0U) << at;
            for (auto const& entry : fs::recursive_directory_iterator(target)) {
                if (!entry.is_regular_file())
                    continue;
                std::string const name = entry.path().lexically_relative(target);
                std::string const content = readFile(entry.path());
                // A temporary file left behind would have a name that isn't in the list.
                ASSERT_TRUE(files.contains(name)) << name;
                ASSERT_TRUE(content == files.at(name) || content == "old") << name << ' ' << at;
            }
            // The number was beyond the last question, so the extraction ran to its end and no
            // later place is left to try.
            if (status == 0)
                break;
        }
        // Guards the test itself: with too few questions, the loop would end early and prove
        // little.
        EXPECT_GT(cancelled, 8U);
    }
}
