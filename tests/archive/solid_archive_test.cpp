/*
 * Checks that edits laid over a solid archive come out right when it is extracted or converted,
 * and that cancelling or failing leaves nothing half done. Several tests build a MemoryArchive
 * from items, wrap it in a DelayArchive with open(), change names, flags or contents there, and
 * compare the files of extract() or of a saved copy with the expected ones. The others pack real
 * files with tar. Two of those repeat the work with a listener given a higher number each round,
 * until a round ends without its having asked to cancel.
 */
#include "archive/editable/delay_archive.h"
#include "archive/memory_archive.h"
#include "helpers/cancelling_listener.h"
#include "helpers/command.h"
#include "helpers/test_stream.h"
#include "helpers/without_root.h"
#include "zip/zip_fixture.h"

#include <sys/stat.h>

namespace {

namespace fs = std::filesystem;

using ZuExtractFileFlag::wholeTree;

class SolidArchive : public ZipTest {
protected:
    // The parts are name, mode, content and, for links, kind and target. Modes are octal as in
    // stat(): 0100644 is a regular file with rights 0644, 0040700 a folder with 0700.
    template <class... Parts>
    static ZuPtr<MemoryItem> item(Parts... parts)
    {
        return makeObject<MemoryItem>(parts...);
    }

    void open(std::initializer_list<ZuPtr<MemoryItem>> items)
    {
        solid = newMemoryArchive(session, items);
        edited = DelayArchive::create(session, ZU_ARCHIVE_7Z, solid, nullptr);
    }

    ZuArchiveItem* find(wchar_t const* name) { return edited->findItem(name, ZuItemFlag::any); }

    ZuPtr<ZuItemOptions> replacing()
    {
        ZuPtr<ZuItemOptions> const options = itemOptions();
        options->setOverwrite(ZU_OVERWRITE_ALWAYS);
        return options;
    }

    void replace(wchar_t const* name, std::string const& content)
    {
        // The content doubles as the name of the source file, so it has to be short and without
        // slashes.
        fs::path const source = folder / content;
        writeFile(source, content);
        ASSERT_TRUE(edited->addFile(context, wide(source).c_str(), nullptr, name, replacing(), nullptr, 0));
    }

    Files extract(wchar_t const* pattern = L"*")
    {
        // Without this, files of an earlier call would be taken for results of this one.
        fs::remove_all(target);
        edited->extractFilePattern(context, pattern, wide(target).c_str(), nullptr, replacing(), nullptr, wholeTree);
        Files files;
        for (auto const& entry : fs::recursive_directory_iterator(target)) {
            std::string const name = entry.path().lexically_relative(target);
            // Folders get a trailing slash and no content, so a missing or surplus empty folder
            // shows in the comparison.
            files[entry.is_directory() ? name + '/' : name] = entry.is_directory() ? "" : readFile(entry.path());
        }
        return files;
    }

    fs::path const target = folder / "target";
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<MemoryArchive> solid;
    ZuPtr<DelayArchive> edited;
};

} // namespace

TEST_F(SolidArchive, GivesWhatTheEditedTreeHolds)
{
    open({item(L"a", 0100644, "shared"), item(L"b", 0100644, "", ZU_LINK_HARD, L"a"),
          item(L"c", 0100644, "", ZU_LINK_HARD, L"a"), item(L"d", 0040700, ""), item(L"d/deleted", 0100644, "1"),
          item(L"d/moved", 0100644, "2"), item(L"d/replaced", 0100644, "old"), item(L"e/kept", 0100644, "3")});
    edited->modifyItemFlags(context, find(L"d/deleted"), ZuItemFlag::deleted, 0, false);
    replace(L"d/replaced", "new");
    // The links b and c refer to the old content of a. They keep "shared" and stay linked to each
    // other, so c has two names and not three.
    replace(L"a", "other");
    edited->renameItem(context, find(L"d"), nullptr, L"f");
    edited->renameItem(context, find(L"e"), nullptr, L"g");
    Files const expected = {{"a", "other"},   {"b", "shared"},       {"c", "shared"}, {"f/", ""},
                            {"f/moved", "2"}, {"f/replaced", "new"}, {"g/", ""},      {"g/kept", "3"}};
    EXPECT_EQ(extract(), expected);
    EXPECT_EQ(fs::hard_link_count(target / "c"), 2U);
}

