/*
 * Checks three things done to files on a disk: searching by pattern, wiping, and testing a
 * removable medium before a segment goes on it. The fixture makes small trees whose files hold
 * their own names, so a test can tell which file it looks at and whether it was touched. Wiping is
 * watched pass by pass through a stream that copies its data at each flush, and then on real files
 * with links and a pipe among them. For the media, Drives takes the place of the global file
 * system and gives labels and free space as the test sets them.
 */
#include "archive/writer/removable_media_check.h"
#include "foundation/files/file_system.h"
#include "helpers/cancelling_listener.h"
#include "helpers/open_file_limit.h"
#include "helpers/stream_helpers.h"
#include "helpers/test_stream.h"
#include "helpers/without_root.h"
#include "zip/zip_fixture.h"

#include <Brimcore/archive/file_search.h>
#include <Brimcore/archive/options/item_filter.h>
#include <Brimcore/archive/secure_wipe.h>

#include <gmock/gmock.h>
#include <sys/stat.h>

namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

// Keeps each pass, as flushing ends it.
class Medium : public TestStream {
public:
    using TestStream::TestStream;
    std::vector<std::string> passes;
    void flush() override { passes.push_back(data); }
};

class Disk : public ZipTest {
protected:
    void make(std::initializer_list<char const*> names)
    {
        for (fs::path const name : names) {
            fs::create_directories((folder / name).parent_path());
            writeFile(folder / name, "content of " + name.native());
        }
    }

    std::vector<std::string> found(std::wstring const& pattern, unsigned int flags, ZuItemFilter* filter = nullptr)
    {
        ZuPtr<ZuFileSearch> const search = zuCreateFileSearch(nullptr);
        search->setRelativePath(wide(folder.path()).c_str());
        std::vector<std::string> names;
        for (unsigned int i = 0, count = search->find(pattern.c_str(), flags, filter, nullptr); i < count; ++i) {
            ZuString name;
            search->getFileName(i, name);
            // Compares the paths as text and follows no links, so a name stays as the search found
            // it.
            names.push_back(fs::path(nativeFromWide(name.view())).lexically_relative(folder.path()));
        }
        return names;
    }
};

} // namespace

TEST_F(Disk, SearchFindsWhatThePatternNames)
{
    make({"a.txt", "b.doc", "sub/a.txt", "sub/deep/c.txt", ".hidden/d.txt", "x/y/z.txt", "x[1]/e.txt"});
    constexpr unsigned int recurse = ZuSearchFlag::recurse, folders = ZuSearchFlag::folders;
    ZuPtr<ZuItemFilter> const excluding = zuCreateItemFilter();
    excluding->addExcludePattern(L"deep/*.txt");
    ZuPtr<ZuItemFilter> const visible = zuCreateItemFilter();
    visible->setExcludeFileTypes(ZuFileType::hidden);
    std::wstring const here = wide(folder.path());

    EXPECT_THAT(found(L"*.txt", 0), ElementsAre("a.txt"));
    // Without recurse a pattern matches one folder for each part, so sub/deep/c.txt stays out.
    EXPECT_THAT(found(L"*/*.txt", 0), UnorderedElementsAre("sub/a.txt", ".hidden/d.txt", "x[1]/e.txt"));
    EXPECT_THAT(found(L"x*/?/*", 0), ElementsAre("x/y/z.txt"));
    EXPECT_THAT(found(L"sub/*.txt", recurse), ElementsAre("sub/a.txt", "sub/deep/c.txt"));
    // Brackets are plain characters here: as a set, x[1] would mean the folder x1. For the same
    // reason [ad].txt below doesn't find a.txt.
    EXPECT_THAT(found(L"x[1]/*", 0), ElementsAre("x[1]/e.txt"));
    EXPECT_THAT(found(L"*.txt", recurse, excluding),
                UnorderedElementsAre("a.txt", "sub/a.txt", ".hidden/d.txt", "x/y/z.txt", "x[1]/e.txt"));
    EXPECT_THAT(found(L"[ad].txt", recurse, visible), UnorderedElementsAre());
    // d.txt isn't hidden itself, but its folder is, and the filter keeps what lies in it out of
    // the result.
    EXPECT_THAT(found(L"?.txt", recurse, visible),
                UnorderedElementsAre("a.txt", "sub/a.txt", "sub/deep/c.txt", "x/y/z.txt", "x[1]/e.txt"));
    // With folders asked for, deep is found by its own name; c.txt inside it doesn't begin with d.
    EXPECT_THAT(found(L"d*", recurse | folders), UnorderedElementsAre("sub/deep", ".hidden/d.txt"));
    EXPECT_THAT(found(here + L"/sub", ZuSearchFlag::inFolder), ElementsAre("sub/a.txt"));
    EXPECT_THAT(found(here + L"/a.txt", recurse), ElementsAre("a.txt"));
    ZuPtr<ZuFileSearch> const everywhere = zuCreateFileSearch(nullptr);
    everywhere->find(L"/", 0, nullptr, nullptr);
    EXPECT_STREQ(everywhere->getSearchPath(), L"/");

    // A link from sub back to its parent makes a ring. Following links, the search must still find
    // a.txt and sub/a.txt once each instead of going round.
    fs::create_directory_symlink("..", folder / "sub/up");
    EXPECT_EQ(found(L"a.txt", recurse | ZuSearchFlag::followLinks).size(), 2U);
}

