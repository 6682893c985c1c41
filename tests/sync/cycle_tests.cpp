#include "synced_folders.h"

namespace Daxel {
namespace {

using Tree = std::map<std::string, std::string>;

TEST_F(SyncedFolders, CarryNewFilesBothWays)
{
    savePlain("docs/a.txt", "from the user");
    saveContainer("pictures/b.png", "from another device");
    cycle();
    Tree const both = {
        {"docs/", ""}, {"docs/a.txt", "from the user"}, {"pictures/", ""}, {"pictures/b.png", "from another device"}};
    EXPECT_EQ(plainTree(), both);
    EXPECT_EQ(encryptedTree(), both);
    cycle();
    EXPECT_FALSE(pair->dirty);
    EXPECT_TRUE(pair->ok);
}

} // namespace
} // namespace Daxel
