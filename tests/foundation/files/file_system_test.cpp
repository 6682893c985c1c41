/*
 * Drives g_pFileSystem against the real file system and checks the outcome by a second route,
 * mostly std::filesystem, stat or the readFile helper. Each test works in a TemporaryFolder and
 * passes its names as WidePath. Failures arrive in two ways: openFile returns a status, 0 for
 * success, while calls such as createFolder or getFullPath are wrapped in statusOf, which yields
 * the code of the failure. A ZuStat record carries the Unix mode in the upper 16 bits of its
 * attributes, and its type bits decide what openFile makes or connects to. The umask belongs to
 * the whole process, so the test that changes it puts it back.
 */
#include "foundation/files/current_umask.h"
#include "foundation/files/file_system.h"

#include "helpers/stream_helpers.h"
#include "helpers/temporary_folder.h"
#include "helpers/wide_path.h"
#include "helpers/without_root.h"

#include <gtest/gtest.h>

#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <sys/un.h>

namespace {

namespace fs = std::filesystem;

TEST(FileSystem, MakesFoldersWithThoseAbove)
{
    TemporaryFolder const folder;
    EXPECT_TRUE(g_pFileSystem->createFolder(WidePath(folder / "a/b//c/"), nullptr));
    EXPECT_TRUE(g_pFileSystem->isFolder(WidePath(folder / "a/b/c")));
    EXPECT_TRUE(g_pFileSystem->createFolder(WidePath(folder / "a/b"), nullptr)) << "is there";
    // The root folder has no parent to make and is there already, which counts as success like any
    // existing folder.
    EXPECT_TRUE(g_pFileSystem->createFolder(L"/", nullptr));
    writeFile(folder / "file", "");
    // An existing folder is fine, an existing file is not. The same status comes back when the
    // file is the last part of the path and when it sits further up, as in "file/a/b".
    EXPECT_EQ(statusOf([&] { g_pFileSystem->createFolder(WidePath(folder / "file"), nullptr); }),
              ZuStatus::alreadyExists);
    EXPECT_EQ(statusOf([&] { g_pFileSystem->createFolder(WidePath(folder / "file/a/b"), nullptr); }),
              ZuStatus::alreadyExists);

    ::chmod(folder.path().c_str(), 0555);
    {
        // Root ignores permission bits, so the refusal shows only without root's rights. The block
        // gives them back before the folder becomes writable again, which its cleanup needs.
        WithoutRoot const other;
        EXPECT_EQ(statusOf([&] { g_pFileSystem->createFolder(WidePath(folder / "x/y"), nullptr); }),
                  ZuStatus::accessDenied);
    }
    ::chmod(folder.path().c_str(), 0755);
}

TEST(FileSystem, DeletesAFolderButNothingBehindLinks)
{
    // The second folder lies behind the links below; its file must outlive both attempts to
    // delete.
    TemporaryFolder const folder, outside;
    writeFile(outside / "kept", "x");
    fs::create_directories(folder / "tree/a/b");
    writeFile(folder / "tree/a/b/file", "x");
    // A recursion that followed this link would empty the outside folder, as the link leads to a
    // folder and not to a file.
    fs::create_symlink(outside.path(), folder / "tree/a/link");
    ::mkfifo((folder / "tree/pipe").c_str(), 0600);

    // Without the recursive flag a folder with contents is refused and left whole, so the next
    // call still has the full tree to remove.
    EXPECT_FALSE(g_pFileSystem->deleteFolder(WidePath(folder / "tree"), false));
    EXPECT_TRUE(g_pFileSystem->deleteFolder(WidePath(folder / "tree"), true));
    EXPECT_FALSE(fs::exists(folder / "tree"));

    fs::create_symlink(outside.path(), folder / "link");
    // A final slash makes path lookup go through the link to the folder behind it, so both
    // spellings have to be refused.
    for (char const* const name : {"link", "link/"})
        EXPECT_NE(statusOf([&] { g_pFileSystem->deleteFolder(WidePath(folder / name), true); }), 0) << name;
    EXPECT_TRUE(fs::exists(outside / "kept"));
}

TEST(FileSystem, FindsTheFullPath)
{
    TemporaryFolder const folder;
    // The temporary folder may itself lie behind a link, so expected paths start from its resolved
    // form.
    fs::path const real = fs::canonical(folder.path());
    fs::create_directory(folder / "real");
    fs::create_symlink("real", folder / "link");
    // In "link/../link/" the first link leads to "real", whose parent is the test folder again,
    // and the second link ends at "real". The last part may be missing, and a final slash is
    // dropped.
    struct {
        char const *path, *full;
    } const cases[] = {{"link", "real"},
                       {"link/../link/", "real"},
                       {"link/missing", "real/missing"},
                       {"link/missing/", "real/missing"}};
    for (auto const& c : cases) {
        ZuString full;
        g_pFileSystem->getFullPath(full, WidePath(folder / c.path));
        EXPECT_EQ(full, WidePath(real / c.full)) << c.path;
    }
    ZuString full;
    // Only the last part may be missing. Here a folder in the middle is, so nothing can be
    // resolved, while "/missing" below passes unchanged.
    EXPECT_EQ(statusOf([&] { g_pFileSystem->getFullPath(full, WidePath(folder / "missing/file")); }),
              ZuStatus::fileNotFound);
    g_pFileSystem->getFullPath(full, L"/missing");
    EXPECT_EQ(full, L"/missing");
    g_pFileSystem->getFullPath(full, L"");
    EXPECT_EQ(full, WidePath(fs::current_path()));
    // Without resolving links the path is worked out as text: "." vanishes, ".." cancels "b", and
    // "a/" is left with its slash. Nothing here creates such a folder.
    g_pFileSystem->getFullPathNoResolveLinks(full, L"a/./b/..");
    EXPECT_EQ(full, WidePath(fs::current_path() / "a/"));
}

TEST(FileSystem, TellsWhyAFileIsNotOpened)
{
    TemporaryFolder const folder;
    writeFile(folder / "file", "x");
    fs::create_symlink("file", folder / "link");
    constexpr unsigned int noFollow = 1;
    // A mode of 0 asks for a plain file; type bits ask for a pipe, device, link or socket instead.
    // The status depends on that kind: below a missing folder a plain file gives fileNotFound, a
    // pipe folderNotFound. The last row tries to connect to a plain file as if it were a socket.
    struct {
        char const* path;
        unsigned int disposition, flags, mode, status;
    } const cases[] = {
        {"file", ZuFileDisposition::createNew, 0, 0, ZuStatus::alreadyExists},
        {"missing", ZuFileDisposition::openExisting, 0, 0, ZuStatus::fileNotFound},
        {"missing/file", ZuFileDisposition::createNew, 0, 0, ZuStatus::fileNotFound},
        {".", ZuFileDisposition::openExisting, 0, 0, ZuStatus::pathIsFolder},
        {"link", ZuFileDisposition::openExisting, 0, 0, 0},
        {"link", ZuFileDisposition::openExisting, noFollow, 0, ZuStatus::tooManyLinks},
        {"file/..namedfork/rsrc", ZuFileDisposition::createNew, 0, 0, ZuStatus::fileNotFound},
        {"missing/pipe", ZuFileDisposition::createNew, 0, S_IFIFO | 0600, ZuStatus::folderNotFound},
        {"device", ZuFileDisposition::createNew, 0, S_IFCHR | 0600, ZuStatus::openFailed},
        {"link 2", ZuFileDisposition::createNew, 0, S_IFLNK | 0777, ZuStatus::linkNotMade},
        {"file", ZuFileDisposition::openExisting, 0, S_IFSOCK | 0600, ZuStatus::noConnection},
    };
    for (auto const& c : cases) {
        ZuStat stat(nullptr, 0);
        // The mode goes into the upper half: S_IFIFO | 0600 is 0x1180 and becomes 0x11800000.
        stat.setAttributes(c.mode << 16);
        std::FILE* file = nullptr;
        EXPECT_EQ(g_pFileSystem->openFile(&file, WidePath(folder / c.path), ZuFileAccess::readWrite, 0, c.disposition,
                                          c.flags, &stat),
                  c.status)
            << c.path;
        if (file)
            g_pFileSystem->closeFile(file);
    }
    // Neither the refused createNew nor the opening through the link may have truncated the file.
    EXPECT_EQ(readFile(folder / "file"), "x");
}

TEST(FileSystem, ALinkTakesAFilesPlaceOnlyOnceItIsThere)
{
    TemporaryFolder const folder;
    writeFile(folder / "other", "other");
    // A regular mode with a link name stands for a hard link, S_IFLNK for a symbolic one. If the
    // target is missing, the file already at the path must keep its text, and so it must if the
    // target is the file itself.
    struct {
        unsigned int mode;
        char const *target, *text;
        unsigned int status;
    } const cases[] = {{S_IFREG, "missing", "only copy", ZuStatus::folderNotFound},
                       {S_IFREG, "file", "only copy", 0},
                       {S_IFREG, "other", "other", 0},
                       {S_IFLNK, "other", "other", 0}};
    for (auto const& c : cases) {
        SCOPED_TRACE(testing::Message() << std::oct << c.mode << ' ' << c.target);
        // The row before may have left "file" as a link to "other". Writing without removing it
        // first would overwrite the text of "other" through that link.
        fs::remove(folder / "file");
        writeFile(folder / "file", "only copy");
        ZuStat link(nullptr, 0);
        link.setAttributes(c.mode << 16);
        link.setLinkCount(2);
        link.setLinkName(WidePath(folder / c.target));
        std::FILE* file = nullptr;
        EXPECT_EQ(g_pFileSystem->openFile(&file, WidePath(folder / "file"), ZuFileAccess::readWrite, 0,
                                          ZuFileDisposition::createAlways, 0, &link),
                  c.status);
        EXPECT_EQ(readFile(folder / "file"), c.text);
        // Two entries are "file" and "other". Any helper name used while the link took its place
        // has to be gone, after failures too.
        EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 2) << "something is left over";
    }
}

