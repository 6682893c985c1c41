// The library as a host sees it: nothing but its exported functions.

#include "helpers/temporary_folder.h"

#include <Brimcore/codecs/zip_cipher.h>
#include <daxsync.h>
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <pthread.h>
#include <thread>
#include <unistd.h>

// Set only by the function below, which has the name of one that the library uses itself. It stays
// false as long as the library's calls reach its own function.
static bool isForeignMd5Used = false;

void MD5Init(MD5_CTX_ZU*)
{
    isForeignMd5Used = true;
}

namespace {

namespace fs = std::filesystem;

// The temp folder is named here, but the tests create only the other three, so making it is left
// to the library.
void setFolders(daxsync_pair* pair, TemporaryFolder const& folder)
{
    daxsync_set_log_folder(pair, (folder / "state").c_str());
    daxsync_set_state_path(pair, (folder / "state").c_str());
    daxsync_set_temp_folder(pair, (folder / "temp").c_str());
    daxsync_set_source_folder(pair, (folder / "plain").c_str());
    daxsync_set_dest_folder(pair, (folder / "encrypted").c_str());
}

class EntryFunctions : public testing::Test {
protected:
    EntryFunctions()
    {
        for (char const* const name : {"plain", "encrypted", "state"})
            fs::create_directory(folder_ / name);
        daxsync_pair* pair = nullptr;
        daxsync_init(&pair);
        pair_.reset(pair);
        setFolders(pair, folder_);
    }

    std::wstring notifications()
    {
        wchar_t* text = nullptr;
        // The length doesn't count the final zero, which is checked separately. The text belongs
        // to the caller, so it is copied before freeme releases it.
        int const length = daxsync_get_notifications_JSON(pair_.get(), &text);
        std::wstring const json(text, length);
        EXPECT_EQ(text[length], 0);
        freeme(text);
        return json;
    }

