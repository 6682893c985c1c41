// What holds for the streams of all codecs.

#include "codecs/bit_fields.h"
#include "codecs/classic_imploder.h"
#include "codecs/compressed.h"
#include "codecs/decoder_buffer.h"
#include "codecs/kvd_streams/kvd_extract_stream.h"
#include "codecs/shrink_encoder.h"
#include "foundation/streams/buffer_window_stream.h"
#include "helpers/stream_helpers.h"

#include <gtest/gtest.h>

namespace {

constexpr unsigned short onRecords = 0x2;

// One way to use a codec, with the statuses that its extractor gives for bad input. A cutStatus of
// 0 means that the loss of the last byte goes unreported.
struct Codec {
    char const* name;
    ZU_COMPRESS_METHOD method;
    unsigned short options;
    // The statuses for data that end too early, and for data that are no such data.
    unsigned int cutStatus, damagedStatus;

    // For implode the level is the size of the dictionary. The other methods get 0 and choose for
    // themselves.
    unsigned short level() const { return method == ZU_METHOD_KVD_IMPLODE ? 4096 : 0; }

    ZuPtr<ZuCompressStream> compressor(ZuStream* target) const
    {
        return zuCreateCompressStreamEx(anySession, target, true, method, level(), options, 0);
    }

    ZuPtr<ZuCompressStream> extractor(ZuStream* source) const
    {
        // With this option the extractor is made directly, and the factory makes the others. So
        // the two entries for implode test both ways to the same method.
        if (options == onRecords)
            return KVDExtractStream::create(source, method, 0);
        return zuCreateCompressStreamEx(anySession, source, false, method, 0, options, 0);
    }
};

constexpr Codec codecs[] = {
    {"deflate", ZU_METHOD_DEFLATE, onRecords, ZuStatus::codecFailed, ZuStatus::codecFailed},
    {"deflate64", ZU_METHOD_DEFLATE64, onRecords, ZuStatus::codecFailed, ZuStatus::codecFailed},
    {"implode", ZU_METHOD_KVD_IMPLODE, 0, 0, ZuStatus::codecFailed},
    {"implode on records", ZU_METHOD_KVD_IMPLODE, onRecords, 0, ZuStatus::codecFailed},
    {"bzip2", ZU_METHOD_BZIP2, 0, ZuStatus::truncatedData, ZuStatus::codecFailed},
};

// This one doesn't say how much of its input belongs to the data.
constexpr Codec extractors[] = {
    codecs[0], codecs[1], codecs[2],
    codecs[3], codecs[4], {"deflate in one run", ZU_METHOD_DEFLATE, 0, ZuStatus::codecFailed, ZuStatus::codecFailed}};

// Those that can't be read in pieces are no less careful with what they write.
constexpr Codec compressors[] = {codecs[0], codecs[1], codecs[2],
                                 codecs[3], codecs[4], {"LZMA", ZU_METHOD_LZMA, 0, 0, 0}};

std::string const text = numberedText(200'000);
std::string const trailer = "what follows the compressed data";

// Gives the compressed data and checks on the way that the stream's counters agree with what went
// in and came out. They are read after close, when the last output has been written.
std::string compress(Codec const& codec, std::string const& data = text)
{
    ZuPtr<TestStream> const file = new TestStream;
    ZuPtr<ZuCompressStream> const stream = codec.compressor(file);
    writeText(stream, data);
    stream->close();
    EXPECT_EQ(stream->getNormalBytes(), data.size());
    EXPECT_EQ(stream->getCompressBytes(), file->data.size());
    return file->data;
}

// An extractor may read more input than its data need, but has to give the rest back. Then the
// next reader of the same file starts right behind the data, however small the pieces were in
// which the file delivered them.
TEST(CodecStreams, StandBehindTheDataWhoeverDeliversThem)
{
    for (Codec const& codec : codecs) {
        SCOPED_TRACE(codec.name);
        std::string const data = compress(codec);
        for (unsigned int const atOnce : {~0U, 5'000U, 1U}) {
            ZuPtr<TestStream> const file = new TestStream("head " + data + trailer);
            file->position = 5;
            file->atOnce = atOnce;
            ZuPtr<ZuCompressStream> const stream = codec.extractor(file);
            EXPECT_EQ(stream->getCompressMethodID(), codec.method);
            for (char const* const when : {"at first", "after going back"}) {
                // Asking for one byte more than there is also shows that nothing follows the text.
                EXPECT_TRUE(readText(stream, text.size() + 1) == text) << when;
                EXPECT_EQ(stream->getNormalBytes(), text.size()) << when;
                // Neither the 5 bytes of the head nor the trailer count.
                EXPECT_EQ(stream->getCompressBytes(), data.size()) << when;
                EXPECT_EQ(readText(file, 100), trailer) << when;
                char byte;
                EXPECT_EQ(stream->read(&byte, 1), 0u) << when;
                // By now the file has been read to its end. Going back must therefore move it to
                // place 5, where the data start, and not to its beginning.
                EXPECT_EQ(stream->seek(0, ZU_SEEK_BEGIN), 0u);
            }
        }

        // A pipe can't go back, so the window in between has to keep the bytes that the extractor
        // returns. The extractor is already gone when the trailer is read.
        ZuPtr<TestStream> const pipe = new TestStream(data + trailer);
        pipe->state &= ~ZuStreamState::canSeek;
        ZuPtr<ZuStream> const window = BufferWindowStream::create(pipe, decoderBufferSize);
        EXPECT_TRUE(readText(codec.extractor(window), text.size() + 1) == text);
        EXPECT_EQ(readText(window, 100), trailer) << "through a window";
    }
}

// Whoever reads until atEnd is set relies on the state alone. If a codec never set it, this loop
// would not end.
TEST(CodecStreams, EndWithTheirDataNotWithTheirInput)
{
    for (Codec const& codec : extractors) {
        SCOPED_TRACE(codec.name);
        std::string data = compress(codec), extracted;
        ZuPtr<ZuStream> const stream = codec.extractor(streamOver(data));
        while (!(stream->getStat(nullptr) & ZuStreamState::atEnd))
            extracted += readText(stream, 1'000);
        EXPECT_TRUE(extracted == text);
    }
}

// copyTo goes on where read stopped, so text that was expanded but not yet delivered must be
// neither lost nor repeated.
TEST(CodecStreams, CopyTheRestOfWhatWasRead)
{
    for (Codec const& codec : extractors) {
        SCOPED_TRACE(codec.name);
        ZuPtr<TestStream> const file = new TestStream(compress(codec)), target = new TestStream;
        ZuPtr<ZuCompressStream> const stream = codec.extractor(file);
        EXPECT_EQ(readText(stream, 100), text.substr(0, 100));
        EXPECT_EQ(statusOf([&] { stream->copyTo(target, 1'000, nullptr, nullptr); }), 0u);
        EXPECT_TRUE(target->data == text.substr(100, 1'000));
    }
}

// Who copies until nothing comes has to reach the end.
TEST(CodecStreams, CopyNothingMoreAtTheEnd)
{
    struct Case {
        char const* what;
        ZU_COMPRESS_METHOD method;
        std::string data;
    };
    // With flags 0 there is no code for literals, and distances have 6 plain bits.
    ClassicImploder imploder(0);
    imploder.put(text);
    // In the data for compress, 257 and 258 are each used before they are complete, so they stand
    // for the text before plus its own first letter: a, aa, aaa.
    std::vector<Case> cases = {
        {"shrink", ZU_METHOD_SHRINK, ShrinkEncoder().shrink(text)},
        {"classic implode", ZU_METHOD_IMPLODE, imploder.imploded()},
        {"compress", ZU_METHOD_COMPRESS, "\x1F\x9D\x90" + bits({{'a', 9}, {257, 9}, {258, 9}})},
        {"PPMd without data", ZU_METHOD_PPMD, ""},
    };
    // These are compressed with options 0 and extracted by the factory's stream. The empty name is
    // never shown, as the trace below has its own text.
    for (ZU_COMPRESS_METHOD const method : {ZU_METHOD_STORE, ZU_METHOD_DEFLATE, ZU_METHOD_DEFLATE64,
                                            ZU_METHOD_KVD_IMPLODE, ZU_METHOD_BZIP2, ZU_METHOD_LZMA, ZU_METHOD_PPMD})
        cases.push_back({"written here", method, compress({"", method, 0, 0, 0})});
    for (auto const& [what, method, data] : cases) {
        SCOPED_TRACE(testing::Message() << what << ' ' << method);
        ZuPtr<TestStream> const file = new TestStream(data), target = new TestStream;
        ZuPtr<ZuCompressStream> const stream = zuCreateCompressStreamEx(anySession, file, false, method, 0, 0, 0);
        unsigned long long written = 0;
        stream->copyTo(target, zuCopyAll, nullptr, &written);
        EXPECT_EQ(written, target->data.size());
        // Both counts start at 1 to show that copyTo sets them to 0 and doesn't just leave them
        // alone.
        for (int again = 0; again < 2; ++again) {
            unsigned long long read = 1;
            written = 1;
            stream->copyTo(target, zuCopyAll, &read, &written);
            EXPECT_EQ(read, 0u);
            EXPECT_EQ(written, 0u);
        }
        EXPECT_EQ(stream->getNormalBytes(), target->data.size());
    }
}

// A stream has to remember its failure. Otherwise a caller who reads on after an error could take
// the rest for sound data.
TEST(CodecStreams, ReportDamageAsOftenAsAsked)
{
    for (Codec const& codec : extractors) {
        SCOPED_TRACE(codec.name);
        std::string const data = compress(codec);
        struct {
            char const* what;
            std::string data;
            unsigned int failure, expected;
        } const cases[] = {
            {"cut", data.substr(0, data.size() - 1), 0, codec.cutStatus},
            {"damaged", std::string(100, '\xFF'), 0, codec.damagedStatus},
            {"unreadable", data, ZuStatus::accessDenied, ZuStatus::accessDenied},
            // All has been read by then, but not yet given back what lies behind the data.
            {"without a way back", compress(codec, "short") + trailer, ZuStatus::accessDenied, ZuStatus::accessDenied},
        };
        for (auto const& [what, data, failure, expected] : cases) {
            ZuPtr<TestStream> const file = new TestStream(data);
            ZuPtr<ZuCompressStream> const stream = codec.extractor(file);
            // One byte is read while the file still works, so that the failure meets a stream that
            // has already started.
            if (failure)
                readText(stream, 1);
            file->failure = failure;
            EXPECT_EQ(statusOf([&] { readText(stream, text.size() + 1); }), expected) << what;
            // The file is well again, yet the answer must stay the same.
            file->failure = 0;
            EXPECT_EQ(statusOf([&] { readText(stream, 1); }), expected) << what << ", asked again";
        }
    }
}

TEST(CodecStreams, ReportDamageOfWhatIsExtractedInOneRunAsOftenAsAsked)
{
    // After 256 a shrink stream expects one of the commands 1 and 2, so 3 is damage. The PPMd text
    // is given with its size of 15, because its second byte is zero and would end it.
    struct {
        char const* what;
        ZU_COMPRESS_METHOD method;
        std::string data;
    } const cases[] = {
        {"deflate", ZU_METHOD_DEFLATE, std::string(100, '\xFF')},
        {"shrink", ZU_METHOD_SHRINK, bits({{'a', 9}, {256, 9}, {3, 9}})},
        {"PPMd", ZU_METHOD_PPMD, {"\xF0\0no such order", 15}},
    };
    for (auto const& [what, method, data] : cases) {
        ZuPtr<TestStream> const file = new TestStream(data);
        ZuPtr<ZuCompressStream> const stream = zuCreateCompressStreamEx(anySession, file, false, method, 0, 0, 0);
        auto const copying = [&] { return statusOf([&] { stream->copyTo(file, zuCopyAll, nullptr, nullptr); }); };
        // Which status it is doesn't matter here, as long as the second attempt gives the same
        // one.
        unsigned int const failure = copying();
        EXPECT_NE(failure, 0u) << what;
        EXPECT_EQ(copying(), failure) << what;
    }
}

// The missing room may be noticed while writing or only at close, depending on how much the codec
// holds back. So both calls stand in one statusOf, and one of them must fail.
TEST(CodecStreams, NeverEndInSuccessWithAGap)
{
    for (Codec const& codec : compressors) {
        SCOPED_TRACE(codec.name);
        std::size_t const size = compress(codec).size();
        // With size - 1 a single byte is missing, which is the hardest gap to notice.
        for (std::size_t const room : {std::size_t{0}, size / 2, size - 1}) {
            ZuPtr<TestStream> const disk = new TestStream;
            disk->room = room;
            ZuPtr<ZuCompressStream> const stream = codec.compressor(disk);
            EXPECT_EQ(statusOf([&] {
                          writeText(stream, text);
                          stream->close();
                      }),
                      ZuStatus::shortWrite)
                << room;
        }
    }
}

// After a failed write, close must not add an end that makes the data look complete.
TEST(CodecStreams, DoNotFinishDataWithAGap)
{
    for (Codec const& codec : codecs) {
        SCOPED_TRACE(codec.name);
        ZuPtr<TestStream> const disk = new TestStream;
        ZuPtr<ZuCompressStream> const stream = codec.compressor(disk);
        disk->failure = ZuStatus::writingFailed;
        // A codec may take several texts before it writes for the first time. The loop ends with
        // the exception of that write.
        EXPECT_EQ(statusOf([&] {
                      for (;;)
                          writeText(stream, text);
                  }),
                  ZuStatus::writingFailed);
        // From here on the disk would take data again, so the empty file below proves that close
        // didn't try.
        disk->failure = 0;
        EXPECT_EQ(statusOf([&] { stream->close(); }), ZuStatus::writingFailed);
        EXPECT_FALSE(stream->isOpen());
        EXPECT_EQ(disk->data, "");
    }
}

// A reset must leave nothing of the earlier text behind, or the output would differ from that of a
// new stream. What the first file got isn't checked.
TEST(CodecStreams, CompressTheNextDataAsTheFirst)
{
    for (Codec const& codec : codecs) {
        SCOPED_TRACE(codec.name);
        ZuPtr<TestStream> const first = new TestStream, second = new TestStream;
        ZuPtr<ZuCompressStream> const stream = codec.compressor(first);
        writeText(stream, text);
        stream->reset(second, codec.level(), codec.options);
        writeText(stream, text);
        stream->close();
        EXPECT_TRUE(second->data == compress(codec));
    }
}

// Neither the size of the pieces nor a flush between them may show in the extracted text. A flush
// must not end the data either, as more is written after it.
TEST(CodecStreams, TakeTheirDataInPieces)
{
    for (Codec const& codec : codecs) {
        SCOPED_TRACE(codec.name);
        ZuPtr<TestStream> const file = new TestStream;
        ZuPtr<ZuCompressStream> stream = codec.compressor(file);
        // The sizes are 0, 1, 3, 7 and so on, so an empty piece comes first, and substr shortens
        // the last one.
        for (std::size_t at = 0, size = 0; at < text.size(); at += size, size = size * 2 + 1) {
            writeText(stream, text.substr(at, size));
            stream->flush();
        }
        // The refused call must do no harm: the text is still complete when it is read back.
        EXPECT_EQ(statusOf([&] { stream->write(nullptr, 1); }), ZuStatus::invalidArgument);
        // Who drops the stream gets whole data, too.
        stream = nullptr;
        file->position = 0;
        EXPECT_TRUE(readText(codec.extractor(file), text.size() + 1) == text);
    }
}

} // namespace