// All that a record tells of a file, for one that was made after it.
TEST(FileSystem, FilesOfAllKindsSurviveTheirRecord)
{
    TemporaryFolder const folder;
    fs::path const original = folder / "original", copy = folder / "copy";
    bool const isRoot = ::geteuid() == 0;
    for (unsigned int const mode :
         {S_IFREG | 04750, S_IFREG | 0400, S_IFIFO | 0640, S_IFSOCK | 0600, S_IFCHR | 0620, S_IFBLK | 0600}) {
        SCOPED_TRACE(testing::Message() << std::oct << mode);
        // Making device nodes takes root's rights, so those kinds are passed over where mknod
        // refuses.
        if (::mknod(original.c_str(), mode, makedev(1, 300)) != 0)
            continue;
        ZuStat wanted, made;
        // The owner changes before the mode is set, as Linux clears the set-user-ID bit of 04750
        // on chown. The chmod that follows also brings back bits that the umask took away in
        // mknod.
        if (isRoot && ::chown(original.c_str(), 1234, 5678) != 0)
            continue;
        ::chmod(original.c_str(), mode & 07777);
        ASSERT_TRUE(g_pFileSystem->getFileStat(wanted, WidePath(original), nullptr));
        // Read as Unix seconds, one date lies before 1970 and the other is the start of 2100,
        // beyond the 2,147,483,647 of a signed 32-bit count.
        for (ZuDate const date : {ZuDate(-1'000'000'000ULL), ZuDate(4'102'444'800ULL)}) {
            wanted.setModifyDate(date);
            // One second apart, so that swapped dates would be noticed.
            wanted.setAccessDate(date + ZuDateSpan(1));
            std::FILE* file = nullptr;
            ASSERT_EQ(g_pFileSystem->openFile(&file, WidePath(copy), ZuFileAccess::readWrite, 0,
                                              ZuFileDisposition::createNew, 0, &wanted),
                      0);
            if (file)
                g_pFileSystem->closeFile(file);
            // The record is applied after closing, so that no late write can move the dates again.
            g_pFileSystem->setFileStat(WidePath(copy), wanted, 1);
            ASSERT_TRUE(g_pFileSystem->getFileStat(made, WidePath(copy), nullptr));
            EXPECT_EQ(made.getAttributes(), wanted.getAttributes());
            EXPECT_EQ(made.getModifyDate(), wanted.getModifyDate());
            EXPECT_EQ(made.getAccessDate(), wanted.getAccessDate());
            EXPECT_EQ(made.getUserID(), wanted.getUserID());
            EXPECT_EQ(made.getGroupID(), wanted.getGroupID());
            EXPECT_EQ(made.getMajorDevice(), wanted.getMajorDevice());
            EXPECT_EQ(made.getMinorDevice(), wanted.getMinorDevice());
            // createNew refuses an existing name, so the copy has to go before the next date is
            // tried.
            fs::remove(copy);
        }
        fs::remove(original);
    }
}

