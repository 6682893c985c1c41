/*
 * Checks bzip2 through two ways in: the compressing and decompressing stream, and the functions
 * zuBzip2 and zuBunzip2, which read, write and allocate through callbacks. The helper bzip2()
 * packs text with the stream, and its results serve as input for the reading test and as the
 * measure for the callback version. The stream reads joined streams as one, while zuBunzip2 stops
 * after the first.
 */
#include "codecs/codec_callbacks.h"
#include "codecs/compressed.h"
#include "helpers/stream_helpers.h"

#include <gtest/gtest.h>

namespace {

std::string bzip2(std::string const& text, unsigned short level = 0)
{
    ZuPtr<TestStream> const file = new TestStream;
    ZuPtr<ZuCompressStream> const stream =
        zuCreateCompressStreamEx(anySession, file, true, ZU_METHOD_BZIP2, level, 0, 0);
    if (!text.empty())
        stream->write(text.data(), text.size());
    // The end of the compressed data is written on closing, so the result must be taken after it.
    // Empty text still gives a header this way.
    stream->close();
    return file->data;
}

std::string blockSizeOf(unsigned short level)
{
    return bzip2("", level).substr(0, 4);
}

TEST(BZip2, TakesItsLevelAsBlockSize)
{
    EXPECT_EQ(blockSizeOf(1), "BZh1");
    // 0 and numbers above 9 give the largest block size, 9.
    for (unsigned short const level : {0, 9, 10, 0xFFFF})
        EXPECT_EQ(blockSizeOf(level), "BZh9") << level;
}

TEST(BZip2, ReadsStreamsBehindEachOtherAsOne)
{
    std::string const first = bzip2("one, "), second = bzip2("two"), third = bzip2("three");
    struct {
        char const* what;
        std::string data, expected, rest;
        unsigned int status = 0;
    } const cases[] = {
        {"two streams", first + second, "one, two", ""},
        {"then nothing", first + bzip2("") + second, "one, two", ""},
        {"padding behind them", first + second + std::string(600, 0), "one, two", std::string(600, 0)},
        {"nearly the mark of another", first + "BZ0", "one, ", "BZ0"},
        {"cut in the mark of another", first + "BZ", "", "", ZuStatus::truncatedData},
        {"the third cut short", first + second + third.substr(0, 20), "", "", ZuStatus::truncatedData},
        {"the second damaged", first + "BZh9 is no block", "", "", ZuStatus::damagedData},
    };
    for (auto const& [what, data, expected, rest, status] : cases) {
        // With one byte at a time, the mark "BZh" of the next stream is spread over several reads.
        for (unsigned int const atOnce : {~0U, 1U}) {
            SCOPED_TRACE(testing::Message() << what << ", " << atOnce << " at once");
            ZuPtr<TestStream> const file = new TestStream(data);
            file->atOnce = atOnce;
            ZuPtr<ZuCompressStream> const stream =
                zuCreateCompressStreamEx(anySession, file, false, ZU_METHOD_BZIP2, 0, 0, 1);
            std::string text;
            // On an exception text is never assigned, so the failing cases expect an empty text
            // although their first stream is whole.
            EXPECT_EQ(statusOf([&] { text = readText(stream, 100); }), status);
            EXPECT_EQ(text, expected);
            if (status == 0) {
                // What was read ahead has to be given back: after "BZ0" turns out to be no mark,
                // these three bytes are still to be read from the file.
                EXPECT_EQ(readText(file, 1'000), rest);
            }
        }
    }
}

void* allocate(std::uint32_t size, void* blocks)
{
    // Counts the blocks in use, so that 0 after a call means that what was allocated has been
    // released.
    ++*static_cast<int*>(blocks);
    return std::malloc(size);
}

void release(void* block, void* blocks)
{
    --*static_cast<int*>(blocks);
    std::free(block);
}

TEST(BZip2, WorksThroughCallbacks)
{
    std::vector<char> workArea(zuGetBufferSize(ZU_METHOD_BZIP2));
    int blocks = 0;
    std::string const text = numberedText(300'000);
    Source packing{text, std::string::npos};
    EXPECT_EQ(zuBzip2(readPiece, append, workArea.data(), &packing, 1, allocate, release, &blocks), 0);
    EXPECT_EQ(blocks, 0);
    EXPECT_TRUE(packing.output == bzip2(text, 1));

    struct {
        char const* what;
        std::string input;
        std::int32_t expected;
    } const cases[] = {
        {"whole, and followed by another stream", packing.output + packing.output, 0},
        {"cut short", packing.output.substr(0, packing.output.size() - 1), 3},
        {"damaged", "BZh1 is no block", 3},
        {"nothing", "", 3},
    };
    for (auto const& [what, input, expected] : cases) {
        Source unpacking{input, std::string::npos};
        EXPECT_EQ(zuBunzip2(readPiece, append, workArea.data(), &unpacking, allocate, release, &blocks), expected)
            << what;
        // Holds for the failing inputs too: memory must not stay behind when unpacking breaks off.
        EXPECT_EQ(blocks, 0) << what;
        if (expected == 0) {
            EXPECT_TRUE(unpacking.output == text) << what;
        }
    }
}

} // namespace
