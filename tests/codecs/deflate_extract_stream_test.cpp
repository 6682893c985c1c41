/*
 * Puts a compressed text into a TestStream, between a head of five bytes and a trailer, and
 * extracts it again by read, seek and copyTo. compressedText leaves the position on the first
 * compressed byte and extractor opens its stream there, so the tests can check both the text and
 * where the inner stream stands afterwards. Faults are told apart by status, and a read and a
 * copyTo may answer the same fault differently.
 */
#include "helpers/stream_helpers.h"
#include "helpers/test_stream.h"

#include <Brimcore/codecs/compress_stream.h>

#include <gtest/gtest.h>

namespace {

char anything;
auto* const session = reinterpret_cast<ZuSession*>(&anything);

// The largest square, 29,999 * 29,999 = 899,940,001, still fits an int. The numbers start over
// after 9,973 of them, so the text holds repetitions.
std::string const text = [] {
    std::string text;
    for (int i = 0; i < 30'000; ++i)
        text += std::to_string(i * i % 9'973) + " ";
    return text;
}();

std::string const trailer = "what follows the compressed data";

// The text compressed, with something before and behind.
ZuPtr<TestStream> compressedText(ZU_COMPRESS_METHOD method = ZU_METHOD_DEFLATE)
{
    ZuPtr<TestStream> const file = new TestStream("head ");
    file->position = 5;
    ZuPtr<ZuCompressStream> const writer = zuCreateCompressStreamEx(session, file, true, method, 5, 0, 0);
    writer->write(text.data(), text.size());
    // The writer must be closed before the trailer is appended, or the end of the compressed data
    // would land behind it.
    writer->close();
    file->data += trailer;
    file->position = 5;
    return file;
}

ZuPtr<ZuCompressStream> extractor(ZuStream* file, ZU_COMPRESS_METHOD method = ZU_METHOD_DEFLATE,
                                  unsigned short options = 0)
{
    return zuCreateCompressStreamEx(session, file, false, method, 0, options, 0);
}

TEST(DeflateExtractStream, LeavesItsInnerStreamBehindTheData)
{
    for (auto const method : {ZU_METHOD_DEFLATE, ZU_METHOD_DEFLATE64}) {
        ZuPtr<TestStream> const file = compressedText(method);
        ZuPtr<ZuCompressStream> const stream = extractor(file, method);
        EXPECT_EQ(stream->getCompressMethodID(), method);
        EXPECT_TRUE(readText(stream, text.size() + 1) == text);
        EXPECT_EQ(stream->getNormalBytes(), text.size());
        EXPECT_EQ(readText(file, 100), trailer);

        // The inner stream stands behind the trailer by now, so going back to 0 has to move it as
        // well.
        EXPECT_EQ(stream->seek(0, ZU_SEEK_BEGIN), 0u);
        EXPECT_TRUE(readText(stream, text.size() + 1) == text) << "a second time";
        EXPECT_EQ(readText(file, 100), trailer);
    }

    ZuPtr<TestStream> const pipe = compressedText();
    // Without canSeek the bytes read too far cannot be given back, and the trailer is lost with
    // them.
    pipe->state &= ~ZuStreamState::canSeek;
    EXPECT_TRUE(readText(extractor(pipe), text.size() + 1) == text);
    EXPECT_EQ(readText(pipe, 100), "") << "read ahead, and no way back";
}

TEST(DeflateExtractStream, CopiesEverythingOrTheAskedSize)
{
    ZuPtr<TestStream> const target = new TestStream;
    unsigned long long bytesRead = 0, bytesWritten = 0;
    ZuPtr<ZuCompressStream> const whole = extractor(compressedText());
    // The size 10 has no effect without the option 0x2, which the last copy below sets.
    whole->copyTo(target, 10, &bytesRead, &bytesWritten);
    EXPECT_TRUE(target->data == text);
    EXPECT_EQ(bytesWritten, text.size());
    EXPECT_EQ(bytesRead, whole->getCompressBytes());

    extractor(compressedText())->copyTo(nullptr, zuCopyAll, nullptr, &bytesWritten);
    EXPECT_EQ(bytesWritten, text.size()) << "without a target";

    target->data.clear();
    target->position = 0;
    extractor(compressedText(), ZU_METHOD_DEFLATE, 0x2)->copyTo(target, 10, nullptr, nullptr);
    EXPECT_EQ(target->data, text.substr(0, 10));
}

TEST(DeflateExtractStream, SaysWhatWentWrong)
{
    auto const reading = [](ZuStream* file) { return statusOf([&] { readText(extractor(file), text.size()); }); };
    auto const copying = [](ZuStream* file, ZuStream* target = nullptr) {
        return statusOf([&] { extractor(file)->copyTo(target, zuCopyAll, nullptr, nullptr); });
    };
    ZuPtr<TestStream> const file = compressedText();
    file->failure = ZuStatus::accessDenied;
    EXPECT_EQ(reading(file), ZuStatus::accessDenied) << "not what the decoder makes of the missing data";
    EXPECT_EQ(copying(file), ZuStatus::accessDenied);

    // Skips the head and keeps 1,000 compressed bytes, so the data break off before their end.
    ZuPtr<TestStream> const cut = new TestStream(compressedText()->data.substr(5, 1'000));
    EXPECT_EQ(reading(cut), ZuStatus::codecFailed);
    cut->position = 0;
    EXPECT_EQ(copying(cut), ZuStatus::truncatedData);
    // The lowest three bits of 0xFF announce a last block of type 3, which deflate does not have.
    ZuPtr<TestStream> const damaged = new TestStream("\xFF");
    EXPECT_EQ(copying(damaged), ZuStatus::damagedData);

    ZuPtr<TestStream> const fullDisk = new TestStream;
    // One byte too few, so that the copy fails at the very end of the text.
    fullDisk->room = text.size() - 1;
    EXPECT_EQ(copying(compressedText(), fullDisk), ZuStatus::shortWrite);

    ZuPtr<ZuCompressStream> const closed = extractor(compressedText());
    EXPECT_EQ(statusOf([&] { closed->read(nullptr, 1); }), ZuStatus::invalidArgument);
    EXPECT_EQ(statusOf([&] { closed->write("x", 1); }), ZuStatus::cannotWrite);
    closed->close();
    char byte;
    EXPECT_EQ(statusOf([&] { closed->read(&byte, 1); }), ZuStatus::notOpen);
}

} // namespace