TEST(FileSystem, WhatIsSetOnALinkStaysOnIt)
{
    TemporaryFolder const folder;
    writeFile(folder / "file", "x");
    // Repeated slashes count as one, so the target stays valid while the text of the link grows
    // past 3000 characters. Reading it back must not cut it off.
    std::string const target = std::string(3000, '/') + (folder / "file").native();
    fs::create_symlink(target, folder / "link");
    ::chmod((folder / "file").c_str(), 0640);
    struct stat before, after;
    ::stat((folder / "file").c_str(), &before);

    ZuStat stat, link, none;
    ASSERT_TRUE(g_pFileSystem->getFileStat(stat, WidePath(folder / "link"), &link));
    // The first record describes the file behind the link: 0x81A0 is S_IFREG | 0640, in the upper
    // half. The record of the link itself goes to the last argument.
    EXPECT_EQ(stat.getAttributes(), 0x81A00000);
    EXPECT_EQ(link.getMode() & S_IFMT, S_IFLNK);
    EXPECT_EQ(link.getLinkName(), WidePath(target));
    EXPECT_EQ(link.getName(), L"link");
    ASSERT_TRUE(g_pFileSystem->getFileStat(stat, WidePath(folder / "file"), &none));
    // For a path that is no link, the link's record stays without a single field in use.
    EXPECT_EQ(none.getUsageMask(), 0);

    // The owner and date are changed in a record whose mode says link, so both setters have to
    // work on the link and leave the file behind it alone.
    link.setUserID(1234);
    link.setModifyDate(0ULL);
    g_pFileSystem->setFileStat(WidePath(folder / "link"), link, 0);
    g_pFileSystem->setFileAttributes(WidePath(folder / "link"), link.getMode(), 0);
    struct stat ofLink;
    ::lstat((folder / "link").c_str(), &ofLink);
    // Only root may give a file away. For other users the owner stays theirs, and setFileStat
    // still has to return normally.
    EXPECT_EQ(ofLink.st_uid, ::geteuid() == 0 ? 1234 : ::geteuid());
    ::stat((folder / "file").c_str(), &after);
    EXPECT_EQ(after.st_mode, before.st_mode);
    EXPECT_EQ(after.st_uid, before.st_uid);
    EXPECT_EQ(after.st_mtime, before.st_mtime);
}

