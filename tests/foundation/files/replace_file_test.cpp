/*
 * Checks that replaceFile puts a finished file in the place of another in one step, or fails and
 * leaves both as they were, and that createBeside makes unique files next to a given one. The
 * fixture runs its tests once within /tmp and once from /dev/shm to /tmp, so that renaming and
 * copying are both met where these are two file systems. Later tests break the copy off midway by
 * a size limit or a signal. An fsync defined here stands in front of the C library's and can
 * refuse requests while a flag is set.
 */
#include "helpers/full_disk.h"
#include "helpers/temporary_folder.h"

#include <Brimcore/foundation/replace_file.h>

#include <gtest/gtest.h>

#include <csignal>
#include <dlfcn.h>
#include <fcntl.h>
#include <fstream>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// As network disks do that have no such request for anything else.
bool savesOnlyWhatIsWritten = false;

} // namespace

// Takes the place of the C library's fsync for calls that are bound at run time, and passes on to
// the real one found by RTLD_NEXT. While the flag is set, handles open only for reading are
// refused, with EINVAL for folders and EACCES for files. Folders cannot be opened for writing, so
// theirs are refused in any case.
extern "C" int fsync(int file)
{
    static auto* const next = reinterpret_cast<int (*)(int)>(dlsym(RTLD_NEXT, "fsync"));
    if (!savesOnlyWhatIsWritten || (::fcntl(file, F_GETFL) & O_ACCMODE) != O_RDONLY)
        return next(file);
    errno = ::fcntl(file, F_GETFL) & O_DIRECTORY ? EINVAL : EACCES;
    return -1;
}

namespace {

namespace fs = std::filesystem;

// Follows links and returns 0 if the file cannot be examined, so a missing file does not pass for
// one with the expected mode.
unsigned int modeOf(fs::path const& file)
{
    struct stat status;
    return ::stat(file.c_str(), &status) == 0 ? status.st_mode & 07777 : 0;
}

// Once with both files on one file system, once with the source in memory.
class ReplaceFile : public testing::TestWithParam<char const*> {
protected:
    // The members below are initialised before this body runs, so the paths are ready. The modes
    // 0640 and 0604 differ, which shows later whose mode the target got. The time is set last
    // because writing would change it.
    ReplaceFile()
    {
        writeFile(source, std::string(3'000'000, 'n'));
        writeFile(target, "old");
        ::chmod(source.c_str(), 0640);
        ::chmod(target.c_str(), 0604);
        fs::last_write_time(source, saved);
    }

    // Leaves out the target itself, so 0 means that no helper file stayed behind.
    std::size_t filesBesideTarget() const { return std::distance(fs::directory_iterator(targetFolder.path()), {}) - 1; }

