/*
 * Plays disks that lie inside one of the two synced folders and come, go or change places between
 * runs. A Disk mounts a small file system at a home of its own and binds it into the tree, so its
 * files outlive each unmount. The tests sync with the disk in place, unmount or swap it, change
 * things on either side, sync again and compare the trees. The rule behind them: what vanishes
 * with a disk isn't a deletion, while what is deleted on a mounted disk is one.
 */
#include "synced_folders.h"

#include <fcntl.h>
#include <sys/mount.h>
#include <unistd.h>

namespace Daxel {
namespace {

namespace fs = std::filesystem;
using Tree = std::map<std::string, std::string>;

// A disk that keeps its files while it is mounted nowhere. Taken away even if the test ends early.
class Disk {
public:
    explicit Disk(fs::path const& home) : home_(home)
    {
        fs::create_directories(home_);
        isThere = ::mount("tmpfs", home_.c_str(), "tmpfs", 0, "size=1m") == 0;
    }
    ~Disk()
    {
        unmount();
        ::umount2(home_.c_str(), MNT_DETACH);
    }
    void mount(fs::path const& folder)
    {
        fs::create_directories(folder);
        // If the bind fails, ASSERT_EQ leaves the method before folder_ is set, so a later
        // unmount() does nothing.
        ASSERT_EQ(::mount(home_.c_str(), folder.c_str(), nullptr, MS_BIND, nullptr), 0);
        // Opened after the bind, so the handle is on the disk's root and not on the folder below
        // it. It goes on pointing there when a folder above is renamed.
        folder_ = ::open(folder.c_str(), O_PATH | O_CLOEXEC);
    }
    // Wherever it is by now: folders are renamed with the disk in them.
    void unmount()
    {
        // Still -1 before the first mount() and again after each unmount(), so the destructor may
        // call this at any time. The handle itself keeps the mount busy, hence MNT_DETACH.
        if (folder_ < 0)
            return;
        ::umount2(("/proc/self/fd/" + std::to_string(folder_)).c_str(), MNT_DETACH);
        ::close(std::exchange(folder_, -1));
    }

    bool isThere = false;

private:
    fs::path const home_;
    int folder_ = -1;
};

class InnerDisk : public SyncedFolders {
protected:
    void SetUp() override
    {
        if (!disk.isThere)
            GTEST_SKIP() << "Only root can mount a disk";
    }

    void expectAgreement(Tree const& tree)
    {
        EXPECT_EQ(plainTree(), tree);
        EXPECT_EQ(encryptedTree(), tree);
    }