TEST(FileSystem, ModesRespectTheUmaskUnlessTold)
{
    TemporaryFolder const folder;
    writeFile(folder / "file", "x");
    WidePath const path(folder / "file");
    struct stat status;
    // 0666 without the bits of 027 is 0640, the mode expected below. The old umask comes back only
    // after the second call, which shows that a last argument of 1 sets 0666 in spite of it.
    mode_t const before = ::umask(027);
    EXPECT_EQ(currentUmask(), 027);
    g_pFileSystem->setFileAttributes(path, 0666, 0);
    ::stat((folder / "file").c_str(), &status);
    EXPECT_EQ(status.st_mode & 07777, 0640);
    g_pFileSystem->setFileAttributes(path, 0666, 1);
    ::umask(before);
    ::stat((folder / "file").c_str(), &status);
    EXPECT_EQ(status.st_mode & 07777, 0666);

    // Only the lower DOS half is filled, so the Unix mode reads as 0. Applying that would take all
    // permissions away; the file has to stay at 0666.
    ZuStat dosOnly(nullptr, 0);
    dosOnly.setAttributes(ZuAttribute::readOnly);
    g_pFileSystem->setFileStat(path, dosOnly, 0);
    ::stat((folder / "file").c_str(), &status);
    EXPECT_EQ(status.st_mode & 07777, 0666) << "a record without a mode";
}

