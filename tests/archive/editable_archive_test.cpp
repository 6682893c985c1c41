/*
 * Edits archives, saves them and looks at what is left on the disk, often after something went
 * wrong in the middle. The usual path is makeArchive, open, some edits and save, then a look with
 * readAll, storedEntries or filesBeside, which go to the disk instead of asking the edited object.
 * Trouble comes from two sides: listeners act at a chosen progress report, and the C library
 * functions defined below fail as four global variables tell them. Those variables count for the
 * whole process, so a test that sets one has to set it back.
 */
#include "archive/editable/replace_archive_file.h"
#include "archive/hostile_zip.h"
#include "helpers/cancelling_listener.h"
#include "helpers/test_stream.h"
#include "helpers/without_root.h"
#include "zip/zip_fixture.h"

#include <Brimcore/archive/filter_listener.h>
#include <Brimcore/archive/items/data_link.h>
#include <Brimcore/archive/items/item_set.h>

#include <dlfcn.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cstdarg>
#include <functional>
#include <future>
#include <limits>

namespace {

// As folders do that a virtual machine shares.
bool refusesModes = false;

// chmod and fchmod below hide those of the C library from the program. dlsym with RTLD_NEXT finds
// the ones that come after, by their name. The type to call them with is built from the arguments,
// so these must have exactly the types of the real function: a path or a file number, and a
// mode_t.
template <class... Arguments>
int changeMode(char const* function, Arguments... arguments)
{
    if (!refusesModes)
        return reinterpret_cast<int (*)(Arguments...)>(::dlsym(RTLD_NEXT, function))(arguments...);
    errno = EPERM;
    return -1;
}

// The largest offset there is, so by default the limits below aren't reached.
constexpr off64_t nowhere = std::numeric_limits<off64_t>::max();
// A network disk may say that access is denied when it is full.
off64_t refusedFrom = nowhere;
// Some copy a part of a file by themselves.
off64_t notCopiedFrom = nowhere;
// By the time this file is to be opened, the process has as many open as it may.
std::string_view oneTooMany;

} // namespace

extern "C" int open64(char const* path, int flags, ...)
{
    // O_TMPFILE contains the bit of O_DIRECTORY. Left in, it would make opening a folder look like
    // making a file, and va_arg would then read a mode that the caller didn't pass.
    constexpr int makesFile = O_CREAT | (O_TMPFILE & ~O_DIRECTORY);

    // Fails before the kernel is asked, so the file itself may be in perfect order and still can't
    // be opened.
    if (path == oneTooMany) {
        errno = EMFILE;
        return -1;
    }
    std::va_list arguments;
    va_start(arguments, flags);
    mode_t const mode = (flags & makesFile) ? va_arg(arguments, mode_t) : 0;
    va_end(arguments);
    // open64 would call itself here. openat with AT_FDCWD opens the same file, also relative to
    // the current folder.
    return ::openat(AT_FDCWD, path, flags, mode);
}

extern "C" ssize_t copy_file_range(int from, off64_t* start, int to, off64_t* target, size_t size, unsigned int flags)
{
    // Counted from where the copy is to land, so target must point to an offset. With a limit at
    // 500'000, a call for 300'000 bytes at 400'000 has room for 100'000 and asks for those; the
    // next one finds room 0 and fails. So a copy stops in the middle.
    off64_t const room = std::min(refusedFrom, notCopiedFrom) - *target;
    if (room > 0)
        return ::syscall(SYS_copy_file_range, from, start, to, target, std::min<size_t>(size, room), flags);
    errno = EACCES;
    return -1;
}

extern "C" ssize_t pwrite64(int file, void const* data, size_t size, off64_t offset)
{
    // All or nothing, unlike the copy above: with the limit at 100'000, ten bytes at 99'990 are
    // written and eleven are refused. Nothing is written of the refused ones, so a smaller write
    // at the same place can still succeed.
    if (offset + static_cast<off64_t>(size) <= refusedFrom)
        return ::syscall(SYS_pwrite64, file, data, size, offset);
    errno = EACCES;
    return -1;
}

// noexcept has to match the declaration in the system's header.
extern "C" int chmod(char const* path, mode_t mode) noexcept
{
    return changeMode("chmod", path, mode);
}

extern "C" int fchmod(int file, mode_t mode) noexcept
{
    return changeMode("fchmod", file, mode);
}

namespace {

using Files = std::map<std::string, std::string>;

// Names, methods, sizes and check sums as another reader finds them, with a hash of the stored bytes.
std::vector<std::string> storedEntries(std::filesystem::path const& archive)
{
    // The two lengths at offset 26 of a local header, two bytes each, tell how much name and extra
    // data stand before the stored bytes. These are hashed as they are, without unpacking. So a
    // line stays the same if an entry was copied, and changes as soon as the stored bytes do, even
    // with the same content. Sorting by name makes the lines comparable whatever the order in the
    // archive.
    std::string const output =
        runCommand("python3 -c \"\n"
                   "import sys, zipfile, zlib, struct\n"
                   "f = open(sys.argv[1], 'rb')\n"
                   "z = zipfile.ZipFile(f)\n"
                   "for i in sorted(z.infolist(), key=lambda i: i.filename):\n"
                   "    f.seek(i.header_offset + 26)\n"
                   "    f.seek(sum(struct.unpack('<HH', f.read(4))), 1)\n"
                   "    print(i.filename, i.compress_type, i.file_size, i.CRC, zlib.crc32(f.read(i.compress_size)))\n"
                   "\" '" +
                   archive.native() + "'")
            .output;
    std::vector<std::string> lines;
    // Text behind the last line break would be dropped; print ends each line with one.
    for (std::size_t at = 0, end; (end = output.find('\n', at)) != output.npos; at = end + 1)
        lines.push_back(output.substr(at, end - at));
    return lines;
}

std::vector<std::string> namesOf(std::vector<std::string> const& entries)
{
    std::vector<std::string> names;
    // A line begins with the name, so a name with a space in it would be cut there.
    for (std::string const& entry : entries)
        names.push_back(entry.substr(0, entry.find(' ')));
    return names;
}

template <class Action>
unsigned int statusOf(Action const& action)
{
    // Zero stands for no exception. Exceptions of other types go through and fail the test.
    try {
        action();
        return 0;
    } catch (ZuException const& failure) {
        return failure.getStatus();
    }
}

} // namespace

// Keeps one archive, test.zip unless a test points archive elsewhere, in a folder together with
// the files that go into it. open takes archive as it stands at the time of the call, so a test
// can change it between two steps and work on another file.
class EditableArchive : public ZipTest {
protected:
    void makeArchive(Files const& files, ZuItemOptions* options = nullptr)
    {
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
        for (auto const& [name, content] : files)
            add(context, writer, wideFromNative(name), content, options);
        writer->saveFile(context, 0);
    }

    ZuPtr<ZuDelayArchive> open(ZuArchiveContext* context)
    {
        // The type is found out from the file, so this opens TAR archives and packed ones as well.
        return zuOpenDelayFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_DETECT, nullptr);
    }

    static void save(ZuDelayArchive* edited, ZuArchiveContext* context, ZuArchiveOptions* options = nullptr)
    {
        // Without a path the archive goes back to the file it is bound to.
        edited->save(context, nullptr, nullptr, options, nullptr, ZU_SORT_NONE);
    }

    ZuPtr<ZuItemOptions> adding(ZU_OVERWRITE rule = ZU_OVERWRITE_ALWAYS)
    {
        ZuPtr<ZuItemOptions> const options = itemOptions();
        options->setOverwrite(rule);
        // With storePaths the names are kept from this folder on, so in/file is stored as in/file
        // and not with the path of the test's folder.
        options->setRelativePath(wide(folder.path()).c_str());
        return options;
    }

    // A file or folder of the test's own folder, under its path there.
    ZuArchiveItem* addFile(ZuDelayArchive* edited, ZuArchiveContext* context, char const* name, ZuItemOptions* options)
    {
        return edited->addFile(context, wide(folder / name).c_str(), nullptr, nullptr, options, nullptr,
                               ZuAddFlag::recurse | ZuAddFlag::reuseFolder | ZuAddFlag::storePaths);
    }

    // The archive and the files of the test; nothing else may be left behind.
    std::vector<std::string> filesBeside() const
    {
        std::vector<std::string> names;
        // Looks at the top level alone. Sorted afterwards, because a folder gives its entries in
        // no certain order.
        for (auto const& entry : std::filesystem::directory_iterator(folder.path()))
            names.push_back(entry.path().filename().native());
        std::ranges::sort(names);
        return names;
    }
};

TEST_F(EditableArchive, ReplacesOneEntryInPlace)
{
    Files files = {{"a", compressible(5000)}, {"data", "old"}, {"folder/z", incompressible(3000)}};
    makeArchive(files);
    std::vector<std::string> before = storedEntries(archive);
    // The save puts another file in the place of the old one, which then has to get the old one's
    // mode. 0640 isn't what a new file usually gets.
    std::filesystem::permissions(archive, std::filesystem::perms(0640));
    writeFile(folder / "data", files["data"] = "something new");

    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuDelayArchive> const edited = open(context);
    ASSERT_TRUE(addFile(edited, context, "data", adding()));
    // The flag is set by the edit and taken back by the save, so a host can tell whether there is
    // something to save.
    EXPECT_TRUE(edited->getDelayFlags(true) & ZuDelayFlag::modified);
    save(edited, context);
    EXPECT_FALSE(edited->getDelayFlags(true) & ZuDelayFlag::modified);

    EXPECT_EQ(readAll(context), files);
    std::vector<std::string> after = storedEntries(archive);
    ASSERT_EQ(after.size(), 3u);
    // Entry 1 is data, as the lines are sorted by name. It must have changed; putting the old line
    // in its place then lets one comparison show that the stored bytes of the other two are the
    // same as before.
    EXPECT_NE(after[1], before[1]);
    after[1] = before[1];
    EXPECT_EQ(after, before);
    EXPECT_EQ(runCommand("unzip -tq '" + archive.native() + "'").status, 0);
    EXPECT_EQ(std::filesystem::status(archive).permissions(), std::filesystem::perms(0640));
    EXPECT_EQ(filesBeside(), (std::vector<std::string>{"data", "test.zip"}));
}

TEST_F(EditableArchive, SavesTheTreeAsItWasEdited)
{
    // The order is about where entries stand in the file; the tree must come out the same each
    // time.
    for (ZU_ITEM_SORT const sort : {ZU_SORT_NONE, ZU_SORT_FULL_NAME, ZU_SORT_SIZE}) {
        Files const files = {
            {"gone", "1"},      {"back", "22"},      {"old/name", "333"},          {"old/sub/deep", "4444"},
            {"dir/x", "55555"}, {"dir/y", "666666"}, {"stays", compressible(2000)}};
        makeArchive(files);
        std::filesystem::create_directories(folder / "tree/inner");
        std::filesystem::create_directories(folder / "tree/empty");
        writeFile(folder / "tree/inner/file", "new");
        writeFile(folder / "stays", "numbered");

        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuDelayArchive> const edited = open(context);
        auto const item = [&](wchar_t const* name) { return edited->findItem(name, ZuItemFlag::any); };
        // The return value counts the items that were changed: one for a file, and three for dir
        // with x and y in it.
        EXPECT_EQ(edited->modifyItemFlags(context, item(L"gone"), ZuItemFlag::deleted, 0, false), 1u);
        edited->modifyItemFlags(context, item(L"back"), ZuItemFlag::deleted, 0, false);
        edited->modifyItemFlags(context, item(L"back"), 0, ZuItemFlag::deleted, false);
        EXPECT_EQ(edited->modifyItemFlags(context, item(L"dir"), ZuItemFlag::deleted, 0, true), 3u);
        // old has no entry of its own, just the paths of its files, and moved doesn't exist yet.
        // The new name takes old/sub/deep along to moved/here/sub/deep, and the next line already
        // finds the items under their new path.
        EXPECT_TRUE(edited->renameItem(context, item(L"old"), nullptr, L"moved/here"));
        EXPECT_TRUE(edited->renameItem(context, item(L"moved/here/name"), nullptr, L"top"));
        ASSERT_TRUE(addFile(edited, context, "tree", adding()));
        // The name is taken, and this rule keeps both: the new file comes in under a changed name.
        ASSERT_TRUE(addFile(edited, context, "stays", adding(ZU_OVERWRITE_ASK_6)));
        edited->save(context, nullptr, nullptr, nullptr, nullptr, sort);

        std::vector<std::string> names = namesOf(storedEntries(archive));
        // Eight names are listed below, and the ninth is the new stays, whose exact name is left
        // open. gone and dir with its content are missing.
        ASSERT_EQ(names.size(), 9u) << testing::PrintToString(names);
        auto const numbered = std::ranges::find_if(
            names, [](std::string const& name) { return name.starts_with("stays") && name != "stays"; });
        ASSERT_NE(numbered, names.end());
        names.erase(numbered);
        EXPECT_EQ(names, (std::vector<std::string>{"back", "moved/here/sub/deep", "stays", "top", "tree/",
                                                   "tree/empty/", "tree/inner/", "tree/inner/file"}));
        Files const now = readAll(context);
        EXPECT_EQ(now.at("moved/here/sub/deep"), "4444");
        EXPECT_EQ(now.at("stays"), files.at("stays"));
        EXPECT_EQ(now.at("tree/inner/file"), "new");
    }
}

TEST_F(EditableArchive, CancelledSaveLeavesTheOldArchive)
{
    Files const old = {{"a", compressible(3000)}, {"b/c", "text"}, {"data", "old"}};
    makeArchive(old);
    Files changed = old;
    writeFile(folder / "data", changed["data"] = "new");
    std::string const before = readFile(archive);
    // On most systems this is a file system in memory, so the finished archive has to be copied to
    // its place and can't just be renamed.
    TemporaryFolder const elsewhere("/dev/shm");
    ZuPtr<ZuArchiveOptions> const wiping = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
    wiping->setTempPath(wide(elsewhere.path()).c_str());
    wiping->setFileWipe(ZU_WIPE_ONE_PASS);

    for (ZuArchiveOptions* const options : {static_cast<ZuArchiveOptions*>(nullptr), &*wiping}) {
        unsigned int cancelled = 0;
        // Cancels at the first report, then at the second and so on. The loop ends with the first
        // save that runs through without the listener having asked to stop, so each report at
        // which a save can be cancelled has been tried.
        for (unsigned int at = 0;; ++at) {
            ZuPtr<ZuArchiveContext> const context = newContext();
            ZuPtr<ZuDelayArchive> const edited = open(context);
            ASSERT_TRUE(addFile(edited, context, "data", adding()));
            ZuPtr<CancellingListener> const reports = makeObject<CancellingListener>(at);
            context->addProgressListener(reports);
            unsigned int const status = statusOf([&] { save(edited, context, options); });
            EXPECT_EQ(filesBeside(), (std::vector<std::string>{"data", "test.zip"})) << at;
            EXPECT_TRUE(std::filesystem::is_empty(elsewhere.path())) << at;
            // A save may also go through although the listener asked: the request came too late to
            // be followed. The new archive must then be complete, and the old one is put back for
            // the next round.
            if (status == 0) {
                EXPECT_EQ(readAll(newContext()), changed) << at;
                if (!reports->hasAsked())
                    break;
                writeFile(archive, before);
                continue;
            }
            // Counted so that the test can't pass without having cancelled; more than ten are
            // wanted with either kind of options.
            ++cancelled;
            // The way from one file system to the other has its own.
            EXPECT_TRUE(status == ZuStatus::cancelled || (options && status == ZuStatus::replacingFailed)) << status;
            EXPECT_EQ(readFile(archive), before) << at;
            // Nothing is lost: the same archive can be saved once more.
            context->removeProgressListeners();
            // No new object is opened. The edits must have survived the failed save in memory.
            save(edited, context, options);
            EXPECT_EQ(readAll(newContext()), changed) << at;
            writeFile(archive, before);
        }
        EXPECT_GT(cancelled, 10u);
        writeFile(archive, before);
    }
}

