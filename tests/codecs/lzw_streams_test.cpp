/*
 * Runs the shrink and compress methods through the toolkit's stream interface, with one table of
 * samples for both. The first test extracts good data, counts the bytes on both sides and starts
 * over after a seek. The second provokes damaged data, a full target and a failing source, and
 * checks that each comes out as its own status.
 */
#include "codecs/bit_fields.h"
#include "codecs/compressed.h"
#include "codecs/sample_data.h"
#include "codecs/shrink_encoder.h"
#include "helpers/stream_helpers.h"

#include <gtest/gtest.h>

namespace {

// compressed and data belong together, while damaged is a separate input that has to fail with
// damageStatus.
struct Codec {
    ZU_COMPRESS_METHOD method;
    std::string compressed, data;
    std::string damaged;
    unsigned int damageStatus;
};

std::vector<Codec> codecs()
{
    std::string const text = words(20'000);
    // The damaged shrink data follow the escape code 256 with an order that doesn't exist. In the
    // compress sample, 257 is used while it is still being added: 'a', then "aa", then "aaa" as
    // 258, six letters in all.
    return {
        {ZU_METHOD_SHRINK, ShrinkEncoder().shrink(text), text, bits({{'a', 9}, {256, 9}, {3, 9}}),
         ZuStatus::codecFailed},
        {ZU_METHOD_COMPRESS, "\x1F\x9D\x90" + bits({{'a', 9}, {257, 9}, {258, 9}}), "aaaaaa", "no signature",
         ZuStatus::damagedData},
    };
}

ZuPtr<ZuCompressStream> extractor(ZuStream* file, ZU_COMPRESS_METHOD method)
{
    return zuCreateCompressStreamEx(anySession, file, false, method, 0, 0, 0);
}

TEST(LzwStreams, ExtractEverythingIntoTheirTarget)
{
    for (auto const& [method, compressed, data, damaged, damageStatus] : codecs()) {
        SCOPED_TRACE(method);
        ZuPtr<TestStream> const file = new TestStream(compressed), target = new TestStream;
        ZuPtr<ZuCompressStream> const stream = extractor(file, method);
        EXPECT_EQ(stream->getCompressMethodID(), method);
        unsigned long long bytesRead = 0, bytesWritten = 0;
        // The 10 doesn't limit the copy, as all the data are expected in the target.
        stream->copyTo(target, 10, &bytesRead, &bytesWritten);
        EXPECT_TRUE(target->data == data);
        EXPECT_EQ(bytesRead, compressed.size());
        EXPECT_EQ(bytesWritten, data.size());
        char byte;
        EXPECT_EQ(statusOf([&] { stream->read(&byte, 1); }), ZuStatus::cannotRead);

        // Going back to the start makes the stream usable for another copy, and without a target
        // it only counts.
        EXPECT_EQ(stream->seek(0, ZU_SEEK_BEGIN), 0u);
        stream->copyTo(nullptr, 0, nullptr, &bytesWritten);
        EXPECT_EQ(bytesWritten, data.size()) << "again, and without a target";
    }
}

TEST(LzwStreams, SayWhatWentWrong)
{
    for (auto const& [method, compressed, data, damaged, damageStatus] : codecs()) {
        SCOPED_TRACE(method);
        auto const copying = [&](ZuStream* file, ZuStream* target) {
            return statusOf([&] { extractor(file, method)->copyTo(target, zuCopyAll, nullptr, nullptr); });
        };
        ZuPtr<TestStream> const file = new TestStream(damaged), fullDisk = new TestStream;
        EXPECT_EQ(copying(file, nullptr), damageStatus);
        // There is room for all but the last byte, so even the smallest shortfall has to be
        // noticed.
        fullDisk->room = data.size() - 1;
        EXPECT_EQ(copying(ZuPtr<TestStream>(new TestStream(compressed)), fullDisk), ZuStatus::shortWrite);
        // The same file now fails while being read, and its own status has to come through instead
        // of the one for damage.
        file->failure = ZuStatus::accessDenied;
        EXPECT_EQ(copying(file, nullptr), ZuStatus::accessDenied);
        EXPECT_EQ(statusOf([&] { zuCreateCompressStreamEx(anySession, file, true, method, 0, 0, 0); }),
                  ZuStatus::invalidArgument)
            << "nothing writes this";
    }
}

} // namespace
