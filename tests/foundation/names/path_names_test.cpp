/*
 * Checks the functions that take paths apart and put them together, purely as text: nothing is
 * looked up on disk. Most tests walk a table of inputs and expected results. zuFileNameTrimName
 * also returns bits that tell what it had to change, and the others are checked by their result
 * string, count or success. Attributes are converted between DOS and Unix in both directions.
 */
#include <Brimcore/foundation/exception.h>
#include <Brimcore/foundation/file_names.h>

#include "helpers/stream_helpers.h"

#include <gtest/gtest.h>

#include <string>

namespace {

using namespace std::string_literals;

TEST(TrimName, ResolvesWhatAPathSays)
{
    // The upper 16 bits of the last column count the ".." that lead above the start: "../../a" has
    // two, giving 0x20002, while in "a/../.." the first only cancels "a", giving 0x10002. Names of
    // 255 characters stay, longer ones are cut. A colon is kept after a DOS drive letter but
    // replaced elsewhere.
    struct {
        std::wstring path;
        ZU_OS target;
        unsigned int options;
        std::wstring result;
        unsigned int done;
    } const cases[] = {
        {L"a/./b//c", ZU_OS_NONE, 0, L"a/b/c", 0},
        {L"a/../b", ZU_OS_NONE, 0, L"b", 0},
        {L"../../a", ZU_OS_NONE, 0, L"a", 0x20002},
        {L"a/b/..", ZU_OS_NONE, 0, L"a/", 0x04},
        {L"a/b/..", ZU_OS_NONE, ZuTrim::dropFinalSlash, L"a", 0x04},
        {L"a/../..", ZU_OS_NONE, 0, L"", 0x10002},
        {L"/a/b/c", ZU_OS_NONE, 0, L"/a/b/c", 0},
        {L"/a/b/c", ZU_OS_NONE, ZuTrim::relative, L"a/b/c", 0x01},
        {L"/", ZU_OS_NONE, 0, L"/", 0x04},
        {L"/", ZU_OS_NONE, ZuTrim::relative, L"", 0x01},
        {L"D:/x/y", ZU_OS_NONE, 0, L"D:/x/y", 0},
        {L"D:/x/y", ZU_OS_DOS, ZuTrim::dropDrive, L"x/y", 0x08},
        {L"D:/x:/y", ZU_OS_DOS, 0, L"D:/x_/y", 0x10},
        {L"a|b/c?d", ZU_OS_DOS, 0, L"a_b/c_d", 0x10},
        {L"a|b/c?d", ZU_OS_UNIX, ZuTrim::replaceInvalid, L"a|b/c?d", 0},
        {std::wstring(255, L'n'), ZU_OS_UNIX, ZuTrim::shorten, std::wstring(255, L'n'), 0},
        {std::wstring(256, L'n'), ZU_OS_UNIX, ZuTrim::shorten, std::wstring(252, L'n'), 0x20},
        {std::wstring(255, L'n') + L"/x", ZU_OS_DOS, ZuTrim::shorten, std::wstring(251, L'n') + L"/x", 0x20},
    };
    for (auto const& c : cases) {
        ZuString result;
        EXPECT_EQ(zuFileNameTrimName(result, c.path.c_str(), c.target, c.options), c.done) << c.path;
        EXPECT_EQ(result.view(), c.result) << c.path;
    }
}

TEST(TrimPath, StoresWhatLiesBelowTheBaseFolder)
{
    // The base has to end where a folder name ends: "/a/doc" is no base of "/a/docs/x", so only
    // the leading slash is dropped there.
    constexpr struct {
        ZU_PATH_STORE store;
        wchar_t const *base, *path, *result;
    } cases[] = {
        {ZU_PATH_NAME_ONLY, L"/a", L"/a/b/c", L"c"},      {ZU_PATH_RELATIVE, L"/a", L"/a/b/c", L"b/c"},
        {ZU_PATH_RELATIVE_2, L"/a/", L"/a/b/../c", L"c"}, {ZU_PATH_RELATIVE, L"/a/doc", L"/a/docs/x", L"a/docs/x"},
        {ZU_PATH_RELATIVE, L"/a/doc", L"/a/doc", L""},    {ZU_PATH_RELATIVE, L"/", L"/a/b", L"a/b"},
        {ZU_PATH_RELATIVE, nullptr, L"/a/b", L"a/b"},     {ZU_PATH_FULL, L"/a", L"/a/b/c", L"a/b/c"},
    };
    for (auto const& c : cases) {
        // Starts filled, so a row with an empty result shows that old text is replaced.
        ZuString result = L"old";
        zuFileNameTrimPath(result, c.store, c.base, c.path);
        EXPECT_EQ(result.view(), c.result) << c.path;
    }
}

TEST(PathComponents, KeepTheSlashThatEndsThem)
{
    ZuString part;
    // The leading slash counts as a component of its own, so "/a/bc/d" has four. Number 0
    // nevertheless yields "/a/", the slash together with the first name.
    EXPECT_EQ(zuFileNameGetPathComponentCount(L"/a"), 2);
    EXPECT_EQ(zuFileNameGetPathComponentCount(L"a//b/"), 3);
    EXPECT_TRUE(zuFileNameGetPathComponent(part, L"/a/bc/d", 2));
    EXPECT_EQ(part, L"bc/");
    EXPECT_TRUE(zuFileNameGetPathComponent(part, L"/a/bc/d", 0));
    EXPECT_EQ(part, L"/a/");
    EXPECT_FALSE(zuFileNameGetPathComponent(part, L"/a/bc/d", 4));
    EXPECT_TRUE(zuFileNameGetPathComponents(part, L"/a/bc/d", 2));
    EXPECT_EQ(part, L"/a/");
    EXPECT_TRUE(zuFileNameGetPathComponents(part, L"/a/bc/d", 4));
    EXPECT_EQ(part, L"/a/bc/d");
    EXPECT_FALSE(zuFileNameGetPathComponents(part, L"/a/bc/d", 5));
}

TEST(FindName, TakesTheFinalSlashAlong)
{
    EXPECT_EQ(zuFileNameFindName(L"a/b/"), L"b/"s);
    // Only the first 4 characters, "a/bc", are searched for a slash, but the result runs on to the
    // end of the whole string.
    EXPECT_EQ(zuFileNameFindName(L"a/bc/d", 4), L"bc/d"s);
    EXPECT_EQ(zuFileNameFindName(L"name"), L"name"s);
    EXPECT_EQ(zuFileNameFindName(L"/"), L""s);
    EXPECT_EQ(statusOf([] { zuFileNameFindName(L""); }), ZuStatus::invalidArgument);
}

TEST(NameWithoutExtension, EndsAtTheLastDotOfTheName)
{
    // The flag matters for a name without a folder: "a.tar.gz" loses its last extension only when
    // it is set. A dot in a folder name, as in "d.x/a", does not start an extension.
    constexpr struct {
        wchar_t const* name;
        bool bareName;
        wchar_t const* result;
    } cases[] = {
        {L"a.tar.gz", true, L"a.tar"}, {L"a.tar.gz", false, L"a.tar.gz"}, {L"d/a.gz", false, L"d/a"},
        {L"d.x/a", true, L"d.x/a"},    {L"d.x/a", false, L"d.x/a"},
    };
    for (auto const& c : cases) {
        ZuString result;
        zuFileNameGetNameWithoutExtension(result, c.name, -1, c.bareName);
        EXPECT_EQ(result.view(), c.result) << c.name;
    }
}

TEST(MakePath, JoinsWithOneSlash)
{
    for (wchar_t const* const folder : {L"a", L"a/"}) {
        ZuString path = folder;
        // The same string is folder and result, so it must not be cleared before it has been read.
        zuFileNameMakePath(path, path, L"b");
        EXPECT_EQ(path, L"a/b");
    }
    ZuString path;
    zuFileNameMakePath(path, L"", L"b");
    EXPECT_EQ(path, L"b");
}

TEST(ConvertAttributes, KeepsTypeAndWriteProtection)
{
    // Bit 0x01 is DOS write protection and takes the three write bits away: 0666 becomes 0444, and
    // 0777 becomes 0555. Each row has to convert back to the same value.
    constexpr struct {
        unsigned int dos, mode;
    } cases[] = {{0x80, 0100666}, {0x81, 0100444}, {0x10, 040777}, {0x11, 040555}};
    for (auto const& c : cases) {
        EXPECT_EQ(zuFileNameConvertAttributes(c.dos, ZU_OS_DOS, ZU_OS_UNIX), c.mode);
        EXPECT_EQ(zuFileNameConvertAttributes(c.mode, ZU_OS_UNIX, ZU_OS_DOS), c.dos);
    }
    // 0x90 has both the file bit 0x80 and the folder bit 0x10. Joining both Unix types, 0100000
    // and 040000, would give 0140000, the type of a socket, so the folder has to win.
    EXPECT_EQ(zuFileNameConvertAttributes(0x90, ZU_OS_DOS, ZU_OS_UNIX), 040777) << "no socket";
    EXPECT_EQ(zuFileNameConvertAttributes(0x80, ZU_OS_DOS, ZU_OS_DOS), 0x80);
}

} // namespace