TEST_F(EditableArchive, IsNeverReplacedByLessThanItHeld)
{
    makeArchive({{"a", "first"}, {"b", "second"}, {"c", "third"}});
    std::string const whole = readFile(archive);
    // Searching from 4 on skips the header of a at the very start. PK 3 4 begins an entry, PK 1 2
    // a record of the directory at the end.
    std::size_t const second = whole.find("PK\x03\x04", 4), directory = whole.find("PK\x01\x02");
    std::string noHeader = whole, shortDirectory = whole;
    // The first copy has lost the header of b, so the directory still tells of it but its data
    // can't be reached in the proper way. The second has a broken second record in its directory,
    // which can then be read just as far as a.
    noHeader[second] = 'X';
    shortDirectory[whole.find("PK\x01\x02", directory + 4)] = 'X';
    writeFile(folder / "new", "new");

    for (std::string const& damaged : {noHeader, shortDirectory}) {
        writeFile(archive, damaged);
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuDelayArchive> const edited = open(context);
        addFile(edited, context, "new", adding());
        // Which status it is doesn't matter here, as long as the damage isn't taken for an archive
        // with fewer entries.
        EXPECT_NE(statusOf([&] { save(edited, context); }), 0u);
        EXPECT_EQ(readFile(archive), damaged);
        EXPECT_EQ(filesBeside(), (std::vector<std::string>{"new", "test.zip"}));
    }

    // A damaged entry is copied, also over another one, then deleted: without the copy its data would be gone.
    for (wchar_t const* const target : {L"moved", L"c"}) {
        writeFile(archive, noHeader);
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuDelayArchive> const edited = open(context);
        ZuArchiveItem* const item = edited->findItem(L"b", ZuItemFlag::file);
        ZuStat name(target, ZuStatField::name);
        // The link is what still leads to the data of b once the entry itself is deleted below. If
        // the failed copy were passed over, the saved archive would lack them without a word. In
        // the second round the copy also takes the place of c.
        ASSERT_TRUE(edited->addLink(context, name, edited->createLocalLink(item), nullptr, adding(), 0));
        edited->modifyItemFlags(context, item, ZuItemFlag::deleted, 0, false);
        EXPECT_NE(statusOf([&] { save(edited, context); }), 0u);
        EXPECT_EQ(readFile(archive), noHeader);
    }

    // Entries that no tree can show.
    std::vector<ZipEntry> doubles{{"x", "1"}, {"x", "2"}};
    // Puts x(999) to x(1) in front of the two entries x. The second x needs another name, and with
    // these taken it gets none.
    for (int i = 1; i < 1000; ++i)
        doubles.insert(doubles.begin(), {"x(" + std::to_string(i) + ")", "0"});
    std::string deep;
    // 4096 characters of folders, before the name itself.
    for (int i = 0; i < 2048; ++i)
        deep += "a/";
    for (std::vector<ZipEntry> const& entries : {doubles, {{deep + "b", "1"}}}) {
        makeZip(archive, entries);
        std::string const before = readFile(archive);
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<CancellingListener> const reports = makeObject<CancellingListener>();
        // Before the archive is opened, as the report about the name comes while it is read.
        context->addProgressListener(reports);
        ZuPtr<ZuDelayArchive> const edited = open(context);
        // One report for the one entry that found no place. The save below then refuses, as the
        // tree doesn't hold what the file does.
        EXPECT_EQ(std::ranges::count(reports->failures, std::pair(ZU_PROGRESS_NAME_CHANGED, ZuStatus::invalidTarget)),
                  1);
        addFile(edited, context, "new", adding());
        EXPECT_EQ(statusOf([&] { save(edited, context); }), ZuStatus::invalidTarget);
        EXPECT_EQ(readFile(archive), before);
    }

    // Read front to back, it isn't known what it holds.
    writeFile(archive, whole);
    {
        ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
        options->setFlags(options->getFlags() | ZuArchiveOption::sequential);
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuDelayArchive> const edited =
            zuOpenDelayFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_DETECT, options);
        addFile(edited, context, "new", adding());
        EXPECT_EQ(statusOf([&] { save(edited, context); }), ZuStatus::notAllowed);
        EXPECT_EQ(readFile(archive), whole);
    }

    // A file that can't be read any more was to take the place of a whole folder.
    makeArchive({{"new/a", "first"}, {"new/b", "second"}});
    {
        std::string const before = readFile(archive);
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuDelayArchive> const edited = open(context);
        ASSERT_TRUE(addFile(edited, context, "new", adding()));
        // new is still the file from above and was added over the folder new with its two entries.
        // With the file away the save has neither the new data nor an old file to fall back on,
        // and dropping the folder would lose both entries.
        std::filesystem::rename(folder / "new", folder / "away");
        EXPECT_EQ(statusOf([&] { save(edited, context); }), ZuStatus::fileNotFound);
        EXPECT_EQ(readFile(archive), before);
        std::filesystem::rename(folder / "away", folder / "new");
    }

    // Somebody else has saved it meanwhile.
    for (bool const replaced : {false, true}) {
        writeFile(archive, whole);
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuDelayArchive> const edited = open(context);
        addFile(edited, context, "new", adding());
        // Either another file now has the name or the same file has other content. Both must be
        // noticed, and what stands there must stay.
        if (replaced)
            std::filesystem::rename(folder / "new", archive);
        else
            writeFile(archive, "changed in place");
        std::string const theirs = readFile(archive);
        EXPECT_EQ(statusOf([&] { save(edited, context); }), ZuStatus::archiveFileChanged);
        EXPECT_EQ(readFile(archive), theirs);
    }
}

// The small files behind the large one would still fit.
TEST_F(EditableArchive, LacksNothingThatAFullNetworkDiskRefused)
{
    // Less than the 1'200'000 bytes of b, which don't compress, and more than a needs. So the
    // refusal comes while b is written.
    constexpr off64_t room = 100'000;

    struct {
        ZU_ARCHIVE_TYPE type;
        unsigned int flags;
        // ~0 means undivided. Segments of 200'000 bytes are larger than the limit, so the very
        // first of them is refused.
        unsigned long long segmentSize;
    } const archives[] = {{ZU_ARCHIVE_ZIP, 0, ~0ULL},
                          {ZU_ARCHIVE_ZIP, ZuArchiveFlag::threaded, ~0ULL},
                          {ZU_ARCHIVE_ZIP, 0, room * 2},
                          {ZU_ARCHIVE_TAR, 0, ~0ULL},
                          {ZU_ARCHIVE_TAR_GZIP, 0, ~0ULL}};
    std::filesystem::create_directory(folder / "files");
    writeFile(folder / "files/a", "a");
    writeFile(folder / "files/b", incompressible(1'200'000));
    writeFile(folder / "files/c", "c");
    finder = makeObject<SegmentFinder>();
    std::wstring const files = wide(folder / "files"), other = wide(folder / "other");
    for (auto const& [type, flags, segmentSize] : archives) {
        SCOPED_TRACE(testing::Message() << type << ' ' << flags << ' ' << segmentSize);
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(type);
        options->setSegmentSize(segmentSize);
        // Temporary files go into the folder that filesBeside looks at, so one left behind would
        // show.
        options->setTempPath(wide(folder.path()).c_str());
        // The limit holds just during the action; the checks and the next steps have a disk with
        // room again.
        auto const refused = [&](auto const& action) {
            refusedFrom = room;
            EXPECT_EQ(statusOf(action), ZuStatus::accessDenied);
            refusedFrom = nowhere;
        };
        auto const pack = [&] {
            ZuPtr<ZuCreateArchiveFile> const writer = zuCreateArchiveFileEx(
                session, context, wide(archive).c_str(), type, nullptr, options, ZuArchiveFlag::caseSensitive | flags);
            writer->addFile(context, files.c_str(), nullptr, L"old", nullptr, nullptr, ZuAddFlag::recurse);
            writer->saveFile(context, 0);
        };
        // A new archive that couldn't be finished must not stay, not even as a part.
        refused(pack);
        EXPECT_EQ(filesBeside(), std::vector<std::string>{"files"});

        // A whole archive to start from, in one piece, even where the copies are to be divided.
        options->setSegmentSize(~0ULL);
        pack();
        std::string const before = readFile(archive);
        ZuPtr<ZuDelayArchive> const edited = zuOpenDelayFile(session, context, wide(archive).c_str(), type, nullptr);
        edited->setArchiveFlags(edited->getArchiveFlags() | flags);
        options->setSegmentSize(segmentSize);
        refused([&] { edited->saveCopy(context, other.c_str(), nullptr, type, options, nullptr, ZU_SORT_NONE); });
        // TAR whatever the source is, so the entries of the ZIP archives have to be converted on
        // the way.
        refused([&] { edited->saveCopy(context, other.c_str(), nullptr, ZU_ARCHIVE_TAR, {}, nullptr, ZU_SORT_NONE); });
        edited->modifyItemFlags(context, edited->findItem(L"old", ZuItemFlag::any), ZuItemFlag::deleted, 0, true);
        // The same files under another name: what the archive holds is deleted, and the data have
        // to come from the disk once more.
        ASSERT_TRUE(edited->addFile(context, files.c_str(), nullptr, L"new", adding(), nullptr, ZuAddFlag::recurse));
        refused([&] { edited->save(context, nullptr, nullptr, options, nullptr, ZU_SORT_NONE); });
        // Another order and another target: the archive that was opened must stay as it is here,
        // too.
        refused([&] { edited->save(context, other.c_str(), nullptr, options, nullptr, ZU_SORT_FULL_NAME); });
        // Compared as a bool, since a failed EXPECT_EQ would print the whole of a large archive.
        EXPECT_TRUE(readFile(archive) == before);
        std::filesystem::remove(archive);
        EXPECT_EQ(filesBeside(), std::vector<std::string>{"files"});
    }
}

// It takes one to get at single files of a compressed TAR archive.
TEST_F(EditableArchive, LacksNothingForWantOfATemporaryFile)
{
    // Six files with one-character names, which the question mark picks up; the one with text
    // comes last. Reaching it means unpacking what is before it.
    runCommand("cd '" + folder.path().native() + "' && touch 1 2 3 4 5 && echo text > 6 && tar czf packed.tar.gz ?");
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuDelayArchive> const edited = zuOpenDelayFile(session, context, nullptr, ZU_ARCHIVE_ZIP, nullptr);
    ZuStat name(L"6", ZuStatField::name);
    ASSERT_TRUE(edited->addLink(context, name, zuCreateDataLinkMoniker(wide(folder / "packed.tar.gz").c_str(), L"6"),
                                nullptr, adding(), 0));
    auto const saveNew = [&] { edited->save(context, wide(archive).c_str(), nullptr, nullptr, nullptr, ZU_SORT_NONE); };
    char const* const usual = std::getenv("TMPDIR");
    ::setenv("TMPDIR", (folder / "missing").c_str(), 1);
    // TMPDIR names a folder that doesn't exist, so no temporary file can be made. The save must
    // fail then, and not leave 6 out as if the source were missing.
    EXPECT_EQ(statusOf(saveNew), ZuStatus::fileNotFound);
    usual ? ::setenv("TMPDIR", usual, 1) : ::unsetenv("TMPDIR");
    EXPECT_FALSE(std::filesystem::exists(archive));
    // With the variable back as it was, the same object saves what was asked.
    saveNew();
    EXPECT_EQ(readAll(context), (Files{{"6", "text\n"}}));
}

// The changed file is there: its old data must not count as the new ones.
TEST_F(EditableArchive, KeepsNoOldDataForWantOfOpenFiles)
{
    std::filesystem::path const file = folder / "file";
    makeArchive({{"file", "old"}});
    writeFile(file, "new");
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuDelayArchive> const edited = open(context);
    ZuPtr<ZuItemOptions> const moving = adding();
    moving->setSaveActions(ZuSaveAction::removeSource);
    ASSERT_TRUE(addFile(edited, context, "file", moving));
    // A view into file, which has to live until the variable is cleared again.
    oneTooMany = file.native();
    // A file that is gone lets the old entry stay and the save go on. Too many open files is
    // another matter: it passes by itself, so the save has to stop and keep both the old archive
    // and the source.
    EXPECT_EQ(statusOf([&] { save(edited, context); }), ZuStatus::diskFull);
    oneTooMany = {};
    EXPECT_EQ(readAll(context), (Files{{"file", "old"}}));

    // The next save does what was asked.
    save(edited, context);
    EXPECT_EQ(readAll(context), (Files{{"file", "new"}}));
    EXPECT_FALSE(std::filesystem::exists(file));
}

TEST_F(EditableArchive, CopiesWhatTheDiskDoesNotCopyByItself)
{
    Files const files = {{"large", incompressible(1'200'000)}, {"small", "text"}};
    makeArchive(files);
    ZuPtr<ZuArchiveContext> const context = newContext();
    std::wstring const copy = wide(folder / "copy");
    // copy_file_range gives the first 500'000 bytes and refuses the rest, while pwrite64 isn't
    // limited. The limit falls within large, so the save has to go on there by reading and
    // writing, from exactly the place where the copy stopped.
    notCopiedFrom = 500'000;
    EXPECT_EQ(statusOf([&] {
                  open(context)->saveCopy(context, copy.c_str(), nullptr, ZU_ARCHIVE_ZIP, {}, nullptr, ZU_SORT_NONE);
              }),
              0U);
    notCopiedFrom = nowhere;
    archive = folder / "copy";
    EXPECT_EQ(difference(readAll(context), files), "");
}

// Both would find the archive unchanged, and the later one replace what the other has put into it.
TEST_F(EditableArchive, IsReplacedByOneThreadAtATime)
{
    // The files are no archives but hold their own names, which tells at the end whose content
    // won.
    for (char const* const name : {"old", "first", "second"})
        writeFile(folder / name, name);
    std::filesystem::path const target = folder / "old";
    auto const isOld = [&] { return readFile(target) == "old"; };
    // Returns the status that replaceArchiveFile ends with. mayReplace is called by it before the
    // target is replaced, and a false answer comes back as archiveFileChanged.
    auto const replaceBy = [&](char const* name, std::function<bool()> const& mayReplace) {
        return statusOf([&] {
            replaceArchiveFile(nullptr, nullptr, wide(target).c_str(), wide(folder / name).c_str(), nullptr,
                               ZU_WIPE_NONE, mayReplace);
        });
    };
    // Declared out here because a future from std::async waits in its destructor. Inside the
    // lambda it would wait for the second thread while that waits for the first.
    std::future<unsigned int> second;
    auto const whileAnotherTries = [&] {
        // Asked before the second thread starts, so the answer is true, as in a check made just
        // before the replacement.
        bool const mayReplace = isOld();
        second = std::async(std::launch::async, [&] { return replaceBy("second", isOld); });
        // Gives the second thread time to get in if nothing holds it back. It must not wait
        // without a limit: the second one can go on only after this function has returned.
        second.wait_for(std::chrono::milliseconds(100));
        return mayReplace;
    };
    EXPECT_EQ(replaceBy("first", whileAnotherTries), 0);
    // Let in afterwards, it asks isOld again, finds first in the file and gives up.
    EXPECT_EQ(second.get(), ZuStatus::archiveFileChanged);
    EXPECT_EQ(readFile(target), "first");
}

