/*
 * Tests how files on disk get into archives: the names and attributes they receive, what is left
 * out, and what remains on disk after failures, cancelling or a clash of names. AddingFiles holds
 * the common parts: a source folder, options that make names relative to it, and pack(), which
 * writes a new archive and answers the names in it. The program's own stat() and fstat() replace
 * those of the C library, and can hide inode numbers while numbersNoFiles is set. That flag, the
 * current folder and TMPDIR belong to the whole process, so the tests that change them put them
 * back.
 */
#include "helpers/cancelling_listener.h"
#include "helpers/full_disk.h"
#include "helpers/open_file_limit.h"
#include "helpers/stream_helpers.h"
#include "helpers/without_root.h"
#include "zip/zip_fixture.h"

#include <Brimcore/archive/filter_listener.h>
#include <Brimcore/archive/options/item_filter.h>

#include <dlfcn.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <sys/un.h>
#include <unistd.h>

#include <set>
#include <thread>

namespace {

// As some disks do that another system shares.
bool numbersNoFiles = false;

// RTLD_NEXT finds the C library's function behind the replacement of the same name; calling it by
// name would come back here without end. File is a path for stat() and a descriptor for fstat().
template <class File>
int readStatus(char const* function, File file, struct stat* status)
{
    int const result = reinterpret_cast<int (*)(File, struct stat*)>(::dlsym(RTLD_NEXT, function))(file, status);
    // After a failure the status holds nothing to change, and the result goes to the caller as it
    // is.
    if (result == 0 && numbersNoFiles)
        status->st_ino = 0;
    return result;
}

} // namespace

// C linkage and the exact signature let this definition take the place of the library's, also for
// calls from the code under test.
extern "C" int stat(char const* path, struct stat* status) noexcept
{
    return readStatus("stat", path, status);
}

extern "C" int fstat(int file, struct stat* status) noexcept
{
    return readStatus("fstat", file, status);
}

namespace {

namespace fs = std::filesystem;

class AddingFiles : public ZipTest {
protected:
    static constexpr unsigned int wholeTree = ZuAddFlag::recurse | ZuAddFlag::storePaths;

    // Names start below the source folder: "top/a" for the file a in its folder top. The default
    // flag gives folders entries of their own, which names() shows with a slash at the end.
    ZuPtr<ZuItemOptions> storing(unsigned short flags = ZuItemOption::storeFolders)
    {
        ZuPtr<ZuItemOptions> const options = itemOptions();
        options->setOptionFlags(flags);
        options->setRelativePath(wide(source.path()).c_str());
        return options;
    }

    // Adds each path into a new archive; answers the names in it as another tool lists them.
    std::set<std::string> pack(std::vector<fs::path> const& paths, ZuItemOptions* options,
                               unsigned int flags = wholeTree, ZuItemFilter* filter = nullptr)
    {
        ZuPtr<ZuArchiveContext> const context = newContext();
        // A new log for each archive, so a failure from an earlier pack() can't spoil a later
        // check.
        reports = makeObject<Reports>();
        context->addProgressListener(reports);
        context->setFilterListener(listener);
        ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
        for (fs::path const& path : paths)
            writer->addFile(context, wide(path).c_str(), nullptr, nullptr, options, filter, flags);
        writer->saveFile(context, 0);
        return names();
    }

    // Python's zipfile reads the archive here, so an error that the library's writer and reader
    // have in common would still be noticed.
    std::set<std::string> names() const
    {
        // Python gets \n as a real line break, since a for statement can't follow an import on the
        // same line.
        std::string const listing =
            runCommand(
                "python3 -c 'import sys, zipfile\nfor n in zipfile.ZipFile(sys.argv[1]).namelist(): print(n)' '" +
                archive.native() + "'")
                .output;
        std::set<std::string> all;
        // print() ends each name with a line break, so "a\nb\n" gives "a" and "b", and nothing is
        // left behind the last one.
        for (std::size_t at = 0, end; (end = listing.find('\n', at)) != listing.npos; at = end + 1)
            all.insert(listing.substr(at, end - at));
        return all;
    }

    // The archive itself counts as well. A temporary file left in its folder makes the number one
    // too high.
    std::ptrdiff_t filesBeside() const { return std::distance(fs::directory_iterator(folder.path()), {}); }

    // The files that were reported with a status, and their statuses.
    class Reports : public ExtractionLog {
    public:
        unsigned int progressEnd(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS kind, wchar_t const* name,
                                 unsigned int result) override
        {
            // The key is the bare file name: two files of one name in different folders would
            // share an entry.
            if (kind == ZU_PROGRESS_ADD_FILE && result != 0)
                failures[fs::path(nativeFromWide(name)).filename()] = result;
            return 0;
        }
    };

    TemporaryFolder source;
    ZuPtr<Reports> reports;
    ZuPtr<ZuItemFilterListener> listener;
};

// What a tree is made of, a line for each entry: kind, mode, date, where a link points, how many names it has.
std::string describe(fs::path const& folder)
{
    // -mindepth 1 leaves out the folder itself, which differs between source and target. A fixed
    // sort order makes the two descriptions comparable as text.
    return runCommand("cd '" + folder.native() +
                      "' && find . -mindepth 1 -printf '%P %y %m %Ts %l %n\n' | LC_ALL=C sort")
        .output;
}

} // namespace

