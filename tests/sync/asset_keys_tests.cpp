/*
 * Checks which asset a file belongs to, and how the handler keeps the keys. The folder tests tie
 * assets to folders with setAssetKey() and then ask getAssetForPath() about files that they save
 * first, as a missing file has no asset. An answer is the asset's name and sequence, such as a:2.
 * The last two tests need no folders and look straight into the handler's key table and its
 * default.
 */
#include "container_fixture.h"

namespace Daxel {
namespace {

TEST_F(ContainerTest, TheDeepestFolderWithAnAssetDecides)
{
    // The mark lies in the encrypted folder, yet it is the plain Share/f that gets no asset, not
    // even the default one.
    save(outside / "Share/.daxel.akf", "");
    // A and A/ are one folder, so the second call gives it a:2. The third names A/B by its
    // encrypted path, with a doubled slash and a dot. AB only begins like A and keeps the default.
    handler.setAssetKey("a", 1, "k", L"A");
    handler.setAssetKey("a", 2, "k", L"A/");
    handler.setAssetKey("b", 1, "k", outside.wstring() + L"//A/./B");
    struct {
        char const *file, *asset;
    } const cases[] = {
        {"A/B/f", "b:1"}, {"A/f", "a:2"}, {"AB/f", "me:1"}, {"f", "me:1"}, {"Share/f", ""},
    };
    for (auto const& row : cases) {
        save(inside / row.file, "");
        EXPECT_EQ(handler.getAssetForPath(boostPath(inside / row.file)), row.asset) << row.file;
    }
    EXPECT_EQ(handler.getAssetForPath(boostPath(inside / "missing")), "");

    // The folder answered a:2, but removing sequence 1 is enough to part it from the asset.
    handler.removeAssetKey("a", 1, (inside / "A").wstring());
    EXPECT_EQ(handler.getAssetForPath(boostPath(inside / "A/f")), "me:1");
}

// Else its files would get the default key, which may be known to more people.
TEST_F(ContainerTest, AFolderIsKnownByEachOfItsPaths)
{
    for (std::filesystem::path const& path : {inside / "Team", inside / "in/Nested", outside / "Team"})
        std::filesystem::create_directories(path);
    std::filesystem::create_directory_symlink(inside, folder / "link");
    std::filesystem::create_directory_symlink(outside / "Team", folder / "shared");
    // The current folder belongs to the whole process, so it is put back at the end for the tests
    // that follow.
    std::filesystem::path const former = std::filesystem::current_path();
    std::filesystem::current_path(folder.path());
    struct {
        char const *what, *path, *file;
    } const cases[] = {
        {"from the current folder", "in/Team", "Team/f"},
        {"from the current folder, and still to be made", "./in/Later/", "Later/f"},
        {"from the plain folder", "in/Nested", "in/Nested/f"},
        {"through a link", "link/Team", "Team/f"},
        {"a link to the encrypted one", "shared", "Team/f"},
    };
    for (std::filesystem::path const& root : {inside, folder / "link"}) {
        for (auto const& row : cases) {
            // A new handler for each row, or the key of an earlier row for Team would answer for a
            // later one.
            CryptoSyncCopyHandler keys;
            keys.setInsideFolder(root.wstring());
            keys.setOutsideFolder(outside.wstring());
            keys.setAssetKey("team", 1, "k", std::filesystem::path(row.path).wstring());
            // Saved after the key was given: in the first round this is what makes the folder
            // Later.
            save(root / row.file, "");
            EXPECT_EQ(keys.getAssetForPath(boostPath(root / row.file)), "team:1") << row.what;
        }
    }
    std::filesystem::current_path(former);
}

// Under the default key nobody else could open what is saved there from now on.
TEST_F(ContainerTest, AFolderKeepsItsAssetWhenAllFilesHaveMoved)
{
    std::filesystem::path const moved = folder / "moved";
    save(moved / "Team/f", "");
    // It gets the key before it knows any folder, while the other handler knew the former one. For
    // both, Team must be looked up in the folder set last.
    CryptoSyncCopyHandler early;
    for (CryptoSyncCopyHandler* const keys : {&handler, &early}) {
        keys->setAssetKey("team", 1, "k", L"Team");
        keys->setInsideFolder(moved.wstring());
        EXPECT_EQ(keys->getAssetForPath(boostPath(moved / "Team/f")), "team:1");
    }
}

TEST(AssetKeys, ComeBackAsTheyWereGiven)
{
    CryptoSyncCopyHandler handler;
    // At 46 characters it goes past the end of such a mask, so the tail has to come back right as
    // well.
    std::string const key = "longer than the thirty-three bytes of the mask";
    handler.setAssetKey("a", -1, key, L"");
    std::string found = "before";
    // The sign is part of the name, and a failed search leaves the caller's string alone.
    EXPECT_FALSE(handler.getPasswordForAsset("a:1", found));
    EXPECT_EQ(found, "before");
    EXPECT_TRUE(handler.getPasswordForAsset("a:-1", found));
    EXPECT_EQ(found, key);
    EXPECT_EQ(handler.assetIdToKey["a:-1"].find(key), std::string::npos);
}

TEST(AssetKeys, TheHighestKeyOfTheLatestAssetIsTheDefault)
{
    CryptoSyncCopyHandler handler;
    for (int const sequence : {3, 1, 5})
        handler.setAssetKey("a", sequence, "k", L"");
    EXPECT_EQ(handler.assetDefault, "a:5");
    // With 1 and 5 gone the default falls to 3, the highest that is left, and not to the number
    // below.
    handler.removeAssetKey("a", 1, L"");
    handler.removeAssetKey("a", 5, L"");
    EXPECT_EQ(handler.assetDefault, "a:3");
    // Another asset has none of these keys.
    handler.setAssetKey("b", 2, "k", L"");
    EXPECT_EQ(handler.assetDefault, "b:2");
    handler.removeAssetKey("b", 2, L"");
    // The asset stays the latest without a key, as sequence 0. The default doesn't go back to a:3.
    EXPECT_EQ(handler.assetDefault, "b:0");
}

} // namespace
} // namespace Daxel