TEST_F(EditableArchive, LeavesWhatSomebodySavedRightBehindIt)
{
    // While the old file is wiped, the new one is already there for all to see.
    struct Neighbour : CancellingListener {
        // theirs is a finished archive that waits beside; archive is the name it gets.
        std::filesystem::path theirs, archive;
        unsigned int progressBegin(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS kind, wchar_t const*,
                                   unsigned long long) override
        {
            // The name is taken over while the save is still busy with the old file. After that
            // theirs doesn't exist any more, so a second report changes nothing.
            if (kind == ZU_PROGRESS_WIPE_FILE && std::filesystem::exists(theirs))
                std::filesystem::rename(theirs, archive);
            return 0;
        }
    };
    // Made under the usual name and moved aside, so that a whole archive can take the place later
    // by a single rename.
    makeArchive({{"old", "old"}, {"theirs", "theirs"}});
    std::filesystem::rename(archive, folder / "theirs");
    makeArchive({{"old", "old"}});
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<Neighbour> const neighbour = makeObject<Neighbour>();
    neighbour->theirs = folder / "theirs";
    neighbour->archive = archive;
    context->addProgressListener(neighbour);
    ZuPtr<ZuDelayArchive> const edited = open(context);
    // Without a change there would be nothing to save. The first save succeeds, since its archive
    // had been in place; it is the second that must see another one there and leave it.
    edited->setComment(L"first");
    ZuPtr<ZuArchiveOptions> const wiping = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
    wiping->setFileWipe(ZU_WIPE_ONE_PASS);
    save(edited, context, wiping);
    edited->setComment(L"second");
    EXPECT_EQ(statusOf([&] { save(edited, context); }), ZuStatus::archiveFileChanged);
    EXPECT_EQ(readAll(newContext()), (Files{{"old", "old"}, {"theirs", "theirs"}}));
}

// Which takes seconds for a large one.
TEST_F(EditableArchive, LeavesWhatSomebodySavedWhileItWasRead)
{
    struct Neighbour : CancellingListener {
        std::function<void()> save;
        unsigned int progressEnd(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS kind, wchar_t const*,
                                 unsigned int) override
        {
            // exchange empties save before it is called, so it runs at the first end of a load and
            // not at later ones.
            if (kind == ZU_PROGRESS_LOAD_DIRECTORY && save)
                std::exchange(save, nullptr)();
            return 0;
        }
    };
    // A packed one is read when it was saved under another name, too.
    constexpr struct {
        ZU_ARCHIVE_TYPE type;
        bool isSavedFirst;
    } cases[] = {{ZU_ARCHIVE_ZIP, false},       {ZU_ARCHIVE_TAR, false},  {ZU_ARCHIVE_TAR_GZIP, false},
                 {ZU_ARCHIVE_TAR_BZIP2, false}, {ZU_ARCHIVE_GZIP, false}, {ZU_ARCHIVE_TAR_GZIP, true}};
    for (auto const& [type, isSavedFirst] : cases) {
        for (bool const isReplaced : {false, true}) {
            SCOPED_TRACE(std::to_string(type) + (isSavedFirst ? ", saved" : "") + (isReplaced ? ", replaced" : ""));
            ZuPtr<ZuArchiveContext> const context = newContext();
            ZuPtr<ZuCreateArchiveFile> const writer =
                zuCreateArchiveFile(session, context, wide(archive).c_str(), type);
            add(context, writer, L"a", "content", nullptr);
            writer->saveFile(context, 0);
            // Longer than the original by four bytes, so there is a difference to see even within
            // the same second.
            std::string const theirs = readFile(archive) + "more";
            std::filesystem::path const target = isSavedFirst ? folder / "saved" : archive;
            // Opened before the listener is there: in this case the neighbour is to act when the
            // save reads the new file and not at this first opening.
            ZuPtr<ZuDelayArchive> edited = isSavedFirst ? open(context) : nullptr;
            ZuPtr<Neighbour> const neighbour = makeObject<Neighbour>();
            neighbour->save = [&] {
                // Either written beside and moved over the name, which makes it another file, or
                // written into the same one.
                writeFile(isReplaced ? folder / "theirs" : target, theirs);
                if (isReplaced)
                    std::filesystem::rename(folder / "theirs", target);
            };
            context->addProgressListener(neighbour);
            if (edited)
                edited->save(context, wide(target).c_str(), nullptr, nullptr, nullptr, ZU_SORT_NONE);
            else
                edited = open(context);
            edited->setComment(L"edited");
            // The file changed right after it was read. The save must compare with what was read,
            // or it would take the neighbour's file for its own.
            EXPECT_EQ(statusOf([&] { save(edited, context); }), ZuStatus::archiveFileChanged);
            EXPECT_TRUE(readFile(target) == theirs);
        }
    }
}

// As network disks do once the file is closed.
TEST_F(EditableArchive, GoesOnWhenTheDiskCorrectsItsDate)
{
    struct Disk : CancellingListener {
        std::filesystem::path archive;
        unsigned int progressBegin(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS kind, wchar_t const*,
                                   unsigned long long) override
        {
            // The wipe comes after the new file has its place, so this sets the date of the new
            // archive and leaves its data alone.
            if (kind == ZU_PROGRESS_WIPE_FILE)
                std::filesystem::last_write_time(archive, std::filesystem::file_time_type::clock::now());
            return 0;
        }
    };
    makeArchive({{"old", "old"}});
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<Disk> const disk = makeObject<Disk>();
    disk->archive = archive;
    context->addProgressListener(disk);
    ZuPtr<ZuDelayArchive> const edited = open(context);
    ZuPtr<ZuArchiveOptions> const wiping = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
    wiping->setFileWipe(ZU_WIPE_ONE_PASS);
    // The second save is the one that counts: the date on the disk isn't the one known from the
    // first, and it must still recognise its own file.
    for (wchar_t const* const comment : {L"first", L"second"}) {
        edited->setComment(comment);
        EXPECT_EQ(statusOf([&] { save(edited, context, wiping); }), 0U);
    }
    EXPECT_EQ(readAll(newContext()), (Files{{"old", "old"}}));
}

TEST_F(EditableArchive, IsSavedAgainOnlyFromWhatIsThere)
{
    struct Locksmith : CancellingListener {
        std::filesystem::path archive;
        unsigned int progressBegin(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS kind, wchar_t const*,
                                   unsigned long long) override
        {
            // Takes away the modes of the new archive before it is opened again, so the save has
            // done its work but can't get a reader on the result.
            if (kind == ZU_PROGRESS_WIPE_FILE)
                std::filesystem::permissions(archive, std::filesystem::perms::none);
            return 0;
        }
    };
    TemporaryFolder const elsewhere("/dev/shm");
    // A user without root's rights has to make files in both folders.
    for (std::filesystem::path const& path : {folder.path(), elsewhere.path()})
        std::filesystem::permissions(path, std::filesystem::perms::all);
    WithoutRoot const user;
    writeFile(folder / "file", "new");
    std::string const kept = incompressible(100'000);
    // The next save reads from the old archive again. Under a second name it isn't wiped.
    for (bool const isOldWiped : {false, true}) {
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuCreateArchiveFile> const writer =
            zuCreateArchiveFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_TAR);
        add(context, writer, L"kept", kept, nullptr);
        writer->saveFile(context, 0);
        // A second name for the old file. It is then left unwiped, and the edited archive, which
        // has no reader on the new one, can still copy kept out of the old one.
        if (!isOldWiped)
            std::filesystem::create_hard_link(archive, folder / "backup");
        ZuPtr<Locksmith> const locksmith = makeObject<Locksmith>();
        locksmith->archive = archive;
        context->addProgressListener(locksmith);
        ZuPtr<ZuDelayArchive> const edited = open(context);
        addFile(edited, context, "file", adding());
        ZuPtr<ZuArchiveOptions> const wiping = zuCreateArchiveOptions(ZU_ARCHIVE_TAR);
        wiping->setTempPath(wide(elsewhere.path()).c_str());
        wiping->setFileWipe(ZU_WIPE_ONE_PASS);
        EXPECT_EQ(statusOf([&] { save(edited, context, wiping); }), ZuStatus::accessDenied);
        std::filesystem::permissions(archive, std::filesystem::perms::owner_all);
        // After a wipe there is nothing left to read kept from, and the save has to say so instead
        // of writing overwritten data. In both cases a complete archive stays on the disk.
        EXPECT_EQ(statusOf([&] { save(edited, context); }), isOldWiped ? +ZuStatus::archiveFileChanged : 0);
        EXPECT_TRUE(readAll(newContext(), ZU_ARCHIVE_TAR) == (Files{{"file", "new"}, {"kept", kept}}));
    }
}

TEST_F(EditableArchive, RemovesOnlySourcesThatItHolds)
{
    makeArchive({{"kept", "old data"}});
    std::filesystem::create_directory(folder / "moved");
    // Each file holds its own name, so the content tells where it came from. The one called kept
    // also has an old entry.
    for (char const* const name : {"moved/one", "moved/two", "kept", "vanished", "deleted"})
        writeFile(folder / name, name);
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<CancellingListener> const reports = makeObject<CancellingListener>();
    context->addProgressListener(reports);
    ZuPtr<ZuDelayArchive> const edited = open(context);
    ZuPtr<ZuItemOptions> const options = adding();
    options->setSaveActions(ZuSaveAction::removeSource);
    for (char const* const name : {"moved", "kept", "vanished", "deleted"})
        ASSERT_TRUE(addFile(edited, context, name, options)) << name;
    // Added and deleted before it was saved, so its data are nowhere in the archive and the source
    // must stay.
    edited->modifyItemFlags(context, edited->findItem(L"deleted", ZuItemFlag::any), ZuItemFlag::deleted, 0, false);
    // Neither can be read when the archive is saved.
    std::filesystem::remove(folder / "vanished");
    std::filesystem::remove(folder / "kept");
    // A folder now stands where the file was, so the name exists but can't be read as one.
    std::filesystem::create_directory(folder / "kept");
    save(edited, context);

    // kept falls back on its old entry, vanished has none and is left out. Neither makes the save
    // fail; both are reported, which gives the two counted below.
    EXPECT_EQ(readAll(context), (Files{{"kept", "old data"}, {"moved/one", "moved/one"}, {"moved/two", "moved/two"}}));
    EXPECT_EQ(filesBeside(), (std::vector<std::string>{"deleted", "kept", "test.zip"}));
    EXPECT_EQ(std::ranges::count(reports->failures, ZU_PROGRESS_SOURCE_FAILED, [](auto const& f) { return f.first; }),
              2);
}

TEST_F(EditableArchive, TakesTheFileThatWasNamedWhereverTheHostGoes)
{
    for (char const* const place : {"here", "there"}) {
        std::filesystem::create_directories(folder / place / "in");
        writeFile(folder / place / "file", place);
        writeFile(folder / place / "in/file", place);
    }
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuDelayArchive> const edited = zuOpenDelayFile(session, context, nullptr, ZU_ARCHIVE_ZIP, nullptr);
    ZuPtr<ZuItemOptions> const moving = zuCreateItemOptions(ZU_ARCHIVE_ZIP);
    moving->setSaveActions(ZuSaveAction::removeSource);
    std::filesystem::path const before = std::filesystem::current_path();
    std::filesystem::current_path(folder / "here");
    edited->addFile(context, L"file", nullptr, nullptr, moving, nullptr, 0);
    edited->addFile(context, L"in", nullptr, nullptr, moving, nullptr, ZuAddFlag::recurse);
    // The host moves on between adding and saving. A relative name taken from here must not lead
    // to the file of the same name in there, neither for reading nor for removing.
    std::filesystem::current_path(folder / "there");
    edited->save(context, wide(archive).c_str(), nullptr, nullptr, nullptr, ZU_SORT_NONE);
    std::filesystem::current_path(before);
    EXPECT_EQ(readAll(newContext()), (Files{{"file", "here"}, {"in/file", "here"}}));
    EXPECT_TRUE(std::filesystem::is_empty(folder / "here"));
    EXPECT_TRUE(std::filesystem::exists(folder / "there/file"));
    EXPECT_TRUE(std::filesystem::exists(folder / "there/in/file"));
}

TEST_F(EditableArchive, TakesAFileOfAFolderBelowAClosedOne)
{
    std::filesystem::create_directories(folder / "closed/open");
    writeFile(folder / "closed/open/file", "text");
    std::filesystem::path const before = std::filesystem::current_path();
    std::filesystem::current_path(folder / "closed/open");
    // Closed after the process has gone in: the short name still works from here, while a full
    // path would have to pass closed and fail.
    std::filesystem::permissions(folder / "closed", std::filesystem::perms::none);
    ZuPtr<ZuDelayArchive> const edited = zuOpenDelayFile(session, newContext(), nullptr, ZU_ARCHIVE_ZIP, nullptr);
    {
        WithoutRoot const user;
        EXPECT_TRUE(edited->addFile(newContext(), L"file", nullptr, nullptr, nullptr, nullptr, 0));
        ZuPtr<ZuStream> const output = zuCreateMemoryStream(nullptr, 1 << 16);
        edited->saveCopyStream(newContext(), output, ZU_ARCHIVE_ZIP, nullptr, nullptr, ZU_SORT_NONE);
        EXPECT_EQ(edited->itemCount(ZuItemFlag::file, true), 1);
    }
    // Or the folder couldn't be cleared away afterwards by somebody who isn't root.
    std::filesystem::permissions(folder / "closed", std::filesystem::perms::owner_all);
    std::filesystem::current_path(before);
}

TEST_F(EditableArchive, LeavesTheCopiedFileThatReplacesAMovedOne)
{
    makeArchive({{"old", "old"}});
    writeFile(folder / "moved", "moved");
    writeFile(folder / "copied", "copied");
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuDelayArchive> const edited = open(context);
    ZuPtr<ZuItemOptions> const moving = adding();
    moving->setSaveActions(ZuSaveAction::removeSource);
    // Both go in under the same name, and copied comes second and wins. moved was to be removed
    // from the disk, but its data didn't reach the archive, so it has to stay; for copied nobody
    // asked to remove the source.
    for (auto const& [name, options] : {std::pair("moved", moving), std::pair("copied", adding())})
        ASSERT_TRUE(edited->addFile(context, wide(folder / name).c_str(), nullptr, L"file", options, nullptr, 0));
    save(edited, context);
    EXPECT_EQ(readAll(context), (Files{{"old", "old"}, {"file", "copied"}}));
    EXPECT_EQ(filesBeside(), (std::vector<std::string>{"copied", "moved", "test.zip"}));
}

TEST_F(EditableArchive, LeavesSourcesThatChangedSinceTheyWereRead)
{
    // Somebody goes on writing while the rest is saved.
    struct Writer : CancellingListener {
        std::filesystem::path file;
        unsigned int progressEnd(ZuArchiveRootFolder*, ZuArchiveItem* item, ZU_PROGRESS kind, wchar_t const*,
                                 unsigned int) override
        {
            // The line is added after log has been read into the archive and before the sources
            // are removed. A report may come without an item, hence the check.
            if (kind == ZU_PROGRESS_SAVE_ITEM && item && ZuString::compare(item->getName(), L"log") == 0)
                std::ofstream(file, std::ios::app) << "second line";
            return 0;
        }
    };
    makeArchive({{"old", "old"}});
    writeFile(folder / "log", "first line\n");
    writeFile(folder / "moved", "moved");
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<Writer> const writer = makeObject<Writer>();
    writer->file = folder / "log";
    context->addProgressListener(writer);
    ZuPtr<ZuDelayArchive> const edited = open(context);
    ZuPtr<ZuItemOptions> const options = adding();
    options->setSaveActions(ZuSaveAction::removeSource);
    for (char const* const name : {"log", "moved"})
        ASSERT_TRUE(addFile(edited, context, name, options));
    save(edited, context);
    // moved is gone, log stays: removing it would lose the second line, which the archive doesn't
    // have.
    EXPECT_EQ(filesBeside(), (std::vector<std::string>{"log", "test.zip"}));
    EXPECT_EQ(readFile(folder / "log"), "first line\nsecond line");
}

