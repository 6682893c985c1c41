// Others go on with their files between the moment when an archive takes note of them and the one when it is saved.

#include "helpers/cancelling_listener.h"
#include "helpers/stream_helpers.h"
#include "zip/zip_fixture.h"

namespace {

namespace fs = std::filesystem;

struct Kind {
    ZU_ARCHIVE_TYPE type;
    unsigned int flags;
};

constexpr Kind kinds[] = {{ZU_ARCHIVE_ZIP, 0},
                          {ZU_ARCHIVE_ZIP, ZuArchiveFlag::threaded},
                          {ZU_ARCHIVE_TAR, 0},
                          {ZU_ARCHIVE_TAR_GZIP, 0},
                          {ZU_ARCHIVE_TAR_BZIP2, 0}};

class ChangingFiles : public ZipTest {
protected:
    ZuPtr<ZuDelayArchive> newEdited(Kind const& kind)
    {
        // Without a name the archive begins empty, so a test puts in its own files and names the
        // target only when it saves. The flags of a kind come on top of those the archive already
        // has.
        ZuPtr<ZuDelayArchive> edited = zuOpenDelayFile(session, context, nullptr, kind.type, nullptr);
        edited->setArchiveFlags(edited->getArchiveFlags() | kind.flags);
        return edited;
    }

    // So that the file goes once it is in the archive.
    void moveIn(ZuDelayArchive* edited, fs::path const& file)
    {
        ZuPtr<ZuItemOptions> const options = itemOptions();
        options->setSaveActions(ZuSaveAction::removeSource);
        ASSERT_TRUE(edited->addFile(context, wide(file).c_str(), nullptr, nullptr, options, nullptr, 0));
    }

    // At most the first 5000 bytes resist compression and the rest is filled with x: 10 gives 10
    // such bytes, 1'200'000 gives 5000 of them and 1'195'000 times x. The large file is thus large
    // to read but small when packed.
    static std::string content(std::size_t size)
    {
        std::string text = incompressible(std::min<std::size_t>(size, 5000));
        text.resize(size, 'x');
        return text;
    }

    void save(ZuDelayArchive* edited)
    {
        // Each round saves under the same name and must not meet the archive of the round before.
        fs::remove(archive);
        edited->save(context, wide(archive).c_str(), nullptr, nullptr, nullptr, ZU_SORT_NONE);
    }

    ZuPtr<ZuArchiveContext> const context = newContext();
};

} // namespace

TEST_F(ChangingFiles, AreSavedAsTheyAreThenThreaded)
{
    constexpr std::size_t large = 1'200'000;
    constexpr struct {
        // Pairs of the size when the file is added and the size when it is saved. They go up and
        // down, from and to an empty file, and by 1000 bytes either way from the large size, so a
        // size noted at adding can't pass for the real one.
        std::size_t added, saved;
    } sizes[] = {{10, 5000},           {0, 10}, {5000, 10}, {10, 0}, {10, large}, {large, large + 1000}, {large, 10},
                 {large, large - 1000}};

    for (Kind const& kind : kinds) {
        for (auto const& [added, saved] : sizes) {
            fs::path const log = folder / "log";
            writeFile(log, content(added));
            writeFile(folder / "other", "other");
            ZuPtr<ZuDelayArchive> const edited = newEdited(kind);
            moveIn(edited, log);
            moveIn(edited, folder / "other");
            std::string const now = content(saved);
            // Between adding and saving, so the archive has seen the old size but must store the
            // new text.
            writeFile(log, now);
            save(edited);
            EXPECT_EQ(difference(readAll(newContext(), kind.type), {{"log", now}, {"other", "other"}}), "")
                << kind.type << ", " << added << " to " << saved;
            // The change came before the file was read, so what the archive holds is the whole
            // file and its source may go.
            EXPECT_FALSE(fs::exists(log));
        }
    }
}

namespace {

// Does something to a file when its data begin to come.
class Neighbour : public CancellingListener {
public:
    explicit Neighbour(std::function<void()> act) : act_(std::move(act)) {}

    unsigned int progressBegin(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS kind, wchar_t const*,
                               unsigned long long) override
    {
        // Compressing or storing begins when a file's data are taken; reports of other kinds pass
        // without effect. The act runs for either file of the test, so log can grow twice in one
        // save.
        if (kind == ZU_PROGRESS_COMPRESS || kind == ZU_PROGRESS_STORE)
            act_();
        return 0;
    }

private:
    std::function<void()> const act_;
};

} // namespace

