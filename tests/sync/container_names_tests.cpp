#include "container_fixture.h"

namespace Daxel {
namespace {

constexpr struct {
    char const* what;
    wchar_t const *path, *own;
} nameCases[] = {
    {"a plain file", L"/d/in/a.txt", L"/d/in/a.txt"},
    {"a plain file with a container's name", L"/d/in/a.txt.daxel", L"/d/in/a.txt"},
    {"a container without its extension", L"/d/out/a.txt", L"/d/out/a.txt.daxel"},
    {"a container", L"/d/out/a.txt.daxel", L"/d/out/a.txt.daxel"},
    {"a conflict copy", L"/d/out/a.daxel_conflict", L"/d/out/a.daxel_conflict.daxel"},
    {"a neighbour of the outside folder", L"/d/out-old/a.daxel", L"/d/out-old/a"},
    {"the temporary folder", L"/d/temp/x.daxel", L"/d/temp/x"},
    {"other letter case", L"/d/out/a.DAXEL", L"/d/out/a.DAXEL.daxel"},
    {"the inside folder within the outside folder", L"/d/out/in/a.daxel", L"/d/out/in/a.daxel"},
};

TEST(ContainerNames, AreThoseOfTheirOwnSide)
{
    CryptoSyncCopyHandler handler;
    handler.setInsideFolder(L"/d/in/");
    handler.setOutsideFolder(L"/d/out/");
    handler.setTempFolder(L"/d/temp");
    for (auto const& row : nameCases)
        EXPECT_EQ(handler.handleExtension(row.path), row.own) << row.what;
}

TEST_F(ContainerTest, FoldersKeepTheirNames)
{
    std::filesystem::create_directory(outside / "photos");
    EXPECT_EQ(handler.handleExtension((outside / "photos").wstring()), (outside / "photos").wstring());
}

TEST_F(ContainerTest, RenamesStayWithinTheirShare)
{
    save(outside / "Team/.daxel.akf", "");
    save(outside / "Docs/sub/.daxel.akf", "");
    for (wchar_t const* const folder : {L"Friends", L"Photos/Friends"})
        handler.setAssetKey("friends", 1, "k", folder);
    struct {
        char const *what, *from, *to;
        bool mayRename;
    } const cases[] = {
        {"within a folder of a share", "in/Team/a", "in/Team/b", true},
        {"into a share", "in/Docs/a", "in/Team/a", false},
        {"out of a share", "out/Team/a.daxel", "out/Docs/a.daxel", false},
        {"between folders of a share", "in/Team/x/a", "in/Team/y/a", false},
        {"between ordinary folders", "in/Docs/a", "in/Docs/sub/a", true},
        {"the share itself", "in/Team", "in/Other/Team", true},
        {"a folder with a key of its own", "out/Friends", "out/Docs/Friends", false},
        {"a folder that holds one", "out/Photos", "out/Docs/Photos", false},
    };
    for (auto const& row : cases)
        EXPECT_EQ(handler.mayRename((folder / row.from).wstring(), (folder / row.to).wstring()), row.mayRename)
            << row.what;
    std::filesystem::remove_all(outside);
    EXPECT_THROW(handler.isDaxelShare((inside / "Team/a").wstring()), boost::filesystem::filesystem_error);
}

} // namespace
} // namespace Daxel