TEST_F(EditableArchive, LeavesSourcesWhenTheNewArchiveIsGone)
{
    // As when the disk is unplugged.
    struct Remover : CancellingListener {
        std::filesystem::path file;
        unsigned int progressBegin(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS kind, wchar_t const*,
                                   unsigned long long) override
        {
            // Strikes at the last moment, when the archive is written and the sources are about to
            // go.
            if (kind == ZU_PROGRESS_REMOVE_SOURCES)
                std::filesystem::remove(file);
            return 0;
        }
    };
    makeArchive({{"old", "old"}});
    writeFile(folder / "moved", "moved");
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<Remover> const remover = makeObject<Remover>();
    remover->file = archive;
    context->addProgressListener(remover);
    ZuPtr<ZuDelayArchive> const edited = open(context);
    ZuPtr<ZuItemOptions> const options = adding();
    options->setSaveActions(ZuSaveAction::removeSource);
    ASSERT_TRUE(addFile(edited, context, "moved", options));
    save(edited, context);
    // The save ends without an exception here; what counts is that moved is still there, now the
    // only place with its data.
    EXPECT_EQ(filesBeside(), std::vector<std::string>{"moved"});
}

// Every name of a file shows the same data, also in a backup that shares them.
TEST_F(EditableArchive, TakesOnlyTheNamesThatItWasGiven)
{
    Files const old = {{"old", "old"}};
    // Outside the test's folder, so it keeps second names of the files when those inside are taken
    // away.
    TemporaryFolder const backup;
    for (ZU_FILE_WIPE const wipe : {ZU_WIPE_NONE, ZU_WIPE_ONE_PASS}) {
        makeArchive(old);
        std::string const before = readFile(archive);
        std::filesystem::create_directories(folder / "moved/inner");
        writeFile(folder / "moved/file", "file");
        // The same data under two names inside the tree, and under a third in backup. The symbolic
        // links lead to what is moved as well, so removing the sources must take the links
        // themselves and not follow them.
        std::filesystem::create_hard_link(folder / "moved/file", folder / "moved/inner/same file");
        std::filesystem::create_symlink("file", folder / "moved/link");
        std::filesystem::create_symlink("inner", folder / "moved/folder link");
        std::filesystem::create_hard_link(folder / "moved/file", backup / "file");
        std::filesystem::create_hard_link(archive, backup / "archive");
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuDelayArchive> const edited = open(context);
        ZuPtr<ZuItemOptions> const options = adding();
        options->setSaveActions(ZuSaveAction::removeSource);
        ASSERT_TRUE(addFile(edited, context, "moved", options));
        ZuPtr<ZuArchiveOptions> const wiping = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
        wiping->setFileWipe(wipe);
        save(edited, context, wiping);
        EXPECT_EQ(filesBeside(), std::vector<std::string>{"test.zip"}) << wipe;
        // Wiping overwrites data, and these would change under the other names as well. So a file
        // with further names may lose the name that was given, but its bytes must stay.
        EXPECT_EQ(readFile(backup / "file"), "file") << wipe;
        EXPECT_EQ(readFile(backup / "archive"), before) << wipe;
        // A fresh folder for the second round, as the names in both places are made again.
        removeTree(folder.path());
        std::filesystem::create_directory(folder.path());
        for (char const* const name : {"file", "archive"})
            std::filesystem::remove(backup / name);
    }
}

// Without a reader on the new archive, a further save asks for the sources once more.
TEST_F(EditableArchive, KeepsWhatItTookTheSourceOf)
{
    makeArchive({{"old", "old"}});
    writeFile(folder / "moved", "moved");
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuDelayArchive> const edited = open(context);
    // After the save the object goes on with what it knew before, and so moved still stands for a
    // file on the disk.
    edited->setArchiveFlags(edited->getArchiveFlags() | ZuArchiveFlag::noReopen);
    ZuPtr<ZuItemOptions> const options = adding();
    options->setSaveActions(ZuSaveAction::removeSource);
    ASSERT_TRUE(addFile(edited, context, "moved", options));
    save(edited, context);
    EXPECT_EQ(filesBeside(), std::vector<std::string>{"test.zip"});
    // The source is gone, and dropping moved would lose the last copy of its data. The save has to
    // fail and leave the archive as the first one wrote it.
    EXPECT_EQ(statusOf([&] { save(edited, context); }), ZuStatus::fileNotFound);
    EXPECT_EQ(readAll(context), (Files{{"old", "old"}, {"moved", "moved"}}));
}

// One of a file's names holds its data in the archive, the others only tell where that is.
TEST_F(EditableArchive, KeepsTheDataOfHardLinks)
{
    std::filesystem::create_directory(folder / "in");
    writeFile(folder / "in/a", "shared");
    std::filesystem::create_hard_link(folder / "in/a", folder / "in/b");
    ZuPtr<ZuItemOptions> const options = adding();
    // With this option the second name of a file that was already packed is stored as a link,
    // without data of its own.
    options->setOptionFlags(options->getOptionFlags() | ZuItemOption::hardLinks);

    for (char const* const edit : {"delete the file", "move the file", "move its folder"}) {
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
        writer->addFile(context, wide(folder / "in").c_str(), nullptr, nullptr, options, nullptr,
                        ZuAddFlag::recurse | ZuAddFlag::storePaths);
        writer->saveFile(context, 0);
        ZuPtr<ZuDelayArchive> const edited = open(context);
        ZuArchiveItem* const a = edited->findItem(L"in/a", ZuItemFlag::any);
        ZuArchiveItem* const b = edited->findItem(L"in/b", ZuItemFlag::any);
        // Which name gets the data depends on the order in which the folder is read, so the one
        // with a size is looked up and the other taken for the link.
        ASSERT_NE(a->getSize(), b->getSize());
        ZuArchiveItem* const file = a->getSize() != 0 ? a : b;
        std::string const link = file == a ? "in/b" : "in/a";
        ZuPtr<ZuItemOptions> const encrypting = adding();
        encrypting->setOptionFlags(encrypting->getOptionFlags() | ZuItemOption::encryptCopies);
        // Changing the link first makes it an edited entry, which the save can't just treat as an
        // untouched one.
        edited->modifyItem(context, file == a ? b : a, nullptr, nullptr, nullptr, encrypting);
        Files expected{{link, "shared"}};
        // Told apart by their words: the first begins with d, the second ends with file, and what
        // is left moves the folder.
        if (edit[0] == 'd') {
            // The data belong to the entry that is deleted, so the link has to get them, or it
            // would point to nothing.
            edited->modifyItemFlags(context, file, ZuItemFlag::deleted, 0, false);
        } else if (std::string_view(edit).ends_with("file")) {
            edited->renameItem(context, file, nullptr, L"else/where");
            expected["else/where"] = "shared";
        } else {
            // Both names change at once, and the link must lead to the new name of its file.
            edited->renameItem(context, edited->findItem(L"in", ZuItemFlag::any), nullptr, L"out");
            expected = {{"out/a", "shared"}, {"out/b", "shared"}};
        }
        save(edited, context);
        EXPECT_EQ(readAll(newContext()), expected) << edit;
    }

    // A link that goes to another archive without its file.
    std::filesystem::path const from = std::exchange(archive, folder / "other.zip");
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuDelayArchive> const source = zuOpenDelayFile(session, context, wide(from).c_str(), ZU_ARCHIVE_ZIP, nullptr);
    // The last round above renamed in to out, which is why the entries are found under these
    // names.
    for (wchar_t const* const name : {L"out/a", L"out/b"}) {
        for (ZuPtr<ZuDataLink> const& link : {source->createLocalLink(source->findItem(name, ZuItemFlag::any)),
                                              source->createRemoteLink(source->findItem(name, ZuItemFlag::any))}) {
            ZuPtr<ZuDelayArchive> const other = zuOpenDelayFile(session, context, nullptr, ZU_ARCHIVE_ZIP, nullptr);
            ZuStat stat;
            source->findItem(name, ZuItemFlag::any)->getStat(stat, 0, nullptr);
            other->addLink(context, stat, link, nullptr, adding(), 0);
            other->save(context, wide(archive).c_str(), nullptr, nullptr, nullptr, ZU_SORT_NONE);
            // The file is alone in the new archive, so it must have the data itself, whichever of
            // the two names it had. The record brings no folder along, so out/a arrives as a.
            EXPECT_EQ(readAll(newContext()), (Files{{name == std::wstring(L"out/a") ? "a" : "b", "shared"}}));
        }
    }
}

// Other programs extract a TAR archive front to back: there a link without its file is lost.
TEST_F(EditableArchive, WritesHardLinksBehindTheirFiles)
{
    std::string const top = folder / "linked";
    ASSERT_EQ(runCommand("mkdir -p " + top + "/d && cd " + top + " && printf shared > a && ln a d/b && ln a c").output,
              "");
    archive = folder / "test.tar";
    writeFile(folder / "new", "new");
    for (ZU_ITEM_SORT const order : {ZU_SORT_NONE, ZU_SORT_FULL_NAME}) {
        for (char const* const edit : {"add a file", "move the file", "delete the file"}) {
            // Written anew for each edit. tar stores a with its data and the later names c and d/b
            // as links to it.
            runCommand("cd " + top + " && tar -cf " + archive.native() + " a c d");
            ZuPtr<ZuArchiveContext> const context = newContext();
            ZuPtr<ZuDelayArchive> const edited =
                zuOpenDelayFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_DETECT, nullptr);
            ZuArchiveItem* const file = edited->findItem(L"a", ZuItemFlag::any);
            addFile(edited, context, "new", adding());
            // Under the name z the file would come behind its links when the entries are sorted by
            // name, so there the order has to give way.
            if (edit[0] == 'm')
                edited->renameItem(context, file, nullptr, L"z");
            else if (edit[0] == 'd')
                edited->modifyItemFlags(context, file, ZuItemFlag::deleted, 0, false);
            edited->save(context, nullptr, nullptr, nullptr, nullptr, order);
            // find counts the names in out that are the same file as c: a or z, c and d/b make 3,
            // and 2 are left when a is deleted. So the links must still be links after unpacking,
            // and cat shows that they have the data.
            EXPECT_EQ(runCommand("cd " + folder.path().native() + " && rm -rf out && mkdir out && tar -C out -xf " +
                                 archive.native() + " && find out -samefile out/c | wc -l && cat out/d/b")
                          .output,
                      edit[0] == 'd' ? "2\nshared" : "3\nshared")
                << edit << ' ' << order;
        }
    }
}

// Other programs look for the data of a file under each of its names.
TEST_F(EditableArchive, HardLinksOfATarGetTheirDataInAZip)
{
    std::string const in = "cd " + folder.path().native() + " && ";
    ASSERT_EQ(runCommand(in + "mkdir d && printf shared > a && ln a d/b && ln a c && touch -d 2020-02-29 a").output,
              "");
    for (char const* const name : {"test.tar", "test.tgz"}) {
        // -a picks the compression by the name, so this makes a plain TAR archive and then a
        // gzipped one.
        ASSERT_EQ(runCommand(in + "tar -caf " + name + " a c d").output, "");
        ZuPtr<ZuArchiveContext> const context = newContext();
        archive = folder / name;
        ZuPtr<ZuDelayArchive> const edited = open(context);
        archive = folder / "test.zip";
        std::wstring const path = wide(archive);
        auto const check = [&](char const* how, char const* moved) {
            Files const files = {{moved, "shared"}, {"c", "shared"}, {"d/b", "shared"}};
            // unzip has to get the data under each of the three names. find adds the names of
            // files newer than 1 March 2020, so a link that lost the February date of its file
            // would spoil the output, too.
            EXPECT_EQ(runCommand(in + "rm -rf out && unzip -q test.zip -d out && cat out/" + moved +
                                 " out/c out/d/b && find out -type f -newermt 2020-03-01")
                          .output,
                      "sharedsharedshared")
                << name << ", " << how;
            EXPECT_EQ(readAll(newContext()), files) << name << ", " << how;
        };
        // No edit has touched the entries here, and still they can't be passed on as they are: a
        // link in a TAR archive holds no data.
        edited->saveCopy(context, path.c_str(), nullptr, ZU_ARCHIVE_ZIP, nullptr, nullptr, ZU_SORT_NONE);
        check("saved as ZIP", "a");
        edited->renameItem(context, edited->findItem(L"a", ZuItemFlag::any), nullptr, L"z");
        edited->saveCopy(context, path.c_str(), nullptr, ZU_ARCHIVE_ZIP, nullptr, nullptr, ZU_SORT_NONE);
        check("edited", "z");

        ZuPtr<ZuExtractArchiveFile> const reader =
            zuOpenArchiveFile(session, context, wide(folder / name).c_str(), ZU_ARCHIVE_DETECT, nullptr);
        ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
        // The same entries taken singly by a plain writer, which sees one item at a time and still
        // has to find the data of c and d/b.
        for (wchar_t const* const item : {L"a", L"c", L"d/b"}) {
            ZuArchiveItem* const found = reader->findItem(item, ZuItemFlag::any);
            ZuStat stat;
            found->getStat(stat, 1, nullptr);
            writer->addExistingItem(context, reader, found, nullptr, &stat, nullptr);
        }
        writer->saveFile(context, 0);
        check("copied one by one", "a");
    }
}

// There a name is bytes, in whatever encoding.
TEST_F(EditableArchive, KeepsTheNamesOfOtherUnixPrograms)
{
    std::string const in = "cd " + folder.path().native() + " && ";
    // The byte E9 alone isn't valid UTF-8, so the name can't be decoded and has to go through as
    // bytes.
    writeFile(folder / "caf\xE9", "old name");
    writeFile(folder / "new", "new");
    for (std::string const command : {"zip -q test.zip caf*", "bsdtar --format zip -cf test.zip caf*",
                                      "7z a -tzip test.zip caf* >/dev/null", ": ours"}) {
        // For the shell, a colon does nothing with the words behind it, so this command runs
        // without output after the archive was made here.
        if (command == ": ours") {
            ZuPtr<ZuArchiveContext> const context = newContext();
            ZuPtr<ZuDelayArchive> const made = zuOpenDelayFile(session, context, nullptr, ZU_ARCHIVE_ZIP, nullptr);
            addFile(made, context, "caf\xE9", adding());
            made->save(context, wide(archive).c_str(), nullptr, nullptr, nullptr, ZU_SORT_NONE);
        }
        ASSERT_EQ(runCommand(in + command).output, "");
        // The second round goes on with the archive that the first one saved.
        for (std::string const name : {"caf\xE9", "dir/caf\xE9"}) {
            ZuPtr<ZuArchiveContext> const context = newContext();
            ZuPtr<ZuDelayArchive> const edited = open(context);
            // In a wide string the byte E9 is written as the lone surrogate DCE9, which valid text
            // doesn't contain. Saving has to turn it back into that byte.
            if (name.starts_with("dir"))
                edited->renameItem(context, edited->getItem(0, ZuItemFlag::file), nullptr, L"dir/caf\xDCE9");
            addFile(edited, context, "new", adding());
            save(edited, context);
            EXPECT_EQ(readAll(newContext()), (Files{{name, "old name"}, {"new", "new"}})) << command;
            EXPECT_EQ(runCommand(in + "rm -rf out && unzip -q test.zip -d out && cat out/" + name).output, "old name")
                << command;
        }
        std::filesystem::remove(archive);
    }
}

// A Russian name, which looks like another one here. No header tells its encoding.
TEST_F(EditableArchive, KeepsTheBytesOfNamesFromDos)
{
    std::string const in = "cd " + folder.path().native() + " && ";
    std::string const name = "\xAE\xE2\xE7";
    writeFile(folder / name, "old name");
    writeFile(folder / "new", "new");
    // -X leaves out the extra fields, which could tell more about the entry.
    ASSERT_EQ(runCommand(in + "zip -qX test.zip " + name).output, "");
    std::string bytes = readFile(archive);
    // The sixth byte of a directory record names the system that made the entry. With 0 there, a
    // reader takes the name to be in a DOS code page.
    bytes[bytes.find("PK\1\2") + 5] = 0; // made on DOS
    writeFile(archive, bytes);
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuDelayArchive> const edited = open(context);
    addFile(edited, context, "new", adding());
    save(edited, context);
    // Told that the names are in CP866, bsdtar turns AE E2 E7 into the three Russian letters. Had
    // the save converted the name by another code page, other letters would come out.
    std::string const list = "LC_ALL=C.UTF-8 bsdtar --options hdrcharset=CP866 -tf test.zip";
    EXPECT_EQ(runCommand(in + list).output, "new\nотч\n");
}