    Disk disk{top / "disk"};
};

TEST_F(InnerDisk, KeepsItsFilesWhileItIsAway)
{
    for (bool const isSource : {true, false}) {
        SCOPED_TRACE(isSource);
        fs::path const mountPoint = (isSource ? inside : outside) / "docs/my disk";
        disk.mount(mountPoint);
        for (char const* const name : {"docs/my disk/a", "docs/my disk/sub/b", "docs/c"})
            savePlain(name, "text");
        start();
        cycle();
        Tree const before = plainTree();

        disk.unmount();
        // A program makes anew what it misses, and the other side doesn't stand still.
        isSource ? savePlain("docs/my disk/a", "") : saveContainer("docs/my disk/a", "");
        isSource ? saveContainer("docs/my disk/new", "text") : savePlain("docs/my disk/new", "text");
        savePlain("docs/d", "text");
        fs::remove(outside / "docs/c.daxel");
        start();
        cycle();
        cycle();
        EXPECT_EQ(messages().count(L"Is a disk missing? Left alone: my disk"), 1u);
        // Only the side that kept its files is compared: docs/c is gone through its deleted
        // container, docs/d has come, and what the disk held is still there, along with the new
        // file that waits for it.
        Tree expected = before;
        expected.erase("docs/c");
        expected["docs/d"] = expected["docs/my disk/new"] = "text";
        EXPECT_EQ(isSource ? encryptedTree() : plainTree(), expected);
        EXPECT_TRUE(pair->isOk());

        // The mount hides the empty file made meanwhile in the bare folder, so the disk's own text
        // counts again.
        disk.mount(mountPoint);
        cycle();
        expectAgreement(expected);
        // Now a deletion is one.
        fs::remove_all(mountPoint / "sub");
        cycle();
        expected.erase("docs/my disk/sub/");
        expected.erase("docs/my disk/sub/b");
        expectAgreement(expected);
        // A mount point can't be removed, so the disk goes first. Then both sides and the state
        // are emptied for the round with the disk on the other side.
        disk.unmount();
        for (fs::path const& folder : {inside, outside, state})
            for (fs::directory_entry const& entry : fs::directory_iterator(folder))
                fs::remove_all(entry);
    }
}

// What is done to the folders above must not reach the files of the disk.
TEST_F(InnerDisk, StaysOutOfReachWhenTheFolderAboveIsRenamedOrReplaced)
{
    disk.mount(inside / "docs/disk");
    savePlain("docs/disk/a", "text");
    savePlain("docs/b", "text");
    cycle();
    disk.unmount();
    fs::rename(inside / "docs", inside / "papers");
    cycle();
    EXPECT_EQ(container("docs/disk/a"), "text");
    EXPECT_EQ(container("papers/b"), "text");
    savePlain("docs", "a file now");
    cycle();
    EXPECT_EQ(container("docs/disk/a"), "text");
    EXPECT_EQ(container("docs"), "a file now");
}

TEST_F(InnerDisk, GoesAlongWhenTheFolderAboveIsRenamed)
{
    disk.mount(inside / "docs/disk");
    savePlain("docs/disk/a", "text");
    cycle();
    fs::rename(inside / "docs", inside / "papers");
    int copies = 0;
    // Counts copies and yields true each time. None may come: the containers are to be moved, not
    // written again.
    handler->duringCopy = [&](boost::filesystem::path const&) { return ++copies > 0; };
    cycle();
    expectAgreement({{"papers/", ""}, {"papers/disk/", ""}, {"papers/disk/a", "text"}});
    EXPECT_EQ(copies, 0);
}

TEST_F(InnerDisk, IsAFolderLikeAnyOtherOnceItsFilesWereCopiedOff)
{
    disk.mount(inside / "disk");
    savePlain("disk/a", "text");
    savePlain("disk/b", "text");
    cycle();
    disk.unmount();
    savePlain("disk/a", "text"); // copied one by one
    cycle();
    savePlain("disk/b", "text");
    savePlain("disk/c", "text");
    cycle();
    fs::remove(inside / "disk/a");
    cycle();
    expectAgreement({{"disk/", ""}, {"disk/b", "text"}, {"disk/c", "text"}});

    // The old disk hides the folder with the newer files.
    disk.mount(inside / "disk");
    cycle();
    EXPECT_EQ(container("disk/c"), "text");
}

TEST_F(InnerDisk, ThatIsNewAndEmptyDeletesNothing)
{
    disk.mount(inside / "disk");
    savePlain("disk/a", "text");
    cycle();
    disk.unmount();
    Disk replacement(top / "replacement");
    replacement.mount(inside / "disk");
    cycle();
    EXPECT_EQ(container("disk/a"), "text");
    // What the user had in a backup is enough to tell that the disk is the right one.
    savePlain("disk/b", "text");
    savePlain("disk/a", "text");
    cycle();
    expectAgreement({{"disk/", ""}, {"disk/a", "text"}, {"disk/b", "text"}});
}

TEST_F(InnerDisk, MayGoAwayAfterTheScan)
{
    disk.mount(inside / "disk");
    savePlain("disk/a", "text");
    cycle();
    saveContainer("disk/b", "from another device");
    ++now;
    // The steps are called one by one here, to take the disk away between finding the changes and
    // carrying them out.
    pair->scanSrcChanges();
    pair->scanDestChanges();
    disk.unmount();
    pair->syncChanges();
    pair->syncEnd();
    // It mustn't land in the bare folder, where the disk would hide it later.
    EXPECT_EQ(plain("disk/b"), std::nullopt);
    disk.mount(inside / "disk");
    cycle();
    expectAgreement({{"disk/", ""}, {"disk/a", "text"}, {"disk/b", "from another device"}});
}

TEST_F(InnerDisk, MayBeMissingAfterARunThatCouldWriteNoState)
{
    disk.mount(inside / "docs/disk");
    savePlain("docs/disk/a", "text");
    cycle();
    fs::rename(state, top / "elsewhere");
    savePlain("docs/disk/b", "text");
    // This run can't record the new file, so the state put back below still dates from the run
    // before.
    EXPECT_ANY_THROW(cycle());
    fs::rename(top / "elsewhere", state);
    disk.unmount();

    start();
    cycle();
    EXPECT_EQ(plain("docs/disk/a"), std::nullopt);
    saveContainer("docs/disk/a", "from another device");
    cycle();
    disk.mount(inside / "docs/disk");
    cycle();
    cycle();
    expectAgreement(
        {{"docs/", ""}, {"docs/disk/", ""}, {"docs/disk/a", "from another device"}, {"docs/disk/b", "text"}});
}

} // namespace
} // namespace Daxel