    TemporaryFolder const sourceFolder{GetParam()}, targetFolder{"/tmp"};
    fs::path const source = sourceFolder / "finished", target = targetFolder / "target";
    fs::file_time_type const saved = fs::file_time_type::clock::now() - std::chrono::hours(30);
};

TEST_P(ReplaceFile, TheTargetIsOldUntilItIsNewAndWhole)
{
    // replaceFile calls this before the target changes, so content and mode must both still be the
    // old ones at that moment.
    auto const stillOld = [this] { return readFile(target) == "old" && modeOf(target) == 0604; };
    ASSERT_FALSE(replaceFile(source, target, {}, stillOld));
    EXPECT_EQ(readFile(target), std::string(3'000'000, 'n'));
    EXPECT_EQ(fs::last_write_time(target), saved);
    EXPECT_EQ(modeOf(target), 0640u);
    EXPECT_FALSE(fs::exists(source));
    EXPECT_EQ(filesBesideTarget(), 0u);
}

TEST_P(ReplaceFile, WhatIsSavedInTheLastMomentStays)
{
    // The stream is a temporary and closes at the end of the expression, so the line is in the
    // file before replaceFile goes on. A rename carries it along; a copy made earlier lacks it,
    // and then the source has to stay.
    auto const saveOnceMore = [this] { return bool(std::ofstream(source, std::ios::app) << "last line"); };
    ASSERT_FALSE(replaceFile(source, target, {}, saveOnceMore));
    EXPECT_TRUE(readFile(fs::exists(source) ? source : target).ends_with("last line"));
    EXPECT_EQ(filesBesideTarget(), 0u);
}

TEST_P(ReplaceFile, KeepsTheModeOfTheTargetWhenAsked)
{
    ASSERT_FALSE(replaceFile(source, target, {.keepMode = true}));
    EXPECT_EQ(modeOf(target), 0604u);
    // No file exists under the new name, so there is no mode to keep and the file brings its own
    // 0604 along.
    EXPECT_FALSE(replaceFile(target, targetFolder / "new", {.keepMode = true}));
    EXPECT_EQ(modeOf(targetFolder / "new"), 0604u);
}

TEST_P(ReplaceFile, EveryFailureLeavesBothFilesAlone)
{
    EXPECT_EQ(replaceFile(source, target, {.replace = false}), std::errc::file_exists);
    EXPECT_EQ(replaceFile(source, target, {}, [] { return false; }), std::errc::operation_canceled);
    // An exception from the callback reaches the caller, yet has to leave no more behind than a
    // plain refusal.
    EXPECT_THROW(static_cast<void>(replaceFile(source, target, {}, []() -> bool { throw 1; })), int);
    EXPECT_EQ(replaceFile(sourceFolder / "missing", target), std::errc::no_such_file_or_directory);
    EXPECT_EQ(replaceFile(source, targetFolder / "missing/target"), std::errc::no_such_file_or_directory);
    EXPECT_EQ(replaceFile(source, targetFolder.path()), std::errc::is_a_directory);
    EXPECT_EQ(readFile(target), "old");
    EXPECT_EQ(readFile(source).size(), 3'000'000u);
    EXPECT_EQ(filesBesideTarget(), 0u);
}

INSTANTIATE_TEST_SUITE_P(FileSystems, ReplaceFile, testing::Values("/tmp", "/dev/shm"),
                         [](auto const& row) { return row.index == 0 ? "OneFileSystem" : "TwoFileSystems"; });

TEST(ReplaceFileWithAFolder, MovesItAsLongAsItStaysOnItsFileSystem)
{
    TemporaryFolder const folder("/tmp"), memory("/dev/shm");
    fs::create_directories(folder / "a/b");
    EXPECT_EQ(replaceFile(folder / "a", folder / "c", {.replace = false}), std::error_code());
    EXPECT_TRUE(fs::exists(folder / "c/b"));
    // An error means that the folder could not cross and must still be in its old place; otherwise
    // it has to have arrived whole.
    if (replaceFile(folder / "c", memory / "c"))
        EXPECT_TRUE(fs::exists(folder / "c/b"));
    else
        EXPECT_TRUE(fs::exists(memory / "c/b"));
}

TEST(ReplaceFileOnANetworkDisk, DoesWithoutSavingWhatTheDiskRefusesTo)
{
    TemporaryFolder const folder;
    writeFile(folder / "new", "new");
    writeFile(folder / "target", "old");
    fs::create_directory(folder / "a");
    // Set only around the two calls, because the flag acts on every fsync of the process that ends
    // up here.
    savesOnlyWhatIsWritten = true;
    EXPECT_EQ(replaceFile(folder / "new", folder / "target"), std::error_code());
    EXPECT_EQ(replaceFile(folder / "a", folder / "b", {.replace = false}), std::error_code());
    savesOnlyWhatIsWritten = false;
    EXPECT_EQ(readFile(folder / "target"), "new");
    EXPECT_TRUE(fs::exists(folder / "b"));
}

bool areOneFileSystem(TemporaryFolder const& a, TemporaryFolder const& b)
{
    struct stat statusA, statusB;
    ::stat(a.path().c_str(), &statusA);
    ::stat(b.path().c_str(), &statusB);
    return statusA.st_dev == statusB.st_dev;
}

TEST(ReplaceFileAcrossFileSystems, AFullDiskLeavesTheOldFile)
{
    TemporaryFolder const memory("/dev/shm"), disk("/tmp");
    if (areOneFileSystem(memory, disk))
        GTEST_SKIP();
    writeFile(memory / "finished", std::string(3'000'000, 'n'));
    writeFile(disk / "target", "old");

    std::error_code const error = [&] {
        // Half of the 3,000,000 bytes fit, so the copy fails in the middle. The limit ends with
        // the lambda, before the results are checked.
        FullDisk const full(1'500'000);
        return replaceFile(memory / "finished", disk / "target");
    }();

    EXPECT_EQ(error, std::errc::file_too_large);
    EXPECT_EQ(readFile(disk / "target"), "old");
    EXPECT_TRUE(fs::exists(memory / "finished"));
    EXPECT_EQ(std::distance(fs::directory_iterator(disk.path()), {}), 1);
}

// Hidden in the folder of a cloud client, what is left of a large file would travel to all devices.
TEST(ReplaceFileAcrossFileSystems, AKilledProcessLeavesNothingBehind)
{
    TemporaryFolder const disk("/tmp"), memory("/dev/shm");
    if (areOneFileSystem(memory, disk))
        GTEST_SKIP();
    writeFile(disk / "finished", std::string(3'000'000, 'n'));
    writeFile(memory / "target", "old");
    // The limit and the deadly signal are meant for the child alone; the parent lives on to look
    // at what is left.
    if (::fork() == 0) {
        rlimit const limit{1'500'000, 1'500'000};
        ::setrlimit(RLIMIT_FSIZE, &limit);
        // By default SIGXFSZ ends the process at once, so no destructor or error path gets to
        // remove a half-written copy.
        std::signal(SIGXFSZ, SIG_DFL);
        ::_exit(replaceFile(disk / "finished", memory / "target").value());
    }
    int status = 0;
    ::wait(&status);
    // Death by signal proves that the copy was cut off; a normal exit would mean that the limit
    // was not reached.
    EXPECT_TRUE(WIFSIGNALED(status));
    EXPECT_EQ(readFile(memory / "target"), "old");
    EXPECT_EQ(std::distance(fs::directory_iterator(memory.path()), {}), 1);
}

TEST(CreateBeside, MakesAFileThatTheSyncEnginePassesOver)
{
    TemporaryFolder const folder;
    std::error_code error;
    fs::path const first = createBeside(folder / "report.txt", error),
                   second = createBeside(folder / "report.txt", error);
    ASSERT_FALSE(error);
    EXPECT_NE(first, second);
    EXPECT_EQ(first.parent_path(), folder.path());
    EXPECT_TRUE(first.filename().native().starts_with(".daxel."));
    EXPECT_EQ(first.extension(), ".akf");
    EXPECT_TRUE(fs::is_empty(first));

    // On failure the path is empty and the reason is in the error argument.
    EXPECT_EQ(createBeside(folder / "missing/report.txt", error), fs::path());
    EXPECT_EQ(error, std::errc::no_such_file_or_directory);
}

} // namespace