TEST_F(EditableArchive, FailedCopyLeavesTheFileThatStoodThere)
{
    makeArchive({{"a", "other"}});
    std::string const other = readFile(archive);
    std::filesystem::rename(archive, folder / "other.zip");
    makeArchive({{"a", "text"}});
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuDelayArchive> const edited = open(context);
    auto const saveTo = [&](char const* name) {
        std::wstring const path = wide(folder / name);
        return statusOf([&] { edited->save(context, path.c_str(), nullptr, nullptr, nullptr, ZU_SORT_NONE); });
    };
    // Lets one report pass and stops at the second, when the save has begun.
    context->addProgressListener(makeObject<CancellingListener>(1));
    EXPECT_EQ(saveTo("other.zip"), ZuStatus::cancelled);
    EXPECT_EQ(readFile(folder / "other.zip"), other);
    context->removeProgressListeners();
    // A new listener, as the one before has used up its count.
    context->addProgressListener(makeObject<CancellingListener>(1));
    // There was no such file before, so after the failure there must be none, not even a part.
    EXPECT_EQ(saveTo("third.zip"), ZuStatus::cancelled);
    EXPECT_EQ(filesBeside(), (std::vector<std::string>{"other.zip", "test.zip"}));
    context->removeProgressListeners();
    EXPECT_EQ(saveTo("other.zip"), 0u);
    // Just the sizes are compared; without edits both archives hold the same entry.
    EXPECT_EQ(readFile(folder / "other.zip").size(), readFile(archive).size());
    // From now on it is the other archive that is edited.
    std::filesystem::remove(archive);
    writeFile(folder / "b", "b");
    addFile(edited, context, "b", adding());
    // No name is given, and the file it was opened from is gone. The last successful save has
    // bound the object to other.zip, so that is where b goes.
    save(edited, context);
    EXPECT_EQ(namesOf(storedEntries(folder / "other.zip")), (std::vector<std::string>{"a", "b"}));
}

TEST_F(EditableArchive, KnowsItsFileByAnyName)
{
    makeArchive({{"a", "text"}});
    std::filesystem::create_hard_link(archive, folder / "link.zip");
    std::filesystem::create_symlink(archive, folder / "soft.zip");
    std::wstring const link = wide(folder / "link.zip"), soft = wide(folder / "soft.zip");
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuDelayArchive> const edited = open(context);
    // A copy onto the file that the data are read from would destroy them, whichever of its names
    // is used.
    for (std::wstring const& name : {link, soft})
        EXPECT_EQ(statusOf([&] {
                      edited->saveCopy(context, name.c_str(), nullptr, ZU_ARCHIVE_ZIP, nullptr, nullptr, ZU_SORT_NONE);
                  }),
                  ZuStatus::notAllowed);
    unsigned int status = 0;
    // The same file once more, now reached through an open stream.
    ZuPtr<ZuStream> const stream =
        zuCreateFileStream(link.c_str(), ZuFileAccess::readWrite, 0, ZuFileDisposition::openExisting, &status);
    // The object opened by name and the one opened on the stream itself must both see that source
    // and target are one.
    for (ZuPtr<ZuDelayArchive> const& archive :
         {edited, zuOpenDelayStream(session, context, stream, ZU_ARCHIVE_ZIP, nullptr)})
        EXPECT_EQ(
            statusOf([&] { archive->saveCopyStream(context, stream, ZU_ARCHIVE_ZIP, nullptr, nullptr, ZU_SORT_NONE); }),
            ZuStatus::notAllowed);
    // An archive doesn't take itself in, so there is no item to return.
    EXPECT_FALSE(addFile(edited, context, "test.zip", adding()));

    std::string const before = readFile(archive);
    writeFile(folder / "b", "more");
    addFile(edited, context, "b", adding());
    // Unlike saveCopy, save may go to another name of its own file. The new archive gets a file of
    // its own there, which parts the hard link: test.zip keeps the old bytes.
    edited->save(context, link.c_str(), nullptr, nullptr, nullptr, ZU_SORT_NONE);
    EXPECT_EQ(readFile(archive), before);
    EXPECT_EQ(namesOf(storedEntries(folder / "link.zip")), (std::vector<std::string>{"a", "b"}));

    // A symbolic link stays one.
    ZuPtr<ZuDelayArchive> const linked = zuOpenDelayFile(session, context, soft.c_str(), ZU_ARCHIVE_DETECT, nullptr);
    addFile(linked, context, "b", adding());
    save(linked, context);
    // The new file took the place of the link's target and not of the link.
    EXPECT_TRUE(std::filesystem::is_symlink(folder / "soft.zip"));
    EXPECT_EQ(namesOf(storedEntries(archive)), (std::vector<std::string>{"a", "b"}));
}

TEST_F(EditableArchive, ReadOutOfAFileItIsNotSavedOverTheRest)
{
    std::filesystem::path const inner = folder / "inner";
    ZuPtr<ZuArchiveContext> const context = newContext();
    for (ZU_ARCHIVE_TYPE const type : {ZU_ARCHIVE_ZIP, ZU_ARCHIVE_TAR_GZIP}) {
        SCOPED_TRACE(type);
        ZuPtr<ZuCreateArchiveFile> const writer =
            zuCreateArchiveFile(session, context, wide(inner).c_str(), type, nullptr, nullptr);
        add(context, writer, L"a", "content", nullptr);
        writer->saveFile(context, 0);
        makeZip(archive, {{"inner", readFile(inner)}, {"other", "content"}});

        ZuPtr<ZuExtractArchiveFile> const outer =
            zuOpenArchiveFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr);
        // Reads inner directly out of the outer archive, so behind this stream there is a file
        // that holds more than the archive to be edited.
        ZuPtr<ZuStream> const data =
            outer->extractStream(context, outer->findItem(L"inner", ZuItemFlag::any), ZuExtractFlag::raw);
        ZuPtr<ZuDelayArchive> const edited = zuOpenDelayStream(session, context, data, type, nullptr);
        edited->setComment(L"edited");
        // There is no file that is this archive and nothing else, so a save without a name has
        // nowhere to go. Writing to the outer file would put inner in the place of everything
        // around it.
        EXPECT_EQ(statusOf([&] { save(edited, context); }), ZuStatus::missingName);
        EXPECT_EQ(statusOf([&] {
                      edited->saveCopy(context, wide(archive).c_str(), nullptr, type, nullptr, nullptr, ZU_SORT_NONE);
                  }),
                  ZuStatus::notAllowed);
        EXPECT_EQ(namesOf(storedEntries(archive)), (std::vector<std::string>{"inner", "other"}));
    }

    // Nor one that a program keeps in a file of its own.
    makeZip(inner, {{"a", "content"}});
    std::string const content = "own data " + readFile(inner);
    writeFile(archive, content);
    ZuPtr<ZuStream> const file =
        zuCreateFileStream(wide(archive).c_str(), ZuFileAccess::read, 1, ZuFileDisposition::openExisting);
    // The text in front has nine bytes with its last space, and the archive begins behind them.
    file->seek(9, ZU_SEEK_BEGIN);
    ZuPtr<ZuDelayArchive> const edited =
        zuOpenDelayStream(session, context, zuCreateSubStream(file, content.size() - 9), ZU_ARCHIVE_ZIP, nullptr);
    edited->setComment(L"edited");
    EXPECT_EQ(statusOf([&] { save(edited, context); }), ZuStatus::missingName);
    EXPECT_EQ(readFile(archive), content);
}

TEST_F(EditableArchive, IsCopiedOutOfAFileThatTheHostHasJustWritten)
{
    makeZip(archive, {{"a", "content"}});
    std::string const content = readFile(archive);
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuStream> const file =
        zuCreateFileStream(wide(folder / "own").c_str(), ZuFileAccess::readWrite, 0, ZuFileDisposition::createAlways);
    file->write(content.data(), content.size());
    // The host still has the file open and has just written it, so its position is at the end. It
    // is another file than the target, even though both hold the same bytes, and the copy is
    // allowed.
    ZuPtr<ZuDelayArchive> const edited = zuOpenDelayStream(session, context, file, ZU_ARCHIVE_ZIP, nullptr);
    EXPECT_EQ(statusOf([&] {
                  edited->saveCopy(context, wide(archive).c_str(), nullptr, ZU_ARCHIVE_ZIP, nullptr, nullptr,
                                   ZU_SORT_NONE);
              }),
              0U);
}

TEST_F(EditableArchive, StaysEncrypted)
{
    writeFile(folder / "new", "new secret");
    for (bool const hidesNames : {false, true}) {
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
        // Asks for an encrypted directory, so the names can't be read either.
        if (hidesNames)
            interfaceOf<ZuArchiveOptionsCD>(&*options)->setEncryptMethod(ZU_ENCRYPT_AES_256, 256, 1);
        ZuPtr<ZuItemOptions> const encrypted = itemOptions(ZU_METHOD_DEFLATE, ZU_ENCRYPT_AES_256);
        ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context, options);
        Files files = {{"one", compressible(4000)}, {"two", "secret"}};
        for (auto const& [name, content] : files)
            add(context, writer, wideFromNative(name), content, encrypted);
        writer->saveFile(context, 0);

        // The second round edits what the first one has saved, which shows that the encryption was
        // kept and can be read again.
        for (int round = 0; round < 2; ++round) {
            ZuPtr<ZuArchiveContext> const own = newContext();
            ZuPtr<ZuDelayArchive> const edited = open(own);
            ZuPtr<ZuItemOptions> const plain = adding();
            // plain asks for no encryption. In an archive with open names the new file is
            // therefore readable; where the names are hidden it must be encrypted without being
            // asked.
            ASSERT_TRUE(addFile(edited, own, "new", plain));
            save(edited, own);
            files["new"] = "new secret";
            EXPECT_EQ(readAll(newContext()), files);
            std::string const bytes = readFile(archive);
            // Where the names are hidden, so is everything else.
            EXPECT_EQ(bytes.find("new secret") == bytes.npos, hidesNames);
            EXPECT_EQ(bytes.find("two") == bytes.npos, hidesNames);
        }
    }
}

// A first save finds nothing to encrypt: one file is away, the other empty.
TEST_F(EditableArchive, EncryptsInEverySaveWhatItWasAskedTo)
{
    makeArchive({{"away", "old"}});
    writeFile(folder / "away", "");
    writeFile(folder / "empty", "");
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuDelayArchive> const edited = open(context);
    ZuPtr<ZuItemOptions> const options = adding();
    // Stored without compression, so a text that wasn't encrypted could be found in the file.
    options->setCompressMethod(ZU_METHOD_STORE, 0, 0);
    options->setEncryptMethod(ZU_ENCRYPT_AES_256, 256, 1);
    ASSERT_TRUE(addFile(edited, context, "away", options));
    ASSERT_TRUE(addFile(edited, context, "empty", options));
    // away has no source now and empty has no bytes, so the copy below has nothing to use the
    // encryption on. The wish to encrypt must not be dropped because of that.
    std::filesystem::remove(folder / "away");
    ASSERT_TRUE(edited->saveCopy(context, wide(folder / "copy.zip").c_str(), nullptr, ZU_ARCHIVE_ZIP, nullptr, nullptr,
                                 ZU_SORT_NONE));
    writeFile(folder / "away", "secret one");
    writeFile(folder / "empty", "secret two");
    // Both files now hold text, and it is this later save that has to encrypt them.
    save(edited, context);
    EXPECT_EQ(readFile(archive).find("secret"), std::string::npos);
    EXPECT_EQ(readAll(context), (Files{{"away", "secret one"}, {"empty", "secret two"}}));
}

// Without the old password an entry is copied as it is. Cancelled there, the next save still has to encrypt it anew.
TEST_F(EditableArchive, EncryptsAnewAfterACancelledSave)
{
    struct CancelsCopies : CancellingListener {
        unsigned int progressBegin(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS kind, wchar_t const*,
                                   unsigned long long) override
        {
            // Copying stored bytes reports this kind, so the save is stopped just there.
            return kind == ZU_PROGRESS_COPY_STORED ? ZuStatus::cancelled : 0;
        }
    };
    makeArchive({{"a", "text"}}, itemOptions(ZU_METHOD_STORE, ZU_ENCRYPT_AES_256));
    std::vector<std::string> const before = storedEntries(archive);
    // A password that doesn't open the entry, so the save can't unpack it and begins to copy it as
    // it stands.
    ZuPtr<ZuArchiveContext> const context = newContext({"another password"});
    ZuPtr<ZuDelayArchive> const edited = open(context);
    ZuPtr<ZuItemOptions> const options = itemOptions(ZU_METHOD_STORE, ZU_ENCRYPT_AES_256);
    options->setOptionFlags(options->getOptionFlags() | ZuItemOption::encryptCopies);
    edited->modifyItem(context, edited->findItem(L"a", ZuItemFlag::any), nullptr, nullptr, nullptr, options);
    context->addProgressListener(makeObject<CancelsCopies>());
    EXPECT_EQ(statusOf([&] { save(edited, context); }), ZuStatus::cancelled);
    // A context with the right password and without the listener. If the cancelled save had marked
    // the entry as done, this one would copy it and the stored bytes would be the same as before.
    save(edited, newContext());
    EXPECT_NE(storedEntries(archive), before);
    EXPECT_EQ(readAll(newContext()), (Files{{"a", "text"}}));
}

TEST_F(EditableArchive, HidesAllThatWasReadableWhenItHidesNames)
{
    writeFile(folder / "new", "new secret");
    for (unsigned int const threads : {0U, +ZuArchiveFlag::threaded}) {
        // Stored without compression or encryption, so names and content can be read in the file
        // before the save.
        makeArchive({{"plainname", "plain text"}, {"folder/deep", compressible(3000)}}, itemOptions(ZU_METHOD_STORE));
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuDelayArchive> const edited = open(context);
        edited->setArchiveFlags(edited->getArchiveFlags() | threads);
        addFile(edited, context, "new", adding());
        ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
        interfaceOf<ZuArchiveOptionsCD>(&*options)->setEncryptMethod(ZU_ENCRYPT_AES_256, 256, 1);
        save(edited, context, options);
        EXPECT_EQ(readAll(newContext()),
                  (Files{{"plainname", "plain text"}, {"folder/deep", compressible(3000)}, {"new", "new secret"}}));
        std::string const bytes = readFile(archive);
        // Parts of old names, old content and the new file. One of them left readable would give
        // away what the hidden names are meant to cover.
        for (char const* const text : {"plainname", "plain text", "deep", "line 1", "secret"})
            EXPECT_EQ(bytes.find(text), bytes.npos) << text;
    }
}

