/*
 * Lets several threads write and read zip archives at the same time. Eight threads add items to
 * one threaded writer, and only after they are joined does the main thread save it and compare the
 * items with content made anew from their numbers. A failing output shows which status the caller
 * of save gets to see. For reading, four threads share one reader, but each brings a context that
 * it locks before and unlocks after its items.
 */
#include "helpers/stream_helpers.h"
#include "helpers/test_stream.h"
#include "zip/zip_fixture.h"

#include <thread>

// What one thread can't add is missing; nothing else is.
TEST_F(ZipTest, ItemsOfManyThreadsAllArrive)
{
    constexpr unsigned int threadCount = 8, itemsOfEach = 40;

    ZuPtr<ZuArchiveContext> const context = newContext();
    ZuPtr<ZuCreateArchiveFile> const writer = zuCreateArchiveFileEx(
        session, context, wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr, nullptr, ZuArchiveFlag::threaded);
    // Item 7 of thread 3 becomes "folder2/3_7": threads share the five folders, but no two items
    // share a name.
    auto const nameOf = [](unsigned int thread, unsigned int item) {
        return "folder" + std::to_string(item % 5) + "/" + std::to_string(thread) + "_" + std::to_string(item);
    };
    // Some outgrow the memory that waits for them, and some don't get smaller.
    auto const contentOf = [](unsigned int thread, unsigned int item) {
        // Item 7 of thread 3 has 703 bytes, item 10 has 400,003. The large ones all have even
        // numbers, so none of them gets smaller.
        std::size_t const size = item % 10 == 0 ? 400'000 + thread : item * 100 + thread;
        return item % 2 == 0 ? incompressible(size) : compressible(size);
    };
    std::vector<std::thread> threads;
    for (unsigned int thread = 0; thread < threadCount; ++thread) {
        // The number is copied because the loop goes on counting; the rest is referred to and
        // outlives the threads, which are joined below.
        threads.emplace_back([&, thread] {
            for (unsigned int item = 0; item < itemsOfEach; ++item) {
                // The large items 0, 10 and 20 meet AES, traditional and no encryption in turn.
                ZuPtr<ZuItemOptions> const options =
                    itemOptions(ZU_METHOD_DEFLATE, item % 3 == 0   ? ZU_ENCRYPT_AES_256
                                                   : item % 3 == 1 ? ZU_ENCRYPT_TRADITIONAL
                                                                   : ZU_ENCRYPT_NONE);
                std::string const name = nameOf(thread, item);
                add(context, writer, wideFromNative(name), contentOf(thread, item), options);
                // Size and content agree, so the status of the stream is the one reason to fail.
                // The name is not among the expected ones.
                ZuStat stat = fileStat(wideFromNative(name + " broken"), 1000);
                ZuPtr<TestStream> const broken = makeObject<TestStream>(std::string(1000, 'x'));
                broken->failure = ZuStatus::fileError;
                EXPECT_THROW(writer->addItem(context, stat, nullptr, broken, options), ZuException);
            }
        });
    }
    for (std::thread& thread : threads)
        thread.join();
    ASSERT_TRUE(writer->saveFile(context, 0));

    Files expected;
    for (unsigned int thread = 0; thread < threadCount; ++thread) {
        for (unsigned int item = 0; item < itemsOfEach; ++item)
            expected[nameOf(thread, item)] = contentOf(thread, item);
    }
    EXPECT_EQ(difference(readAll(newContext()), expected), "");
    CommandResult const test = runCommand("7z t '" + archive.native() + "' '-p" + password + "'");
    EXPECT_EQ(test.status, 0) << test.output;
}

// Whoever hears of a missing password or certificate looks for that of an item.
TEST_F(ZipTest, ThreadsTellWhenTheirOutputWantsAKey)
{
    constexpr std::pair<unsigned int, unsigned int> statuses[] = {{ZuStatus::passwordNeeded, 1014},
                                                                  {ZuStatus::certificateNeeded, 1015}};
    for (auto const& [status, told] : statuses) {
        ZuPtr<ZuArchiveContext> const context = newContext();
        ZuPtr<TestStream> const output = makeObject<TestStream>();
        ZuPtr<ZuCreateArchive> const writer =
            zuCreateArchiveStreamEx(session, context, output, ZU_ARCHIVE_ZIP, nullptr, ZuArchiveFlag::threaded);
        // Set once the writer exists. An exception from add would fail the test, so the status has
        // to come out of save.
        output->failure = status;
        add(context, writer, L"file", "text", itemOptions());
        EXPECT_EQ(statusOf([&] { writer->save(context); }), told);
    }
}

// Every reader has a context and a stream of its own; dates and owners are looked up in the archive when they are asked
// for.
TEST_F(ZipTest, ManyThreadsReadOneArchive)
{
    constexpr unsigned int threadCount = 4, itemCount = 100;

    std::filesystem::create_directory(folder / "files");
    for (unsigned int i = 0; i < itemCount; ++i)
        writeFile(folder / "files" / std::to_string(i), compressible(i * 1000));
    CommandResult const made =
        runCommand("cd '" + folder.path().native() + "/files' && touch -d '2020-01-02 03:04:05 UTC' * && zip -qP '" +
                   password + "' ../test.zip *");
    ASSERT_EQ(made.status, 0) << made.output;
    ZuPtr<ZuExtractArchiveFile> const reader =
        zuOpenArchiveFile(session, newContext(), wide(archive).c_str(), ZU_ARCHIVE_ZIP, nullptr);
    std::vector<std::thread> threads;
    for (unsigned int thread = 0; thread < threadCount; ++thread) {
        ZuPtr<ZuArchiveContext> const context = newContext();
        // Copies the pointers: the variable context ends with this round, while the thread goes
        // on.
        threads.emplace_back([=] {
            ASSERT_TRUE(reader->lock(context, ZU_LOCK_OWN_STREAM));
            // Thread 1 takes 1, 5, 9 and so on up to 97; together the four take each item once.
            for (unsigned int i = thread; i < itemCount; i += threadCount) {
                ZuArchiveItem* const item = reader->getItem(i, ZuItemFlag::any);
                ZuPtr<TestStream> const target = makeObject<TestStream>();
                reader->extractToStream(context, item, target, ZuExtractFlag::verify);
                EXPECT_EQ(ownContext(context)->takeCheckResult(), 0U);
                // The shell sorts names as text, so item 2 is file 10, not file 2; the name tells
                // the size, the index doesn't.
                EXPECT_TRUE(target->data == compressible(std::stoul(item->getName()) * 1000)) << i;
                // The moment given to touch above. DOS times count in steps of two seconds and
                // couldn't hold the 5.
                EXPECT_EQ(item->getDate(ZU_DATE_MODIFY).getStdTime64(), 1'577'934'245);
            }
            reader->unlock(context, ZU_LOCK_OWN_STREAM);
        });
    }
    for (std::thread& thread : threads)
        thread.join();
}