// What comes while the file is copied may be missing in the archive.
TEST_F(ChangingFiles, StayWhenSomebodyWritesToThemMeanwhileThreaded)
{
    fs::path const log = folder / "log";
    for (Kind const& kind : kinds) {
        for (std::size_t const size : {10, 1'200'000}) {
            for (bool const grows : {true, false}) {
                std::string const before = content(size);
                writeFile(log, before);
                ZuPtr<ZuDelayArchive> const edited = newEdited(kind);
                moveIn(edited, log);
                writeFile(folder / "other", "other");
                moveIn(edited, folder / "other");
                ZuPtr<Neighbour> const neighbour = makeObject<Neighbour>([&] {
                    if (grows)
                        std::ofstream(log, std::ios::app) << "second line";
                    else
                        fs::resize_file(log, 5);
                });
                context->addProgressListener(neighbour);
                save(edited);
                // The lambda refers to variables of this round, while the context lives as long as
                // the fixture. So the listener has to be taken out again before the round ends.
                context->removeProgressListeners();
                std::string const what = std::to_string(kind.type) + ", " + std::to_string(size) + (grows ? "+" : "-");
                // Just one report: log is the file that changes under the reader, and the
                // untouched other must not be blamed.
                EXPECT_EQ(std::ranges::count(neighbour->failures,
                                             std::pair(ZU_PROGRESS_SOURCE_FAILED, ZuStatus::missingData)),
                          1)
                    << what;
                EXPECT_TRUE(fs::exists(log)) << what;
                // Not const, as the brackets add an empty text for a name that isn't there. A
                // missing log thus passes as a beginning of what was written, which the rules
                // below allow for a cut file but not for one that grew.
                Files found = readAll(newContext(), kind.type);
                EXPECT_EQ(found["other"], "other") << what;
                // Where the archive can't be gone back in, a large file that was cut leaves its place filled up.
                bool const leavesGap = !grows && size > 10 && outerArchiveType(kind.type) != 0;
                // Another thread may begin with the other file, and find this one shorter.
                EXPECT_TRUE(leavesGap || before.starts_with(found["log"]) || found["log"].starts_with(before)) << what;
                EXPECT_TRUE(!grows || found["log"].starts_with(before)) << what;
            }
        }
    }
}

TEST_F(ChangingFiles, AnOverwrittenArchiveIsNotCopiedThreaded)
{
    Files const old = {{"a", incompressible(5000)}, {"b", "text"}};
    for (Kind const& kind : kinds) {
        for (bool const isReplaced : {false, true}) {
            archive = folder / "old";
            ZuPtr<ZuCreateArchiveFile> const writer =
                zuCreateArchiveFile(session, context, wide(archive).c_str(), kind.type, nullptr, nullptr);
            for (auto const& [name, content] : old)
                add(context, writer, wideFromNative(name), content, itemOptions());
            writer->saveFile(context, 0);
            ZuPtr<ZuDelayArchive> const edited =
                zuOpenDelayFile(session, context, wide(archive).c_str(), kind.type, nullptr);
            edited->setArchiveFlags(edited->getArchiveFlags() | kind.flags);
            std::string theirs = readFile(archive);
            theirs += "more";
            // Longer by four bytes and with one bit changed in the middle, so neither the size nor
            // the data are the old ones.
            theirs[theirs.size() / 2] ^= 1;
            // With the name removed, writeFile makes a new file and the open reader keeps the old
            // one whole. Without that it writes into the very file that the reader has open, and
            // saving has to fail.
            if (isReplaced)
                fs::remove(archive);
            writeFile(archive, theirs);

            archive = folder / "new";
            // Something has to stand under the new name, so that a failed save can be seen to
            // leave it alone.
            writeFile(archive, "what stood there");
            unsigned int const expected = isReplaced ? 0 : +ZuStatus::archiveFileChanged;
            EXPECT_EQ(statusOf([&] {
                          edited->saveCopy(context, wide(archive).c_str(), nullptr, kind.type, nullptr, nullptr,
                                           ZU_SORT_NONE);
                      }),
                      expected);
            EXPECT_EQ(statusOf([&] {
                          edited->save(context, wide(archive).c_str(), nullptr, nullptr, nullptr, ZU_SORT_NONE);
                      }),
                      expected);
            // The reader still has the file that has lost its name.
            if (isReplaced)
                EXPECT_EQ(difference(readAll(newContext(), kind.type), old), "") << kind.type;
            else
                EXPECT_EQ(readFile(archive), "what stood there") << kind.type;
        }
    }
}