TEST_F(EditableArchive, ReadsWhatIsNotSavedYet)
{
    Files files = {{"a", "unchanged"}, {"b", "old"}, {"c", "gone"}};
    makeArchive(files);
    writeFile(folder / "b", "replaced");
    writeFile(folder / "d", "added");
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuDelayArchive> const edited = open(context);
    addFile(edited, context, "b", adding());
    addFile(edited, context, "d", adding());
    writeFile(folder / "dropped", "added and deleted");
    // addFile gives back the new item, which is deleted at once and must show up nowhere below.
    edited->modifyItemFlags(context, addFile(edited, context, "dropped", adding()), ZuItemFlag::deleted, 0, false);
    edited->renameItem(context, edited->findItem(L"c", ZuItemFlag::any), nullptr, L"e");
    // The same data again, by a link to an entry that has no file.
    ZuStat stat = fileStat(L"copy", 0);
    edited->addLink(context, stat, edited->createLocalLink(edited->findItem(L"a", ZuItemFlag::any)), nullptr, adding(),
                    0);

    // Wants the same five files in each state: changed but not saved, copied to another file,
    // saved, and saved again. So reading must not depend on where the data lie at that moment, in
    // the old archive, in a new one or on the disk.
    auto const expect = [&](ZuExtractArchiveFile* from) {
        TemporaryFolder const target;
        EXPECT_EQ(from->extractFilePattern(context, L"*", wide(target.path()).c_str(), nullptr, nullptr, nullptr,
                                           ZuExtractFileFlag::keepPaths | ZuExtractFileFlag::recurse),
                  5u);
        for (auto const& [name, content] :
             Files{{"a", "unchanged"}, {"b", "replaced"}, {"d", "added"}, {"e", "gone"}, {"copy", "unchanged"}})
            EXPECT_EQ(readFile(target / name), content) << name;
    };
    expect(edited);
    std::wstring const other = wide(folder / "copy.zip");
    ZuPtr<ZuDelayArchive> const copy =
        edited->saveCopy(context, other.c_str(), nullptr, ZU_ARCHIVE_ZIP, nullptr, nullptr, ZU_SORT_NONE);
    expect(copy);
    // saveCopy has left the archive itself alone.
    EXPECT_EQ(readAll(context), files);
    // Made before the save that replaces the file this link reads from, and used after it.
    ZuPtr<ZuDataLink> const link = edited->createLocalLink(edited->findItem(L"a", ZuItemFlag::any));
    save(edited, context);
    expect(edited);

    // A link holds on to the data, whatever became of the archive that it was made in.
    edited->modifyItemFlags(context, edited->findItem(L"copy", ZuItemFlag::any), ZuItemFlag::deleted, 0, false);
    edited->addLink(context, stat, link, nullptr, adding(), 0);
    save(edited, context);
    expect(edited);
}

TEST_F(EditableArchive, DoesntWaitForPipes)
{
    makeArchive({{"old", "old"}});
    ASSERT_EQ(::mkfifo((folder / "pipe").c_str(), 0600), 0);
    writeFile(folder / "old", "new");
    writeFile(folder / "added", "new");
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuDelayArchive> const edited = open(context);
    for (char const* const name : {"pipe", "old", "added"})
        ASSERT_TRUE(addFile(edited, context, name, adding()));
    // Opening a pipe to read would wait until somebody writes to it. There is an entry for the
    // pipe but no data, so no stream comes back.
    EXPECT_FALSE(edited->extractStream(context, edited->findItem(L"pipe", ZuItemFlag::any), 0));
    // Somebody puts pipes in the places of the files.
    for (char const* const name : {"old", "added"}) {
        // The items were noted as ordinary files. Now a pipe has each name, and a save that just
        // opened them would hang.
        std::filesystem::remove(folder / name);
        ASSERT_EQ(::mkfifo((folder / name).c_str(), 0600), 0);
    }
    save(edited, context);
    // old keeps its former entry, added has none and is left out.
    EXPECT_EQ(namesOf(storedEntries(archive)), (std::vector<std::string>{"old", "pipe"}));
    EXPECT_EQ(readAll(context), (Files{{"old", "old"}}));
}

