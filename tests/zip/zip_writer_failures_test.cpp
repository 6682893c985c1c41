/*
 * Breaks off the writing of archives by cancelling, by a limit on file size and by a stream that
 * fails once. Each time the archive must either be complete or not be there. The parameterized
 * tests first make a source archive, then write the same items again and again in each of four
 * ways, stopping at another place every time, and read back whatever was finished. Two further
 * tests check that a copy doesn't hide a failed write and that a saved archive takes nothing more.
 */
#include "helpers/cancelling_listener.h"
#include "helpers/test_stream.h"
#include "zip/zip_fixture.h"

#include <csignal>
#include <sys/resource.h>

namespace {

// A disk that can't take one write, and can again.
class FailingOnce : public TestStream {
public:
    // Later writes succeed, so whoever overlooks the one exception ends up with an archive that
    // lacks a piece but seems finished.
    unsigned int write(void const* buffer, unsigned int size) override
    {
        if (std::exchange(fails_, false))
            throw ZuException(ZuStatus::writingFailed);
        return TestStream::write(buffer, size);
    }

private:
    bool fails_ = true;
};

// One way to write: the first flags replace those of the options, the second go to the function
// that creates the archive.
struct Way {
    char const* what;
    unsigned int optionFlags, archiveFlags;
    bool encryptsDirectory;
};

// Lets the test framework print the name instead of the bytes of the struct.
std::ostream& operator<<(std::ostream& out, Way const& way)
{
    return out << way.what;
}

class InterruptedWriter : public ZipTest, public testing::WithParamInterface<Way> {
protected:
    Files const files_ = {{"text", compressible(50'000)}, {"empty", ""}, {"folder/noise", incompressible(1'200'000)}};

    std::string const copied_ = incompressible(1'100'000);

    // New entries, and one that comes from another archive.
    void write(ZuArchiveContext* context)
    {
        Way const& way = GetParam();
        ZuPtr<ZuArchiveOptions> const options = zuCreateArchiveOptions(ZU_ARCHIVE_ZIP);
        options->setFlags(way.optionFlags);
        if (way.encryptsDirectory)
            interfaceOf<ZuArchiveOptionsCD>(static_cast<ZuArchiveOptions*>(options))
                ->setEncryptMethod(ZU_ENCRYPT_AES_256, 256, 1);
        // Opened with a context of its own, so a listener on the other one isn't asked about it.
        ZuPtr<ZuExtractArchiveFile> const source =
            zuOpenArchiveFile(session, newContext(), wide(folder / "source.zip").c_str(), ZU_ARCHIVE_ZIP, nullptr);
        ZuPtr<ZuCreateArchiveFile> const writer = zuCreateArchiveFileEx(
            session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr, options, way.archiveFlags);
        for (auto const& [name, content] : files_)
            add(context, writer, wideFromNative(name), content, itemOptions());
        writer->addExistingItem(context, source, source->getItem(0, ZuItemFlag::any), nullptr, nullptr, nullptr);
        // An exception from here or above passes through and releases the writer, which has to
        // take its file with it.
        writer->saveFile(context, 0);
    }

    void makeSource()
    {
        // Points archive at the source while it is written and back afterwards. This has to run
        // before write, which opens source.zip.
        std::filesystem::path const target = std::exchange(archive, folder / "source.zip");
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
        add(context, writer, L"copied", copied_, itemOptions());
        writer->saveFile(context, 0);
        archive = target;
    }

    // True when the archive was finished all the same.
    bool leavesAllOrNothing(ZuArchiveContext* context)
    {
        // What exists after a failure can then only come from this round.
        std::filesystem::remove(archive);
        try {
            write(context);
        } catch (ZuException const&) {
            EXPECT_FALSE(std::filesystem::exists(archive));
            return false;
        }
        Files expected = files_;
        expected["copied"] = copied_;
        EXPECT_EQ(difference(readAll(newContext()), expected), "");
        return true;
    }
};

} // namespace

TEST_P(InterruptedWriter, LeavesAllOrNothingWhereverItIsCancelled)
{
    makeSource();
    // Has no upper bound: the place moves on until a round ends without the canceller having
    // asked. A failure stops it as well, or it would be repeated for every place that follows.
    for (unsigned int at = 0;; ++at) {
        SCOPED_TRACE(at);
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<CancellingListener> const canceller = makeObject<CancellingListener>(at);
        context->addProgressListener(canceller);
        // The result doesn't matter here, since an archive may be finished in spite of a late
        // request.
        leavesAllOrNothing(context);
        if (!canceller->hasAsked() || HasFailure())
            break;
    }
}

TEST_P(InterruptedWriter, LeavesNothingOnAFullDisk)
{
    makeSource();
    // One round without a limit gives the full size that the others fall short of.
    ASSERT_TRUE(leavesAllOrNothing(newContext()));
    std::size_t const size = std::filesystem::file_size(archive);
    std::filesystem::remove(archive);
    // Otherwise the signal would end the process before the write could fail.
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    // Within the data, then all along the directory and the records behind it.
    std::vector<std::size_t> rooms;
    // With a size of 2,320,000 this gives 0, 300,000 and so on up to 2,100,000.
    for (std::size_t room = 0; room + 1000 < size; room += 300'000)
        rooms.push_back(room);
    // Eleven places, from 1000 to 30 bytes before the end. All lie below the full size, so no
    // round may finish.
    for (std::size_t room = size - 1000; room < size; room += 97)
        rooms.push_back(room);
    for (std::size_t const room : rooms) {
        SCOPED_TRACE(room);
        rlimit const limit{room, before.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
        bool const finished = leavesAllOrNothing(newContext());
        // Lifted before the check, whose output may go to a file, too.
        setrlimit(RLIMIT_FSIZE, &before);
        EXPECT_FALSE(finished);
    }
}

INSTANTIATE_TEST_SUITE_P(Ways, InterruptedWriter,
                         testing::Values(Way{"Usually", 0, 0, false}, Way{"Streamed", 0x80, 0, false},
                                         Way{"EncryptedDirectory", 0, 0, true},
                                         Way{"Threads", 0, ZuArchiveFlag::threaded, false}),
                         [](auto const& info) { return info.param.what; });

TEST_F(ZipTest, CopyOfAnArchiveHasAllItemsOrFails)
{
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
    add(context, writer, L"old", "content", itemOptions());
    ASSERT_TRUE(writer->saveFile(context, 0));
    ZuPtr<ZuDelayArchive> const edited =
        zuOpenDelayFile(session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr);
    // The source is in order and the stream works again after one write, so the exception is the
    // only sign that bytes are lacking.
    EXPECT_THROW(
        edited->saveCopyStream(context, makeObject<FailingOnce>(), ZU_ARCHIVE_ZIP, nullptr, nullptr, ZU_SORT_NONE),
        ZuException);
}

TEST_F(ZipTest, FinishedArchiveSurvivesLateCalls)
{
    // The first pair settles the type of the list; the braces behind it are converted to that
    // type.
    for (auto const& [type, flags] : {std::pair(ZU_ARCHIVE_ZIP, 0U),
                                      {ZU_ARCHIVE_ZIP, +ZuArchiveFlag::threaded},
                                      {ZU_ARCHIVE_TAR, 0U},
                                      {ZU_ARCHIVE_TAR_GZIP, 0U}}) {
        SCOPED_TRACE(testing::Message() << type << ' ' << flags);
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<ZuCreateArchiveFile> const writer =
            zuCreateArchiveFileEx(session, context, wide(archive).c_str(), type, nullptr, nullptr, flags);
        // Without options the same call serves zip and tar.
        add(context, writer, L"a", "content", nullptr);
        ASSERT_TRUE(writer->saveFile(context, 0));
        EXPECT_THROW(add(context, writer, L"late", "content", nullptr), ZuException);
        // Saving twice is refused like the late item, and neither attempt may change the file that
        // is read below.
        EXPECT_THROW(writer->saveFile(context, 0), ZuException);
        EXPECT_EQ(difference(readAll(newContext(), type), {{"a", "content"}}), "");
    }
}