TEST_F(AddingFiles, TreeComesBackAsItWas)
{
    fs::path const top = source / "top";
    fs::create_directories(top / "empty");
    fs::create_directories(top / "été/deep");
    writeFile(top / "été/deep/file", compressible(100'000));
    writeFile(top / "nothing", "");
    writeFile(top / ".hidden", "h");
    writeFile(top / "script", "#!/bin/sh");
    writeFile(top / "secret", "s");
    ::chmod((top / "script").c_str(), 0755);
    ::chmod((top / "secret").c_str(), 0600);
    ::mkfifo((top / "pipe").c_str(), 0640);
    // A second name for one file. describe() prints the number of names, so extraction must join
    // them again and not make two copies.
    fs::create_hard_link(top / "script", top / "été/same script");
    fs::create_symlink("été/deep/file", top / "link");
    fs::create_symlink("nowhere", top / "dangling");
    // Leads back to top. It's stored as a link here, so the walk doesn't go round.
    fs::create_symlink("..", top / "été/loop");
    // Folder dates come last, since making an entry changes the date of the folder around it. Mode
    // 555 checks that a folder that can't be written to comes back, too.
    ASSERT_EQ(runCommand("cd '" + source.path().native() +
                         "' && touch -hd '2021-03-04 05:06:08' top/script top/secret && "
                         "chmod 555 top/empty && touch -d '2020-02-29 12:00:00' top/empty top/été/deep top/été top")
                  .status,
              0);

    std::set<std::string> const found = pack({top}, storing(ZuItemOption::storeFolders | ZuItemOption::hardLinks));
    EXPECT_EQ(found,
              (std::set<std::string>{"top/", "top/.hidden", "top/dangling", "top/empty/", "top/link", "top/nothing",
                                     "top/pipe", "top/script", "top/secret", "top/été/", "top/été/deep/",
                                     "top/été/deep/file", "top/été/loop", "top/été/same script"}));
    EXPECT_TRUE(reports->failures.empty());

    TemporaryFolder const target;
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuExtractArchiveFile> const reader =
        zuOpenArchiveFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_DETECT, nullptr);
    log = makeObject<ExtractionLog>();
    context->addProgressListener(log);
    reader->extractFilePattern(context, L"*", wide(target.path()).c_str(), nullptr, nullptr, nullptr,
                               ZuExtractFileFlag::keepPaths | ZuExtractFileFlag::recurse);
    EXPECT_TRUE(log->failures.empty()) << testing::PrintToString(log->failures);
    // A link's own date can't be kept.
    ASSERT_EQ(runCommand("cd '" + target.path().native() + "' && for l in $(cd '" + source.path().native() +
                         "' && find . -type l); do touch -hr '" + source.path().native() + "'/$l $l; done")
                  .status,
              0);
    EXPECT_EQ(describe(target.path()), describe(source.path()));
    EXPECT_EQ(readFile(target / "top/été/deep/file"), compressible(100'000));
    EXPECT_EQ(readFile(target / "top/été/same script"), "#!/bin/sh");
    ::chmod((target / "top/empty").c_str(), 0755);
}

TEST_F(AddingFiles, OtherToolsRestoreSymbolicLinks)
{
    fs::create_directories(source / "top/dir");
    writeFile(source / "top/dir/file", "content");
    fs::create_symlink("dir/file", source / "top/link");
    fs::create_symlink("dir", source / "top/folder link");
    // A lone 0xE9 is no valid UTF-8, so the target has to come through every conversion below byte
    // for byte.
    fs::create_symlink("d\xE9truit", source / "top/dangling");
    ZuPtr<ZuItemOptions> const encrypting = storing();
    encrypting->setEncryptMethod(ZU_ENCRYPT_TRADITIONAL, 0, 1);
    pack({source / "top"}, encrypting);
    // pack() writes to the same archive path each time, so the encrypted one must move aside
    // before the next call.
    fs::rename(archive, folder / "encrypted.zip");
    pack({source / "top"}, storing());
    ZuPtr<ZuArchiveContext> const context = newContext();
    auto const copy = [&](fs::path const& from, fs::path const& to, ZU_ARCHIVE_TYPE type) {
        zuOpenDelayFile(session, context, wide(from).c_str(), ZU_ARCHIVE_DETECT, nullptr)
            ->saveCopy(context, wide(to).c_str(), nullptr, type, nullptr, nullptr, ZU_SORT_NONE);
    };
    copy(archive, folder / "copy.zip", ZU_ARCHIVE_ZIP);
    copy(archive, folder / "copy.tar", ZU_ARCHIVE_TAR);
    // From ZIP to TAR and back: a link has to survive both directions to be found in again.zip.
    copy(folder / "copy.tar", folder / "again.zip", ZU_ARCHIVE_ZIP);
    // Solid archives are read in one pass, and those of 7z have a link's target only as its data.
    copy(archive, folder / "solid.tgz", ZU_ARCHIVE_TAR_GZIP);
    copy(folder / "solid.tgz", folder / "solid.zip", ZU_ARCHIVE_ZIP);
    // With -snl, 7z stores the links themselves and not the files they lead to.
    runCommand("cd '" + source.path().native() + "' && 7z a -bso0 -snl '" + (folder / "links.7z").native() + "' top");
    copy(folder / "links.7z", folder / "7z.zip", ZU_ARCHIVE_ZIP);
    std::string const unzip = "unzip -q -P 'correct horse'", sevenZip = "7z x -bso0 -snld -p'correct horse'",
                      bsdtar = "bsdtar -xf";
    // bsdtar is missing for encrypted.zip because its command carries no password. The other two
    // get one each time, and the archives that aren't encrypted have no use for it.
    for (auto const& [packed, commands] : {std::pair("test.zip", std::vector{unzip, sevenZip, bsdtar}),
                                           {"copy.zip", {unzip, sevenZip, bsdtar}},
                                           {"copy.tar", {sevenZip, bsdtar}},
                                           {"again.zip", {unzip, sevenZip, bsdtar}},
                                           {"solid.zip", {unzip, sevenZip, bsdtar}},
                                           {"7z.zip", {unzip, sevenZip, bsdtar}},
                                           {"encrypted.zip", {unzip, sevenZip}}}) {
        for (std::string const& command : commands) {
            // A new folder for each command, so that links restored by one tool can't pass for the
            // work of the next.
            TemporaryFolder const target;
            EXPECT_EQ(runCommand("cd '" + target.path().native() + "' && " + command + " '" +
                                 (folder / packed).native() + "' && find . -type l -printf '%P: %l\n' | LC_ALL=C sort")
                          .output,
                      "top/dangling: d\xE9truit\ntop/folder link: dir\ntop/link: dir/file\n")
                << command << ' ' << packed;
        }
    }
}

TEST_F(AddingFiles, FollowedLinksEnd)
{
    fs::create_directories(source / "top/sub");
    writeFile(source / "top/file", "content");
    fs::create_symlink("file", source / "top/alias");
    // Two steps up from top/sub is the source folder, which contains top: whoever follows this
    // link comes back to where the walk began.
    fs::create_symlink("../..", source / "top/sub/up");
    // The circle is cut where it closes. top/sub/up/ is the source folder, and the top found in it
    // is already being packed, so it gets an entry but nothing below it.
    EXPECT_EQ(pack({source / "top"}, storing(ZuItemOption::storeFolders | ZuItemOption::followLinks)),
              (std::set<std::string>{"top/", "top/alias", "top/file", "top/sub/", "top/sub/up/", "top/sub/up/top/"}));
    EXPECT_EQ(readAll(newContext()), (Files{{"top/file", "content"}, {"top/alias", "content"}}));

    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
    // The pattern matches the link alone. Its entry has the link's name and the content of the
    // file it points to.
    writer->addFilePattern(context, wide(source / "top/al*").c_str(), nullptr, storing(ZuItemOption::followLinks),
                           nullptr, ZuAddFlag::storePaths);
    writer->saveFile(context, 0);
    EXPECT_EQ(readAll(newContext()), (Files{{"top/alias", "content"}}));
}

// The host may have many open itself.
TEST_F(AddingFiles, DeepTreeNeedsFewOpenFiles)
{
    constexpr std::size_t depth = 50;
    fs::path deepest = source.path();
    for (std::size_t i = 0; i < depth; ++i)
        deepest /= "d";
    fs::create_directories(deepest);
    writeFile(deepest / "file", "content");
    // Fifty levels meet a limit of 40, so a walk that held one folder open for each level would
    // fail. The limit comes after the tree has been made.
    OpenFileLimit const few(40);
    // One entry for each of the fifty folders, and one for the file.
    EXPECT_EQ(pack({source / "d"}, storing()).size(), depth + 1);
    EXPECT_TRUE(reports->failures.empty());
}

TEST_F(AddingFiles, WhatCantBeReadIsReportedAndLeftOut)
{
    fs::create_directories(source / "top/closed");
    writeFile(source / "top/closed/inside", "x");
    writeFile(source / "top/forbidden", "x");
    writeFile(source / "top/open", "content");
    std::string const notUtf8 = "caf\xE9";
    // A name that isn't valid UTF-8 is no reason to leave a file out; its content must be found
    // below.
    writeFile(source / "top" / notUtf8, "old name");
    // bind() makes the socket's file, which stays after close(). The test expects it neither in
    // the archive nor among the failures: it's passed over without a report.
    sockaddr_un address{AF_UNIX, {}};
    std::snprintf(address.sun_path, sizeof address.sun_path, "%s", (source / "top/socket").c_str());
    int const server = ::socket(AF_UNIX, SOCK_STREAM, 0);
    ASSERT_EQ(::bind(server, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    ::close(server);
    // The user that WithoutRoot changes to has to enter the source folders and write the archive.
    for (fs::path const& path : {source.path(), source / "top", folder.path()})
        ::chmod(path.c_str(), 0777);
    ::chmod((source / "top/forbidden").c_str(), 0);
    ::chmod((source / "top/closed").c_str(), 0);
    {
        // Root reads files whatever their mode, so without this change nothing would be refused.
        WithoutRoot const user;
        pack({source / "top"}, storing());
    }
    EXPECT_EQ(reports->failures, (std::map<std::string, unsigned int>{{"forbidden", ZuStatus::accessDenied},
                                                                      {"closed", ZuStatus::accessDenied}}));
    ::chmod((source / "top/closed").c_str(), 0700);
    Files const found = readAll(newContext());
    // The two are top/open and the file with the odd name. The second is looked up with a
    // wildcard, which spares the test from knowing how its name is spelled in the archive.
    EXPECT_EQ(found.size(), 2U);
    EXPECT_EQ(found.at("top/open"), "content");
    EXPECT_EQ(runCommand("unzip -p '" + archive.native() + "' 'top/caf*'").output, "old name");
}

TEST_F(AddingFiles, NamesFollowThePathStorage)
{
    fs::create_directories(source / "a/b");
    writeFile(source / "a/b/file", "x");
    // Names in the archive have no slash in front, so the expected full path loses its first
    // character.
    std::string const full = (source / "a/b/file").native().substr(1);
    struct {
        ZU_PATH_STORE storage;
        unsigned int flags;
        std::string name;
    } const cases[] = {
        {ZU_PATH_RELATIVE, ZuAddFlag::storePaths, "a/b/file"},
        {ZU_PATH_RELATIVE, 0, "file"},
        {ZU_PATH_NAME_ONLY, ZuAddFlag::storePaths, "file"},
        {ZU_PATH_FULL, ZuAddFlag::storePaths, full},
    };
    for (auto const& [storage, flags, name] : cases) {
        // The storage and the flag work together: a relative path without storePaths shrinks to
        // the file name, and ZU_PATH_NAME_ONLY does so even with it.
        ZuPtr<ZuItemOptions> const options = storing();
        options->setPathStorage(storage);
        EXPECT_EQ(pack({source / "a/b/file"}, options, flags), std::set<std::string>{name});
    }
    // The way to the base may lead through a link.
    fs::create_directory_symlink(source / "a", source / "link");
    ZuPtr<ZuItemOptions> const linked = storing();
    // Base and file are both named through the link, so what remains between them is "b/file", as
    // without a link.
    linked->setRelativePath(wide(source / "link").c_str());
    EXPECT_EQ(pack({source / "link/b/file"}, linked), std::set<std::string>{"b/file"});
    // Without paths a tree becomes flat.
    writeFile(source / "a/other", "x");
    // Flags of 0 leave out storeFolders, so a and b get no entries and two bare file names remain.
    ZuPtr<ZuItemOptions> const options = storing(0);
    options->setPathStorage(ZU_PATH_NAME_ONLY);
    EXPECT_EQ(pack({source / "a"}, options), (std::set<std::string>{"file", "other"}));
}

TEST_F(AddingFiles, FoldersCanBeNamedInManyWays)
{
    fs::create_directories(source / "top/sub");
    writeFile(source / "top/sub/file", "x");
    fs::create_directory_symlink("top", source / "link");
    fs::path const before = fs::current_path();
    // The relative paths in the table start from here. The old folder is set again at the end of
    // the test, since it holds for the whole process.
    fs::current_path(source / "top");
    std::set<std::string> const whole = {"top/", "top/sub/", "top/sub/file"};
    std::set<std::string> const contents = {"sub/", "sub/file"};
    // The base cuts off what lies above the packed folder, not the folder's own name: "." gives
    // "top/" from source and from top itself. "../link" isn't followed, and so makes a single
    // entry.
    struct {
        char const* path;
        fs::path base;
        std::set<std::string> names;
    } const cases[] = {
        {"../top", source.path(), whole},     {"../top/", source.path(), whole},   {"sub/..", source.path(), whole},
        {".", source.path(), whole},          {"./sub", source / "top", contents}, {".", source / "top", whole},
        {"../link", source.path(), {"link"}},
    };
    for (auto const& [path, base, expected] : cases) {
        ZuPtr<ZuItemOptions> const options = storing();
        options->setRelativePath(wide(base).c_str());
        EXPECT_EQ(pack({path}, options), expected) << path << " from " << base;
    }
    fs::current_path(before);
}

TEST_F(AddingFiles, BackslashTakesTheNextCharacterAsItIs)
{
    writeFile(source / "ab", "plain");
    writeFile(source / "a\\b", "with backslash");
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
    std::wstring const folderPath = wide(source.path());
    // In C++ source "\\" is one backslash. This path therefore reads a\b and means the file ab;
    // the next one has two backslashes and means the file whose name contains one.
    EXPECT_TRUE(writer->addFile(context, (folderPath + L"/a\\b").c_str(), nullptr, L"1", nullptr, nullptr, 0));
    EXPECT_TRUE(writer->addFile(context, (folderPath + L"/a\\\\b").c_str(), nullptr, L"2", nullptr, nullptr, 0));
    // A missing file is answered with false, a null path with an exception. The archive can still
    // be saved after both, with the two files added before.
    EXPECT_FALSE(writer->addFile(context, (folderPath + L"/missing").c_str(), nullptr, nullptr, nullptr, nullptr, 0));
    EXPECT_THROW(writer->addFile(context, nullptr, nullptr, nullptr, nullptr, nullptr, 0), ZuException);
    writer->saveFile(context, 0);
    EXPECT_EQ(readAll(newContext()), (Files{{"1", "plain"}, {"2", "with backslash"}}));
}

TEST_F(AddingFiles, ReadsWhatTellsNoSize)
{
    ::mkfifo((source / "pipe").c_str(), 0600);
    // More than a pipe takes in at once by default on Linux, so reading and writing have to go on
    // side by side.
    std::string const content = compressible(200'000);
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
    auto const adding = [&](fs::path const& path, wchar_t const* name) {
        return writer->addFile(context, wide(path).c_str(), nullptr, name, storing(ZuItemOption::specialFiles), nullptr,
                               0);
    };
    // Files in /proc give 0 as their size though they have content. A reader that trusted the size
    // would pack nothing.
    EXPECT_TRUE(adding("/proc/version", L"version"));
    // Opening a pipe to write waits until somebody opens it to read, so the sender needs a thread
    // of its own.
    std::thread sender([&] { writeFile(source / "pipe", content); });
    EXPECT_TRUE(adding(source / "pipe", L"from the pipe"));
    sender.join();
    // Nobody writes any more.
    EXPECT_FALSE(adding(source / "pipe", L"nothing"));
    writer->saveFile(context, 0);
    EXPECT_EQ(difference(readAll(newContext()), {{"version", readFile("/proc/version")}, {"from the pipe", content}}),
              "");
}

// They share the tree of the finished archive.
TEST_F(AddingFiles, ReaderAndWriterOutliveEachOther)
{
    fs::create_directories(source / "top/sub");
    writeFile(source / "top/file", "content");
    auto const pathOf = [](ZuArchiveItem* item) {
        ZuString path;
        item->getFullName(path, nullptr, true);
        return path;
    };
    ZuPtr<ZuArchiveContext> const context = newContext();
    for (ZU_ARCHIVE_TYPE const type : {ZU_ARCHIVE_ZIP, ZU_ARCHIVE_TAR, ZU_ARCHIVE_TAR_GZIP}) {
        ZuPtr<ZuCreateArchiveFile> writer =
            zuCreateArchiveFile(session, context, wide(archive).c_str(), type, nullptr, nullptr);
        writer->addFile(context, wide(source / "top").c_str(), nullptr, nullptr, storing(), nullptr, wholeTree);
        writer->saveFile(context, 0);
        // Nobody keeps the reader that saveFile() answers, so it's gone by now and the writer has
        // to find the item alone.
        EXPECT_TRUE(pathOf(writer->findItem(L"top/file", ZuItemFlag::file)) == L"top/file") << type;

        writer = zuCreateArchiveFile(session, context, wide(archive).c_str(), type, nullptr, nullptr);
        writer->addFile(context, wide(source / "top").c_str(), nullptr, nullptr, storing(), nullptr, wholeTree);
        ZuPtr<ZuExtractArchiveFile> const reader = writer->saveFile(context, 0);
        // Now the other way round: the writer goes first, and the reader must still search the
        // tree and extract from it.
        writer = nullptr;
        auto* const sub = interfaceOf<ZuArchiveFolder>(reader->findItem(L"top/sub", ZuItemFlag::folder));
        // The slash in front starts the search at the top of the archive, although top/sub is
        // asked.
        EXPECT_TRUE(pathOf(sub->findItem(L"/top/file", ZuItemFlag::file)) == L"top/file") << type;
        TemporaryFolder const target;
        reader->extractFilePattern(context, L"*", wide(target.path()).c_str(), nullptr, nullptr, nullptr,
                                   ZuExtractFileFlag::keepPaths | ZuExtractFileFlag::recurse);
        EXPECT_EQ(readFile(target / "top/file"), "content") << type;
    }
}

// It would take in its own end, and never reach it.
TEST_F(AddingFiles, ArchiveLeavesItselfOut)
{
    fs::create_directory(source / "top");
    writeFile(source / "top/file", "x");
    // From here on the archive is written into the very folder that is packed.
    archive = source / "top/test.zip";
    // In the first round the tree holds no archive until this one is begun. In the second the
    // finished one already lies there and is about to be replaced. Neither may appear among the
    // names.
    for (char const* const what : {"new", "over the old one"})
        EXPECT_EQ(pack({source / "top"}, storing()), (std::set<std::string>{"top/", "top/file"})) << what;
}

TEST_F(AddingFiles, TakesFilesWithoutANumber)
{
    fs::create_directories(source / "top/folder");
    // The archive's own file is there as soon as data are written.
    for (char const* const name : {"top/a", "top/b", "top/folder/file"})
        writeFile(source / name, incompressible(200'000));
    // Leads back to top. The walk follows links in this test, and without inode numbers it must
    // recognise the circle in another way.
    fs::create_directory_symlink("..", source / "top/folder/loop");
    finder = makeObject<SegmentFinder>(folder.path());
    // From now on all files and folders seem to have the number 0. A comparison by number alone
    // would take each file for the archive itself and leave it out.
    numbersNoFiles = true;
    // Ten million is more than three files of 200,000 bytes need, so with either value one whole
    // archive results that names() can read.
    for (unsigned int const segmentSize : {0U, 10'000'000U}) {
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
        options->setSegmentSize(segmentSize);
        ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context, options);
        writer->addFile(context, wide(source / "top").c_str(), nullptr, nullptr, storing(ZuItemOption::followLinks),
                        nullptr, wholeTree);
        writer->saveFile(context, 0);
        EXPECT_EQ(names(), (std::set<std::string>{"top/a", "top/b", "top/folder/file"})) << segmentSize;
        fs::remove(archive);
    }
    numbersNoFiles = false;
}

// Somebody packs a document under its own name.
TEST_F(AddingFiles, ArchiveOfNothingButItselfReplacesNoFile)
{
    for (ZU_ARCHIVE_TYPE const type : {ZU_ARCHIVE_ZIP, ZU_ARCHIVE_TAR_GZIP}) {
        writeFile(archive, "the only copy");
        std::wstring const path = wide(archive);
        ZuPtr<ZuCreateArchiveFile> const writer = zuCreateArchiveFile(session, newContext(), path.c_str(), type);
        // The only input is also the target. It's left out, so nothing remains to save, and an
        // empty archive must not replace the file.
        writer->addFile(newContext(), path.c_str(), nullptr, nullptr, nullptr, nullptr, 0);
        EXPECT_EQ(statusOf([&] { writer->saveFile(newContext(), 0); }), ZuStatus::emptyArchive) << type;
        // The same for an archive that is edited without a file of its own. It learns its target
        // as late as save(), after the file has been added.
        ZuPtr<ZuDelayArchive> const edited = zuOpenDelayFile(session, newContext(), nullptr, type);
        edited->addFile(newContext(), path.c_str(), nullptr, nullptr, nullptr, nullptr, 0);
        EXPECT_EQ(statusOf([&] { edited->save(newContext(), path.c_str(), nullptr, nullptr, nullptr, ZU_SORT_NONE); }),
                  ZuStatus::emptyArchive)
            << type;
        EXPECT_EQ(readFile(archive), "the only copy") << type;
    }
}

// Somebody moves several documents into an archive that gets the name of one of them.
TEST_F(AddingFiles, ArchiveReplacesNoFileThatShouldMoveIntoIt)
{
    writeFile(source / "other", "other");
    constexpr struct {
        ZU_ARCHIVE_TYPE type;
        bool isMarkedLater;
    } cases[] = {{ZU_ARCHIVE_ZIP, false}, {ZU_ARCHIVE_ZIP, true}, {ZU_ARCHIVE_TAR_GZIP, false}};
    // The wish to remove the source comes with the options or, if isMarkedLater, as a flag on the
    // finished item. Both ways must end in the same refusal.
    for (auto const& [type, isMarkedLater] : cases) {
        writeFile(archive, "the only copy");
        ZuPtr<ZuItemOptions> const options = zuCreateItemOptions(type);
        options->setSaveActions(isMarkedLater ? 0 : ZuSaveAction::removeSource);
        ZuPtr<ZuDelayArchive> const edited = zuOpenDelayFile(session, newContext(), nullptr, type);
        for (fs::path const& path : {fs::path(archive), source / "other"}) {
            ZuArchiveItem* const item =
                edited->addFile(newContext(), wide(path).c_str(), nullptr, nullptr, options, nullptr, 0);
            if (isMarkedLater)
                edited->modifyItemFlags(newContext(), item, ZuItemFlag::removeSource, 0, false);
        }
        // The second attempt shows that a refused save hasn't dropped the item or its flag:
        // otherwise it might go through and overwrite the file.
        for (char const* const attempt : {"first", "second"})
            EXPECT_EQ(statusOf([&] {
                          edited->save(newContext(), wide(archive).c_str(), nullptr, nullptr, nullptr, ZU_SORT_NONE);
                      }),
                      ZuStatus::emptyArchive)
                << type << attempt;
        EXPECT_EQ(readFile(archive), "the only copy") << type;
        // This file could have been packed, but its source too must stay when the save as a whole
        // fails.
        EXPECT_EQ(readFile(source / "other"), "other") << type;
    }
}

// As a backup does that lies in the folder it saves.
TEST_F(AddingFiles, ArchiveThatMovesNothingReplacesAnOlderOneAmongItsFiles)
{
    writeFile(archive, "yesterday's");
    writeFile(source / "other", "other");
    ZuPtr<ZuItemOptions> const options = zuCreateItemOptions(ZU_ARCHIVE_ZIP);
    options->setSaveActions(ZuSaveAction::removeSource); // which only editable archives do
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(newContext());
    for (fs::path const& path : {fs::path(archive), source / "other"})
        writer->addFile(newContext(), wide(path).c_str(), nullptr, nullptr, options, nullptr, 0);
    writer->saveFile(newContext(), 0);
    // The old archive is the writer's own target and so isn't packed. Unlike in the test before,
    // no source is removed, and so the old one may be replaced.
    EXPECT_EQ(names(), std::set<std::string>{"other"});
}

TEST_F(AddingFiles, PatternsSelectAndFiltersLeaveOut)
{
    fs::create_directories(source / "sub/deep");
    // Each file contains its own name, so the comparison below also notices contents that were
    // swapped.
    for (char const* const name : {"a.txt", "b.doc", "sub/c.txt", "sub/deep/d.txt", "sub/deep/e.TXT"})
        writeFile(source / name, name);
    ZuPtr<ZuItemFilter> const filter = zuCreateItemFilter();
    filter->addExcludePattern(L"d.*");
    struct {
        wchar_t const* pattern;
        unsigned int flags;
        ZuItemFilter* filter;
        std::vector<std::string> names;
    } const cases[] = {
        {L"/*.txt", 0, nullptr, {"a.txt"}},
        {L"/*.txt", ZuAddFlag::recurse, nullptr, {"a.txt", "sub/c.txt", "sub/deep/d.txt"}},
        {L"/*.txt", ZuAddFlag::recurse, filter, {"a.txt", "sub/c.txt"}},
        {L"/*/*.txt", 0, nullptr, {"sub/c.txt"}},
        {L"/nothing*", ZuAddFlag::recurse, nullptr, {}},
    };
    for (auto const& [pattern, flags, used, expected] : cases) {
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
        // The answer is the number of files added. A pattern without a match gives 0 and no
        // exception.
        EXPECT_EQ(writer->addFilePattern(context, (wide(source.path()) + pattern).c_str(), nullptr, storing(0), used,
                                         flags | ZuAddFlag::storePaths),
                  expected.size());
        Files files;
        for (std::string const& name : expected)
            files[name] = name;
        writer->saveFile(context, 0);
        EXPECT_EQ(readAll(newContext()), files) << nativeFromWide(pattern);
    }
}

TEST_F(AddingFiles, FullDiskLeavesNoArchive)
{
    fs::create_directories(source / "top");
    writeFile(source / "top/a", incompressible(300'000));
    writeFile(source / "top/b", "x");
    // The data can't be compressed, so 300,000 bytes must run into the limit of 100,000 while they
    // are written.
    FullDisk const limit(100'000);
    // The failure concerns the archive and not the source file, so it has to reach the caller and
    // not end as a report about a file left out.
    EXPECT_EQ(statusOf([&] { pack({source / "top"}, storing()); }), ZuStatus::fileTooLarge);
    EXPECT_FALSE(fs::exists(archive));
}

TEST_F(AddingFiles, LeavesNothingOutForWantOfATemporaryFile)
{
    writeFile(source / "file", incompressible(400'000));
    ZuPtr<ZuArchiveContext> const context = newContext();
    char const* const usual = std::getenv("TMPDIR");
    ::setenv("TMPDIR", (source / "missing").c_str(), 1);
    // With threaded set, adding needs a temporary file here, and TMPDIR names a folder that
    // doesn't exist.
    ZuPtr<ZuCreateArchiveFile> const writer = zuCreateArchiveFileEx(
        session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr, nullptr, ZuArchiveFlag::threaded);
    // The source file is there: fileNotFound speaks of the temporary one. It must be thrown, or
    // the archive would be saved without a file that could have been read.
    EXPECT_EQ(statusOf([&] {
                  writer->addFile(context, wide(source / "file").c_str(), nullptr, nullptr, storing(), nullptr, 0);
              }),
              ZuStatus::fileNotFound);
    usual ? ::setenv("TMPDIR", usual, 1) : ::unsetenv("TMPDIR");
    EXPECT_FALSE(fs::exists(archive));
}

// The file can be read: an archive without it must not count as finished.
TEST_F(AddingFiles, PassingTroubleLeavesNoFileOut)
{
    // Throws the given status when an item begins to be added, as if memory or the disk had failed
    // at that moment.
    struct Troubled : ExtractionLog {
        explicit Troubled(unsigned int status) : status(status) {}
        unsigned int const status;
        unsigned int progressBegin(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS kind, wchar_t const*,
                                   unsigned long long) override
        {
            // A throw may stand in a conditional expression, which then has the type of its other
            // branch.
            return kind == ZU_PROGRESS_ADD_ITEM ? throw ZuException(status) : 0;
        }
    };
    fs::path const file = source / "file";
    for (unsigned int const trouble : {ZuStatus::outOfMemory, ZuStatus::writingFailed}) {
        writeFile(file, "new");
        ZuPtr<ZuArchiveContext> const context = newContext();
        context->addProgressListener(makeObject<Troubled>(trouble));
        ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
        EXPECT_EQ(statusOf([&] {
                      writer->addFile(context, wide(file).c_str(), nullptr, nullptr, storing(), nullptr, wholeTree);
                  }),
                  trouble);
        EXPECT_FALSE(fs::exists(archive));

        // Neither the old data nor nothing may take the place of the new ones, and the next save does what was asked.
        write(nullptr, {{"file", "old"}}, nullptr);
        ZuPtr<ZuDelayArchive> const edited =
            zuOpenDelayFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr);
        ZuPtr<ZuItemOptions> const moving = storing();
        moving->setOverwrite(ZU_OVERWRITE_ALWAYS);
        moving->setSaveActions(ZuSaveAction::removeSource);
        // Succeeds although the listener is still in place: the file is only noted here, and its
        // data are read during save(), where the trouble then appears.
        ASSERT_TRUE(edited->addFile(context, wide(file).c_str(), nullptr, L"file", moving, nullptr, 0));
        auto const save = [&] { edited->save(context, nullptr, nullptr, nullptr, nullptr, ZU_SORT_NONE); };
        EXPECT_EQ(statusOf(save), trouble);
        // With the listener gone, the same save must go through. The request is still noted, so
        // "new" replaces "old" and the source is removed.
        context->removeProgressListeners();
        EXPECT_EQ(statusOf(save), 0U);
        EXPECT_EQ(readAll(newContext()), (Files{{"file", "new"}}));
        EXPECT_FALSE(fs::exists(file));
        fs::remove(archive);
    }
}

TEST_F(AddingFiles, GivenUpArchiveLeavesWhatStoodInFrontOfIt)
{
    for (ZU_ARCHIVE_TYPE const type : {ZU_ARCHIVE_ZIP, ZU_ARCHIVE_TAR_GZIP}) {
        writeFile(archive, "a program's own file");
        ZuPtr<ZuStream> const stream =
            zuCreateFileStream(wide(archive).c_str(), ZuFileAccess::readWrite, 0, ZuFileDisposition::openExisting);
        // The archive begins behind the program's bytes, as in one that extracts itself.
        stream->seek(0, ZU_SEEK_END);
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuCreateArchive> const writer = zuCreateArchiveStream(session, context, stream, type, nullptr);
        add(context, writer, L"a", incompressible(100'000), nullptr);
        // Giving up must take away what was written behind those bytes and leave them as they
        // were, without deleting the file.
        EXPECT_EQ(writer->abort(context), 0U);
        EXPECT_EQ(readFile(archive), "a program's own file") << type;
    }
}

// At whatever report the listener cancels: no half an archive stays, and what stood there does.
TEST_F(AddingFiles, CancellingLeavesWhatWasThere)
{
    fs::create_directories(source / "top");
    writeFile(source / "top/large", incompressible(1'000'000));
    writeFile(source / "top/small", "x");
    for (std::string const before : {"", "an older archive"}) {
        unsigned int cancelled = 0;
        // The listener cancels at report number at. Each round moves that one report further,
        // until a run ends without an exception, so each report of the whole sequence gets its
        // turn.
        for (unsigned int at = 0;; ++at) {
            fs::remove(archive);
            if (!before.empty())
                writeFile(archive, before);
            ZuPtr<ZuArchiveContext> const context = newContext();
            ZuPtr<CancellingListener> const cancelling =
                makeObject<CancellingListener>(at, CancellingListener::insists);
            context->addProgressListener(cancelling);
            ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
            try {
                writer->addFile(context, wide(source / "top").c_str(), nullptr, nullptr, storing(), nullptr, wholeTree);
                writer->saveFile(context, 0);
            } catch (ZuException const& failure) {
                EXPECT_EQ(failure.getStatus(), ZuStatus::cancelled);
                writer->abort(context);
                // A missing archive counts as "", which is what before holds when there was none.
                EXPECT_EQ(fs::exists(archive) ? readFile(archive) : "", before) << at;
                EXPECT_EQ(filesBeside(), before.empty() ? 0 : 1) << at;
                ++cancelled;
                continue;
            }
            // No exception came, so at should lie behind the last report. If the listener has
            // asked all the same, its request was ignored.
            EXPECT_FALSE(cancelling->hasAsked()) << "a request to cancel was passed over, number " << at;
            break;
        }
        // Keeps the test from passing without proof, as it would if the very first run had gone
        // through.
        EXPECT_GT(cancelled, 5U);
        EXPECT_EQ(readAll(newContext()).size(), 2U);
    }
}

// Rights and links are those of the old file, whatever the format. Only a packed file has those of what is in it.
TEST_F(AddingFiles, ArchiveTakesThePlaceOfAnother)
{
    writeFile(source / "file", "content");
    fs::path const link = folder / "link";
    fs::create_symlink(archive.filename(), link);
    for (ZU_ARCHIVE_TYPE const type : {ZU_ARCHIVE_ZIP, ZU_ARCHIVE_TAR, ZU_ARCHIVE_TAR_GZIP, ZU_ARCHIVE_TAR_BZIP2,
                                       ZU_ARCHIVE_BZIP2, ZU_ARCHIVE_GZIP, ZU_ARCHIVE_UU, ZU_ARCHIVE_OPENPGP}) {
        SCOPED_TRACE(type);
        ZuPtr<ZuArchiveContext> const context = newContext();
        // Giving up comes first and saving second, so that the checks behind the loop see a
        // finished archive.
        for (bool const keep : {false, true}) {
            writeFile(archive, "old");
            ::chmod(archive.c_str(), 0640);
            // The path is that of the link. The file it points to must be replaced, and the link
            // itself must remain one.
            ZuPtr<ZuCreateArchiveFile> const writer =
                zuCreateArchiveFile(session, context, wide(link).c_str(), type, nullptr, nullptr);
            EXPECT_TRUE(writer->addFile(context, wide(source / "file").c_str(), nullptr, nullptr, storing(), nullptr,
                                        wholeTree));
            // Whatever has been added so far, the old content stands until saveFile().
            EXPECT_EQ(readFile(archive), "old");
            if (keep)
                writer->saveFile(context, 0);
            else
                writer->abort(context);
            EXPECT_EQ(readFile(archive) == "old", !keep);
            // The link and the archive; a temporary file would be the third.
            EXPECT_EQ(filesBeside(), 2);
        }
        struct stat status;
        ::stat(archive.c_str(), &status);
        // These three formats wrap a single file, so the result takes over the mode of source /
        // "file". The others keep the 0640 of the archive they replace.
        bool const isPackedFile = type == ZU_ARCHIVE_GZIP || type == ZU_ARCHIVE_BZIP2 || type == ZU_ARCHIVE_UU;
        EXPECT_EQ(status.st_mode & 0777, isPackedFile ? 0644U : 0640U);
        EXPECT_EQ(readAll(context, type).size(), 1U);
    }
    EXPECT_TRUE(fs::is_symlink(link));

    writeFile(archive, "old");
    ::chmod(archive.c_str(), 0444);
    ::chmod(folder.path().c_str(), 0777);
    WithoutRoot const user;
    // The folder would let this user put a new file in place of the old one. The old file's mode
    // 0444 must count nevertheless, and already when the archive is created.
    EXPECT_EQ(statusOf([&] { newArchive(newContext()); }), ZuStatus::accessDenied);
    EXPECT_EQ(readFile(archive), "old");
}

// Small archives reach the disk only when they are closed.
TEST_F(AddingFiles, TwoNewArchivesOfOneNameDontMix)
{
    ZuPtr<ZuArchiveContext> const context = newContext();
    for (ZU_ARCHIVE_TYPE const type : {ZU_ARCHIVE_ZIP, ZU_ARCHIVE_TAR, ZU_ARCHIVE_TAR_GZIP}) {
        auto const create = [&] { return zuCreateArchiveFile(session, context, wide(archive).c_str(), type); };
        ZuPtr<ZuCreateArchiveFile> const first = create(), second = create();
        // The first archive is far larger than the second, 5000 bytes against one, so a remainder
        // of it behind the second's data would show in the file size.
        add(context, first, L"first", incompressible(5000), nullptr);
        add(context, second, L"second", "2", nullptr);
        first->saveFile(context, 0);
        std::uintmax_t const size = fs::file_size(archive);
        second->saveFile(context, 0);
        EXPECT_LT(fs::file_size(archive), size) << type;
        EXPECT_EQ(readAll(newContext(), type), (Files{{"second", "2"}})) << type;
        fs::remove(archive);

        // Who has lost the place to the other may not believe that the files are packed.
        ZuPtr<ZuCreateArchiveFile> const slow = create(), quick = create();
        add(context, slow, L"slow", "1", nullptr);
        add(context, quick, L"quick", "2", nullptr);
        quick->saveFile(context, 0);
        EXPECT_EQ(statusOf([&] { slow->saveFile(context, 0); }), ZuStatus::archiveFileChanged) << type;
        // Giving up may not remove the file either, since it's the other writer's by now.
        slow->abort(context);
        EXPECT_EQ(readAll(newContext(), type), (Files{{"quick", "2"}})) << type;
        fs::remove(archive);
    }
}

// Everybody writes to it.
TEST_F(AddingFiles, DeviceKeepsItsRights)
{
    fs::path const device = folder / "null";
    // Major 1 and minor 3 are those of Linux's null device, so the test can write to it without
    // harm to the real one.
    if (::mknod(device.c_str(), S_IFCHR | 0666, makedev(1, 3)) != 0)
        GTEST_SKIP() << "only the administrator makes devices";
    ::chmod(device.c_str(), 0666);
    writeFile(source / "file", "content");
    ZuStat stat(L"null", ZuStatField::name);
    // The upper 16 bits carry the Unix mode, as in ZIP's external attributes. With the user ID
    // below, it's what a regular archive file might be given and a device must not.
    stat.setAttributes((S_IFREG | 0600U) << 16);
    stat.setUserID(1000);
    ZuPtr<ZuArchiveContext> const context = newContext();
    for (ZU_ARCHIVE_TYPE const type : {ZU_ARCHIVE_ZIP, ZU_ARCHIVE_TAR_GZIP, ZU_ARCHIVE_GZIP}) {
        ZuPtr<ZuCreateArchiveFile> const writer =
            zuCreateArchiveFile(session, context, wide(device).c_str(), type, &stat, nullptr);
        writer->addFile(context, wide(source / "file").c_str(), nullptr, nullptr, storing(), nullptr, wholeTree);
        writer->saveFile(context, 0);
        // The second way to the same target: an edited archive that has no file of its own is
        // saved to the device.
        ZuPtr<ZuDelayArchive> const edited = zuOpenDelayFile(session, context, nullptr, type, nullptr);
        edited->addFile(context, wide(source / "file").c_str(), nullptr, nullptr, storing(), nullptr, wholeTree);
        edited->save(context, wide(device).c_str(), nullptr, nullptr, nullptr, ZU_SORT_NONE);
        struct stat status;
        ::stat(device.c_str(), &status);
        // The whole mode is compared, with the file type, so a regular file put in the device's
        // place would be noticed, too.
        EXPECT_EQ(status.st_mode, S_IFCHR | 0666U) << type;
        EXPECT_EQ(status.st_uid, 0U) << type;
    }
}