TEST_F(EditableArchive, CrossesFileSystemsAndWipesTheOldFile)
{
    // Memory on most systems; where it is the same file system, the case is an ordinary one.
    TemporaryFolder const elsewhere("/dev/shm");
    Files files = {{"data", "old"}, {"noise", incompressible(200'000)}};
    writeFile(folder / "data", "new");
    for (ZU_FILE_WIPE const wipe : {ZU_WIPE_NONE, ZU_WIPE_ONE_PASS}) {
        files["data"] = "old";
        // Stored as it is, so the bytes of noise can be looked for in the file.
        makeArchive(files, itemOptions(ZU_METHOD_STORE));
        // Opened before the save: this stream stays on the old file after its name has passed to
        // the new one, and so shows what became of the old data.
        std::ifstream oldFile(archive, std::ios::binary);
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuDelayArchive> const edited = open(context);
        addFile(edited, context, "data", adding());
        ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
        // The new archive is made on the other file system and has to be copied over, since a
        // rename doesn't reach across.
        options->setTempPath(wide(elsewhere.path()).c_str());
        options->setFileWipe(wipe);
        save(edited, context, options);
        files["data"] = "new";
        EXPECT_EQ(readAll(context), files);
        EXPECT_EQ(filesBeside(), (std::vector<std::string>{"data", "test.zip"}));
        EXPECT_TRUE(std::filesystem::is_empty(elsewhere.path()));
        std::string const left{std::istreambuf_iterator<char>(oldFile), {}};
        // noise is still there without wiping and must be gone with it.
        EXPECT_EQ(left.find(files["noise"]) == left.npos, wipe != ZU_WIPE_NONE);
    }
}

// ZIP has no number for their methods.
TEST_F(EditableArchive, TakesFilesOutOfOtherFormats)
{
    Files const files = {{"copy", compressible(10'000)}};
    writeFile(folder / "file", files.at("copy"));
    for (std::string const tool : {"7z", "arj"}) {
        SCOPED_TRACE(tool);
        std::filesystem::path const other = folder / ("other." + tool);
        ASSERT_EQ(runCommand("cd " + folder.path().native() + " && " + tool + " a " + other.native() + " file").status,
                  0);
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuDelayArchive> const source =
            zuOpenDelayFile(session, context, wide(other).c_str(), ZU_ARCHIVE_DETECT, nullptr);
        ZuPtr<ZuDelayArchive> const edited = zuOpenDelayFile(session, context, nullptr, ZU_ARCHIVE_ZIP, nullptr);
        ZuStat copy(L"copy", ZuStatField::name);
        edited->addLink(context, copy, source->createLocalLink(source->findItem(L"file", ZuItemFlag::file)), nullptr,
                        nullptr, 0);
        edited->save(context, wide(archive).c_str(), nullptr, nullptr, nullptr, ZU_SORT_NONE);
        EXPECT_EQ(difference(readAll(newContext()), files), "");
        // Smaller than the content, so the file was packed again with a method of ZIP and not just
        // stored.
        EXPECT_LT(std::filesystem::file_size(archive), files.at("copy").size());
        std::filesystem::remove(archive);
    }
}

// An archive that everybody may read can lie in a folder that only its owner may enter.
TEST_F(EditableArchive, IsOpenToNobodyElseInTheTemporaryFolder)
{
    struct Visitor : ZuCounted<ZuProgressListener> {
        explicit Visitor(std::filesystem::path const& place) : folder(place) {}
        unsigned int progressBegin(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS kind, wchar_t const*,
                                   unsigned long long) override
        {
            using std::filesystem::perms;
            if (kind != ZU_PROGRESS_COPY) // of the finished archive, to the other file system
                return 0;
            // Looks at whatever lies in the temporary folder at this moment. Masking out the
            // owner's bits leaves those of the group and of others, and none of them may be set.
            for (auto const& entry : std::filesystem::directory_iterator(folder))
                EXPECT_EQ(entry.status().permissions() & ~perms::owner_all, perms::none);
            return 0;
        }
        unsigned int progressEnd(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS, wchar_t const*,
                                 unsigned int) override
        {
            return 0;
        }

        std::filesystem::path const folder;
    };
    TemporaryFolder const elsewhere("/dev/shm");
    makeArchive({{"old", "old"}});
    std::filesystem::permissions(archive, std::filesystem::perms(0644));
    ZuPtr<ZuArchiveContext> const context = newContext();
    context->addProgressListener(makeObject<Visitor>(elsewhere.path()));
    ZuPtr<ZuDelayArchive> const edited = open(context);
    edited->setComment(L"new");
    ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
    options->setTempPath(wide(elsewhere.path()).c_str());
    save(edited, context, options);
    // The narrow mode was for the way; in its place the archive has 0644 again.
    EXPECT_EQ(std::filesystem::status(archive).permissions(), std::filesystem::perms(0644));
}

TEST_F(EditableArchive, IsSavedWhereModesCantBeChanged)
{
    TemporaryFolder const elsewhere("/dev/shm");
    auto const end = [](bool* refuses) { *refuses = false; };
    // The address of the assignment's result is that of refusesModes itself. The pointer owns
    // nothing; its deleter sets the variable back however the test ends, also when an exception
    // comes.
    std::unique_ptr<bool, decltype(end)> const disk(&(refusesModes = true), end);
    // Once in the same folder, where a rename does, and once across file systems, where the file
    // is copied.
    for (std::wstring const& temporary : {wide(folder.path()), wide(elsewhere.path())}) {
        // The second one replaces what is there.
        makeArchive({{"old", "old"}});
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuDelayArchive> const edited = open(context);
        edited->setComment(L"new");
        ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
        options->setTempPath(temporary.c_str());
        // chmod and fchmod fail with EPERM, and the save must bear it.
        EXPECT_EQ(statusOf([&] { save(edited, context, options); }), 0U);
        EXPECT_STREQ(open(newContext())->getComment(), L"new");
    }
}

TEST_F(EditableArchive, GoesOnAfterItWroteFrontToBack)
{
    Files files = {{"a", compressible(3000)}, {"b", "text"}};
    makeArchive(files);
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuDelayArchive> const edited = open(context);
    ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
    options->setFlags(options->getFlags() | ZuArchiveOption::sequential);
    // Two saves with the same object. The second has to carry a, b and c along after the first has
    // replaced the file.
    for (char const* const name : {"c", "d"}) {
        writeFile(folder / name, files[name] = name);
        addFile(edited, context, name, adding());
        save(edited, context, options);
    }
    EXPECT_EQ(readAll(newContext()), files);
}

// Nobody has such an archive open afterwards.
TEST_F(EditableArchive, WrittenFrontToBackItIsNotSavedFromAWipedOne)
{
    Files files = {{"kept", incompressible(100'000)}, {"new", "new"}};
    writeFile(folder / "kept", files["kept"]);
    writeFile(folder / "new", files["new"]);
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuCreateArchiveFile> const writer =
        zuCreateArchiveFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_TAR);
    writer->addFile(context, wide(folder / "kept").c_str(), nullptr, nullptr, nullptr, nullptr, 0);
    writer->saveFile(context, 0);
    ZuPtr<ZuDelayArchive> const edited = open(context);
    addFile(edited, context, "new", adding());
    ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_TAR);
    options->setFlags(options->getFlags() | ZuArchiveOption::sequential);
    // Wiping takes away the old file, and after writing front to back there is no reader on the
    // new one. So the object has nowhere left to get kept from.
    options->setFileWipe(ZU_WIPE_ONE_PASS);
    save(edited, context, options);
    // The second save must fail rather than write overwritten bytes as kept. The archive that the
    // first one wrote stays whole.
    EXPECT_EQ(statusOf([&] { save(edited, context); }), ZuStatus::archiveFileChanged);
    EXPECT_EQ(difference(readAll(newContext(), ZU_ARCHIVE_TAR), files), "");
}

TEST_F(EditableArchive, KeepsTheProgramInFront)
{
    makeArchive({{"a", "text"}});
    // The script ends itself before the shell reaches the filling and the archive behind it.
    std::string const program = "#!/bin/sh\nexit 0\n" + compressible(1000);
    // The offsets inside the archive are now too small by the length of the program, as in a
    // self-extracting archive that was just joined together.
    writeFile(archive, program + readFile(archive));
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuDelayArchive> const edited = open(context);
    // The second save reads what the first one wrote, so the offsets have to be right after each.
    for (char const* const name : {"b", "c"}) {
        writeFile(folder / name, name);
        addFile(edited, context, name, adding());
        save(edited, context);
        EXPECT_TRUE(readFile(archive).starts_with(program)) << name;
        EXPECT_EQ(runCommand("unzip -tqq '" + archive.native() + "'").output, "") << name;
    }
    EXPECT_EQ(readAll(context), (Files{{"a", "text"}, {"b", "b"}, {"c", "c"}}));
}

// What becomes of a new file whose name is taken.
TEST_F(EditableArchive, PlacesNewFilesByTheRules)
{
    struct Listener : ZuCounted<ZuItemFilterListener> {
        unsigned int answer = accept;
        std::wstring newName;
        void* getInterface(unsigned int) override { return nullptr; }
        // Lets each item in; the conflicts alone are decided by the test.
        unsigned int filterItem(ZuArchiveRootFolder*, wchar_t const*, ZuStat&, unsigned int) override { return accept; }
        unsigned int resolveConflict(ZuArchiveRootFolder*, wchar_t const*, ZuStat const&, ZuStat const&, unsigned int,
                                     ZuString& name) override
        {
            // Gives the new name once. With the name a, which is taken as well, the question comes
            // a second time and then has no new name, so the answer 0 replaces a. Giving the same
            // name each time would lead round in a circle.
            name = std::exchange(newName, L"").c_str();
            return answer;
        }
    };
    // Stands in the answer column for a context without a listener; 0 there is yes and 1 no.
    constexpr int noListener = -1;
    constexpr int newer = 1, older = -1;
    // The process mode weighs more than the rule: freshening replaces a with a newer file although
    // the rule says never, and updating leaves it alone for an older one although the rule says
    // always.
    struct {
        char const* what;
        ZU_PROCESS_MODE mode;
        ZU_OVERWRITE rule;
        int answer;
        wchar_t const* newName;
        int age;
        Files expected;
    } const cases[] = {
        {"never", ZU_PROCESS_ALL, ZU_OVERWRITE_NEVER, 0, L"", newer, {{"a", "old"}}},
        {"always", ZU_PROCESS_ALL, ZU_OVERWRITE_ALWAYS, noListener, L"", older, {{"a", "new"}}},
        {"nobody to ask", ZU_PROCESS_ALL, ZU_OVERWRITE_ASK, noListener, L"", newer, {{"a", "old"}}},
        {"yes", ZU_PROCESS_ALL, ZU_OVERWRITE_ASK, 0, L"", older, {{"a", "new"}}},
        {"no", ZU_PROCESS_ALL, ZU_OVERWRITE_ASK, 1, L"", newer, {{"a", "old"}}},
        {"another name", ZU_PROCESS_ALL, ZU_OVERWRITE_ASK, 0, L"x/y/", newer, {{"a", "old"}, {"x/y", "new"}}},
        {"a name that is taken too", ZU_PROCESS_ALL, ZU_OVERWRITE_ASK, 0, L"a", newer, {{"a", "new"}}},
        {"freshen, newer", ZU_PROCESS_FRESHEN, ZU_OVERWRITE_NEVER, noListener, L"", newer, {{"a", "new"}}},
        {"update, older", ZU_PROCESS_UPDATE, ZU_OVERWRITE_ALWAYS, noListener, L"", older, {{"a", "old"}}},
    };
    for (auto const& row : cases) {
        makeArchive({{"a", "old"}});
        writeFile(folder / "a", "new");
        // Ten years ahead or thirty back from now, so the date of the old entry lies between them.
        std::filesystem::last_write_time(folder / "a", std::filesystem::file_time_type::clock::now() +
                                                           std::chrono::years(row.age == newer ? 10 : -30));
        ZuPtr<ZuArchiveContext> const context = newContext();
        if (row.answer != noListener) {
            ZuPtr<Listener> const listener = makeObject<Listener>();
            listener->answer = row.answer;
            listener->newName = row.newName;
            context->setFilterListener(listener);
        }
        ZuPtr<ZuDelayArchive> const edited = open(context);
        ZuPtr<ZuItemOptions> const options = adding(row.rule);
        options->setProcessMode(row.mode);
        addFile(edited, context, "a", options);
        save(edited, context);
        EXPECT_EQ(readAll(context), row.expected) << row.what;
    }
    // A deleted entry isn't newer than anything.
    {
        makeArchive({{"a", "old"}, {"b", "old"}});
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuDelayArchive> const edited = open(context);
        edited->modifyItemFlags(context, edited->findItem(L"a", ZuItemFlag::any), ZuItemFlag::deleted, 0, false);
        ZuPtr<ZuItemOptions> const options = adding();
        options->setProcessMode(ZU_PROCESS_UPDATE);
        // Updating takes a file if the entry is older or missing; a deleted one has to count as
        // missing, whatever its date.
        EXPECT_TRUE(addFile(edited, context, "a", options));
        save(edited, context);
        EXPECT_EQ(readAll(context), (Files{{"a", "new"}, {"b", "old"}}));
    }
    // A deleted folder is still there for what it holds.
    {
        makeArchive({{"a/b", "old"}});
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuDelayArchive> const edited = open(context);
        edited->modifyItemFlags(context, edited->findItem(L"a", ZuItemFlag::any), ZuItemFlag::deleted, 0, false);
        // The folder a is marked as deleted but still has b in it, so the name stays taken and the
        // rule turns the file away. Replacing the folder would lose a/b.
        EXPECT_FALSE(addFile(edited, context, "a", adding(ZU_OVERWRITE_NEVER)));
        save(edited, context);
        EXPECT_EQ(readAll(context), (Files{{"a/b", "old"}}));
    }
    // Freshening takes in nothing new.
    ZuPtr<ZuArchiveContext> const context = newContext();
    writeFile(folder / "b", "b");
    ZuPtr<ZuItemOptions> const options = adding();
    options->setProcessMode(ZU_PROCESS_FRESHEN);
    // b isn't in the archive, so no item comes back.
    EXPECT_FALSE(addFile(open(context), context, "b", options));
}

// Whichever way leads to an item that was deleted, or that the caller doesn't want.
TEST_F(EditableArchive, ExtractsFoldersWithoutWhatStaysOut)
{
    // Set on items below and passed to extractFileSet as the flag that keeps an item out.
    constexpr unsigned int unwanted = 0x10000000;

    // Each file holds one digit, so the output of cat tells which of them were extracted.
    makeArchive({{"d/gone", "1"},
                 {"d/e/f/gone", "2"},
                 {"d/e/f/kept", "3"},
                 {"d/e/unwanted", "4"},
                 {"d/old/gone", "5"},
                 {"d/shut/inside", "7"}});
    writeFile(folder / "new", "6");
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuDelayArchive> const edited = open(context);
    auto const item = [&](wchar_t const* name) { return edited->findItem(name, ZuItemFlag::any); };
    for (wchar_t const* const name : {L"d/gone", L"d/e/f/gone", L"d/old"})
        edited->modifyItemFlags(context, item(name), ZuItemFlag::deleted, 0, true);
    // Not passed down: inside has no flag itself and must stay out because its folder does.
    for (wchar_t const* const name : {L"d/e/unwanted", L"d/shut"})
        edited->modifyItemFlags(context, item(name), unwanted, 0, false);
    // The folder is gone with all that was in it, but not what comes into it.
    ASSERT_TRUE(edited->addFile(context, wide(folder / "new").c_str(), nullptr, L"d/old/new", adding(), nullptr, 0));

    ZuPtr<ZuArchiveItemSet> const set = zuCreateArchiveItemSet();
    set->addItem(item(L"d"));
    auto const extractSet = [&](ZuArchiveItemSet* items, std::wstring const& to) {
        return edited->extractFileSet(context, items, to.c_str(), nullptr, nullptr, nullptr,
                                      ZuExtractFileFlag::wholeTree, ZuItemFlag::any, unwanted, 9);
    };
    std::function<unsigned int(std::wstring const&)> const ways[] = {
        [&](std::wstring const& to) { return extractSet(nullptr, to); },
        [&](std::wstring const& to) { return extractSet(set, to); },
        [&](std::wstring const& to) {
            return edited->extractFile(context, item(L"d"), to.c_str(), nullptr, nullptr, nullptr,
                                       ZuExtractFileFlag::wholeTree);
        }};
    for (auto const& extract : ways) {
        TemporaryFolder const target;
        // The third way is known by its place in the list. extractFile isn't told about the
        // unwanted flag, so just what was deleted stays out there.
        bool const takesAll = &extract == &ways[2];
        EXPECT_EQ(extract(wide(target.path())), takesAll ? 8U : 5U);
        // In the order of the paths: d/e/f/kept 3, d/e/unwanted 4, d/old/new 6 and d/shut/inside
        // 7. Without the unwanted ones 3 and 6 are left.
        EXPECT_EQ(runCommand("cd " + target.path().native() + " && find . -type f | sort | xargs cat").output,
                  takesAll ? "3467" : "36");
    }
}

TEST_F(EditableArchive, ChangesMetadataInPlace)
{
    makeArchive({{"a", compressible(1000)}, {"b/c", "text"}}, itemOptions(ZU_METHOD_STORE));
    std::vector<std::string> const before = storedEntries(archive);
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuDelayArchive> edited = open(context);
    ZuStat stat(nullptr, 0);
    stat.setComment(L"a note");
    stat.setModifyDate(ZuDate(2001, 2, 3, 4, 5, 6));
    // A careless caller passes on a size; the options don't fit what is stored.
    stat.setSize(5);
    ZuArchiveItem* const item = edited->findItem(L"a", ZuItemFlag::any);
    // The size must be ignored, and the options must not lead to packing the data again. The same
    // item comes back, as nothing was replaced.
    EXPECT_EQ(edited->modifyItem(context, item, &stat, nullptr, nullptr, itemOptions()), item);
    edited->setComment(L"all of it");
    save(edited, context);
    // The same stored bytes, sizes and check sums as before: just what describes the entry has
    // changed.
    EXPECT_EQ(storedEntries(archive), before);
    EXPECT_NE(runCommand("unzip -z '" + archive.native() + "'").output.find("all of it"), std::string::npos);
    edited = open(context);
    ZuArchiveItem* const again = edited->findItem(L"a", ZuItemFlag::any);
    EXPECT_TRUE(ZuString(again->getComment()) == L"a note");
    EXPECT_TRUE(again->getDate(ZU_DATE_MODIFY) == ZuDate(2001, 2, 3, 4, 5, 6));
    // An empty comment takes the old one away.
    edited->setComment(L"");
    // Only the path of its file tells of the folder.
    ZuStat mode(nullptr, 0);
    // The upper 16 bits hold the Unix mode, 0040700: a folder that its owner alone may enter. b
    // has no entry so far and needs one to keep this.
    mode.setAttributes(0040700u << 16 | ZuAttribute::folder);
    mode.setSize(4096);
    edited->modifyItem(context, edited->findItem(L"b", ZuItemFlag::folder), &mode, nullptr, nullptr, nullptr);
    save(edited, context);
    EXPECT_EQ(runCommand("unzip -z '" + archive.native() + "'").output.find("all of it"), std::string::npos);
    EXPECT_EQ(edited->findItem(L"b", ZuItemFlag::folder)->getAttributes() >> 16, 0040700u);
    EXPECT_EQ(runCommand("unzip -tqq '" + archive.native() + "'").output, "");
}

// Info-ZIP's fields tell it again, and its programs believe them.
TEST_F(EditableArchive, ChangesTheDateForOtherProgramsToo)
{
    std::string const in = "cd " + folder.path().native() + " && ";
    for (std::string const command : {"zip -q test.zip a b", "bsdtar --format zip -cf test.zip a b"}) {
        // Both files begin with the same date, so b shows that a neighbour of the changed entry
        // isn't touched.
        ASSERT_EQ(runCommand(in + "touch -d '2001-02-03 04:05:07' a b && " + command).output, "");
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuDelayArchive> const edited = open(context);
        ZuStat stat(nullptr, 0);
        stat.setModifyDate(ZuDate(2020, 5, 6, 7, 8, 10));
        edited->modifyItem(context, edited->findItem(L"a", ZuItemFlag::file), &stat, nullptr, nullptr, nullptr);
        save(edited, context);
        // date -r asks the unpacked files, so this is what another program made of the archive.
        EXPECT_EQ(runCommand(in + "unzip -qo test.zip && date -r a '+%F %T' && date -r b '+%F %T'").output,
                  "2020-05-06 07:08:10\n2001-02-03 04:05:07\n")
            << command;
        EXPECT_EQ(runCommand(in + "unzip -l test.zip | awk '/ [ab]$/ { print $2, $3 }'").output,
                  "2020-05-06 07:08\n2001-02-03 04:05\n")
            << command;
        // With an owner, the dates come into the other one of the two fields that hold them.
        stat.setUserID(1234);
        stat.setModifyDate(ZuDate(2021, 5, 6, 7, 8, 10));
        ZuArchiveItem* const item = edited->findItem(L"a", ZuItemFlag::file);
        edited->modifyItem(context, item, &stat, nullptr, nullptr, nullptr);
        // Already before the save, the item itself must give the new date and not that of a field
        // left behind.
        EXPECT_TRUE(item->getDate(ZU_DATE_MODIFY) == stat.getModifyDate()) << command;
        std::filesystem::remove(archive);
    }
}

// Traditional encryption checks the password against the date in the header.
TEST_F(EditableArchive, ChangesTheDateUnderTheSamePassword)
{
    constexpr unsigned int inOneGo = 0x80; // so that new entries are checked in that way, too

    Files const files = {{"new", "text"}, {"old", compressible(10'000)}};
    for (auto const& [name, content] : files)
        writeFile(folder / name, content);
    std::string const in = "cd " + folder.path().native() + " && ", secret = " -P '" + std::string(password) + "' ";
    // Made under another time zone, so the local time in the header is likely to differ from that
    // of this process.
    ASSERT_EQ(runCommand(in + "TZ=America/New_York zip -q" + secret + "test.zip old").output, "");
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuDelayArchive> const edited = open(context);
    ZuPtr<ZuItemOptions> const encrypted = adding();
    encrypted->setEncryptMethod(ZU_ENCRYPT_TRADITIONAL, 0, 1);
    ASSERT_TRUE(addFile(edited, context, "new", encrypted));
    ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
    options->setFlags(options->getFlags() | inOneGo);
    // Options that have the copied data packed and encrypted again. They are used at hour 14
    // alone; before that just the date changes.
    ZuPtr<ZuItemOptions> const anew = itemOptions(ZU_METHOD_STORE, ZU_ENCRYPT_TRADITIONAL);
    anew->setOptionFlags(ZuItemOption::encryptCopies | ZuItemOption::compressCopies);
    // Three saves with the same object, each from the result of the last. A changed date must not
    // make the right password look wrong, neither for the entry made here nor for the one that zip
    // wrote.
    for (int const hour : {0, 7, 14}) {
        for (wchar_t const* const name : {L"new", L"old"}) {
            ZuArchiveItem* const item = edited->findItem(name, ZuItemFlag::file);
            ZuStat stat;
            item->getStat(stat, 0, nullptr);
            stat.setModifyDate(ZuDate(2020, 5, 6, hour, 8, 10));
            edited->modifyItem(context, item, &stat, nullptr, nullptr, hour == 14 ? &*anew : nullptr);
        }
        save(edited, context, options);
        EXPECT_EQ(difference(readAll(newContext()), files), "") << hour;
        // The hour 0 gives 0:08:10 without a leading zero, which is why date prints it with %-H.
        std::string const date = "2020-05-06 " + std::to_string(hour) + ":08:10\n";
        EXPECT_EQ(
            runCommand(in + "unzip -qo" + secret + "test.zip && for f in new old; do date -r $f '+%F %-H:%M:%S'; done")
                .output,
            date + date);
        for (wchar_t const* const name : {L"new", L"old"})
            EXPECT_TRUE(open(context)->findItem(name, ZuItemFlag::file)->getDate(ZU_DATE_MODIFY) ==
                        ZuDate(2020, 5, 6, hour, 8, 10))
                << hour;
    }
}

TEST_F(EditableArchive, KnowsOwnersAndLinksAfterTheirDateChanged)
{
    // The target doesn't exist, so the link has to be stored as such and not followed.
    std::filesystem::create_symlink("target", folder / "link");
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuDelayArchive> const edited = zuOpenDelayFile(session, context, nullptr, ZU_ARCHIVE_ZIP, nullptr);
    ASSERT_TRUE(addFile(edited, context, "link", adding()));
    ZuStat stat(nullptr, 0);
    stat.setUserID(1234);
    edited->modifyItem(context, edited->findItem(L"link", ZuItemFlag::any), &stat, nullptr, nullptr, nullptr);
    edited->save(context, wide(archive).c_str(), nullptr, nullptr, nullptr, ZU_SORT_NONE);
    // A record with the date alone. The owner and the target come from the first save and must
    // outlast a change that doesn't mention them.
    ZuStat date(nullptr, 0);
    date.setModifyDate(ZuDate(2020, 5, 6, 7, 8, 10));
    edited->modifyItem(context, edited->findItem(L"link", ZuItemFlag::any), &date, nullptr, nullptr, nullptr);
    save(edited, context);
    ZuStat found;
    edited->findItem(L"link", ZuItemFlag::any)->getStat(found, 0, nullptr);
    EXPECT_EQ(found.getUserID(), 1234U);
    EXPECT_TRUE(found.getLinkName() == L"target");
    EXPECT_TRUE(found.getModifyDate() == date.getModifyDate());
}

// A record from the disk doesn't tell where a link leads, and a hard link without its target would be an empty file.
TEST_F(EditableArchive, KeepsTheTargetOfALinkWhoseOwnerChanged)
{
    writeFile(folder / "file", "text");
    std::filesystem::create_symlink("file", folder / "soft");
    std::filesystem::create_hard_link(folder / "file", folder / "hard");
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuDelayArchive> const edited = zuOpenDelayFile(session, context, nullptr, ZU_ARCHIVE_ZIP, nullptr);
    ZuPtr<ZuItemOptions> const options = adding();
    options->setOptionFlags(options->getOptionFlags() | ZuItemOption::hardLinks);
    for (char const* const name : {"file", "soft", "hard"})
        ASSERT_TRUE(addFile(edited, context, name, options));
    edited->save(context, wide(archive).c_str(), nullptr, nullptr, nullptr, ZU_SORT_NONE);
    ZuStat owner(nullptr, 0);
    owner.setUserID(1234);
    for (char const* const name : {"soft", "hard"}) {
        // lstat tells of the link itself; stat would follow soft and describe file.
        struct stat system = {};
        ASSERT_EQ(::lstat((folder / name).c_str(), &system), 0);
        // First a record that holds just the owner, then a full one from the system, which has a
        // size, a mode and an owner but no word about the target.
        for (ZuStat record : {owner, ZuStat(system)}) {
            SCOPED_TRACE(testing::Message() << name << ", owner " << record.getUserID());
            edited->modifyItem(context, edited->findItem(wide(name).c_str(), ZuItemFlag::any), &record, nullptr,
                               nullptr, nullptr);
            save(edited, context);
            // Opened anew, so the answer comes from the file and not from what the edited object
            // remembers.
            ZuPtr<ZuDelayArchive> const again = open(context);
            ZuArchiveItem* const item = again->findItem(wide(name).c_str(), ZuItemFlag::any);
            ZuStat found;
            item->getStat(found, 0, nullptr);
            // A hard link names its file as the target in the same way as a symbolic one.
            EXPECT_TRUE(found.getLinkName() == L"file");
            EXPECT_EQ(found.getUserID(), record.getUserID());
            EXPECT_TRUE(item->getFlags() & ZuItemFlag::link);
            EXPECT_EQ(readAll(newContext()), (Files{{"file", "text"}, {"soft", "text"}, {"hard", "text"}}));
        }
    }
}

TEST_F(EditableArchive, RefusesImpossibleMoves)
{
    makeArchive({{"a/b/c", "1"}, {"d", "2"}, {"e", "3"}});
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuDelayArchive> edited = open(context);
    auto const rename = [&](wchar_t const* from, wchar_t const* folder, wchar_t const* to) {
        // Without a folder the base is null, and the new name counts from the top of the archive.
        auto* const base = interfaceOf<ZuArchiveFolder>(folder ? edited->findItem(folder, ZuItemFlag::any) : nullptr);
        return statusOf([&] { edited->renameItem(context, edited->findItem(from, ZuItemFlag::any), base, to); });
    };
    EXPECT_EQ(rename(L"a", nullptr, L"a/b/x"), ZuStatus::invalidTarget);
    // new doesn't exist yet, but it would have to be made inside a.
    EXPECT_EQ(rename(L"a", nullptr, L"a/new/x"), ZuStatus::invalidTarget);
    EXPECT_EQ(rename(L"a", L"a/b", L"x"), ZuStatus::invalidTarget);
    EXPECT_EQ(rename(L"d", nullptr, L"e"), ZuStatus::invalidTarget);
    EXPECT_EQ(rename(L"d", nullptr, L""), ZuStatus::missingName);
    // Its own name is no conflict and no change.
    EXPECT_EQ(rename(L"d", nullptr, L"d"), 0u);
    // This goes into the archive as a link to a/b, so way/x is a path inside a, though its words
    // don't show it.
    std::filesystem::create_symlink("a/b", folder / "way");
    ASSERT_TRUE(addFile(edited, context, "way", adding()));
    save(edited, context);
    // Once with the object that has just saved and once with one that reads the link from the
    // file.
    for (char const* const when : {"just saved", "opened anew"}) {
        EXPECT_TRUE(edited->findItem(L"way/c", ZuItemFlag::any)) << when;
        EXPECT_EQ(rename(L"a", nullptr, L"way/x"), ZuStatus::invalidTarget) << when;
        edited = open(context);
    }
    save(edited, context);
    // None of the refused moves may have left a trace, not even a folder made on the way.
    EXPECT_EQ(namesOf(storedEntries(archive)), (std::vector<std::string>{"a/b/c", "d", "e", "way"}));
}

TEST_F(EditableArchive, TakesFilesByPatternAndEntriesByName)
{
    makeArchive({{"first", "from here"}});
    std::filesystem::rename(archive, folder / "source.zip");
    makeArchive({{"old", "old"}});
    std::filesystem::create_directories(folder / "in/deeper");
    for (char const* const name : {"in/1.txt", "in/2.bin", "in/deeper/3.txt"})
        writeFile(folder / name, name);
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuDelayArchive> const edited = open(context);
    // The pattern goes through the folders below and takes the two .txt files; 2.bin stays out.
    EXPECT_GT(edited->addFilePattern(context, wide(folder / "*.txt").c_str(), nullptr, adding(), nullptr,
                                     ZuAddFlag::recurse | ZuAddFlag::storePaths),
              1u);
    ZuStat stat(L"linked", ZuStatField::name);
    edited->addLink(context, stat, zuCreateDataLinkMoniker(wide(folder / "source.zip").c_str(), L"first"), nullptr,
                    adding(), 0);
    ZuStat missing(L"missing", ZuStatField::name);
    // There is no such entry in source.zip, so this one is missing at the end while the save goes
    // on with the rest.
    edited->addLink(context, missing, zuCreateDataLinkMoniker(wide(folder / "source.zip").c_str(), L"nothing"), nullptr,
                    adding(), 0);
    save(edited, context);
    EXPECT_EQ(readAll(context), (Files{{"old", "old"},
                                       {"in/1.txt", "in/1.txt"},
                                       {"in/deeper/3.txt", "in/deeper/3.txt"},
                                       {"linked", "from here"}}));
}

namespace {

// Tells of failures in exceptions of its own.
class HostLink : public ZuCounted<ZuDataLink> {
public:
    explicit HostLink(ZuStream* data) : data_(data) {}

    void* getInterface(unsigned int id) override { return partOf<ZuDataLink>(this, id); }
    void getName(ZuString& out) const override { out = L"host"; }
    unsigned int getType() const override { return 100; }
    // No stream to read from, so the data can be had just by letting processLink call the writer.
    ZuPtr<ZuStream> getStream(ZuArchiveContext*, unsigned int) override { return {}; }
    unsigned int processLink(ZuArchiveContext* context, ZuCreateArchive* writer, ZuStat& stat, ZuArchiveFolder* folder,
                             ZuItemOptions* options, ZuArchiveItem** item) override
    try {
        *item = writer->addItem(context, stat, folder, data_, options);
        return 0;
    } catch (ZuFileException const& failure) {
        // Throws a new object with the same content, where a plain throw would pass on the old
        // one. So the library can't know its own exception again by its identity.
        throw ZuFileException(failure);
    }

private:
    ZuPtr<ZuStream> const data_;
};

} // namespace

TEST_F(EditableArchive, LacksNothingWhereAHostsLinkThrows)
{
    struct Unreadable : TestStream {
        // Reading fails with the very status that refusedFrom brings about for writing. The
        // library has to tell the two apart by other means: an unreadable source may be skipped, a
        // target that can't be written may not.
        unsigned int read(void*, unsigned int) override { throw ZuFileException(ZuStatus::accessDenied, L"a", EACCES); }
    };
    makeArchive({{"a", "first"}, {"b", "second"}});
    ZuPtr<ZuArchiveContext> const context = newContext();
    auto const openWith = [&](wchar_t const* name, ZuStream* data, std::size_t size) {
        ZuPtr<ZuDelayArchive> const edited = open(context);
        ZuStat stat = fileStat(name, size);
        edited->addLink(context, stat, makeObject<HostLink>(data), nullptr, adding(), 0);
        return edited;
    };
    std::string const large = incompressible(1'200'000);
    refusedFrom = 100'000;
    // The new archive can't be written any further, so the save must fail although the exception
    // came through the host's link.
    EXPECT_EQ(statusOf([&] { save(openWith(L"new", makeObject<TestStream>(large), large.size()), context); }),
              ZuStatus::accessDenied);
    refusedFrom = nowhere;

    // Here it is the source that can't be read. a has an old entry, which stays, and the copy goes
    // through.
    ZuPtr<ZuDelayArchive> const edited = openWith(L"a", makeObject<Unreadable>(), 3);
    // Changed after opening, so edited still reads test.zip.
    archive = folder / "copy.zip";
    edited->saveCopy(context, wide(archive).c_str(), nullptr, ZU_ARCHIVE_ZIP, nullptr, nullptr, ZU_SORT_NONE);
    EXPECT_EQ(readAll(newContext()), (Files{{"a", "first"}, {"b", "second"}}));
}

// An entry is copied into a new folder, then deleted where it was.
TEST_F(EditableArchive, LacksNothingThatMovedIntoAFolderThatCantBeWritten)
{
    makeArchive({{"a", "first"}, {"b", "second"}});
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuDelayArchive> const edited = open(context);
    // A ZIP entry has 16 bits for the length of its name, at most 65'535 bytes, so this folder
    // can't be written.
    ZuStat tooLong(std::wstring(70'000, L'x').c_str(), ZuStatField::name);
    tooLong.setModifyDate(ZuDate(2024, 2, 29, 12, 30, 58));
    ZuArchiveFolder* const target = edited->addFolder(context, tooLong, nullptr, nullptr);
    ZuArchiveItem* const item = edited->findItem(L"b", ZuItemFlag::file);
    ZuStat name(L"b", ZuStatField::name);
    // The data of b now belong to the link inside that folder, and the old entry is deleted below.
    // If the folder were passed over because it can't be written, b would be lost with it.
    ASSERT_TRUE(edited->addLink(context, name, edited->createLocalLink(item), target, adding(), 0));
    edited->modifyItemFlags(context, item, ZuItemFlag::deleted, 0, false);
    EXPECT_NE(statusOf([&] { save(edited, context); }), 0u);
    EXPECT_EQ(readAll(newContext()), (Files{{"a", "first"}, {"b", "second"}}));
}

// Prepares an archive of 50 entries and 400 more files on the disk, and has the archive saved with
// the threaded flag. files holds what has to be in the archive at the end, old and new; adding the
// folder new is left to the tests.
class ThreadedSave : public EditableArchive {
protected:
    static constexpr int fileCount = 400;

    void SetUp() override
    {
        // From 0 to 4900 bytes, beginning with an empty file.
        for (int i = 0; i < 50; ++i)
            files["old/" + std::to_string(i)] = compressible(100 * i);
        makeArchive(files);
        std::filesystem::create_directories(folder / "new/inner");
        for (int i = 0; i < fileCount; ++i) {
            // Even numbers go into new, odd ones into new/inner.
            std::string const name = (i % 2 ? "new/inner/" : "new/") + std::to_string(i);
            // Every seventh file doesn't compress, and the sizes go from 0 up to 35'910 bytes for
            // number 399, so the work differs from file to file.
            files[name] = i % 7 ? compressible(i * 50) : incompressible(i * 90);
            writeFile(folder / name, files[name]);
        }
        context = newContext();
        edited = open(context);
        edited->setArchiveFlags(edited->getArchiveFlags() | ZuArchiveFlag::threaded);
    }

    Files files;
    ZuPtr<ZuArchiveContext> context;
    ZuPtr<ZuDelayArchive> edited;
};

TEST_F(ThreadedSave, HoldsEveryFile)
{
    // The same object saves three times, and each round replaces the 400 files under another
    // encryption, in an archive that the round before has written.
    for (ZU_ENCRYPT_METHOD const encryption : {ZU_ENCRYPT_NONE, ZU_ENCRYPT_AES_256, ZU_ENCRYPT_TRADITIONAL}) {
        ZuPtr<ZuItemOptions> const options = adding();
        options->setEncryptMethod(encryption, 0, 1);
        ASSERT_TRUE(addFile(edited, context, "new", options));
        edited->setArchiveFlags(edited->getArchiveFlags() | ZuArchiveFlag::threaded);
        save(edited, context);
        EXPECT_TRUE(readAll(newContext()) == files);
        std::string const test = std::string("unzip -tqq -P '") + password + "' '" + archive.native() + "'";
        // unzip doesn't know AES, so there readAll has to do alone.
        EXPECT_TRUE(encryption == ZU_ENCRYPT_AES_256 || runCommand(test).output.empty());
    }
}

TEST_F(ThreadedSave, HoldsEveryFileInAWrapper)
{
    // A ZIP archive inside a gzip stream: the outer type is shifted up by eight bits and the inner
    // one stands below it.
    constexpr auto zipInGzip = static_cast<ZU_ARCHIVE_TYPE>(ZU_ARCHIVE_GZIP << 8 | ZU_ARCHIVE_ZIP);

    ASSERT_TRUE(addFile(edited, context, "new", adding()));
    {
        // In a block of its own, so the stream is closed before the file is renamed and read.
        ZuPtr<ZuStream> const copy = zuCreateFileStream(wide(folder / "copy.gz").c_str(), ZuFileAccess::readWrite, 0,
                                                        ZuFileDisposition::createAlways, nullptr, nullptr, 0);
        edited->saveCopyStream(context, copy, zipInGzip, nullptr, nullptr, ZU_SORT_NONE);
    }
    std::filesystem::rename(folder / "copy.gz", archive);
    EXPECT_EQ(difference(readAll(newContext(), zipInGzip), files), "");
}

// Their old entries come from the archive that other entries are copied from at the same time.
TEST_F(ThreadedSave, KeepsTheEntriesOfFilesThatAreGone)
{
    Files old;
    // Sizes from 0 to 17'970 bytes, which don't compress and are stored as they are.
    for (unsigned int i = 0; i < 600; ++i)
        old["new/" + std::to_string(i)] = incompressible(i * 30);
    makeArchive(old, itemOptions(ZU_METHOD_STORE));
    for (auto const& [name, content] : old)
        writeFile(folder / name, "changed");
    // SetUp has opened the archive that was there before, so the new one needs an object of its
    // own.
    context = newContext();
    edited = open(context);
    // Half of the 600 are to be replaced, the others are plain copies. With the sources gone, the
    // 300 replaced ones have to fall back on their old entries.
    for (unsigned int i = 0; i < 600; i += 2)
        ASSERT_TRUE(addFile(edited, context, ("new/" + std::to_string(i)).c_str(), adding()));
    std::filesystem::remove_all(folder / "new");
    edited->setArchiveFlags(edited->getArchiveFlags() | ZuArchiveFlag::threaded);
    save(edited, context);
    EXPECT_EQ(difference(readAll(newContext()), old), "");
}

TEST_F(ThreadedSave, CancelledAtAnyMomentLeavesAWholeArchive)
{
    std::string const before = readFile(archive);
    unsigned int cancelled = 0;
    // 0, 1, 2, 4, 7, 11, 17 and so on: each step is about half as long again, so 19 rounds reach
    // from 0 to 2396 and lie closest together at the start.
    for (unsigned int at = 0; at < 3000; at = at * 3 / 2 + 1) {
        context = newContext();
        edited = open(context);
        edited->setArchiveFlags(edited->getArchiveFlags() | ZuArchiveFlag::threaded);
        ASSERT_TRUE(addFile(edited, context, "new", adding()));
        context->addProgressListener(makeObject<CancellingListener>(at, CancellingListener::insists));
        // Not every report can stop it.
        unsigned int const status = statusOf([&] { save(edited, context); });
        // The request can come too late to be followed. Then the archive must be complete, and the
        // old one is written back for the next round.
        if (status == 0) {
            EXPECT_TRUE(readAll(newContext()) == files) << at;
            writeFile(archive, before);
        } else {
            EXPECT_EQ(status, ZuStatus::cancelled) << at;
            EXPECT_TRUE(readFile(archive) == before) << at;
            ++cancelled;
        }
        // However the save ended, the threads must leave no temporary file.
        EXPECT_EQ(filesBeside(), (std::vector<std::string>{"new", "test.zip"})) << at;
    }
    EXPECT_GT(cancelled, 5u);
}

TEST(DataLinks, SaveAndLoad)
{
    unsigned char block[64] = {};
    ZuPtr<ZuDataLink> const file = zuCreateDataLinkFile(L"abc");
    // Without a buffer the size comes back and nothing is written, so a caller can ask first and
    // then make room.
    ASSERT_EQ(zuSaveDataLink(file, nullptr, 0), 9u);
    ASSERT_EQ(zuSaveDataLink(file, block, sizeof block), 9u);
    // One byte for the kind, the length 6 in two bytes with the low one first, and three
    // characters of two bytes each: 1 + 2 + 6 = 9. The string is given its length because of the
    // zero bytes in it.
    EXPECT_EQ(std::string(block, block + 9), std::string("\x01\x06\0a\0b\0c\0", 9));

    ZuPtr<ZuDataLink> const named = zuCreateDataLinkMoniker(L"x.zip", L"item");
    unsigned int const size = zuSaveDataLink(named, block, sizeof block);
    // 1 for the kind, 2 + 10 for x.zip and 2 + 8 for item make 23.
    EXPECT_EQ(size, 23u);
    ZuPtr<ZuDataLink> loaded;
    // The block is larger than the link. What comes back is the part that was used, so a caller
    // knows where the link ends.
    EXPECT_EQ(zuLoadDataLink(loaded, block, sizeof block), size);
    ZuString name;
    loaded->getName(name);
    EXPECT_TRUE(name == L"x.zip@item");

    // Cut anywhere, be it within a length or a text, the block must be refused and not read past
    // its end.
    for (unsigned int length = 1; length < size; ++length)
        EXPECT_EQ(statusOf([&] { zuLoadDataLink(loaded, block, length); }), ZuStatus::invalidArgument) << length;
    // A link of kind 3 can't be loaded. After the failure no link may be left in loaded, so a
    // caller can't go on with an old one by mistake.
    block[0] = 3;
    EXPECT_EQ(statusOf([&] { zuLoadDataLink(loaded, block, size); }), ZuStatus::notSupported);
    EXPECT_FALSE(loaded);
}