// A backup of several days, say, from which somebody wants the last one.
TEST_F(SolidArchive, GivesHardLinksTheirDataWithoutTheFile)
{
    open({item(L"monday", 0040700, ""), item(L"monday/letter", 0100644, "dear"), item(L"monday/photo", 0100644, "sky"),
          item(L"tuesday", 0040700, ""), item(L"tuesday/copy", 0100644, "", ZU_LINK_HARD, L"monday/letter"),
          item(L"tuesday/letter", 0100644, "", ZU_LINK_HARD, L"monday/letter"), item(L"tuesday/new", 0100644, "new"),
          item(L"wednesday", 0100644, "", ZU_LINK_HARD, L"monday/photo")});
    // The file that holds "dear" is not asked for, so one of its links has to be written as a file
    // and the other linked to it, which gives a link count of 2.
    Files const expected{
        {"tuesday/", ""}, {"tuesday/copy", "dear"}, {"tuesday/letter", "dear"}, {"tuesday/new", "new"}};
    EXPECT_EQ(extract(L"tuesday*"), expected);
    EXPECT_EQ(fs::hard_link_count(target / "tuesday/letter"), 2U);
    EXPECT_EQ(extract(L"wednesday"), (Files{{"wednesday", "sky"}}));
}

TEST_F(SolidArchive, PatternsFindFoldersWithTheirModes)
{
    open({item(L"closed", 0040700, ""), item(L"closed/empty", 0040750, ""), item(L"closed/file", 0100600, "x"),
          item(L"other", 0100600, "y")});
    EXPECT_EQ(extract(L"closed*"), (Files{{"closed/", ""}, {"closed/empty/", ""}, {"closed/file", "x"}}));
    // Folders made with the default rights would depend on the umask, so these values have to come
    // from the items.
    EXPECT_EQ(fs::status(target / "closed").permissions(), fs::perms(0700));
    EXPECT_EQ(fs::status(target / "closed/empty").permissions(), fs::perms(0750));
}

// Later extractions would take an empty file for the older version, and may leave it there.
TEST_F(SolidArchive, LeavesNoPartOfAFileInAReadOnlyFolderWhenCancelled)
{
    fs::create_directory(folder / "closed");
    writeFile(folder / "closed/file", "data");
    fs::path const archive = folder / "closed.tar.gz";
    // The mode is changed in the archive alone; the files on disk stay writable.
    runCommand("cd '" + folder.path().native() + "' && tar -czf closed.tar.gz --mode=a-w closed");
    ZuPtr<ZuExtractArchiveFile> const packed = zuOpenArchiveFile(session, context, wide(archive).c_str());
    fs::permissions(folder.path(), fs::perms::all);
    bool isCancelled = true;
    for (unsigned int at = 0; isCancelled; ++at) {
        ZuPtr<CancellingListener> const listener = makeObject<CancellingListener>(at);
        context->removeProgressListeners();
        context->addProgressListener(listener);
        removeTree(target);
        {
            // Root may write to read-only folders, so the case arises only without its rights.
            WithoutRoot const user;
            try {
                packed->extractFilePattern(context, L"*", wide(target).c_str(), nullptr, nullptr, nullptr, wholeTree);
            } catch (ZuException const&) {
            }
        }
        EXPECT_TRUE(!fs::exists(target / "closed/file") || readFile(target / "closed/file") == "data") << at;
        isCancelled = listener->hasAsked();
    }
    // The last round was not cancelled, so here the file must exist; without this check, an
    // extraction that writes nothing would pass.
    EXPECT_TRUE(fs::exists(target / "closed/file"));
}

