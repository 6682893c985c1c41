#include "archive/tree/archive_folder_item.h"
#include "archive/tree_items.h"

#include <Brimcore/archive/items/alternate_streams.h>
#include <Brimcore/archive/items/item_set.h>
#include <Brimcore/foundation/text_conversion.h>

#include <gmock/gmock.h>

#include <algorithm>
#include <random>

namespace {

using testing::ElementsAre;

std::string pathOf(ZuArchiveItem* item)
{
    if (!item)
        return "none";
    ZuString name;
    item->getFullName(name, nullptr, true);
    return nativeFromWide(name.view());
}

std::vector<std::string> paths(ZuItemCollection& items, unsigned int flags = ZuItemFlag::any,
                               unsigned int sort = ZU_SORT_NONE, unsigned int exclude = 0)
{
    std::vector<std::string> all;
    ZuPtr<ZuIterator> const walk = items.itemIterator(flags, true, static_cast<ZU_ITEM_SORT>(sort), exclude);
    while (ZuArchiveItem* const item = walk->next())
        all.push_back(pathOf(item));
    return all;
}

class ItemTree : public testing::Test {
protected:
    std::string add(wchar_t const* name, unsigned int flags = 0, unsigned int kind = ZuItemFlag::file)
    {
        return pathOf(tree->addItem(newItem(name, kind), flags));
    }

    ZuPtr<ZuSession> session = zuCreateSession(nullptr);
    ZuPtr<ZuCreateArchive> archive = newEmptyArchive(session);
    ZuPtr<ArchiveRootFolder> tree = interfaceOf<ArchiveRootFolder>(&*archive);
};

} // namespace

TEST_F(ItemTree, PutsEveryNameBelowItsTop)
{
    constexpr struct {
        wchar_t const* name;
        unsigned int flags;
        char const* path;
    } cases[] = {
        {L"a/b/c.txt", 0, "a/b/c.txt"},
        {L"/etc/passwd", 0, "etc/passwd"},
        {L"../../up", 0, "up"},
        {L"x/../../../y", 0, "y"},
        {L"x//./y", 0, "x/y"},
        {L"folder/", 0, "folder/"},
        {L"..", 0, "no_name"},
        {L"q/..", 0, "no_name"},
        {L".", ZuAddItem::skipEmpty, "none"},
        {L"", 0, "no_name"},
        {L"/", ZuAddItem::number, "no_name"},
        {L"", ZuAddItem::skipEmpty | ZuAddItem::number, "none"},
        {L"back\\slash", 0, "back\\slash"},
        {L"..", ZuAddItem::asIs, "no_name"},
        {L"./x/../y", ZuAddItem::asIs, "y"},
    };
    for (auto const& [name, flags, path] : cases) {
        tree->removeAll();
        EXPECT_EQ(add(name, flags), path) << nativeFromWide(name) << ' ' << flags;
    }
}

TEST_F(ItemTree, ClashingNamesFollowTheFlags)
{
    constexpr unsigned int folder = ZuItemFlag::folder, file = ZuItemFlag::file;
    add(L"report.txt");
    EXPECT_EQ(add(L"report.txt"), "none");
    EXPECT_EQ(add(L"report.txt", ZuAddItem::number), "report(1).txt");
    EXPECT_EQ(add(L"report.txt", ZuAddItem::number), "report(2).txt");
    EXPECT_EQ(add(L"report.txt", 0, folder), "none");
    EXPECT_EQ(add(L"report.txt", ZuAddItem::number, folder), "report(3).txt/");
    EXPECT_EQ(add(L"report.txt", ZuAddItem::asIs, folder), "report.txt/");
    ZuArchiveItem* const old = tree->findItem(L"report.txt", file);
    ZuPtr<ZuArchiveItem> const held = old;
    EXPECT_EQ(add(L"report.txt", ZuAddItem::replace | ZuAddItem::asIs), "report.txt");
    EXPECT_NE(tree->findItem(L"report.txt", file), old);
    EXPECT_EQ(old->getParentFolder(), nullptr);

    for (int i = 4; i < 5000; ++i)
        ASSERT_EQ(add(L"report.txt", ZuAddItem::number), "report(" + std::to_string(i) + ").txt");

    // A folder that only other paths named becomes the one that an entry describes.
    add(L"d/x");
    EXPECT_TRUE(tree->findItem(L"d", folder)->getFlags() & ZuItemFlag::virtualFolder);
    EXPECT_EQ(add(L"d", 0, folder), "d/");
    EXPECT_FALSE(tree->findItem(L"d", folder)->getFlags() & ZuItemFlag::virtualFolder);
    EXPECT_EQ(pathOf(tree->findItem(L"d/x", file)), "d/x");

    tree->removeAll();
    tree->setFolderFlags(0);
    add(L"README");
    EXPECT_EQ(add(L"readme", ZuAddItem::number), "readme(1)");
    EXPECT_EQ(pathOf(tree->findItem(L"ReadMe", file)), "README");
}

