#include "container_fixture.h"

namespace Daxel {
namespace {

TEST_F(ContainerTest, TheDeepestFolderWithAnAssetDecides)
{
    save(outside / "Share/.daxel.akf", "");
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

    handler.removeAssetKey("a", 1, (inside / "A").wstring());
    EXPECT_EQ(handler.getAssetForPath(boostPath(inside / "A/f")), "me:1");
}

// Under the default key nobody else could open what is saved there from now on.
TEST_F(ContainerTest, AFolderKeepsItsAssetWhenAllFilesHaveMoved)
{
    std::filesystem::path const moved = folder / "moved";
    save(moved / "Team/f", "");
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
    std::string const key = "longer than the thirty-three bytes of the mask";
    handler.setAssetKey("a", -1, key, L"");
    std::string found = "before";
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
    handler.removeAssetKey("a", 1, L"");
    handler.removeAssetKey("a", 5, L"");
    EXPECT_EQ(handler.assetDefault, "a:3");
    // Another asset has none of these keys.
    handler.setAssetKey("b", 2, "k", L"");
    EXPECT_EQ(handler.assetDefault, "b:2");
    handler.removeAssetKey("b", 2, L"");
    EXPECT_EQ(handler.assetDefault, "b:0");
}

} // namespace
} // namespace Daxel
