// Cloud clients, backups and disks change the dates of files, and some programs keep them. Only the texts count.

#include "random_trees.h"
#include "synced_folders.h"

#include <fstream>
#include <functional>
#include <sys/stat.h>

namespace Daxel {
namespace {

namespace fs = std::filesystem;

class DatesAndTexts : public SyncedFolders {
public:
    fs::path plainFile(std::string const& name) const { return inside / name; }
    fs::path containerFile(std::string const& name) const { return outside / (name + ".daxel"); }
    std::time_t begin() const { return begin_; }

    using SyncedFolders::pair;
    using SyncedFolders::savePlain;

    // As a client puts it there that gives a date of its own to all that it fetches.
    void fetchContainer(std::string const& name, std::string const& text, std::time_t savedAt, std::time_t date)
    {
        writeFile(containerFile(name), StandInHandler::containerOf(text, random_, savedAt));
        setTime(containerFile(name), date);
    }

    // How many bytes of any file the process has read so far.
    static long long bytesRead()
    {
        std::ifstream counters("/proc/self/io");
        std::string name;
        long long count = 0;
        counters >> name >> count;
        return count;
    }

private:
    std::time_t const begin_ = now;
    std::mt19937 random_{3};
};

// Each row has a file of its own, "old" on both sides since the beginning. Some time has passed.
struct DateCase {
    char const* what;
    std::function<void(DatesAndTexts&, std::string const& name)> happens;
    std::optional<std::string> text; // on both sides in the end, and no other version beside it
};

DateCase const dateCases[] = {
    {"a container gets a new date, and the file is saved before that",
     [](auto& test, auto const& name) {
         test.savePlain(name, "new");
         setTime(test.containerFile(name), test.begin() + 50);
     },
     "new"},
    {"a container gets a new date, and the file is deleted",
     [](auto& test, auto const& name) {
         setTime(test.containerFile(name), test.begin() + 50);
         fs::remove(test.plainFile(name));
     },
     std::nullopt},
    {"a file gets a later date, and another device has saved it",
     [](auto& test, auto const& name) {
         test.fetchContainer(name, "new", test.begin() + 5, test.begin() + 5);
         setTime(test.plainFile(name), test.begin() + 3600);
     },
     "new"},
    {"a file gets an earlier date, and another device has deleted it",
     [](auto& test, auto const& name) {
         fs::remove(test.containerFile(name));
         setTime(test.plainFile(name), test.begin() - 3600);
     },
     std::nullopt},
    {"a new text has the old date",
     [](auto& test, auto const& name) {
         writeFile(test.plainFile(name), "new");
         setTime(test.plainFile(name), test.begin());
     },
     "new"},
    {"another device's container is of the same second",
     [](auto& test, auto const& name) { test.fetchContainer(name, "new", test.begin(), test.begin()); }, "new"},
    {"both have saved, and the client dates by arrival",
     [](auto& test, auto const& name) {
         test.fetchContainer(name, "theirs, first", test.begin() + 1, test.begin() + 50);
         test.savePlain(name, "mine, later");
     },
     "mine, later"},
    {"another device's new text has the old date, the client dates by arrival, and the file is deleted here",
     [](auto& test, auto const& name) {
         // Nobody else has this text, or the deletion would look like a renaming.
         test.savePlain(name, "old, too");
         test.pair->syncCycle();
         test.fetchContainer(name, "new", test.begin(), test.begin() + 50);
         fs::remove(test.plainFile(name));
     },
     "new"},
    {"a large file has grown beside a date that lay ahead",
     [](auto& test, auto const& name) {
         std::string const large(6'000'000, 'x');
         test.savePlain(name, large);
         setTime(test.plainFile(name), test.begin() + 15);
         test.pair->syncCycle();
         test.savePlain(name, large + "new");
     },
     std::string(6'000'000, 'x') + "new"},
    {"the end of a large file has changed, and neither its size nor its date",
     [](auto& test, auto const& name) {
         std::string const large(6'000'000, 'x');
         test.savePlain(name, large + "old");
         setTime(test.plainFile(name), test.begin() + 1);
         test.pair->syncCycle();
         test.pair->syncCycle();
         writeFile(test.plainFile(name), large + "new");
         setTime(test.plainFile(name), test.begin() + 1);
     },
     std::string(6'000'000, 'x') + "new"},
};

TEST_F(DatesAndTexts, OnlyANewTextIsAChange)
{
    auto const nameOf = [](DateCase const& row) { return "file " + std::to_string(&row - dateCases); };
    for (bool const isRestarted : {false, true}) {
        for (fs::path const& folder : {inside, outside})
            for (auto const& entry : fs::directory_iterator(folder))
                fs::remove_all(entry);
        now = begin();
        for (DateCase const& row : dateCases)
            savePlain(nameOf(row), "old");
        cycle();
        now += 9;
        for (DateCase const& row : dateCases)
            row.happens(*this, nameOf(row));
        if (isRestarted)
            start();
        now += 20;
        cycle();
        cycle();
        std::size_t expected = 0;
        for (DateCase const& row : dateCases) {
            EXPECT_TRUE(plain(nameOf(row)) == row.text) << row.what;
            EXPECT_TRUE(container(nameOf(row)) == row.text) << row.what;
            expected += row.text.has_value();
        }
        EXPECT_EQ(plainTree().size(), expected);
    }
}

// Unpacked together, the two have one date.
TEST_F(DatesAndTexts, AFileOfTheSameSecondTakesAnothersPlace)
{
    savePlain("draft", "the draft");
    savePlain("final", "old text");
    cycle();
    fs::rename(inside / "draft", inside / "final");
    cycle();
    EXPECT_EQ(encryptedTree(), (std::map<std::string, std::string>{{"final", "the draft"}}));
}

// As programs do that write a title into music or photos.
TEST_F(DatesAndTexts, AFileIsSavedUnderItsOldDateRightAfterItHasCome)
{
    saveContainer("a", "from another device");
    setTime(containerFile("a"), timespec{begin(), 123'456'789});
    handler->afterCopy = [this] {
        timespec const date = ItemVersion::at(plainFile("a").native()).time;
        writeFile(plainFile("a"), "from the user");
        setTime(plainFile("a"), date);
    };
    cycle();
    handler->afterCopy = {};
    cycle();
    EXPECT_EQ(plain("a"), "from the user");
    EXPECT_EQ(container("a"), "from the user");
}

// Only the beginnings of large files are hashed, and these two have the same.
TEST_F(DatesAndTexts, NewRightsUndoNoConflict)
{
    std::string const large(6'000'000, 'x');
    savePlain("a", large + "of the user");
    saveContainer("a", large + "of another device");
    cycle();
    cycle();
    fs::permissions(inside / "a", fs::perms::owner_read | fs::perms::owner_write);
    fs::permissions(inside / "a", fs::perms::group_read, fs::perm_options::add);
    cycle();
    EXPECT_TRUE(container("a") == large + "of another device");
}

// So does a shared folder that gets a new key. An older run has left no notes.
TEST_F(DatesAndTexts, AnOldTextInANewContainerIsNoVersionToKeep)
{
    savePlain("a", "old");
    cycle();
    fs::remove(state / "Daxel_sync_state_seen.txt");
    start();
    cycle();
    savePlain("a", "new");
    fetchContainer("a", "old", begin(), now + 5);
    cycle();
    EXPECT_EQ(plainTree(), (std::map<std::string, std::string>{{"a", "new"}}));
    EXPECT_EQ(container("a"), "new");
}

TEST_F(DatesAndTexts, NobodyReadsWhatTheDiskSaysIsUnchanged)
{
    savePlain("a", std::string(3'000'000, 'x'));
    cycle();
    cycle();
    for (bool const isRestarted : {false, true}) {
        if (isRestarted)
            start();
        long long const before = bytesRead();
        cycle();
        EXPECT_LT(bytesRead() - before, 1'000'000) << isRestarted;
    }
    // Without the notes the dates tell, and from then on the disk again.
    writeFile(state / "Daxel_sync_state_seen.txt", "3 4 rubbish\n\n-1 99999999999999999999 a");
    start();
    cycle();
    writeFile(inside / "a", std::string(3'000'000, 'y'));
    setTime(inside / "a", now - 3);
    cycle();
    EXPECT_EQ(container("a"), std::string(3'000'000, 'y'));
}

} // namespace
} // namespace Daxel