TEST(FileSystem, TalksToSocketFiles)
{
    TemporaryFolder const folder;
    WidePath const path(folder / "socket");
    ZuStat stat(nullptr, 0);
    // With the socket type in the record, createNew makes a socket file and openExisting connects
    // to one.
    stat.setAttributes((S_IFSOCK | 0600) << 16);
    auto const connect = [&](std::FILE** file) {
        return g_pFileSystem->openFile(file, path, ZuFileAccess::readWrite, 0, ZuFileDisposition::openExisting, 0,
                                       &stat);
    };
    std::FILE* file = nullptr;
    ASSERT_EQ(g_pFileSystem->openFile(&file, path, ZuFileAccess::readWrite, 0, ZuFileDisposition::createNew, 0, &stat),
              0);
    EXPECT_EQ(connect(&file), ZuStatus::noConnection) << "nobody listens";
    EXPECT_EQ(file, nullptr);
    // A Unix socket address has room for 108 bytes on Linux, which 100 letters after the folder's
    // path exceed.
    EXPECT_EQ(g_pFileSystem->openFile(&file, WidePath(folder / std::string(100, 'n')), ZuFileAccess::readWrite, 0,
                                      ZuFileDisposition::createNew, 0, &stat),
              ZuStatus::socketNotMade)
        << "too long for the system";

    // bind fails on a name that exists, so the socket file made above has to go first.
    fs::remove(folder / "socket");
    // The address starts zeroed and the copy leaves out the last byte, so the path stays
    // terminated.
    sockaddr_un address{AF_UNIX, {}};
    (folder / "socket").native().copy(address.sun_path, sizeof address.sun_path - 1);
    int const server = ::socket(AF_UNIX, SOCK_STREAM, 0);
    ASSERT_EQ(::bind(server, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    ASSERT_EQ(::listen(server, 1), 0);
    // The connection waits in the backlog of listen, so connecting can succeed in the same thread
    // before accept is called.
    ASSERT_EQ(connect(&file), 0);
    int const client = ::accept(server, nullptr, nullptr);
    char text[5] = "";
    // In turns, and with more at hand than is asked for.
    ASSERT_EQ(::write(client, "12345678", 8), 8);
    EXPECT_EQ(std::fread(text, 1, 4, file), 4);
    // Writing between two reads must not lose "5678", which may already sit in the buffer of the
    // stream.
    EXPECT_EQ(std::fwrite("abcd", 1, 4, file), 4);
    EXPECT_EQ(std::fread(text, 1, 4, file), 4);
    EXPECT_STREQ(text, "5678");
    EXPECT_EQ(::read(client, text, 4), 4);
    EXPECT_STREQ(text, "abcd");
    g_pFileSystem->closeFile(file);
    ::close(client);
    ::close(server);
}

TEST(FileSystem, MakesTemporaryNamesWhereItCan)
{
    TemporaryFolder const folder;
    ZuString name;
    std::wstring const start = wideFromNative((folder / "Zu").native());
    // Only a name is produced: "Zu" and six more characters, with nothing created in the folder.
    g_pFileSystem->getTempName(name, WidePath(folder.path()));
    EXPECT_TRUE(name.startsWith(start.c_str()));
    EXPECT_EQ(name.length(), start.size() + 6);
    EXPECT_TRUE(fs::is_empty(folder.path()));

    std::FILE* file = nullptr;
    // A missing folder is no error here: the file is made elsewhere, and its name says where. It
    // lies outside the test's folder, so it has to be deleted by that name below.
    EXPECT_EQ(g_pFileSystem->getTempFile(&file, name, WidePath(folder / "missing"), 0), 0);
    ASSERT_TRUE(file);
    struct stat status;
    ::fstat(::fileno(file), &status);
    EXPECT_EQ(status.st_mode, S_IFREG | 0600);
    std::fclose(file);
    EXPECT_TRUE(g_pFileSystem->deleteFile(name));

    g_pFileSystem->createTempFolder(name, WidePath(folder.path()));
    EXPECT_TRUE(g_pFileSystem->isFolder(name));
    EXPECT_EQ(statusOf([&] { g_pFileSystem->createTempFolder(name, L""); }), ZuStatus::invalidArgument);
}

TEST(FileSystem, MovesWithinOneFileSystem)
{
    TemporaryFolder const folder("/tmp"), memory("/dev/shm");
    writeFile(folder / "a", "new");
    writeFile(folder / "b", "old");
    EXPECT_TRUE(g_pFileSystem->moveFile(WidePath(folder / "a"), WidePath(folder / "b")));
    EXPECT_EQ(readFile(folder / "b"), "new");
    EXPECT_EQ(statusOf([&] { g_pFileSystem->moveFile(WidePath(folder / "a"), WidePath(folder / "b")); }),
              ZuStatus::fileNotFound);
    struct stat a, b;
    ::stat(folder.path().c_str(), &a);
    ::stat(memory.path().c_str(), &b);
    // Crossing can be tried only where /tmp and /dev/shm are two file systems. The move then
    // returns false instead of copying, and the source stays.
    if (a.st_dev != b.st_dev) {
        EXPECT_FALSE(g_pFileSystem->moveFile(WidePath(folder / "b"), WidePath(memory / "b")));
        EXPECT_TRUE(fs::exists(folder / "b"));
    }
}

TEST(FileSystem, KeepsFinderInformationWhereFilesHaveAttributes)
{
    TemporaryFolder const folder;
    writeFile(folder / "file", "x");
    unsigned char const data[32] = "TEXTttxt";
    unsigned char read[32] = {};
    EXPECT_FALSE(g_pFileSystem->getMacCmnFinderData(WidePath(folder / "file"), read, 32, 0));
    // Storing the data depends on the file system below the folder, so a refusal skips the rest
    // and is no failure.
    if (!g_pFileSystem->setMacCmnFinderData(WidePath(folder / "file"), data, 32, 1))
        GTEST_SKIP() << "Not on this file system";
    EXPECT_TRUE(g_pFileSystem->getMacCmnFinderData(WidePath(folder / "file"), read, 32, 0));
    EXPECT_TRUE(std::ranges::equal(read, data));
}

} // namespace