TEST_F(Disk, WipingOverwritesEveryByteInEveryPass)
{
    // One byte for each pass, so the length of the list is the number of passes; an empty one
    // wants no pass.
    struct {
        ZU_FILE_WIPE mode;
        std::vector<int> bytes; // -1: any
    } const cases[] = {
        {ZU_WIPE_NONE, {}},
        {ZU_WIPE_ONE_PASS, {-1}},
        {ZU_WIPE_SEVEN_PASSES, {0, 0, 0, 0xFF, 0xFF, 0xFF, 0xF6}},
        {ZU_WIPE_THREE_PASSES, {0, 0xFF, -1}},
    };
    for (std::size_t const size : {10, 100'000}) {
        for (auto const& [mode, bytes] : cases) {
            ZuPtr<Medium> const medium = makeObject<Medium>(std::string(size, 's'));
            EXPECT_TRUE(zuFileWipeStream(nullptr, nullptr, nullptr, nullptr, medium, mode));
            ASSERT_EQ(medium->passes.size(), bytes.size());
            for (std::size_t pass = 0; pass < bytes.size(); ++pass) {
                // Where the value is free, the first byte of the pass is taken, which still asks
                // that the whole pass repeats one byte.
                char const byte = bytes[pass] < 0 ? medium->passes[pass][0] : static_cast<char>(bytes[pass]);
                EXPECT_EQ(medium->passes[pass], std::string(size, byte)) << mode << ' ' << pass;
            }
        }
    }
    ZuPtr<Medium> const full = makeObject<Medium>(std::string(100, 's'));
    // Half of the 100 bytes can be written; that must come out as an error and not as a finished
    // wipe.
    full->room = 50;
    EXPECT_EQ(statusOf([&] { zuFileWipeStream(nullptr, nullptr, nullptr, nullptr, full, ZU_WIPE_ONE_PASS); }),
              ZuStatus::shortWrite);
}

TEST_F(Disk, WipingTouchesNothingElse)
{
    // An asterisk has to be taken as part of the name: as a pattern, a*b would also match axb, and
    // sing* would match single.
    make({"a*b/file", "a*b/inner/file", "axb/file", "kept/file", "single", "sing*"});
    fs::create_symlink("../../kept/file", folder / "a*b/inner/link");
    fs::create_directory_symlink("../kept", folder / "a*b/folder link");
    fs::create_symlink("kept/file", folder / "link");
    // The same data under a second name: overwriting them here would destroy kept/file.
    fs::create_hard_link(folder / "kept/file", folder / "a*b/same file");
    ::mkfifo((folder / "a*b/pipe").c_str(), 0600);
    auto const wipe = [&](char const* name) {
        return zuFileWipe(nullptr, nullptr, nullptr, wide(folder / name).c_str(), ZU_WIPE_THREE_PASSES);
    };
    EXPECT_TRUE(wipe("a*b/"));
    EXPECT_TRUE(wipe("link"));
    EXPECT_TRUE(wipe("sing*"));
    EXPECT_FALSE(wipe("missing"));
    EXPECT_EQ(statusOf([] { zuFileWipe(nullptr, nullptr, nullptr, L"", ZU_WIPE_ONE_PASS); }),
              ZuStatus::invalidArgument);
    std::vector<std::string> left;
    // The iterator lists links to folders but doesn't enter them, so a link left over would show.
    for (auto const& entry : fs::recursive_directory_iterator(folder.path())) {
        if (!entry.is_directory())
            left.push_back(entry.path().lexically_relative(folder.path()));
    }
    EXPECT_THAT(left, UnorderedElementsAre("axb/file", "kept/file", "single"));
    EXPECT_EQ(readFile(folder / "kept/file"), "content of kept/file");

    // However deep the tree is.
    fs::path deepest = folder / "deep";
    for (int i = 0; i < 50; ++i)
        deepest /= "d";
    fs::create_directories(deepest);
    writeFile(deepest / "file", "content");
    {
        // There are 51 folders on the way and the limit is 40, so a wipe that held one open for
        // each level would fail.
        OpenFileLimit const few(40);
        EXPECT_TRUE(wipe("deep"));
    }

    // What can't be overwritten is still found under its name.
    fs::permissions(folder.path(), fs::perms::all);
    // The owner has no rights on the file, while the folder allows deleting in it. Failing to
    // overwrite must therefore stop the wipe before the name is removed.
    fs::permissions(folder / "single", fs::perms::others_read);
    // Root would pass over these modes.
    WithoutRoot const user;
    EXPECT_THROW(wipe("single"), ZuException);
    EXPECT_TRUE(fs::exists(folder / "single"));
}

TEST_F(Disk, WipingCanBeCancelledBeforeItBegins)
{
    make({"file"});
    auto const cancelAt = [&](unsigned int report) {
        ZuPtr<ZuArchiveContext> const context = newContext();
        context->addProgressListener(makeObject<CancellingListener>(report));
        return statusOf(
            [&] { zuFileWipe(context, nullptr, nullptr, wide(folder / "file").c_str(), ZU_WIPE_ONE_PASS); });
    };
    // The first report comes before a byte is touched; when the second one stops the wipe, the
    // name is already gone.
    EXPECT_EQ(cancelAt(0), ZuStatus::cancelled);
    EXPECT_EQ(readFile(folder / "file"), "content of file");
    // What is left later isn't the file any more.
    EXPECT_EQ(cancelAt(1), ZuStatus::cancelled);
    EXPECT_FALSE(fs::exists(folder / "file"));
}

namespace {

// Two folders of the current one are removable media, as the first three characters of a path name them.
class Drives : public FileSystem {
public:
    // By the first three characters of a path, such as aa/. An entry makes the drive removable,
    // and one without a value stands for a drive with no medium in it.
    std::map<std::string, std::optional<std::wstring>> labels;
    unsigned long long space = 1 << 20;

    // The numbers are those of Windows: 2 is a removable drive, 3 a fixed one.
    unsigned int getDriveType(wchar_t const* path) override { return labels.contains(nativeFromWide(path)) ? 2 : 3; }
    void getVolumeLabel(ZuString& out, wchar_t const* path) override
    {
        auto const& label = labels.at(nativeFromWide(path));
        if (!label)
            throw ZuException(ZuStatus::notSupported);
        out = label->c_str();
    }
    bool getFreeSpace(wchar_t const*, unsigned long long& out) override
    {
        out = space;
        return true;
    }
};

class Asked : public ZuCounted<ZuSplitArchiveListener> {
public:
    std::vector<int> problems;
    unsigned int answer = 1;
    unsigned int inUse = 0;

    void* getInterface(unsigned int) override { return nullptr; }
    unsigned int onNeedSegment(unsigned int, unsigned int, wchar_t const*, ZuString&) override { return 1; }
    unsigned int onMediaProblem(unsigned int problem) override
    {
        problems.push_back(problem);
        return answer;
    }
    unsigned int onMediaInUse(wchar_t const*, bool& overwriteAll) override
    {
        ++inUse;
        // Set even when the answer is no: the next check then goes through without a question.
        overwriteAll = true;
        return answer;
    }
};

} // namespace

TEST_F(Disk, RemovableMediaAreCheckedBeforeTheyAreWritten)
{
    fs::path const before = fs::current_path();
    // Paths have to begin with aa/ or bb/, which works just from inside the folder.
    fs::current_path(folder.path());
    ZuPtr<FileSystem> const real = g_pFileSystem;
    ZuPtr<Drives> const drives = makeObject<Drives>();
    g_pFileSystem = drives;
    make({"aa/data", "bb/out.z01"});
    ZuPtr<Asked> const asked = makeObject<Asked>();
    CheckFormat check{nullptr, asked, nullptr, ZU_DISK_CHECK};
    bool overwriteAll = false;
    auto const result = [&](wchar_t const* path, ZuDate const& lastWritten = {}) {
        // So that each expectation sees the problems of its own call.
        asked->problems.clear();
        return check.doCheck(path, overwriteAll, lastWritten);
    };

    EXPECT_EQ(result(L"cc/out.z01"), +CheckFormat::usable) << "a fixed disk";
    drives->labels = {{"aa/", L"HOLIDAY"}, {"bb/", L"davovo# 001"}};
    EXPECT_EQ(result(L"aa/out.z02"), +CheckFormat::usable);
    // The check must leave no file of this name behind on the medium.
    EXPECT_FALSE(fs::exists("aa/albiuxwb.u1q"));
    EXPECT_EQ(result(L"bb/out.z01"), +CheckFormat::anotherWanted) << "the listener keeps what is on it";
    EXPECT_EQ(asked->inUse, 1U);
    EXPECT_EQ(result(L"bb/out.z01"), +CheckFormat::usable) << "asked once for all";
    EXPECT_EQ(asked->inUse, 1U);
    ZuStat segment(nullptr, 0);
    // The segment on the medium has the date of the one written last, so it is still the same
    // medium. That counts although overwriteAll is set by now.
    drives->getFileStat(segment, L"bb/out.z01", nullptr);
    EXPECT_EQ(result(L"bb/out.z01", segment.getModifyDate()), +CheckFormat::anotherWanted);
    EXPECT_THAT(asked->problems, ElementsAre(+ZuSplitArchiveListener::sameMedium));
    drives->space = 4096;
    EXPECT_EQ(result(L"aa/out.z02"), +CheckFormat::anotherWanted);
    EXPECT_THAT(asked->problems, ElementsAre(+ZuSplitArchiveListener::noSpace));
    drives->space = 1 << 20;
    drives->labels["aa/"] = std::nullopt;
    EXPECT_EQ(result(L"aa/out.z02"), +CheckFormat::anotherWanted);
    EXPECT_THAT(asked->problems, ElementsAre(+ZuSplitArchiveListener::noMedium));
    // Even without a readable label the drive is now taken as it is.
    check.formatOption = ZU_DISK_AS_IS;
    EXPECT_EQ(result(L"aa/out.z02"), +CheckFormat::usable);
    // The medium is back, with an empty label, and the option is still ZU_DISK_AS_IS: whether the
    // folder can be written to is checked all the same.
    drives->labels["aa/"] = L"";
    ::chmod("aa", 0555);
    {
        WithoutRoot const user;
        EXPECT_EQ(result(L"aa/out.z02"), +CheckFormat::anotherWanted);
        EXPECT_THAT(asked->problems, ElementsAre(+ZuSplitArchiveListener::notWritable));
    }

    // The file system is global, and whatever runs after this needs the real one.
    g_pFileSystem = real;
    fs::current_path(before);
}
