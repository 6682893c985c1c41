/*
 * Checks what progress listeners are told while data pass through a ProgressStream, and what a
 * context, a reader and a session keep between calls. The progress tests add Journals to a
 * context, start a run with reset(), write, and compare the lines taken down. The context tests
 * first write an archive to disk and open it again, to see which objects are shared and when the
 * file is let go. One of them shares a reader among threads, each of which locks it with a context
 * of its own.
 */
#include "archive/progress_stream.h"

#include "archive/tree_items.h"
#include "helpers/stream_helpers.h"
#include "helpers/test_stream.h"
#include "zip/zip_fixture.h"

#include <gmock/gmock.h>

#include <thread>

namespace {

using testing::ElementsAre;

// Writes down all that it is told, and cancels when asked to.
class Journal : public ZuCounted<ZuProgressListener> {
public:
    std::vector<std::string> lines;
    unsigned int beginAnswer = 0, answer = 0, endAnswer = 0;

    void* getInterface(unsigned int) override { return nullptr; }
    unsigned int progressBegin(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS, wchar_t const* name,
                               unsigned long long total) override
    {
        lines.push_back("begin " + nativeFromWide(name ? name : L"") + ' ' + std::to_string(total));
        return beginAnswer;
    }
    unsigned int progress(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS, wchar_t const*, unsigned long long done,
                          unsigned long long) override
    {
        lines.push_back(std::to_string(done));
        return answer;
    }
    unsigned int progressEnd(ZuArchiveRootFolder*, ZuArchiveItem*, ZU_PROGRESS, wchar_t const*,
                             unsigned int result) override
    {
        lines.push_back("end " + std::to_string(result));
        return endAnswer;
    }
};

class Progress : public testing::Test {
protected:
    ZuPtr<ZuSession> session = zuCreateSession(nullptr);
    ZuPtr<ArchiveContext> context = ArchiveContext::create(session);
    ZuPtr<Journal> journal = makeObject<Journal>();
};

} // namespace