// What lies in front of an entry is decoded for it each time.
TEST_F(SolidArchive, IsConvertedInOnePass)
{
    open({item(L"a", 0100644, "first"), item(L"b", 0100644, "", ZU_LINK_HARD, L"a"), item(L"c/d", 0100644, "second"),
          item(L"e", 0100644, compressible(5000)), item(L"f", 0100644, "gone")});
    // b still needs the old data of a, which therefore have to be read although a itself is
    // replaced.
    replace(L"a", "other");
    edited->modifyItemFlags(context, find(L"f"), ZuItemFlag::deleted, 0, false);
    ZuStat stat(nullptr, 0);
    stat.setModifyDate(ZuDate(2001, 2, 3, 4, 5, 6));
    edited->modifyItem(context, find(L"e"), &stat, nullptr, nullptr, nullptr);
    edited->setArchiveFlags(edited->getArchiveFlags() | ZuArchiveFlag::threaded);
    ASSERT_TRUE(
        edited->saveCopy(context, wide(archive).c_str(), nullptr, ZU_ARCHIVE_ZIP, nullptr, nullptr, ZU_SORT_FULL_NAME));
    // Zero means that no item was fetched by itself, even with b linking to a and e changed in its
    // date.
    EXPECT_EQ(solid->singleReads, 0U);
    EXPECT_EQ(readAll(newContext()),
              (Files{{"a", "other"}, {"b", "first"}, {"c/d", "second"}, {"e", compressible(5000)}}));

    // Damaged data never become a good entry.
    open({item(L"a", 0100644, "first"), item(L"b", 0100644, "damaged")});
    // The damaged item is left out of the copy while the intact one in front of it is kept.
    edited->saveCopy(context, wide(archive).c_str(), nullptr, ZU_ARCHIVE_ZIP, nullptr, nullptr, ZU_SORT_NONE);
    EXPECT_EQ(readAll(newContext()), (Files{{"a", "first"}}));
}

// Memory runs out in a codec, which passes on no exception, and is there again for the next file.
TEST_F(SolidArchive, IsNotCopiedWithoutAFileForWantOfMemory)
{
    struct Memory : TestStream {
        bool runsOut = true;
        unsigned int write(void const* buffer, unsigned int size) override
        {
            // Clears the flag before throwing, so this fails once and later writes succeed. The
            // 300000 incompressible bytes of b carry the position past 100000, which the few bytes
            // of a and c would not.
            if (position > 100'000 && std::exchange(runsOut, false))
                throw std::bad_alloc();
            return TestStream::write(buffer, size);
        }
    };
    writeFile(folder / "a", "first");
    writeFile(folder / "b", incompressible(300'000));
    writeFile(folder / "c", "third");
    runCommand("cd '" + folder.path().native() + "' && tar czf packed.tar.gz a b c");
    ZuPtr<ZuDelayArchive> const packed =
        zuOpenDelayFile(session, context, wide(folder / "packed.tar.gz").c_str(), ZU_ARCHIVE_DETECT, nullptr);
    // c could still be written after the failure, so the copy might seem complete without b. The
    // call has to throw.
    EXPECT_THROW(packed->saveCopyStream(context, makeObject<Memory>(), ZU_ARCHIVE_ZIP, nullptr, nullptr, ZU_SORT_NONE),
                 ZuException);
}

TEST_F(SolidArchive, CancelledSaveEndsAllThatItBegan)
{
    struct Reports : CancellingListener {
        using CancellingListener::CancellingListener;
        // Counts runs begun and not yet ended; it must be back at 0 even when the save was left by
        // an exception.
        int open = 0;
        unsigned int progressBegin(ZuArchiveRootFolder* root, ZuArchiveItem* item, ZU_PROGRESS kind,
                                   wchar_t const* name, unsigned long long total) override
        {
            ++open;
            return CancellingListener::progressBegin(root, item, kind, name, total);
        }
        unsigned int progressEnd(ZuArchiveRootFolder* root, ZuArchiveItem* item, ZU_PROGRESS kind, wchar_t const* name,
                                 unsigned int result) override
        {
            --open;
            return CancellingListener::progressEnd(root, item, kind, name, result);
        }
    };
    writeFile(folder / "a", "first");
    writeFile(folder / "b", "second");
    runCommand("cd '" + folder.path().native() + "' && tar czf packed.tar.gz a b");
    bool isCancelled = true;
    for (unsigned int at = 0; isCancelled; ++at) {
        ZuPtr<ZuArchiveContext> const own = newContext();
        ZuPtr<ZuDelayArchive> const packed =
            zuOpenDelayFile(session, own, wide(folder / "packed.tar.gz").c_str(), ZU_ARCHIVE_DETECT, nullptr);
        ZuPtr<Reports> const reports = makeObject<Reports>(at);
        own->addProgressListener(reports);
        try {
            packed->saveCopyStream(own, makeObject<TestStream>(), ZU_ARCHIVE_ZIP, nullptr, nullptr, ZU_SORT_NONE);
        } catch (ZuException const&) {
        }
        EXPECT_EQ(reports->open, 0) << at;
        isCancelled = reports->hasAsked();
    }
}
