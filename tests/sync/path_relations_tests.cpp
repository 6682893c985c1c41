/*
 * Checks which paths lie in a folder, how paths from both trees come down to one key, and that odd
 * file names survive a conversion to wide text and back. The first two tests walk through tables
 * whose descriptions are printed on failure.
 */
#include "support/path_relations.h"

#include <boost/filesystem.hpp>
#include <gtest/gtest.h>

namespace Daxel {
namespace {

// A common beginning isn't enough: "/u/Docs-encrypted/a" starts with "/u/Docs", but no slash
// follows there. "/" already ends in one, and an unset folder holds nothing.
constexpr struct {
    char const* what;
    std::wstring_view folder, path;
    bool inside;
} insideCases[] = {
    {"the folder itself", L"/u/Docs", L"/u/Docs", true},
    {"a file in it", L"/u/Docs", L"/u/Docs/a", true},
    {"a neighbour whose name goes on", L"/u/Docs", L"/u/Docs-encrypted/a", false},
    {"the parent", L"/u/Docs", L"/u", false},
    {"other letter case", L"/u/Docs", L"/u/docs/a", false},
    {"the root of the disk", L"/", L"/u", true},
    {"an unset folder", L"", L"/u", false},
};

TEST(PathRelations, InsideEndsAtASlash)
{
    for (auto const& row : insideCases)
        EXPECT_EQ(liesIn(row.folder, row.path), row.inside) << row.what;
}

// The key keeps its leading slash and loses one ".daxel", unless it names a folder.
constexpr struct {
    char const* what;
    std::wstring_view root, path;
    bool isFolder;
    std::wstring_view key;
} keyCases[] = {
    {"a plain file", L"/in", L"/in/a/b.txt", false, L"/a/b.txt"},
    {"its container", L"/out", L"/out/a/b.txt.daxel", false, L"/a/b.txt"},
    {"a folder keeps its name", L"/out", L"/out/photos.daxel", true, L"/photos.daxel"},
    {"only the last extension goes", L"/out", L"/out/a.daxel.daxel", false, L"/a.daxel"},
    {"a root given with a slash", L"/in/", L"/in/a", false, L"/a"},
    {"a name that also stands at the disk's root", L"/in", L"/in/root", false, L"/root"},
};

TEST(PathRelations, BothTreesShareAKey)
{
    for (auto const& row : keyCases)
        EXPECT_EQ(keyBelow(row.root, row.path, row.isFolder), row.key) << row.what;
}

// Any bytes but "/" and 0 make a name, and the user's locale may be one that isn't installed.
TEST(PathEncoding, OddNamesSurviveTheWayThroughWideText)
{
    // Some of these aren't valid UTF-8, so a strict conversion would refuse or replace bytes.
    // Comparing native() shows any such loss.
    for (std::string const name : {"/t/\xc3\xa4", "/t/\xff\xfe", "/t/\xed\xa0\x80", "/t/\xf0\x9f\x98\x80"}) {
        boost::filesystem::path const path(name);
        EXPECT_EQ(boost::filesystem::path(path.wstring()).native(), name);
    }
}

} // namespace
} // namespace Daxel
