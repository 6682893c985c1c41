/*
 * Checks the stream that deflates: its levels, when its data are finished, how it starts again,
 * and that lost output is always reported. Most tests write to a file in memory and inflate the
 * result to compare it. Some limit the room in that file or make it fail, and the last one puts
 * buffered streams above and below the codec.
 */
#include "codecs/inflated.h"
#include "helpers/stream_helpers.h"
#include "helpers/test_stream.h"

#include <Brimcore/codecs/codec_library.h>
#include <Brimcore/codecs/compress_stream.h>

#include <gtest/gtest.h>

#include <random>

namespace {

char anything;
auto* const session = reinterpret_cast<ZuSession*>(&anything);

ZuPtr<ZuCompressStream> createDeflate(ZuStream* inner, unsigned short level = 5)
{
    return zuCreateCompressStreamEx(session, inner, true, ZU_METHOD_DEFLATE, level, 0, 0);
}

// More than the codec's output buffer holds, so that it also writes before the end.
std::string const noise = [] {
    std::mt19937 random(3);
    std::string bytes(400'000, 0);
    for (char& byte : bytes)
        byte = static_cast<char>(random());
    return bytes;
}();

TEST(DeflateStream, ClampsItsLevel)
{
    std::string text;
    // The largest square, 19999 * 19999, still fits into an int of 32 bits.
    for (int i = 0; i < 20'000; ++i)
        text += std::to_string(i * i % 9'973) + " ";
    auto const compress = [&](unsigned short level) {
        ZuPtr<TestStream> const file = new TestStream;
        ZuPtr<ZuCompressStream> const stream = createDeflate(file, level);
        stream->write(text.data(), text.size());
        stream->close();
        EXPECT_EQ(stream->getNormalBytes(), text.size());
        EXPECT_EQ(stream->getCompressBytes(), file->data.size());
        EXPECT_EQ(inflated(file->data), text);
        return file->data;
    };
    // Equal bytes show that level 0 is taken as 5 and level 12 as 9.
    EXPECT_TRUE(compress(0) == compress(5));
    EXPECT_TRUE(compress(12) == compress(9));
    EXPECT_LT(compress(9).size(), compress(1).size());
}

TEST(DeflateStream, FinishesItsDataOnce)
{
    ZuPtr<TestStream> const file = new TestStream;
    ZuPtr<ZuCompressStream> stream = createDeflate(file);
    stream->close();
    // Even no data need an end. It is one last block with fixed codes: 3 bits of header and 7 zero
    // bits, which fill two bytes.
    EXPECT_EQ(file->data, std::string("\3\0", 2));
    EXPECT_EQ(statusOf([&] { stream->write("x", 1); }), ZuStatus::notOpen);

    file->data.clear();
    file->position = 0;
    stream->reset(file, 0, 0);
    stream->write("some data", 9);
    // Here a flush finishes the data. So a later write is refused, and close must not add a second
    // end.
    stream->flush();
    EXPECT_EQ(statusOf([&] { stream->write("more", 4); }), ZuStatus::wrongState);
    stream->close();
    EXPECT_EQ(inflated(file->data), "some data");

    file->data.clear();
    file->position = 0;
    stream = createDeflate(file);
    stream->write("dropped without close", 21);
    // Dropping the stream finishes the data as close would.
    stream = nullptr;
    EXPECT_EQ(inflated(file->data), "dropped without close");
}

TEST(DeflateStream, StartsAnewWhenItGoesBack)
{
    ZuPtr<TestStream> const file = new TestStream("head");
    file->position = 4;
    ZuPtr<ZuCompressStream> const stream = createDeflate(file);
    stream->write(noise.data(), noise.size());
    EXPECT_GT(stream->tell(), 0u);
    EXPECT_EQ(stream->seek(0, ZU_SEEK_BEGIN), 0u);
    // Going back leaves the old output in the file. It is far longer than the new one and would
    // remain behind it.
    file->data.resize(4);
    stream->write("second try", 10);
    stream->close();
    EXPECT_EQ(stream->getNormalBytes(), 10u);
    EXPECT_EQ(inflated(file->data.substr(4)), "second try");
}

// Noise doesn't shrink, and deflate adds its block headers to it. So room for noise.size() bytes
// is just too little at the end.
TEST(DeflateStream, NeverEndsInSuccessWithAGap)
{
    struct {
        char const* what;
        std::size_t room;
        unsigned int failure, expected;
    } const cases[] = {
        {"full while writing", 70'000, 0, ZuStatus::shortWrite},
        {"full at the very end", noise.size(), 0, ZuStatus::shortWrite},
        {"failing disk", std::string::npos, ZuStatus::writingFailed, ZuStatus::writingFailed},
    };
    for (auto const& [what, room, failure, expected] : cases) {
        ZuPtr<TestStream> const file = new TestStream;
        file->room = room;
        file->failure = failure;
        ZuPtr<ZuCompressStream> const stream = createDeflate(file);
        unsigned int const writing = statusOf([&] { stream->write(noise.data(), noise.size()); });
        // The stream may notice the failure during this write or only later, so both are allowed
        // here, but not another status.
        EXPECT_TRUE(writing == 0 || writing == expected) << what;
        // Whoever missed that learns it from close, even if there is room again.
        if (writing != 0) {
            file->room = std::string::npos;
            file->failure = 0;
            EXPECT_EQ(statusOf([&] { stream->write("x", 1); }), expected) << what;
        }
        EXPECT_EQ(statusOf([&] { stream->close(); }), expected) << what;
        EXPECT_FALSE(stream->isOpen()) << what;
    }
}

// The closing order matters: upper hands its last bytes to deflate, deflate writes its end to
// lower, and lower passes it on to the file.
TEST(DeflateStream, FillsItsTargetToTheLastByteThroughOtherStreams)
{
    std::string text(100'000, 'a');
    auto const archive = [&](std::string& file) {
        ZuPtr<ZuStream> const lower = zuCreateBufferedStream(streamOver(file), 4'096);
        ZuPtr<ZuCompressStream> const deflate = createDeflate(lower);
        ZuPtr<ZuStream> const upper = zuCreateBufferedStream(deflate, 1'000);
        return statusOf([&] {
            zuStreamCopyTo(streamOver(text), upper, zuCopyAll);
            upper->close();
            deflate->close();
            lower->close();
        });
    };
    std::string file(1'000, 0);
    ASSERT_EQ(archive(file), 0u);
    // The string keeps its 1'000 bytes, so the unused zeros are cut off. This relies on deflate
    // data whose last byte isn't 0.
    file.resize(file.find_last_not_of('\0') + 1);
    EXPECT_EQ(inflated(file), text);

    // With one byte less, the failure arises in the lowest stream and has to reach the caller
    // through the others.
    std::string tooSmall(file.size() - 1, 0);
    EXPECT_EQ(archive(tooSmall), ZuStatus::shortWrite);
}

} // namespace
