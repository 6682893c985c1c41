/*
 * Pins down the digests of wide texts and files, and how two files are compared.
 */
#include "support/md5_helper.h"

#include "helpers/temporary_folder.h"

#include <gtest/gtest.h>

namespace Daxel {
namespace {

// Digests from the command line tools.
TEST(Md5Helper, HashesWideTextAsItLiesInMemory)
{
    // A wchar_t takes four bytes here, so L"ab" is hashed as 61 00 00 00 62 00 00 00.
    EXPECT_EQ(Md5Helper::GetHashFromString(L"ab"), L"577577fb72210724c0d23dbcd6087733");
    EXPECT_EQ(Md5Helper::GetHashFromString(L""), L"d41d8cd98f00b204e9800998ecf8427e");
}

TEST(Md5Helper, ComparesTheStartOfFiles)
{
    TemporaryFolder const folder;
    // Only the first 5,120,000 bytes are hashed, but sizes count as well: a and b differ in the
    // byte after that and pass for equal, while the one byte more in longer makes a difference.
    std::string const start(5'120'000, 'x');
    writeFile(folder / "a", start + "a");
    writeFile(folder / "b", start + "b");
    writeFile(folder / "longer", start + "ab");
    EXPECT_EQ(Md5Helper::GetHashFromFile(folder / "a"), L"d95fa5b383aa550f025f1ad1f95ab45d");

    bool isEqual = false;
    EXPECT_TRUE(Md5Helper::FilesAreEqual(folder / "a", folder / "b", isEqual));
    EXPECT_TRUE(isEqual);
    EXPECT_TRUE(Md5Helper::FilesAreEqual(folder / "a", folder / "longer", isEqual));
    EXPECT_FALSE(isEqual);
    // On failure the result is left as it was.
    isEqual = true;
    EXPECT_FALSE(Md5Helper::FilesAreEqual(folder / "a", folder / "missing", isEqual));
    EXPECT_FALSE(Md5Helper::FilesAreEqual(folder.path(), folder.path(), isEqual));
    EXPECT_TRUE(isEqual);
}

} // namespace
} // namespace Daxel