TEST_F(Progress, IsTold256KilobytesAtATime)
{
    context->addProgressListener(journal);
    ZuPtr<ProgressStream> const stream = ProgressStream::create(context, nullptr);
    ZuPtr<TestStream> const target = makeObject<TestStream>();
    std::string const piece(100'000, 'x');
    stream->reset(target, nullptr, ZU_PROGRESS_COMPRESS, 1'000'000, L"a");
    // A report comes once at least 262144 bytes have gathered since the last one: after three
    // pieces at 300000, then at 600000, as 300000 + 262144 = 562144 lies within the sixth piece,
    // then at 900000. The last 100000 bytes are too few for another.
    for (int i = 0; i < 10; ++i)
        stream->write(piece.data(), piece.size());
    // Starting anew ends the run before it, which puts "end 0" in front of "begin empty 5".
    stream->reset(target, nullptr, ZU_PROGRESS_COMPRESS, 5, L"empty");
    stream->close();
    EXPECT_THAT(journal->lines,
                ElementsAre("begin a 1000000", "300000", "600000", "900000", "end 0", "begin empty 5", "end 0"));
    EXPECT_EQ(target->data.size(), 1'000'000U);

    journal->lines.clear();
    journal->answer = ZuStatus::cancelled;
    stream->reset(target, nullptr, ZU_PROGRESS_COMPRESS, 0, L"b");
    std::string const large(300'000, 'x');
    EXPECT_EQ(statusOf([&] { stream->write(large.data(), large.size()); }), ZuStatus::cancelled);
    stream->close();
    EXPECT_THAT(journal->lines, ElementsAre("begin b 0", "300000", "end 4"));

    journal->lines.clear();
    target->failure = ZuStatus::diskFull;
    stream->reset(target, nullptr, ZU_PROGRESS_COMPRESS, 0, L"c");
    EXPECT_EQ(statusOf([&] { stream->write("x", 1); }), ZuStatus::diskFull);
    // No close() is needed here: the failed write has already ended the run with the status of the
    // target.
    EXPECT_EQ(journal->lines.back(), "end 310");
}

TEST_F(Progress, LastObjectionCounts)
{
    ZuPtr<Journal> const second = makeObject<Journal>();
    context->addProgressListener(journal);
    context->addProgressListener(second);
    auto const told = [&](unsigned int first, unsigned int then) {
        journal->beginAnswer = first;
        second->beginAnswer = then;
        return context->notifyProgressBegin(nullptr, nullptr, ZU_PROGRESS_HASH, nullptr, 0);
    };
    // An answer of zero doesn't wipe out an earlier objection, while a later objection replaces
    // it: 4 and 0 give 4, 7 and 4 give 4.
    EXPECT_EQ(told(4, 0), 4U);
    EXPECT_EQ(told(7, 4), 4U);
    EXPECT_EQ(told(0, 0), 0U);
    journal->endAnswer = 5;
    // This must not show, for the result takes the answers of progressEnd: 5 replaces the 1 passed
    // in.
    journal->beginAnswer = 3;
    EXPECT_EQ(context->notifyProgressResult(nullptr, nullptr, ZU_PROGRESS_HASH, nullptr, 1), 5U);

    // The list is now journal, second, journal. Removing takes out the first match, which leaves
    // second at index 0 and two listeners in all.
    context->addProgressListener(journal);
    context->removeProgressListener(journal);
    EXPECT_EQ(context->getProgressListenerCount(), 2U);
    EXPECT_EQ(context->getProgressListener(0), second);
    EXPECT_THROW(context->getProgressListener(2), ZuException);
}

class Context : public ZipTest {};

TEST_F(Context, OpensAnArchiveOnceAndKeepsObjectsByName)
{
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
    add(context, writer, L"a", "x", itemOptions());
    writer->saveFile(context, 0);
    ArchiveContext* const own = ownContext(context);
    ZuPtr<ZuExtractArchiveFile> const opened = own->openArchiveFile(wide(archive).c_str(), ZU_ARCHIVE_DETECT);
    // The path alone decides here: another archive type still gives the object opened before.
    EXPECT_EQ(own->openArchiveFile(wide(archive).c_str(), ZU_ARCHIVE_TAR), opened);
    EXPECT_TRUE(opened->findItem(L"a", ZuItemFlag::file));

    ZuPtr<ZuObject> const first = makeObject<Journal>(), second = makeObject<Journal>();
    // setObject returns what the name held before, so null here and, as storing null leaves
    // nothing, null again on the next line.
    EXPECT_FALSE(context->setObject(L"name", nullptr));
    EXPECT_FALSE(context->setObject(L"name", first));
    EXPECT_FALSE(context->getObject(L"Name"));
    EXPECT_EQ(context->setObject(L"name", second), first);
    // Objects of an archive have names of their own. The context's "name" is neither returned here
    // nor touched by the null that removes this one.
    EXPECT_EQ(context->setArchiveObject(opened, L"name", first), nullptr);
    EXPECT_EQ(context->getArchiveObject(opened, L"name"), first);
    EXPECT_EQ(context->setArchiveObject(opened, L"name", nullptr), first);
    EXPECT_EQ(context->getObject(L"name"), second);
}

TEST_F(Context, LetsArchivesGoWithTheLastObjectOfTheirs)
{
    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(context);
    add(context, writer, L"a", "x", itemOptions());
    writer->saveFile(context, 0);
    // The iterator's own descriptor is counted as well, but in both counts, so it cancels out.
    auto const openFiles = [] { return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {}); };
    auto const before = openFiles();
    ZuPtr<ZuExtractArchiveFile> opened =
        zuOpenArchiveFile(context->getSession(), context, wide(archive).c_str(), ZU_ARCHIVE_DETECT, nullptr);
    context->setArchiveObject(opened, L"first", context->getSession());
    context->setArchiveObject(opened, L"second", context->getSession());
    context->setArchiveObject(opened, L"first", nullptr);
    context->setArchiveObject(opened, L"second", nullptr);
    // The context lives on, so a reference it still held would keep the file open and the count
    // one higher.
    opened = nullptr;
    EXPECT_EQ(openFiles(), before);
}

TEST_F(Context, ReadersTakeAStreamEach)
{
    Files const files = {{"a", compressible(500'000)}, {"b", incompressible(500'000)}};
    ZuPtr<ZuArchiveContext> const writing = newContext();
    ZuPtr<ZuCreateArchiveFile> const writer = newArchive(writing);
    for (auto const& [name, content] : files)
        add(writing, writer, wideFromNative(name), content, itemOptions());
    writer->saveFile(writing, 0);
    ZuPtr<ZuExtractArchiveFile> const reader =
        zuOpenArchiveFile(session, writing, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr);
    // Whoever replaces the archive meanwhile doesn't get in the way.
    std::filesystem::rename(archive, folder / "old");
    // The path now leads to other data, so a lock that opened the file by name would read the
    // wrong bytes.
    writeFile(archive, "something else");
    std::vector<std::thread> threads;
    std::atomic<int> right = 0;
    for (int i = 0; i < 4; ++i) {
        // The index is copied because the loop changes it while threads run. The rest may be
        // captured by reference, as the threads are joined before it goes out of scope.
        threads.emplace_back([&, i] {
            ZuPtr<ZuArchiveContext> const context = zuCreateArchiveContext(session);
            if (!reader->lock(context, ZU_LOCK_OWN_STREAM))
                return;
            std::string const name = i % 2 ? "a" : "b";
            for (int round = 0; round < 10; ++round) {
                ZuPtr<TestStream> const target = makeObject<TestStream>();
                reader->extractToStream(context, reader->findItem(wideFromNative(name).c_str(), ZuItemFlag::file),
                                        target, ZuExtractFlag::verify | 0x2);
                right += target->data == files.at(name);
            }
            reader->unlock(context, ZU_LOCK_OWN_STREAM);
        });
    }
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(right, 40);
    EXPECT_EQ(reader->queryLockCount(ZU_LOCK_OWN_STREAM), 0U);
    EXPECT_FALSE(reader->unlock(writing, ZU_LOCK_OWN_STREAM));
}

TEST(Session, KeepsItsLastingFlagsAndListsItsMethods)
{
    ZuPtr<ZuSession> session = zuCreateSession(L"de_DE");
    EXPECT_STREQ(session->getLocale(), L"de_DE");
    EXPECT_EQ(session->getFlags(), 0x2001U);
    // The flag 0x80 itself doesn't come back, but 0x200 is now set: 0x2001 becomes 0x2201.
    session->setFlags(0x80, 0);
    EXPECT_EQ(session->getFlags(), 0x2201U);
    // The second argument takes flags away: 0x2000 and 0x1 go, yet 0x200 is still reported, and
    // 0x8000 is not.
    session->setFlags(0x8000, 0x2201);
    EXPECT_EQ(session->getFlags(), 0x0200U);
    EXPECT_THROW(session->getPath(3), ZuException);
    session->setPath(L"/a//b/../c/", 0);
    EXPECT_STREQ(session->getPath(0), L"a/c");
    std::vector<int> methods;
    for (auto const all = session->getCompressMethodIterator(4); ZuCompressMethod const* const method = all->next();)
        methods.push_back(method->getMethodID());
    EXPECT_THAT(methods, ElementsAre(8, 9, 10, 12));
}