TEST_F(ItemTree, KeepsManyNamesInOrderHoweverTheyCome)
{
    std::vector<std::wstring> names;
    for (int i = 0; i < 5000; ++i)
        names.push_back(L"name" + std::to_wstring(i * 7919 % 5000));
    std::vector<std::wstring> const sorted = [&] {
        std::vector<std::wstring> copy = names;
        std::ranges::sort(copy);
        return copy;
    }();
    auto const inOrder = [&] {
        for (unsigned int i = 0; i < sorted.size(); ++i) {
            ZuArchiveItem* const item = tree->getItem(i, ZuItemFlag::file);
            if (!item || sorted[i] != item->getName() || tree->findItem(item->getName(), ZuItemFlag::file) != item)
                return false;
        }
        return tree->getItem(sorted.size(), ZuItemFlag::any) == nullptr;
    };
    for (std::wstring const& name : names)
        add(name.c_str());
    EXPECT_TRUE(inOrder());
    for (int i = 0; i < 4000; ++i)
        tree->removeItem(tree->findItem(names[i].c_str(), ZuItemFlag::file));
    for (int i = 0; i < 4000; ++i)
        add(names[i].c_str());
    EXPECT_TRUE(inOrder());
}

// Walks, releases and extractions go down the tree by recursion.
TEST_F(ItemTree, CantBeMadeTooDeepForTheStack)
{
    auto const steps = [](int count) {
        std::wstring path;
        for (int i = 0; i < count; ++i)
            path += L"d/";
        return path;
    };
    EXPECT_EQ(add((steps(16'000) + L"f").c_str()), "none");
    EXPECT_EQ(tree->itemCount(ZuItemFlag::any, true), 0U);
    EXPECT_NE(add((steps(2000) + L"f").c_str()), "none");
    // A link could go on where the last path ended.
    std::wstring target = steps(2000);
    target.pop_back();
    tree->addItem(makeObject<LinkItem>(L"link", ZU_LINK_SYMBOLIC, target.c_str()), 0);
    EXPECT_EQ(pathOf(tree->findItem(L"link/f", ZuItemFlag::any)).size(), 4001U);
    EXPECT_EQ(add((L"link/" + steps(2000) + L"f").c_str()), "none");
    EXPECT_LT(tree->itemCount(ZuItemFlag::folder, true), 2100U);
}

TEST_F(ItemTree, FollowsLinksOnTheWay)
{
    add(L"d/f");
    add(L"d/inner/deep");
    auto const link = [&](wchar_t const* name, ZU_LINK_KIND kind, wchar_t const* target) {
        return interfaceOf<ZuSHLink>(tree->addItem(makeObject<LinkItem>(name, kind, target), 0));
    };
    auto* const toFolder = link(L"l", ZU_LINK_SYMBOLIC, L"d");
    auto* const up = link(L"d/inner/up", ZU_LINK_SYMBOLIC, L"../f");
    auto* const hard = link(L"d/inner/hard", ZU_LINK_HARD, L"d/inner/deep");
    auto* const through = link(L"through", ZU_LINK_SYMBOLIC, L"l/inner/up");
    auto* const round = link(L"round", ZU_LINK_SYMBOLIC, L"trip");
    auto* const trip = link(L"trip", ZU_LINK_SYMBOLIC, L"round");
    auto* const intoFile = link(L"intoFile", ZU_LINK_SYMBOLIC, L"d/f/x");

    EXPECT_EQ(pathOf(toFolder->getLinkedItem(0)), "d/");
    EXPECT_EQ(pathOf(up->getLinkedItem(0)), "d/f");
    EXPECT_EQ(pathOf(hard->getLinkedItem(0)), "d/inner/deep");
    EXPECT_EQ(pathOf(through->getLinkedItem(0)), "d/f");
    for (auto* const broken : {round, trip, intoFile})
        EXPECT_EQ(broken->getLinkedItem(0), nullptr);

    EXPECT_EQ(pathOf(tree->findItem(L"l/f", ZuItemFlag::any)), "d/f");
    EXPECT_EQ(tree->findItem(L"l/f", ZuItemFlag::any | ZuItemFlag::noLinks), nullptr);
    EXPECT_EQ(pathOf(tree->findItem(L"d/inner/..", ZuItemFlag::any)), "d/");
    auto* const inner = interfaceOf<ZuArchiveFolder>(tree->findItem(L"d/inner", ZuItemFlag::folder));
    EXPECT_EQ(pathOf(inner->findItem(L"../f", ZuItemFlag::any)), "d/f");
}

TEST_F(ItemTree, WalksFoldersBeforeFiles)
{
    for (wchar_t const* const name : {L"f", L"d1/x", L"d2/"})
        add(name);
    EXPECT_THAT(paths(*tree), ElementsAre("d1/", "d1/x", "d2/", "f"));
    EXPECT_THAT(paths(*tree, ZuItemFlag::file), ElementsAre("d1/x", "f"));
    EXPECT_THAT(paths(*tree, ZuItemFlag::folder), ElementsAre("d1/", "d2/"));
    EXPECT_THAT(paths(*tree, ZuItemFlag::any, ZU_SORT_NONE, ZuItemFlag::virtualFolder),
                ElementsAre("d1/x", "d2/", "f"));
    tree->removeItem(tree->findItem(L"d1/x", ZuItemFlag::any));
    tree->removeEmptyFolders();
    EXPECT_THAT(paths(*tree), ElementsAre("d1/", "d1/x", "d2/", "f"));
    interfaceOf<ArchiveFolder>(tree->findItem(L"d1", ZuItemFlag::any))->removeAll();
    tree->removeEmptyFolders();
    EXPECT_THAT(paths(*tree), ElementsAre("d2/", "f"));
}

TEST_F(ItemTree, SortsByEveryKey)
{
    struct {
        wchar_t const* name;
        unsigned int size, compressSize, day;
    } const items[] = {{L"b", 10, 9, 3}, {L"a.txt", 10, 1, 1}, {L"Z.c", 5, 5, 2}, {L"sub/c.d", 100, 0, 4}};
    for (auto const& [name, size, compressSize, day] : items) {
        ZuPtr<BaseArchiveItem> const item = newItem(name);
        item->setSize(size);
        item->setCompressSize(compressSize);
        item->setDate(ZuDate(2024, 1, day, 0, 0, 0), ZU_DATE_MODIFY);
        tree->addItem(item, 0);
    }
    struct {
        unsigned int sort;
        std::vector<std::string> order;
    } const cases[] = {
        {ZU_SORT_NAME, {"Z.c", "a.txt", "b", "sub/c.d"}},
        {ZU_SORT_NAME | ZU_SORT_IGNORE_CASE, {"a.txt", "b", "sub/c.d", "Z.c"}},
        {ZU_SORT_NAME | ZU_SORT_REVERSE, {"sub/c.d", "b", "a.txt", "Z.c"}},
        {ZU_SORT_FULL_NAME, {"Z.c", "a.txt", "b", "sub/c.d"}},
        {ZU_SORT_EXTENSION, {"b", "Z.c", "sub/c.d", "a.txt"}},
        {ZU_SORT_SIZE, {"Z.c", "a.txt", "b", "sub/c.d"}},
        {ZU_SORT_COMPRESS_SIZE, {"sub/c.d", "a.txt", "Z.c", "b"}},
        {ZU_SORT_COMPRESS_RATIO, {"Z.c", "b", "a.txt", "sub/c.d"}},
        {ZU_SORT_MODIFY_DATE, {"a.txt", "Z.c", "b", "sub/c.d"}},
        // No order: the walk's own.
        {ZU_SORT_SIZE | ZU_SORT_IGNORE_CASE, {"sub/c.d", "Z.c", "a.txt", "b"}},
    };
    for (auto const& [sort, order] : cases)
        EXPECT_EQ(paths(*tree, ZuItemFlag::file, sort), order) << sort;
}

// An order that contradicts itself lets a sort run out of its bounds.
TEST_F(ItemTree, PathsHaveOneOrder)
{
    std::mt19937 random(1);
    for (int i = 0; i < 300; ++i) {
        std::wstring path;
        for (int depth = random() % 3; depth >= 0; --depth)
            path += std::wstring(1, L"aA-/b."[random() % 6]) + static_cast<wchar_t>(L'a' + random() % 3) + L"/";
        path += std::to_wstring(i);
        add(path.c_str());
    }
    for (unsigned int const sort : {+ZU_SORT_FULL_NAME, ZU_SORT_FULL_NAME | ZU_SORT_IGNORE_CASE}) {
        std::vector<std::string> found = paths(*tree, ZuItemFlag::any, sort);
        if (sort & ZU_SORT_IGNORE_CASE) {
            for (std::string& path : found)
                std::ranges::transform(path, path.begin(), [](char c) { return std::tolower(c); });
        }
        EXPECT_TRUE(std::ranges::is_sorted(found));
    }
}

TEST_F(ItemTree, SetsLookIntoTheirFolders)
{
    for (wchar_t const* const name : {L"d/x", L"d/e/y", L"d/e/f/z", L"top"}) {
        ZuPtr<BaseArchiveItem> const item = newItem(name);
        item->setSize(10);
        item->setAttributes(name[0] == L't' ? 0x21 : 0x20);
        tree->addItem(item, 0);
    }
    ZuPtr<ZuArchiveItemSet> const set = zuCreateArchiveItemSet();
    set->addItem(tree->findItem(L"top", ZuItemFlag::any));
    set->addItem(tree->findItem(L"d", ZuItemFlag::any));
    ZuArchiveItem* const y = tree->findItem(L"d/e/y", ZuItemFlag::any);
    EXPECT_FALSE(set->inSet(y, 1));
    EXPECT_TRUE(set->inSet(y, 2));

    _ZU_ARCHIVE_ITEM_SET_SUM sum;
    EXPECT_EQ(set->getSummary(&sum, ZuItemFlag::any, 0, 2), 2U);
    EXPECT_EQ(sum.itemCount, 3U);
    EXPECT_EQ(sum.folderCount, 3U);
    EXPECT_EQ(sum.size, 30U);
    EXPECT_EQ(sum.anyAttributes, 0x31U);

    std::vector<std::string> seen;
    auto const visit = [](ZuArchiveContext*, ZuArchiveItem* item, void* all) -> unsigned int {
        static_cast<std::vector<std::string>*>(all)->push_back(pathOf(item));
        return item->getName() == std::wstring_view(L"e") ? 1 : 0;
    };
    EXPECT_EQ(set->forEach(nullptr, visit, &seen, ZuItemFlag::any, 0, 9), 0U);
    EXPECT_THAT(seen, ElementsAre("top", "d/", "d/x", "d/e/"));
}

TEST(AlternateStreamNames, ParseBackToTheirParts)
{
    constexpr struct {
        wchar_t const* base;
        unsigned int kind;
        wchar_t const* stream;
        wchar_t const* name;
    } cases[] = {
        {L"a.txt", ZU_ALT_NTFS_STREAM, L"x@y", L"a.txt@@NTFS@STREAM@x@@y"},
        {L"odd@", ZU_ALT_NTFS_STREAM, L"s", L"odd@@@NTFS@STREAM@s"},
        {L"f", ZU_ALT_RESOURCE_FORK, L"rsrc", L"f@@MAC@RESOURCE-FORK@rsrc"},
        {L"f", ZU_ALT_NTFS_ACL, L"", L"f@@NTFS@ACL@"},
    };
    for (auto const& [base, kind, stream, name] : cases) {
        ZuString made;
        EXPECT_STREQ(zuAltStreamMakeName(made, base, kind, stream), name);
        ZuString foundBase, foundStream;
        unsigned int foundKind = 0;
        ASSERT_TRUE(zuAltStreamParseName(name, foundBase, foundKind, foundStream)) << nativeFromWide(name);
        EXPECT_EQ(foundBase.view(), base);
        EXPECT_EQ(foundKind, kind);
        EXPECT_EQ(foundStream.view(), stream);
    }
    ZuString base, stream;
    unsigned int kind = 0;
    for (wchar_t const* const plain : {L"a@b", L"f@@OTHER@x", L"@@", L""})
        EXPECT_FALSE(zuAltStreamParseName(plain, base, kind, stream));
}