    // Members are destroyed in reverse order: the pair goes first, while its folders and its log
    // still exist.
    TemporaryFolder const folder_;
    std::unique_ptr<daxsync_pair, decltype(&daxsync_delete)> pair_{nullptr, daxsync_delete};
};

// A host may bring another library that exports this name, as libbsd does. The first one found by the loader, here the
// program's own, is everybody's.
TEST(ExportedFunctions, ArentReplacedInsideTheLibrary)
{
    std::uint8_t header[12];
    zucrypt_init(header, 1, 2, 3);
    EXPECT_FALSE(isForeignMd5Used);
}

TEST_F(EntryFunctions, AnswerBeforeTheFirstCycle)
{
    EXPECT_EQ(daxsync_ok(pair_.get()), 1);
    EXPECT_EQ(daxsync_default_sleep_tell(pair_.get()), 0);
    EXPECT_EQ(notifications(), L"{\"notifications\":[]}");
    // A missing key and a missing folder are both reported as -1. Further down, a change that
    // fails for a single container still answers 0.
    EXPECT_EQ(daxsync_change_assetkey(pair_.get(), "me", 1, nullptr, folder_.path().c_str()), -1);
    EXPECT_EQ(daxsync_change_assetkey(pair_.get(), "me", 1, "key", (folder_ / "missing").c_str()), -1);
    daxsync_delete(nullptr);
    freeme(nullptr);
}

TEST_F(EntryFunctions, CarryAFileStepByStep)
{
    // The identifier is counted, not measured by a final zero, and joins name and version: "me"
    // and 1 make "me:1". The key is allocated with strdup, and a null folder names none.
    daxsync_cb_register_keynotfound(pair_.get(), [](char const** assetId, int length, char** key, char** folder) {
        EXPECT_EQ(std::string(*assetId, length), "me:1");
        *key = strdup("known to the host only");
        *folder = nullptr;
        return 0;
    });
    // Setting the key and clearing it at once leaves an asset whose key the library doesn't have,
    // so it has to ask the host for it.
    daxsync_set_assetkey(pair_.get(), "me", 1, "forgotten", nullptr);
    daxsync_clear_assets(pair_.get());
    writeFile(folder_ / "plain/a", "text");
    daxsync_init_state(pair_.get());
    daxsync_scan_src_changes(pair_.get());
    daxsync_scan_dest_changes(pair_.get());
    daxsync_sync_changes(pair_.get());
    daxsync_write_state(pair_.get());
    daxsync_sync_end(pair_.get());
    EXPECT_EQ(notifications(),
              L"{\"notifications\":[{\"type\":\"SYNC\",\"message\":\"Copied (encrypted) a successfully.\"}]}");
    EXPECT_TRUE(fs::exists(folder_ / "encrypted/a.daxel"));
    // Before the first cycle the answer was 0; a finished one makes it 10.
    EXPECT_EQ(daxsync_default_sleep_tell(pair_.get()), 10);
    daxsync_clear_notifications(pair_.get());
    EXPECT_EQ(notifications(), L"{\"notifications\":[]}");
}

TEST_F(EntryFunctions, LetNoExceptionOut)
{
    // Without the source folder the first look at the trees fails. The failure has to arrive as a
    // state, a notification and a log entry, since an exception must not cross into the host.
    fs::remove(folder_ / "plain");
    writeFile(folder_ / "encrypted/a.daxel", "a container");
    daxsync_init_state(pair_.get());
    EXPECT_EQ(daxsync_ok(pair_.get()), 0);
    EXPECT_EQ(notifications(), L"{\"notifications\":[{\"type\":\"ERROR\",\"message\":\"STL exception, check logs\"}]}");
    EXPECT_NE(readFile(folder_ / "state/syncpair.log").find("ERROR"), std::string::npos);
    // A source folder that is gone must not be taken for one whose files were all deleted, or the
    // cycle would remove the container as well.
    daxsync_sync_cycle(pair_.get());
    EXPECT_TRUE(fs::exists(folder_ / "encrypted/a.daxel"));
}

// The header tells to set the right key after this. What still has the wrong one wouldn't open from then on.
TEST_F(EntryFunctions, TellWhichContainersKeepAWrongKey)
{
    daxsync_set_assetkey(pair_.get(), "me", 1, "wrong", nullptr);
    writeFile(folder_ / "plain/a", "text");
    daxsync_init_state(pair_.get());
    daxsync_sync_cycle(pair_.get());
    daxsync_clear_notifications(pair_.get());
    writeFile(folder_ / "encrypted/rubbish.daxel", "rubbish");
    // With a file in place of the temp folder, a.daxel can't be written anew, so it keeps its old
    // key and is named. The rubbish isn't a container under that key and gets no notification.
    writeFile(folder_ / "file", "");
    daxsync_set_temp_folder(pair_.get(), (folder_ / "file").c_str());
    EXPECT_EQ(daxsync_change_assetkey(pair_.get(), "me", 1, "right", (folder_ / "encrypted").c_str()), 0);
    EXPECT_EQ(notifications(), L"{\"notifications\":[{\"type\":\"ERROR\",\"message\":\"Could not change the key of "
                               L"a.daxel, see the log\"}]}");
    EXPECT_NE(readFile(folder_ / "state/syncpair.log").find("encrypted/a.daxel: "), std::string::npos);
}

// The files that it was meant for get the default key instead.
TEST_F(EntryFunctions, TellWhenAKeysFolderIsInNeitherTree)
{
    // A relative path is accepted, also with a leading slash and before the folder exists, and so
    // is an absolute one inside a tree. The misspelt one below is absolute and lies in neither.
    for (fs::path const& known : {fs::path("Team"), fs::path("/Team still to come"), folder_ / "encrypted/Team"})
        daxsync_set_assetkey(pair_.get(), "team", 1, "key", known.c_str());
    EXPECT_EQ(notifications(), L"{\"notifications\":[]}");
    daxsync_set_assetkey(pair_.get(), "team", 1, "key", (folder_ / "plian/Team").c_str());
    EXPECT_NE(notifications().find(L"ERROR"), std::wstring::npos);
    EXPECT_NE(readFile(folder_ / "state/syncpair.log").find("plian/Team"), std::string::npos);
}

// They may have nothing to do with the pair.
TEST_F(EntryFunctions, LetForkedChildrenExit)
{
    // The fast style only forks, so the child has the pair that the fixture made, as a host's
    // child would. The alarm ends a child that hangs in exit, and the test fails instead of
    // waiting forever.
    GTEST_FLAG_SET(death_test_style, "fast");
    EXPECT_EXIT((alarm(10), std::exit(0)), testing::ExitedWithCode(0), "");
}

// A user quits at any moment, and the host's other thread knows nothing of it.
TEST(Host, MayExitDuringACycle)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    // The threadsafe style runs the test anew in each child, which gets its own folder. exit()
    // destroys static objects but no local ones, so a local folder would be left behind.
    static TemporaryFolder const folder("/dev/shm"); // also removed by exit()
    auto const exitAfter = [](int milliseconds) {
        for (char const* const name : {"plain", "encrypted", "state"})
            fs::create_directory(folder / name);
        for (int i = 0; i < 500; ++i) {
            fs::path const file = folder / "plain" / std::to_string(i);
            writeFile(file, "text");
            fs::last_write_time(file, {}); // a new one would be left at rest for a second
        }
        daxsync_pair* pair = nullptr;
        daxsync_init(&pair);
        setFolders(pair, folder);
        daxsync_set_assetkey(pair, "me", 1, "key", nullptr);
        // The thread never ends and the pair is never deleted, so exit() meets the library in the
        // middle of its work. The 500 files make that work last.
        std::thread([pair] {
            for (daxsync_init_state(pair);;)
                daxsync_sync_cycle(pair);
        }).detach();
        std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
        std::exit(0);
    };
    // The steps grow with the time: 1, 2, 3, 4, 6, 8, 11, 14 and so on. The start is tried
    // closely, and later moments with fewer processes.
    for (int milliseconds = 1; milliseconds < 700; milliseconds += 1 + milliseconds / 4)
        EXPECT_EXIT(exitAfter(milliseconds), testing::ExitedWithCode(0), "") << milliseconds;
}

// Python stops a thread so that comes back to it while the process ends.
TEST(Host, MayStopAThreadThatAsksForAKey)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    static TemporaryFolder const folder;
    auto const exitOnceAsked = [] {
        // Static, because the callback has to be a plain function pointer and can't capture
        // anything.
        static std::atomic<bool> isAsked = false;
        for (char const* const name : {"plain", "encrypted", "state"})
            fs::create_directory(folder / name);
        writeFile(folder / "plain/a", "text");
        daxsync_pair* pair = nullptr;
        daxsync_init(&pair);
        setFolders(pair, folder);
        daxsync_set_assetkey(pair, "me", 1, "forgotten", nullptr);
        daxsync_clear_assets(pair);
        daxsync_cb_register_keynotfound(pair, [](char const**, int, char**, char**) -> int {
            isAsked = true;
            // With glibc this unwinds the thread's stack through the library's own frames. A
            // handler there that swallowed it would end the process abnormally, and the expected
            // exit code 0 wouldn't come.
            pthread_exit(nullptr);
        });
        std::thread(daxsync_sync_cycle, pair).detach();
        while (!isAsked)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        // The flag is set before the thread stops, so this leaves it time to unwind before the
        // process exits.
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
        std::exit(0);
    };
    EXPECT_EXIT(exitOnceAsked(), testing::ExitedWithCode(0), "");
}

} // namespace
