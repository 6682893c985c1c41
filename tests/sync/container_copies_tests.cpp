/*
 * Copies files between a plain folder (inside) and a folder of encrypted containers (outside),
 * first with the copy handler alone, later with the engine driving it in cycles. A copy answers
 * true when it is done and false when it declines, and throws a system error when the disk
 * refuses; the tests tell these three apart. Clock and KilledProcess hold global hooks through
 * which a test sets the time, changes files in the middle of a copy or makes a certain call fail.
 * Many hooks capture locals of their test by reference, so they mustn't be called after it.
 */
#include "container_fixture.h"
#include "engine/sync_pair.h"
#include "helpers/full_disk.h"
#include "killed_process.h"
#include "support/log.h"
#include "support/private_folder.h"

#include <log4cplus/logger.h>

#include <atomic>
#include <cstring>
#include <functional>
#include <linux/magic.h>
#include <set>
#include <sys/mman.h>
#include <sys/vfs.h>
#include <sys/wait.h>
#include <thread>
#include <utility>

namespace Daxel {
namespace {

namespace fs = std::filesystem;

TEST_F(ContainerTest, AnotherDeviceGetsTheFileBack)
{
    // The odd number of seconds would show a date that is stored in steps of two.
    save(inside / "a/report.txt", "the report", 1'600'000'007);
    fs::create_directory(inside / "b");
    fs::permissions(inside / "a/report.txt", fs::perms(0750));
    ASSERT_TRUE(copy(inside / "a/report.txt", outside / "a/report.txt"));
    fs::path const container = outside / "a/report.txt.daxel";
    EXPECT_EQ(timeOf(container), 1'600'000'007);

    save(inside / "b/report.txt", "an older report");
    // The target may be named with the container's extension, as here, or without it, as further
    // down. Either way the plain file ends up under its plain name.
    ASSERT_TRUE(copy(container, inside / "b/report.txt.daxel"));
    EXPECT_EQ(readFile(inside / "b/report.txt"), "the report");
    EXPECT_EQ(timeOf(inside / "b/report.txt"), 1'600'000'007);

    // A new file gets the rights that it had, as far as the umask grants them; an old one keeps its own.
    mode_t const umask = ::umask(022);
    // 0604 differs from the 0750 that was packed, so the result shows whose rights were used. The
    // umask 022 takes nothing from 0750, which is why new.txt has to get exactly that.
    fs::permissions(inside / "b/report.txt", fs::perms(0604));
    ASSERT_TRUE(copy(container, inside / "b/report.txt"));
    ASSERT_TRUE(copy(container, inside / "new.txt"));
    ::umask(umask);
    EXPECT_EQ(fs::status(inside / "b/report.txt").permissions(), fs::perms(0604));
    EXPECT_EQ(fs::status(inside / "new.txt").permissions(), fs::perms(0750));
    // Whatever a copy needs on the way lies in the temp folder, and nothing of it may be left once
    // the copy is over.
    EXPECT_TRUE(isTempFolderEmpty());
}

// Cloud clients give a new date to what they download, and take their time.
TEST_F(ContainerTest, AContainerTellsWhenItsTextWasSaved)
{
    std::wstring const container = (outside / "a.daxel").wstring();
    save(inside / "a", "text", 1'600'000'007);
    ASSERT_TRUE(copy(inside / "a", outside / "a"));
    std::string const whole = readFile(outside / "a.daxel");
    // The same bytes get another date, as after a download. An answer taken from the date of the
    // file would now be 1'650'000'000.
    save(outside / "a.daxel", whole, 1'650'000'000);
    // One zone lies east of UTC and one west. A time that was read as local time would be off by
    // hours.
    for (char const* const zone : {"Asia/Tokyo", "America/Lima"}) {
        ::setenv("TZ", zone, 1);
        ::tzset();
        std::optional<timespec> const time = handler.savedAt(container);
        EXPECT_EQ(time ? time->tv_sec : 0, 1'600'000'007) << zone;
    }
    ::unsetenv("TZ");
    ::tzset();

    // Half a container, one that never was any and an empty file must all give no time at all,
    // rather than the date of the file.
    for (std::string const& damaged : {whole.substr(0, whole.size() / 2), std::string("rubbish"), std::string()}) {
        save(outside / "a.daxel", damaged);
        EXPECT_FALSE(handler.savedAt(container));
    }
    fs::remove(outside / "a.daxel");
    EXPECT_FALSE(handler.savedAt(container));
    // The container is whole again, so the refusals that follow come from the keys alone: first a
    // wrong one under the same name and version, then none.
    save(outside / "a.daxel", whole);
    handler.setAssetKey("me", 1, "another key", L"");
    EXPECT_FALSE(handler.savedAt(container));
    handler.clearAssets();
    EXPECT_FALSE(handler.savedAt(container));
}

// Editors save twice when a file is formatted on the way. Two containers of one second look alike to other devices.
TEST_F(ContainerTest, OnlyTheLastTextOfASecondIsCopied)
{
    std::time_t now = 1'600'000'000;
    Clock::now = [&] { return now; };
    // The file's date equals the current second, so the copy has to wait. The wait itself brings
    // the second save, with the same date and another text, and only then does the clock go on. A
    // copy that kept what it had read before the wait would hold "saved".
    Clock::sleep = [&](auto) {
        save(inside / "a", "formatted", now);
        ++now;
    };
    save(inside / "a", "saved", now);
    ASSERT_TRUE(copy(inside / "a", outside / "a"));
    ASSERT_TRUE(copy(outside / "a.daxel", inside / "b"));
    EXPECT_EQ(readFile(inside / "b"), "formatted");
    EXPECT_EQ(timeOf(inside / "b"), 1'600'000'000);
}

// Of two texts with the same second nobody could tell which is newer, and both would be kept.
TEST_F(ContainerTest, ADownloadThatEndsInTheSecondOfItsCopyIsCopiedWhole)
{
    constexpr std::time_t second = 1'600'000'000;
    std::string text = "the beginning";
    save(inside / "a", text, second);
    // Each call makes the text longer but keeps its date, so the date alone can't tell the copy
    // that the file has changed.
    auto const download = [&] { save(inside / "a", text += ", more", second); };

    int parts = 2;
    bool isCopyNew = true;
    Clock::now = [&] {
        isCopyNew = true;
        return second + 1;
    };
    // Only the first write after a look at the clock counts, so each attempt meets one change at
    // most. The first attempt takes parts from 2 to 1 and the second from 1 to 0, both with a
    // download. The third finds 0, changes nothing and leaves -1, which is what the check below
    // looks for.
    KilledProcess::afterWrite = [&] {
        if (std::exchange(isCopyNew, false) && parts-- > 0)
            download();
    };
    EXPECT_TRUE(copy(inside / "a", outside / "a"));
    EXPECT_LT(parts, 0);
    ASSERT_TRUE(copy(outside / "a.daxel", inside / "b"));
    EXPECT_EQ(readFile(inside / "b"), text);

    // Or right after it.
    std::time_t now = second;
    bool isCopied = false;
    KilledProcess::afterWrite = [&] { isCopied = true; };
    Clock::now = [&] { return now; };
    // The file grows while the clock still shows its second. The clock goes on only once the copy
    // has written something, as isCopied adds 0 or 1. The copy therefore has to wait after its
    // writing too, and to notice then that its text is out of date.
    Clock::sleep = [&](auto) {
        KilledProcess::Bystander const program;
        if (now == second)
            download();
        now += isCopied;
    };
    EXPECT_TRUE(copy(inside / "a", outside / "c"));
    KilledProcess::afterWrite = [] {};
    // The clock moves nowhere but in a wait that follows a write, so this proves that there was
    // one.
    EXPECT_GT(now, second);
    ASSERT_TRUE(copy(outside / "c.daxel", inside / "c"));
    EXPECT_EQ(readFile(inside / "c"), text);
}

// Databases and recordings are saved every few seconds, and can be large.
TEST_F(ContainerTest, AFileThatNeverRestsIsPackedTwiceAtMost)
{
    std::time_t second = 1'600'000'000;
    save(inside / "a", "a record", second);
    int timesPacked = 0;
    bool isCopyNew = true;
    Clock::now = [&] {
        isCopyNew = true;
        return second + 1;
    };
    // The first packing meets a save that takes the file's date from 1'600'000'000 to
    // 1'600'000'002, the second one that takes it to 1'600'000'004. A copy that insisted on a file
    // at rest would go on forever. It has to stop after two and still answer true.
    KilledProcess::afterWrite = [&] {
        if (!std::exchange(isCopyNew, false))
            return;
        ++timesPacked;
        save(inside / "a", "a record more", second += 2);
    };
    EXPECT_TRUE(copy(inside / "a", outside / "a"));
    KilledProcess::afterWrite = [] {};
    EXPECT_EQ(timesPacked, 2);
    // The next copy is newer, also by what the container says.
    EXPECT_LT(timeOf(outside / "a.daxel"), timeOf(inside / "a"));
    // If the container told no time, the comparison would fall back on second, which is the file's
    // own date by now, and fail.
    std::optional<timespec> const savedAt = handler.savedAt((outside / "a.daxel").wstring());
    EXPECT_LT(savedAt ? savedAt->tv_sec : second, timeOf(inside / "a"));
}

// Programs for disk images and music give a file its old date back. Cloud clients go by dates and sizes, and may come
// to look only after the second change.
TEST_F(ContainerTest, EachTextGivesItsContainerAnotherDateOrSize)
{
    // The three texts have five letters each and the same date. Their containers would easily be
    // equal in size as well, so the copy has to see to a difference itself.
    std::set<std::uintmax_t> sizes;
    for (std::string const text : {"first", "other", "third"}) {
        save(inside / "a", text);
        ASSERT_TRUE(copy(inside / "a", outside / "a"));
        EXPECT_EQ(timeOf(outside / "a.daxel"), 1'600'000'000);
        sizes.insert(fs::file_size(outside / "a.daxel"));
        ASSERT_TRUE(copy(outside / "a.daxel", inside / "b"));
        EXPECT_EQ(readFile(inside / "b"), text);
    }
    EXPECT_EQ(sizes.size(), 3u);
}

TEST_F(ContainerTest, WhatCanNotBeCopiedChangesNothing)
{
    save(inside / "plain.txt", "plain");
    ASSERT_TRUE(copy(inside / "plain.txt", outside / "plain.txt"));
    // A file that is already named like a container isn't packed once more.
    save(inside / "container.daxel", "strayed");
    save(outside / "rubbish.txt.daxel", "rubbish");
    // This file, though empty, marks Share as a folder with an asset of its own. None is set for
    // it, and the copy has to decline rather than take the default key, which is there.
    save(outside / "Share/.daxel.akf", "");
    save(inside / "Share/shared.txt", "no asset");
    save(inside / "target", "as it was");
    save(outside / "target.daxel", "as it was");

    EXPECT_FALSE(copy(inside / "container.daxel", outside / "target"));
    EXPECT_FALSE(copy(inside / "missing", outside / "target"));
    EXPECT_FALSE(copy(inside / "Share/shared.txt", outside / "target"));
    EXPECT_FALSE(copy(outside / "rubbish.txt.daxel", inside / "target"));
    EXPECT_FALSE(copy(outside / "missing.daxel", inside / "target"));
    // From here on the container is whole and only the key is missing, first because it is a wrong
    // one, then because there is none. Without a key, packing is declined as well.
    handler.setAssetKey("me", 1, "another key", L"");
    EXPECT_FALSE(copy(outside / "plain.txt.daxel", inside / "target"));
    handler.clearAssets();
    EXPECT_FALSE(copy(outside / "plain.txt.daxel", inside / "target"));
    EXPECT_FALSE(copy(inside / "plain.txt", outside / "target"));

    EXPECT_EQ(readFile(inside / "target"), "as it was");
    EXPECT_EQ(readFile(outside / "target.daxel"), "as it was");
    EXPECT_TRUE(isTempFolderEmpty());
}

TEST_F(ContainerTest, AFullDiskLeavesBothSidesWhole)
{
    save(inside / "a", std::string(3'000'000, 'x'));
    ASSERT_TRUE(copy(inside / "a", outside / "a"));
    std::string const container = readFile(outside / "a.daxel");
    save(inside / "b", "as it was");
    // Three million equal letters could be packed into less than the 10'000 bytes that are left,
    // and the copy would succeed.
    handler.setCompressionFlag(0);
    {
        FullDisk const full(10'000);
        EXPECT_THROW(copy(inside / "a", outside / "a"), boost::system::system_error);
        EXPECT_THROW(copy(outside / "a.daxel", inside / "b"), boost::system::system_error);
    }
    // Compared with == inside EXPECT_TRUE, so that a failure doesn't print the whole container.
    EXPECT_TRUE(readFile(outside / "a.daxel") == container);
    EXPECT_EQ(readFile(inside / "b"), "as it was");
    EXPECT_TRUE(isTempFolderEmpty());
    // The limit ended with its block. The container that couldn't be replaced still opens, and the
    // same copy now succeeds.
    EXPECT_TRUE(copy(outside / "a.daxel", inside / "b"));
}

// The engine tries again later, and says why.
TEST_F(ContainerTest, WhatADiskRefusesIsThrown)
{
    save(inside / "a", "text");
    ASSERT_TRUE(copy(inside / "a", outside / "a"));
    // Each refusal is tried in both directions at each of the first 39 calls. A copy either gets
    // over the failed call, or ends before it is reached, and answers true, or it throws the very
    // code that the call gave. An answer of false would hide the reason and counts as a failure.
    for (int const refusal : {ENOSPC, EDQUOT, EROFS, EACCES, EFBIG}) {
        for (auto const& [from, to] : {std::pair(inside / "a", outside / "a"), {outside / "a.daxel", inside / "b"}}) {
            int thrown = 0;
            for (int call = 1; call < 40; ++call) {
                SCOPED_TRACE(from.native() + ": " + std::strerror(refusal) + " at call " + std::to_string(call));
                KilledProcess::failAt(call, refusal);
                try {
                    EXPECT_TRUE(copy(from, to));
                } catch (boost::system::system_error const& error) {
                    EXPECT_EQ(error.code().value(), refusal);
                    ++thrown;
                }
                // Zero ends the failing, so that nothing outside the copy runs into it.
                KilledProcess::failAt(0);
            }
            // Without this the test would also pass if no call had failed at all.
            EXPECT_GT(thrown, 5);
        }
    }
    EXPECT_TRUE(isTempFolderEmpty());
}

TEST_F(ContainerTest, WhatADiskHasNoRoomForIsNotMadeInVain)
{
    // Gives 0 for a finished copy, -1 for a declined one and else the code of the error, so that
    // the three can be compared in one line.
    auto const errorOf = [this](fs::path const& from, fs::path const& to) {
        try {
            return copy(from, to) ? 0 : -1;
        } catch (boost::system::system_error const& error) {
            return error.code().value();
        }
    };
    // Without compression the size of the container can be told from that of the file, and the
    // copy can be refused before anything is written.
    handler.setCompressionFlag(0);
    save(inside / "film", std::string(2 << 20, 'x'));
    ASSERT_TRUE(copy(inside / "film", outside / "film"));
    KilledProcess::freeBlocks = 100;
    EXPECT_EQ(errorOf(inside / "film", outside / "film"), ENOSPC);
    EXPECT_EQ(errorOf(outside / "film.daxel", inside / "film"), ENOSPC);

    // Room for all of it is enough, however far the last attempt had come.
    constexpr int roomForFilm = 520;
    // Each round first lets a copy break off at another call, with room enough, and then allows
    // just 520 blocks. At 4096 bytes a block the film takes 512 of them, which leaves eight for
    // the rest. If the remains of the broken copy still took up room, or were counted as needed
    // once more, the second copy would be refused.
    for (int call = 1; call < 120; call += 3) {
        KilledProcess::freeBlocks.reset();
        KilledProcess::failAt(call, ENOSPC);
        errorOf(inside / "film", outside / "film");
        KilledProcess::failAt(0);
        KilledProcess::freeBlocks = roomForFilm;
        EXPECT_EQ(errorOf(inside / "film", outside / "film"), 0) << call;
    }

    // How small a file gets isn't known before.
    handler.setCompressionFlag(1);
    KilledProcess::freeBlocks = 0;
    save(inside / "text", "text");
    // With compression a copy is tried even though no block is free, and it succeeds. The loop
    // makes later and later calls fail with ENOSPC until one such failure is remembered. After
    // that the same copy is refused for lack of free blocks, until there is room again.
    for (int call = 1; call < 40 && errorOf(inside / "text", outside / "text") == 0; ++call) {
        KilledProcess::failAt(call, ENOSPC);
        errorOf(inside / "text", outside / "text");
        KilledProcess::failAt(0);
    }
    EXPECT_EQ(errorOf(inside / "text", outside / "text"), ENOSPC);
    KilledProcess::freeBlocks.reset();
    EXPECT_EQ(errorOf(inside / "text", outside / "text"), 0);
}

// A host that couldn't read its key hands over an empty text. Anybody could open what is encrypted with that.
TEST_F(ContainerTest, AnEmptyKeyIsNone)
{
    save(inside / "a", "secret");
    ASSERT_TRUE(copy(inside / "a", outside / "a"));
    EXPECT_EQ(handler.changeAssetKey(outside.wstring(), "me", 2, ""), 0);
    handler.setAssetKey("me", 2, "", L"");
    EXPECT_FALSE(copy(inside / "a", outside / "b"));
    // Version 1 is still held, so what was packed with it can be opened even while nothing new can
    // be packed.
    EXPECT_TRUE(copy(outside / "a.daxel", inside / "b"));
}

// A name has 255 bytes, and a container's six less for the rest.
TEST_F(ContainerTest, LongNamesFitOrFailForGood)
{
    std::string const longest(249, 'n');
    save(inside / longest, "text");
    EXPECT_TRUE(copy(inside / longest, outside / longest));
    // With the extension this makes 250 + 6 = 256 bytes, one too many. The copy has to throw here,
    // as an answer of false wouldn't tell why.
    save(inside / (longest + "n"), "text");
    try {
        copy(inside / (longest + "n"), outside / (longest + "n"));
        ADD_FAILURE();
    } catch (boost::system::system_error const& error) {
        EXPECT_EQ(error.code(), boost::system::errc::filename_too_long);
    }
    EXPECT_TRUE(isTempFolderEmpty());
}

// Somebody may have put something under the temporary names, which can be computed.
TEST_F(ContainerTest, PlainCopiesStayPrivate)
{
    save(inside / "a.txt", "secret");
    ASSERT_TRUE(copy(inside / "a.txt", outside / "a.txt"));
    fs::path const theirs = folder / "theirs";
    fs::create_directory(theirs);
    // The temporary path now leads into a folder that belongs to somebody else. A copy that
    // followed the link would unpack the plain text there, so it has to fail and leave that folder
    // empty.
    fs::create_directory_symlink(theirs, handler.genTempPath((inside / "a.txt").wstring()));
    EXPECT_THROW(copy(outside / "a.txt.daxel", inside / "a.txt"), boost::filesystem::filesystem_error);
    EXPECT_TRUE(fs::is_empty(theirs));
}

#ifdef __SANITIZE_ADDRESS__
// GCC comes without the header of these.
extern "C" int __sanitizer_install_malloc_and_free_hooks(void (*)(void const volatile*, std::size_t),
                                                         void (*)(void const volatile*));
extern "C" std::size_t __sanitizer_get_allocated_size(void const volatile*);

// Looks into every block of memory that is given back.
struct FreedMemory {
    // These are views and not copies. A copy of a secret would be found itself when its memory is
    // given back.
    static inline std::vector<std::string_view> secrets;
    static inline int found;

    // Called just before the memory is released, while its bytes can still be read. It runs within
    // each free, so it mustn't allocate or free anything itself, or it would be called again from
    // within.
    static void look(void const volatile* block)
    {
        void const* const memory = const_cast<void const*>(block);
        for (std::string_view const secret : secrets)
            found += memmem(memory, __sanitizer_get_allocated_size(block), secret.data(), secret.size()) != nullptr;
    }
};

TEST_F(ContainerTest, KeysAndPasswordsAreWiped)
{
    save(inside / "a", "text");
    save(outside / "rubbish.daxel", "rubbish");
    ASSERT_TRUE(copy(inside / "a", outside / "a"));
    std::string password;
    handler.getArchivePassword(boostPath(outside / "a.daxel"), password);
    // This also makes sure that there is something to look for. An empty password would be found
    // in any block.
    ASSERT_EQ(password.size(), 44u);

    __sanitizer_install_malloc_and_free_hooks([](void const volatile*, std::size_t) {}, FreedMemory::look);
    FreedMemory::secrets = {key, password};
    EXPECT_TRUE(copy(outside / "a.daxel", inside / "b"));
    EXPECT_TRUE(copy(inside / "b", outside / "b"));
    // The answer is the number of containers that got the new key: a.daxel and b.daxel, but not
    // the rubbish.
    EXPECT_EQ(handler.changeAssetKey(outside.wstring(), "me", 2, key), 2);
    // The hook stays installed, and without secrets it finds nothing to do. This has to come
    // before key and password are destroyed, as their own memory would be counted and the views
    // would point to nothing.
    FreedMemory::secrets.clear();
    EXPECT_EQ(FreedMemory::found, 0);
}
#endif

// The host, as the key-not-found callback sees it.
struct Host {
    static inline char const *key, *folder;
    static inline int result;
    static inline std::vector<std::string> asked;
    static inline std::function<void()> meanwhile;
    static inline char* keptKey;

    static int answer(char const** assetId, int length, char** keyOut, char** folderOut)
    {
        asked.emplace_back(*assetId, length);
        if (meanwhile)
            meanwhile();
        // Both texts are allocated with malloc. With result 0 they pass to the handler, which has
        // to free them; with 1 they stay the host's. keptKey lets a test look at the memory of the
        // key after the copy.
        if (key)
            *keyOut = keptKey = strdup(key);
        if (folder)
            *folderOut = strdup(folder);
        return result;
    }
};

class KeyFromHost : public ContainerTest {
protected:
    // The container is packed while the key is still known, and only then are the keys dropped.
    // The other way round there would be no container. From here on, the first copy that needs a
    // key has to ask the host.
    KeyFromHost()
    {
        save(inside / "a.txt", "text");
        EXPECT_TRUE(copy(inside / "a.txt", outside / "a.txt"));
        handler.clearAssets();
        handler.cb_registerKeyNotFound(Host::answer);
        Host::key = key.c_str();
        Host::folder = nullptr;
        Host::result = 0;
        Host::asked.clear();
        Host::meanwhile = nullptr;
    }
};

TEST_F(KeyFromHost, IsAskedForOnce)
{
    EXPECT_TRUE(copy(outside / "a.txt.daxel", inside / "b.txt"));
    EXPECT_EQ(readFile(inside / "b.txt"), "text");
    EXPECT_TRUE(copy(inside / "b.txt", outside / "b.txt"));
    // The second copy packs a new file without asking, so the key that came for the container also
    // serves as the default.
    EXPECT_EQ(Host::asked, std::vector<std::string>{"me:1"});
}

TEST_F(KeyFromHost, IsWipedEvenWhenTheHostKeepsIt)
{
    Host::result = 1;
    EXPECT_TRUE(copy(inside / "a.txt", outside / "b.txt"));
    // The length is given, as the wiped text would otherwise end at its first byte.
    EXPECT_EQ(std::string(Host::keptKey, key.size()), std::string(key.size(), '\0'));
    std::free(Host::keptKey);
}

// A key that comes with a folder is meant for that folder. It is entered under the folder's path
// inside, while the default stays as it was.
TEST_F(KeyFromHost, OfAnAssetWithAFolderIsNoDefault)
{
    handler.assetDefault = "other:1";
    Host::folder = "Shared";
    EXPECT_TRUE(copy(outside / "a.txt.daxel", inside / "b.txt"));
    EXPECT_EQ(handler.assetDefault, "other:1");
    EXPECT_EQ(handler.assetPathToId.count((inside / "Shared").wstring()), 1u);
}

// Somebody may have been shut out of the folder since.
TEST_F(KeyFromHost, OfAnOldContainerIsNotUsedForNewFiles)
{
    Host::folder = "Shared";
    save(inside / "Shared/new", "");
    // The container needs version 1. Where version 2 is known already, fetching the old key
    // mustn't put it back into use for Shared. Where only version 0 is known, version 1 is the
    // newer one and takes over.
    for (int const newest : {2, 0}) {
        handler.clearAssets();
        handler.setAssetKey("me", newest, "another key", L"Shared");
        EXPECT_TRUE(copy(outside / "a.txt.daxel", inside / "b.txt"));
        EXPECT_EQ(handler.getAssetForPath(boostPath(inside / "Shared/new")), newest == 2 ? "me:2" : "me:1");
    }
}

TEST_F(KeyFromHost, ForAContainerWithoutAnAssetIsForgotten)
{
    save(outside / "rubbish.txt.daxel", "rubbish");
    EXPECT_FALSE(copy(outside / "rubbish.txt.daxel", inside / "b.txt"));
    // The rubbish names no asset, so the host is asked with an empty id. Its key doesn't open the
    // container either, and mustn't be remembered for anything else.
    EXPECT_EQ(Host::asked, std::vector<std::string>{""});
    EXPECT_EQ(handler.assetDefault, "me:1");
    EXPECT_TRUE(handler.assetIdToKey.empty());

    // Now the host has no key but still hands over a folder. The copy declines without leaving a
    // file, and the text of the folder has to be freed even though it is of no use.
    Host::key = nullptr;
    Host::folder = "freed all the same";
    EXPECT_FALSE(copy(outside / "a.txt.daxel", inside / "b.txt"));
    EXPECT_FALSE(fs::exists(inside / "b.txt"));
}

TEST_F(KeyFromHost, ASaveDuringTheCopyWins)
{
    save(inside / "b.txt", "older");
    // The key is asked for after the copy has begun and before the target is replaced, so this
    // save falls in between. The copy has to see that the target is no longer what it was, and to
    // leave it alone.
    Host::meanwhile = [this] { save(inside / "b.txt", "saved", 1'600'000'001); };
    EXPECT_FALSE(copy(outside / "a.txt.daxel", inside / "b.txt"));
    EXPECT_EQ(readFile(inside / "b.txt"), "saved");

    // Without this the key would be known by now, the host wouldn't be asked, and the hook
    // wouldn't run. This time the target didn't exist when the copy began.
    handler.clearAssets();
    Host::meanwhile = [this] { save(outside / "new.txt.daxel", "from another device"); };
    EXPECT_FALSE(copy(inside / "a.txt", outside / "new.txt"));
    EXPECT_EQ(readFile(outside / "new.txt.daxel"), "from another device");
}

TEST_F(KeyFromHost, AFileThatIsSavedDuringItsCopyIsReadAgain)
{
    // Here it's the source that changes. The container's date shows that the later text was taken.
    // A source that has vanished by then, as below, is no error but an answer of false.
    Host::meanwhile = [this] { save(inside / "a.txt", "saved", 1'600'000'005); };
    EXPECT_TRUE(copy(inside / "a.txt", outside / "b.txt"));
    EXPECT_EQ(timeOf(outside / "b.txt.daxel"), 1'600'000'005);

    handler.clearAssets();
    Host::meanwhile = [this] { fs::remove(inside / "a.txt"); };
    EXPECT_FALSE(copy(inside / "a.txt", outside / "c.txt"));
}

// A colleague has saved under a new key, which takes a while to arrive.
TEST_F(ContainerTest, AContainerThatCanNotBeOpenedIsKeptBesideANewerOne)
{
    // The colleague's key once belongs to an asset with another name, and once to the same name
    // and version as one's own. In the second case the id looks right and only the attempt to open
    // the container shows that it isn't.
    for (char const* const theirs : {"other", "me"}) {
        SCOPED_TRACE(theirs);
        fs::remove_all(outside);
        CryptoSyncCopyHandler colleague;
        setFolders(colleague);
        colleague.setAssetKey(theirs, 1, "their key", L"");
        save(inside / "a", "theirs", 1'600'000'001);
        ASSERT_TRUE(colleague.copyFile(boostPath(inside / "a"), boostPath(outside / "a")));
        save(inside / "a", "mine", 1'600'000'002);
        ASSERT_TRUE(copy(inside / "a", outside / "a"));
        // The container is one's own by now and can be opened, so no second one is set aside. The
        // count of two entries below depends on that.
        ASSERT_TRUE(copy(inside / "a", outside / "a")); // one's own is replaced
        // The number in the name comes from the clock, not from the file. The container itself
        // keeps its date and its bytes, so the colleague's key still opens it.
        fs::path const kept = outside / "a.1700000000.daxel_conflict.daxel";
        EXPECT_EQ(timeOf(kept), 1'600'000'001);
        EXPECT_EQ(std::distance(fs::directory_iterator(outside), {}), 2);
        fs::remove(inside / "b");
        ASSERT_TRUE(colleague.copyFile(boostPath(kept), boostPath(inside / "b")));
        EXPECT_EQ(readFile(inside / "b"), "theirs");
    }
}

TEST_F(ContainerTest, AContainerThatCanNotBeOpenedIsKeptOnceHoweverOftenTheDiskFails)
{
    CryptoSyncCopyHandler colleague;
    setFolders(colleague);
    colleague.setAssetKey("other", 1, "their key", L"");
    save(inside / "a", "theirs");
    ASSERT_TRUE(colleague.copyFile(boostPath(inside / "a"), boostPath(outside / "a")));
    std::string const theirs = readFile(outside / "a.daxel");
    save(inside / "a", "mine", 1'600'000'002);
    std::set<std::size_t> outcomes;
    // In each round another call of the copy fails. Besides a.daxel there may be a second
    // container only if the copy succeeded, so one that was set aside has to be put back when the
    // rest fails. Either way the colleague's bytes must be found, under the one name or the other.
    for (int call = 1; call < 60; ++call) {
        bool isCopied = false;
        KilledProcess::failAt(call);
        try {
            isCopied = copy(inside / "a", outside / "a");
        } catch (boost::system::system_error const&) {
        }
        KilledProcess::failAt(0);
        std::size_t const kept = std::distance(fs::directory_iterator(outside), {}) - 1;
        EXPECT_EQ(kept, isCopied) << call;
        EXPECT_EQ(readFile(kept ? outside / "a.1700000000.daxel_conflict.daxel" : outside / "a.daxel"), theirs) << call;
        outcomes.insert(kept);
        fs::remove_all(outside);
        save(outside / "a.daxel", theirs);
    }
    // Both a failed and a successful copy must have occurred, or the checks above would have shown
    // only half.
    EXPECT_EQ(outcomes.size(), 2u);
}

// The host may keep its old keys until it's asked for them.
TEST_F(KeyFromHost, OpensAContainerBeforeItIsTakenForSomebodyElses)
{
    handler.setAssetKey("me", 2, "new key", L"");
    save(inside / "a.txt", "edited", 1'600'000'002);
    EXPECT_TRUE(copy(inside / "a.txt", outside / "a.txt"));
    // Only version 2 is known here, while the container has version 1. The host is asked for that
    // before the container counts as foreign. As it can be opened then, it is replaced and not set
    // aside, and the old key doesn't become the default.
    EXPECT_EQ(Host::asked, std::vector<std::string>{"me:1"});
    EXPECT_EQ(handler.assetDefault, "me:2");
    EXPECT_EQ(std::distance(fs::directory_iterator(outside), {}), 1);
}

// Downloads and databases are often written like this. The engine looks at the file's time after the copy.
TEST_F(KeyFromHost, AWriteToMappedMemoryDuringTheCopyShows)
{
    struct statfs disk;
    // On tmpfs a page that has been written to once isn't watched for further writes, so the
    // second one below wouldn't change the date.
    if (::statfs(inside.c_str(), &disk) == 0 && disk.f_type == TMPFS_MAGIC)
        GTEST_SKIP() << "Here the time changes only once";
    fs::path const file = inside / "a.txt";
    int const descriptor = ::open(file.c_str(), O_RDWR | O_CLOEXEC);
    void* const memory = ::mmap(nullptr, 4, PROT_READ | PROT_WRITE, MAP_SHARED, descriptor, 0);
    ::close(descriptor);
    ASSERT_NE(memory, MAP_FAILED);
    std::memcpy(memory, "half", 4);
    // The date goes back by an hour after the first write, so that whatever the second one does to
    // it stands out. It is read back because the file system may round it.
    fs::last_write_time(file, fs::file_time_type::clock::now() - std::chrono::hours(1));
    fs::file_time_type const time = fs::last_write_time(file);
    Host::meanwhile = [&] { std::memcpy(memory, "done", 4); };
    EXPECT_TRUE(copy(file, outside / "b.txt"));
    EXPECT_GT(fs::last_write_time(file), time);
    ::munmap(memory, 4);
}

TEST_F(ContainerTest, AStrayPlainFileGoesWhereItBelongs)
{
    save(outside / "sub/new.txt", "new");
    save(outside / "newer.txt", "newer", 1'600'000'002);
    save(inside / "newer.txt", "old");
    save(outside / "older.txt", "older");
    save(inside / "older.txt", "mine", 1'600'000'002);
    // No container is made or opened here, hence false, yet each file is moved. One that is new or
    // newer takes its place inside. An older one is put beside the file there, under a conflict
    // name, and the newer text stays.
    for (char const* const name : {"sub/new.txt", "newer.txt", "older.txt"})
        EXPECT_FALSE(copy(outside / name, inside / name)) << name;
    EXPECT_EQ(readFile(inside / "sub/new.txt"), "new");
    EXPECT_EQ(readFile(inside / "newer.txt"), "newer");
    EXPECT_EQ(readFile(inside / "older.txt"), "mine");
    EXPECT_EQ(readFile(inside / "older.txt.1700000000.daxel_conflict"), "older");
    EXPECT_FALSE(fs::exists(outside / "older.txt"));

    save(outside / "seen.txt", "seen");
    // The target isn't within the inside folder, so the stray file has no place to go and stays.
    EXPECT_FALSE(copy(outside / "seen.txt", temp / "x/seen.txt"));
    EXPECT_TRUE(fs::exists(outside / "seen.txt"));
}

// People try to open a container by taking its extension away, or unpack it on the spot. It may be the only copy by
// then.
TEST_F(ContainerTest, NothingIsLostWhenContainersAreHandledLikeFiles)
{
    fs::path const text = outside / "text", container = outside / "text.daxel", state = folder / "state";
    struct {
        char const* what;
        std::function<void()> happens;
        std::set<std::string> plainFiles;
    } const cases[] = {
        {"without its extension", [&] { fs::rename(container, text); }, {"text"}},
        {"under another name", [&] { fs::rename(container, outside / "other"); }, {"other"}},
        {"a copy without the extension",
         [&] { fs::copy(container, text); },
         {"text", "text.1700000000.daxel_conflict"}},
        {"unpacked", [&] { fs::remove(container), save(text, "precious"); }, {"text"}},
        {"unpacked, an older version",
         [&] { fs::remove(container), save(text, "precious", 1'500'000'000); },
         {"text", "text.1700000000.daxel_conflict"}},
    };
    Clock::sleep = [](auto) {};
    // Each row starts with empty folders and a new state, lets the engine make the container, and
    // then does to it what a user might. In the end each plain file listed must hold the text and
    // have a container again. Which conflict copies there are depends on the row, but the text
    // itself must survive in each.
    for (auto const& row : cases) {
        SCOPED_TRACE(row.what);
        for (fs::path const& path : {inside, outside, state}) {
            fs::remove_all(path);
            fs::create_directory(path);
        }
        save(inside / "text", "precious");
        SyncPair pair;
        log4cplus::Logger::getRoot().removeAllAppenders();
        // The pair takes over the handler, so it is given a copy of its own, with the keys and
        // folders of the fixture's.
        auto* const copies = new CryptoSyncCopyHandler(handler);
        pair.setSyncCopyHandler(copies);
        pair.setStatePath(state.wstring());
        pair.setSourceFolder(inside.wstring());
        pair.setDestFolder(outside.wstring());
        pair.setTempFolder(temp.wstring());
        pair.initState();
        pair.syncCycle();
        ASSERT_TRUE(fs::exists(container));
        row.happens();
        // A stray container is first put in order and then treated like any other, which can take
        // more than one cycle.
        for (int cycle = 0; cycle < 4; ++cycle)
            pair.syncCycle();
        std::set<std::string> plainFiles;
        for (auto const& file : fs::directory_iterator(inside)) {
            std::string const name = file.path().filename();
            // The engine puts this file into the folder itself; it has no container.
            if (name == ".rid")
                continue;
            plainFiles.insert(name);
            EXPECT_TRUE(readFile(file.path()) == "precious") << name;
            EXPECT_TRUE(fs::exists(outside / (name + ".daxel"))) << name;
        }
        EXPECT_EQ(plainFiles, row.plainFiles);
    }
}

class PairOfContainers : public ContainerTest {
protected:
    void start() { start(pair, copies); }
    // Takes the pair as an argument so that a test can start several, one after the other, on the
    // same folders and state. Each needs a handler of its own, as it takes that over. The state
    // folder may exist already, which create_directory accepts.
    void start(SyncPair& pair, CryptoSyncCopyHandler* copies) const
    {
        fs::create_directory(folder / "state");
        log4cplus::Logger::getRoot().removeAllAppenders();
        pair.setSyncCopyHandler(copies);
        pair.setStatePath((folder / "state").wstring());
        pair.setSourceFolder(inside.wstring());
        pair.setDestFolder(outside.wstring());
        pair.setTempFolder(temp.wstring());
        pair.initState();
    }

    SyncPair pair;
    CryptoSyncCopyHandler* const copies = new CryptoSyncCopyHandler(handler); // the pair's
};

TEST_F(PairOfContainers, WhatAKilledProcessHasDecryptedGoesAtTheNextStart)
{
    save(temp / "somebody's/file", "no secret");
    PrivateFolder const inUse(boostPath(temp / "in use"));
    // The child ends without running the destructor of its folder, so the folder stays behind
    // while nobody holds it any more. The one above is held by this living process and has to
    // stay, and so does a folder that was never a private one.
    if (::fork() == 0) {
        PrivateFolder const folder(boostPath(temp / "killed"));
        save(temp / "killed/file", "secret");
        ::_exit(0);
    }
    ::wait(nullptr);
    ASSERT_TRUE(fs::exists(temp / "killed/file"));
    start();
    EXPECT_FALSE(fs::exists(temp / "killed"));
    EXPECT_TRUE(fs::exists(temp / "in use"));
    EXPECT_TRUE(fs::exists(temp / "somebody's/file"));
}

// The host may have been started twice. What the other process has written so far mustn't be taken for the whole.
TEST_F(ContainerTest, AFileThatAnotherProcessCopiesIsLeftToIt)
{
    save(inside / "a", "text");
    ASSERT_TRUE(copy(inside / "a", outside / "a"));
    fs::path const unfinished = handler.genTempPath((inside / "b").wstring());
    {
        // The temporary path follows from the target, so two processes that copy the same file
        // meet in the same folder. The second one has to throw rather than answer false, and
        // mustn't touch what is in there.
        PrivateFolder const theirs(boostPath(unfinished));
        save(unfinished / "file", "te");
        try {
            copy(outside / "a.daxel", inside / "b");
            ADD_FAILURE();
        } catch (boost::system::system_error const& error) {
            EXPECT_EQ(error.code(), boost::system::errc::device_or_resource_busy);
        }
        EXPECT_EQ(readFile(unfinished / "file"), "te");
    }
    EXPECT_TRUE(isTempFolderEmpty());

    // Killed before it had a lock, a process holds up nobody.
    save(unfinished / "file", "te");
    EXPECT_TRUE(copy(outside / "a.daxel", inside / "b"));
    EXPECT_EQ(readFile(inside / "b"), "text");
    EXPECT_TRUE(isTempFolderEmpty());
}

TEST_F(ContainerTest, WhateverTheMomentNothingPlainStaysOfAKilledCopy)
{
    save(inside / "a", "secret");
    ASSERT_TRUE(copy(inside / "a", outside / "a"));
    // Only the end of the data tells that they are damaged, and by then they are unpacked.
    std::string container = readFile(outside / "a.daxel");
    // A single flipped bit is enough. It lies before the name of the last entry, within the data
    // that are unpacked first.
    container[container.find("__DAXASSET_.json") - 40] ^= 1;
    save(outside / "a.daxel", container);
    bool isKilled = true;
    // The process dies one call later in each round, until a copy comes to its end before that
    // call. Then isDead answers false and the loop is over, having stopped at each moment of a
    // copy once.
    for (int call = 1; isKilled; ++call) {
        KilledProcess::dieAt(call);
        try {
            copy(outside / "a.daxel", inside / "b");
        } catch (boost::system::system_error const&) {
        }
        isKilled = KilledProcess::isDead();
        KilledProcess::dieAt(0);
        // This is what the next start does. dieAt(0) has to come first, or the clearing would
        // count as done by the dead process. Empty folders may stay, files may not.
        PrivateFolder::clearAbandoned(boostPath(temp));
        for (auto const& item : fs::recursive_directory_iterator(temp))
            EXPECT_FALSE(item.is_regular_file()) << item.path() << " stays after call " << call;
    }
}

// The copy waits until the file is at rest, and the engine has looked at it before.
TEST_F(PairOfContainers, AFileCanBeDeletedAfterItWasSavedDuringItsCopy)
{
    std::time_t now = 1'700'000'000;
    Clock::now = [&] { return now; };
    Clock::sleep = [&](std::chrono::milliseconds time) {
        // The copy's own wait is told from those of the engine by its 50 milliseconds. If that
        // time is changed in the copy, it has to be changed here too.
        bool const isCopying = time == std::chrono::milliseconds(50);
        if (isCopying)
            save(inside / "a", "saved again", now + 1);
        now += isCopying ? 2 : 0;
    };
    save(inside / "a", "saved", now);
    start();
    pair.syncCycle();
    // The engine saw the file with 1'700'000'000, but the copy took the text of 1'700'000'001. If
    // the engine went on with the first date, the container would look changed by somebody else,
    // and the deletion below could be undone instead of carried over.
    ASSERT_EQ(timeOf(outside / "a.daxel"), 1'700'000'001);
    fs::remove(inside / "a");
    now += 10;
    pair.syncCycle();
    EXPECT_FALSE(fs::exists(inside / "a"));
    EXPECT_FALSE(fs::exists(outside / "a.daxel"));
}

// Torrents are filled in any order, so no part of the finished file tells where the container came from.
TEST_F(PairOfContainers, AnUnfinishedFileDoesNotComeBackUnderItsOldName)
{
    struct BusyFolder : CryptoSyncCopyHandler {
        explicit BusyFolder(CryptoSyncCopyHandler const& handler) : CryptoSyncCopyHandler(handler) {}
        // Changes the file right before and right after the real copy, so the container holds a
        // text that the engine sees neither before nor after the copy.
        bool copyFile(boost::filesystem::path source, boost::filesystem::path destination) override
        {
            goOn(".2.");
            bool const isCopied = CryptoSyncCopyHandler::copyFile(source, destination);
            goOn("123");
            return isCopied;
        }
        std::function<void(std::string const& text)> goOn;
    };
    std::time_t now = 1'700'000'000;
    Clock::now = [&] { return now; };
    Clock::sleep = [](auto) {};
    start();
    auto* const busy = new BusyFolder(handler);
    pair.setSyncCopyHandler(busy);
    save(inside / "film.part", "1..", now - 9);
    // The dates go up by a second with each change: "1.." has now - 9, ".2." gets now - 8 and is
    // packed, "123" gets now - 7. All three are equally long, so the size gives no hint either.
    busy->goOn = [&, time = now - 8](std::string const& text) mutable { save(inside / "film.part", text, time++); };
    pair.syncCycle();
    ASSERT_TRUE(fs::exists(outside / "film.part.daxel"));
    busy->goOn = [](auto const&) {};
    // The renamed file says "123" and the container of the old name ".2.". The engine has to see
    // that they belong together, or it would unpack the container as a file of its own.
    fs::rename(inside / "film.part", inside / "film");
    for (int i = 0; i < 3; ++i) {
        now += 10;
        pair.syncCycle();
    }
    EXPECT_FALSE(fs::exists(inside / "film.part"));
    EXPECT_FALSE(fs::exists(outside / "film.part.daxel"));
    EXPECT_EQ(readFile(inside / "film"), "123");
    EXPECT_TRUE(fs::exists(outside / "film.daxel"));
}

// The new key isn't known here yet, and another device renames the container.
TEST_F(PairOfContainers, ARenamedContainerIsRecognisedAfterItsRekeying)
{
    Clock::sleep = [](auto) {};
    save(inside / "a", "text");
    start();
    pair.syncCycle();
    fs::path const link = outside.native() + " link"; // the host may know the folder by another path
    fs::create_directory_symlink(outside, link);
    // The change of keys runs inside a call to the engine, so that it can tell the new containers
    // from changes made elsewhere. It is given the link while the handler works on the real path,
    // and has to find that both are the same folder.
    pair.renewContainers(link.wstring(),
                         [&] { EXPECT_EQ(copies->changeAssetKey(outside.wstring(), "new", 1, "new key"), 1); });
    fs::rename(outside / "a.daxel", outside / "b.daxel");
    pair.syncCycle();
    EXPECT_FALSE(fs::exists(inside / "a"));
    // The container can't be opened with the keys at hand, so this text can only come from the
    // file a, renamed.
    EXPECT_EQ(readFile(inside / "b"), "text");
}

// Without its database or its marker the client would start over, or give up, and downloads take longer than a cycle.
TEST_F(PairOfContainers, TheCloudClientKeepsItsOwnFiles)
{
    Clock::sleep = [](auto) {};
    fs::path const own[] = {outside / "._sync_5f3a.db", outside / ".sync/ID", outside / "docs/film.daxel.part"};
    for (fs::path const& file : own)
        save(file, "no container");
    // A leading dot alone doesn't make a file the client's. This one is moved inside like other
    // stray files, while the three above stay.
    save(outside / "docs/.env", "strayed");
    save(inside / ".profile", "text");
    start();
    pair.syncCycle();
    for (fs::path const& file : own)
        EXPECT_TRUE(fs::exists(file)) << file;
    EXPECT_FALSE(fs::exists(outside / "docs/.env"));
    EXPECT_TRUE(fs::exists(inside / "docs/.env"));
    EXPECT_EQ(pair.getNotificationsJSON().find(L"ERROR"), std::wstring::npos);

    fs::rename(outside / ".profile.daxel", outside / ".profile"); // by somebody who wants to open it
    for (int cycle = 0; cycle < 3; ++cycle)
        pair.syncCycle();
    // Without its extension the container looks like a stray plain file with a dot. It mustn't
    // replace the text inside, and has to become a container again.
    EXPECT_EQ(readFile(inside / ".profile"), "text");
    EXPECT_TRUE(fs::exists(outside / ".profile.daxel"));
}

// As daxsync.h tells hosts to do it. Another device has had the right key all the time, and the team's was never wrong.
TEST_F(PairOfContainers, AWrongKeyIsCorrected)
{
    Clock::sleep = [](auto) {};
    for (char const* const name : {"mine", "Team/ours"})
        save(inside / name, name);
    copies->setAssetKey("me", 1, "mistyped", L"");
    copies->setAssetKey("team", 1, "their key", L"Team");
    start();
    pair.syncCycle();
    save(folder / "theirs", "theirs");
    // The fixture's handler plays the other device, with the right key. Its inside folder is moved
    // up for the moment, so that it can pack a file which this device doesn't have.
    handler.setInsideFolder(folder.path().wstring());
    ASSERT_TRUE(copy(folder / "theirs", outside / "theirs"));
    pair.syncCycle();
    EXPECT_FALSE(fs::exists(inside / "theirs"));

    // Only mine.daxel is renewed, hence 1: theirs.daxel doesn't open with the mistyped key, and
    // the team's belongs to another asset. The mistyped key must still be set here, as it is
    // needed to open what it has packed. The right one takes its place afterwards.
    pair.renewContainers(outside.wstring(),
                         [&] { EXPECT_EQ(copies->changeAssetKey(outside.wstring(), "me", 1, key), 1); });
    copies->setAssetKey("me", 1, key, L"");
    pair.syncCycle();
    EXPECT_EQ(readFile(inside / "theirs"), "theirs");
    setFolders(handler);
    EXPECT_TRUE(copy(outside / "mine.daxel", inside / "from another device"));
    // The team's container still opens with the team's key, and still doesn't on the device that
    // lacks it.
    EXPECT_TRUE(copies->savedAt((outside / "Team/ours.daxel").wstring()));
    EXPECT_FALSE(handler.savedAt((outside / "Team/ours.daxel").wstring()));
}

// On a second device that lacks the first one's key, the log is where people look. So they do when a disk is full.
TEST_F(PairOfContainers, TheLogTellsOnceWhyAFileIsNotCopied)
{
    Clock::sleep = [](auto) {};
    save(inside / "a", "text");
    ASSERT_TRUE(copy(inside / "a", outside / "a"));
    // Only the container is left, so a has to be unpacked, for which the key me:1 is missing. The
    // file mine needs the same key for packing.
    fs::remove(inside / "a");
    copies->clearAssets();
    copies->setAssetKey("team", 1, "their key", L"Team");
    copies->setCompressionFlag(0);
    save(inside / "Team/large", std::string(100'000, 'x'));
    save(inside / "Team/__DAXASSET_.json", "a name that containers need for themselves");
    save(inside / "mine", "without a key");
    start();
    // Comes after start, which removes whatever the log is written to.
    Log::init(boostPath(folder.path()));
    {
        FullDisk const full(50'000);
        for (int cycle = 0; cycle < 3; ++cycle)
            pair.syncCycle();
    }
    // Closes the log before it is read.
    log4cplus::Logger::getRoot().removeAllAppenders();
    std::string const log = readFile(folder / "syncpair.log");
    // Each reason is looked for once more behind its first place. Three cycles have met the same
    // obstacle by then, and still only one line may say so.
    for (char const* const reason : {"a.daxel: There is no key me:1", "mine: There is no key me:1",
                                     "Team/large: File too large", "Team/__DAXASSET_.json: "}) {
        std::size_t const line = log.find(reason);
        EXPECT_NE(line, log.npos) << reason << " in\n" << log;
        EXPECT_EQ(log.find(reason, line + 1), log.npos) << reason << " in\n" << log;
    }
}

TEST_F(PairOfContainers, AMovedFileGetsTheKeyOfItsNewFolder)
{
    Clock::sleep = [](auto) {};
    copies->setAssetKey("team", 1, "their key", L"Team");
    for (char const* const name : {"Team/old", "new", "more/files"})
        save(inside / name, name);
    start();
    pair.syncCycle();
    // One file leaves the team's folder, one enters it, and a whole folder is moved in. A
    // container that was just renamed along would keep its old key, so each has to be packed anew.
    fs::rename(inside / "Team/old", inside / "old");
    fs::rename(inside / "new", inside / "Team/new");
    fs::rename(inside / "more", inside / "Team/more");
    pair.syncCycle();
    for (auto const& [name, asset] :
         {std::pair("old", "me:1"), {"Team/new", "team:1"}, {"Team/more/files", "team:1"}}) {
        SCOPED_TRACE(name);
        EXPECT_EQ(copies->getPasswordFromMeta(boostPath(outside / name).concat(".daxel")).assets,
                  std::vector<std::string>{asset});
        EXPECT_TRUE(fs::exists(inside / name));
    }
    // What is left on top is old.daxel and the folder Team. The containers in the former places
    // are gone.
    EXPECT_EQ(std::distance(fs::directory_iterator(outside), {}), 2);
}

// Cloud clients rename what they have downloaded, and some go on the next day.
TEST_F(ContainerTest, ADownloadIsLeftToTheCloudClient)
{
    save(inside / "text", "precious");
    ASSERT_TRUE(copy(inside / "text", outside / "text"));
    std::string const container = readFile(outside / "text.daxel");
    fs::remove(outside / "text.daxel");
    for (char const* const name : {".text.daxel.part", "17"}) {
        // The stream stays open during the copy, so the file is still being written to. The name
        // 17 says nothing about a download, and there it's the open file that has to be noticed.
        std::ofstream download(outside / name, std::ios::binary);
        download << container.substr(0, 100) << std::flush;
        EXPECT_FALSE(copy(outside / name, inside / name));
        EXPECT_TRUE(fs::exists(outside / name)) << name;
    }
    EXPECT_FALSE(copy(outside / ".text.daxel.part", inside / ".text.daxel.part"));
    EXPECT_TRUE(fs::exists(outside / ".text.daxel.part"));

    // Whole, it waits until the client has checked it. A user who takes an extension away has no such names.
    constexpr struct {
        char const* name;
        bool isDownload;
    } finished[] = {
        {"text.daxel.part", true},
        {"text.daxel~", true},
        {"text.1700000000.daxel_conflict.daxel.part", true},
        {".syncthing.9f86d081884c7d659a2feaa0c55ad015a3bf4f1b2b0b822cd15d6c15b0f00a08.tmp", true},
        {"text.1700000000.daxel_conflict", false},
        {"text.daxel.1700000000.daxel_conflict", false},
    };
    for (auto const& [name, isDownload] : finished) {
        // Each file is a complete container this time, so its content can't tell a download from
        // one that a user has renamed; the name has to. A download is left as it is, anything else
        // becomes a container again by getting the extension added to its whole name.
        save(outside / name, container);
        EXPECT_FALSE(copy(outside / name, inside / name));
        EXPECT_EQ(fs::exists(outside / name), isDownload) << name;
        EXPECT_EQ(fs::exists(outside / (std::string(name) + ".daxel")), !isDownload) << name;
    }
}

// The two folders are on different disks, and somebody is still writing to the wrong one.
TEST_F(ContainerTest, AStrayPlainFileStaysWhileItGrows)
{
    constexpr std::uintmax_t startSize = 32 << 20; // it takes a moment to copy
    // A file can't be renamed from one file system to another. Moving it means to copy and then
    // delete it, and what is written in between could be lost.
    TemporaryFolder const otherDisk("/dev/shm");
    handler.setOutsideFolder(otherDisk.path().wstring());
    fs::path const film = otherDisk / "film";
    writeFile(film, "");
    fs::resize_file(film, startSize);
    std::atomic<bool> isOver = false;
    std::uintmax_t written = 0; // while the file was there
    std::thread writer([&] {
        // Opened for a moment each time, or the file would count as a download.
        for (; !isOver; std::this_thread::sleep_for(std::chrono::microseconds(200))) {
            // Opened for reading as well, the file isn't created again once it has been moved
            // away. What is written counts only if the file still had its name afterwards, as a
            // write into a deleted file is lost in any case.
            std::fstream stream(film, std::ios::in | std::ios::out | std::ios::ate);
            if (stream << "more" << std::flush && fs::exists(film))
                written = stream.tellp();
        }
    });
    EXPECT_FALSE(copy(film, inside / "film"));
    isOver = true;
    // written is no atomic, so it may be read only after the thread has ended.
    writer.join();
    EXPECT_GE(fs::file_size(fs::exists(film) ? film : inside / "film"), written);
}

TEST_F(ContainerTest, AConflictLeavesBothVersionsOnBothSides)
{
    save(inside / "a", "theirs");
    ASSERT_TRUE(copy(inside / "a", outside / "a"));
    save(inside / "a", "mine");
    std::wstring plain = (inside / "a").wstring(), container = (outside / "a.daxel").wstring();
    std::wstring const suffix = L".1700000000.daxel_conflict";
    // The answer follows the order of the arguments: first the copy beside the container, which
    // holds "mine" encrypted, then the one beside the plain file, which holds "theirs" unpacked.
    // Each side thus gets the other's text and keeps its own.
    EXPECT_EQ(handler.conflictCopy(container, plain), (std::vector{container + suffix, plain + suffix}));
    EXPECT_EQ(readFile(inside / "a"), "mine");
    EXPECT_EQ(readFile(inside / "a.1700000000.daxel_conflict"), "theirs");
    ASSERT_TRUE(copy(outside / "a.daxel.1700000000.daxel_conflict.daxel", inside / "b"));
    EXPECT_EQ(readFile(inside / "b"), "mine");

    // Once more, they are there already. What can't be opened isn't.
    Clock::now = [] { return 1'700'000'001; };
    fs::path const copyOfMine = outside / "a.daxel.1700000000.daxel_conflict.daxel";
    EXPECT_EQ(handler.conflictCopy(plain, container), (std::vector{plain + suffix, copyOfMine.wstring()}));
    std::string damaged = readFile(copyOfMine);
    // With one bit flipped the copy no longer opens and doesn't count as one. A new one is made
    // under the number of this second, while the plain copy is still good and is named again.
    damaged[damaged.find("__DAXASSET_.json") - 40] ^= 1;
    writeFile(copyOfMine, damaged);
    std::wstring const next = container + L".1700000001.daxel_conflict";
    EXPECT_EQ(handler.conflictCopy(plain, container), (std::vector{plain + suffix, next}));

    // If the container can't be opened, there is nothing to unpack for the plain side. Then no
    // copy is made on the other side either, and the answer is empty.
    save(outside / "a.daxel", "rubbish");
    fs::remove(outside / "a.daxel.1700000000.daxel_conflict.daxel");
    EXPECT_TRUE(handler.conflictCopy(plain, container).empty());
    EXPECT_FALSE(fs::exists(outside / "a.daxel.1700000000.daxel_conflict.daxel"));

    // A folder name of 256 bytes can't exist, so the copy has nowhere to go. That gives an empty
    // answer too, and no exception.
    std::wstring noPlace = (outside / std::string(256, 'x') / "a.daxel").wstring();
    EXPECT_TRUE(handler.conflictCopy(plain, noPlace).empty());
}

// A letter can take four bytes, a name has 255, and that of a copy is longer still.
TEST_F(PairOfContainers, AConflictOfFilesWithLongNamesLosesNothing)
{
    std::time_t now = 1'700'000'000;
    Clock::now = [&] { return now; };
    Clock::sleep = [](auto) {};
    std::string const letters = "\u6587\u6587\u6587\u6587\u6587\u6587\u6587\u6587\u6587\u6587\u6587";
    auto const fileOf = [&](char const* number) { // alike but for their middle, which is left out
        // Each group has 11 letters of three bytes, 33 in all. The name has 7 * 33 + 1 + 4 = 236
        // bytes, and 242 as a container, which still fits. With the 26 bytes of
        // ".1700000000.daxel_conflict" even the plain name would have 262. The number stands where
        // the name is cut, so the two files must still get different copies.
        return letters + letters + letters + letters + letters + letters + number + letters + ".txt";
    };
    for (char const* const number : {"1", "2"}) {
        save(inside / fileOf(number), std::string("theirs ") + number);
        ASSERT_TRUE(copy(inside / fileOf(number), outside / fileOf(number)));
        save(inside / fileOf(number), std::string("mine ") + number);
    }
    start();
    pair.syncCycle();
    // Saves over both files after their conflict, so that "mine" is left only in the copies. If
    // both files had got the same copy name, one of the six texts would be missing below.
    for (char const* const number : {"1", "2"})
        save(inside / fileOf(number), std::string("later ") + number, now);
    now += 10;
    pair.syncCycle();

    std::multiset<std::string> kept;
    for (auto const& file : fs::directory_iterator(outside))
        if (file.path().extension() == ".daxel" && copy(file.path(), folder / "text"))
            kept.insert(readFile(folder / "text"));
    EXPECT_EQ(kept, (std::multiset<std::string>{"later 1", "later 2", "mine 1", "mine 2", "theirs 1", "theirs 2"}));
}

// The state's disk is full, so no start knows what the one before has settled.
TEST_F(PairOfContainers, AConflictThatNobodyCanWriteDownIsSettledOnce)
{
    std::time_t now = 1'700'000'000;
    Clock::now = [&] { return now; };
    Clock::sleep = [](auto) {};
    start();
    save(inside / "known", "text");
    pair.syncCycle();
    // A folder with something in it stands where the state is to be written. It can neither be
    // replaced by a file nor simply removed, so each attempt to write the state fails.
    for (char const* const name : {"_1.txt.new", "_steps.txt"})
        fs::create_directories(folder / "state" / (std::string("Daxel_sync_state") + name) / "taken");
    save(inside / "a", "mine");
    EXPECT_ANY_THROW(pair.syncCycle());
    // The container that arrives for a is packed from another file, so that both sides have a text
    // of their own and the engine has never seen them agree.
    save(inside / "b", "theirs", now);
    ASSERT_TRUE(copy(inside / "b", outside / "a"));
    fs::remove(inside / "b");

    std::multiset<std::string> names;
    for (int i = 0; i < 3; ++i) {
        now += 10;
        // A new pair reads the state as it was before the conflict, and so meets the conflict as
        // if for the first time.
        SyncPair next;
        start(next, new CryptoSyncCopyHandler(handler));
        EXPECT_ANY_THROW(next.syncCycle());
        for (fs::path const& side : {inside, outside})
            for (fs::directory_entry const& file : fs::directory_iterator(side))
                names.insert(file.path().filename());
    }
    // The names of three rounds are collected, so each is expected three times. The conflict
    // copies carry the time of the first round, 1700000010. One made in a later round would be
    // called 1700000020 or 1700000030 and show up as an extra name.
    std::multiset<std::string> expected;
    for (int i = 0; i < 3; ++i)
        expected.insert({".rid", "known", "known.daxel", "a", "a.daxel", "a.1700000010.daxel_conflict",
                         "a.daxel.1700000010.daxel_conflict.daxel"});
    EXPECT_EQ(names, expected);
}

// Both laptops have got the copy of a conflict. One moves it over the file while the other saves that.
TEST_F(PairOfContainers, AConflictKeepsATextWhoseCopyHasJustBeenMoved)
{
    std::time_t now = 1'700'000'000;
    Clock::now = [&] { return now; };
    Clock::sleep = [](auto) {};
    save(inside / "a", "theirs");
    ASSERT_TRUE(copy(inside / "a", outside / "a"));
    save(inside / "a", "mine");
    start();
    pair.syncCycle();
    // The clock moves on by ten seconds before the cycle, so the file is at rest by then and isn't
    // waited for.
    auto const saveAndCycle = [&](char const* text) {
        save(inside / "a", text, now);
        now += 10;
        pair.syncCycle();
    };
    fs::path const copyOfTheirs = outside / "a.1700000000.daxel_conflict.daxel";
    saveAndCycle("newer");
    ASSERT_TRUE(fs::exists(copyOfTheirs));
    // Now "theirs" is in a.daxel only, and its copy is gone from this folder. The text saved next
    // is about to replace that container. An engine that relied on having set "theirs" aside
    // already would overwrite the last of it.
    fs::rename(copyOfTheirs, outside / "a.daxel");
    saveAndCycle("newer still");
    saveAndCycle("the newest");

    // The texts are compared and not the names, since it doesn't matter under which name "theirs"
    // has survived. Entries that can't be unpacked are passed over.
    std::set<std::string> texts;
    for (fs::directory_entry const& file : fs::directory_iterator(outside))
        if (copy(file.path(), folder / "text"))
            texts.insert(readFile(folder / "text"));
    EXPECT_TRUE(texts.contains("theirs"));
}

} // namespace
} // namespace Daxel
