/*
 * Drives the LZMA compressing and extracting streams through memory streams. Compressed data begin
 * with nine bytes: two for a version, two for the length of the properties, and the five
 * properties themselves. The tests change single bytes of that header or cut the data to see which
 * status comes back, and they check how the size hint shapes the properties.
 */
#include "codecs/compressed.h"
#include "codecs/lzma/lzma_streams.h"
#include "helpers/stream_helpers.h"

#include <gtest/gtest.h>

namespace {

constexpr unsigned short noEndMark = 1;

std::string const text = numberedText(100'000);

// The hint is passed on apart from the data and needn't be true, so a few bytes are enough to see
// the settings for 20 MB. The stream is closed before the file is read, so that everything has
// arrived there.
std::string lzma(std::string const& data, unsigned long long sizeHint, unsigned short options = 0)
{
    ZuPtr<TestStream> const file = new TestStream;
    ZuPtr<ZuCompressStream> const stream = LZMACompressStream::create(file, 1, options);
    interfaceOf<ZuCompressStreamCopyFrom>(static_cast<ZuCompressStream*>(stream))
        ->copyFrom(ZuPtr<TestStream>(new TestStream(data)), sizeHint, nullptr, nullptr);
    stream->close();
    return file->data;
}

struct Extracted {
    unsigned int status;
    std::string data;
};

// A size of ~0 means that it isn't known and the end mark has to be found. The target's data are
// returned even after a failure.
Extracted extract(std::string const& data, unsigned long long size = ~0ULL, unsigned int atOnce = ~0U)
{
    ZuPtr<TestStream> const file = new TestStream(data), target = new TestStream;
    file->atOnce = atOnce;
    unsigned int const status =
        statusOf([&] { LZMAExtractStream::create(file, size)->copyTo(target, zuCopyAll, nullptr, nullptr); });
    return {status, target->data};
}

TEST(LZMA, SetsItselfUpForTheSizeOfItsData)
{
    using namespace std::string_literals;
    // lc, lp and pb in one byte, then the dictionary.
    struct {
        unsigned long long size;
        std::string properties;
    } const cases[] = {
        {0, "\x5D\0\x10\0\0"s},          {1'000, "\x5D\0\x10\0\0"s},        {100'001, "\x5D\0\x88\x01\0"s},
        {12'582'912, "\x5D\0\0\xC0\0"s}, {12'583'000, "\x5E\0\x02\xC0\0"s}, {20'000'000, "\x5E\0\0\0\x01"s},
    };
    for (auto const& [size, properties] : cases)
        EXPECT_EQ(lzma("some data", size).substr(0, 9), "\4\x41\5\0"s + properties) << size;
}

TEST(LZMA, EndsAtItsMarkOrItsSize)
{
    std::string const marked = lzma(text, text.size()), unmarked = lzma(text, text.size(), noEndMark);
    // A dictionary of 4 GiB is as good a claim as any other.
    std::string greedy = marked;
    // Bytes 5 to 8 are the dictionary size, behind the version, the length and the lc, lp and pb
    // byte.
    greedy.replace(5, 4, "\xFF\xFF\xFF\xFF");
    // Either a mark or a size is enough to end on. With both, the smaller size wins without an
    // error, but a mark that comes before the size is reached counts as damage.
    struct {
        char const* what;
        std::string const& data;
        unsigned long long size;
        unsigned int expected;
    } const cases[] = {
        {"mark, size unknown", marked, ~0ULL, 0},
        {"mark and size", marked, text.size(), 0},
        {"size only", unmarked, text.size(), 0},
        {"neither", unmarked, ~0ULL, ZuStatus::damagedData},
        {"more than the size", marked, text.size() - 1, 0},
        {"less than the size", marked, text.size() + 1, ZuStatus::damagedData},
        {"largest dictionary", greedy, text.size(), 0},
    };
    for (auto const& [what, data, size, expected] : cases)
        for (unsigned int const atOnce : {~0U, 1U}) {
            Extracted const result = extract(data, size, atOnce);
            EXPECT_EQ(result.status, expected) << what;
            if (expected == 0) {
                EXPECT_TRUE(result.data == text.substr(0, size)) << what;
            }
        }
}

TEST(LZMA, SaysWhatIsWrongWithItsData)
{
    using namespace std::string_literals;
    // Eight bytes are one short of the header, which is truncation; once the header is whole,
    // missing data count as damage. The first property byte can be at most 8 + 9 * (4 + 5 * 4) =
    // 224, so 0xFF is impossible.
    std::string const data = lzma(text, text.size());
    EXPECT_EQ(extract("").status, ZuStatus::truncatedData);
    EXPECT_EQ(extract(data.substr(0, 8)).status, ZuStatus::truncatedData);
    EXPECT_EQ(extract("\4\x41\6\0"s + data.substr(4)).status, ZuStatus::truncatedData) << "longer properties";
    EXPECT_EQ(extract("\x13\x02\5\0"s + data.substr(4)).status, 0u) << "another version";
    EXPECT_EQ(extract("\4\x41\5\0\xFF"s + data.substr(5)).status, ZuStatus::damagedData) << "impossible properties";
    EXPECT_EQ(extract(data.substr(0, data.size() / 2)).status, ZuStatus::damagedData);
}

TEST(LZMA, CompressesAgainWithoutAReset)
{
    ZuPtr<TestStream> const file = new TestStream;
    ZuPtr<ZuCompressStream> const stream = LZMACompressStream::create(file, 0, 0);
    writeText(stream, "the first");
    // The first result ends here, so what follows has to be readable alone, with a header of its
    // own.
    std::size_t const size = file->data.size();
    writeText(stream, "the second");
    EXPECT_EQ(extract(file->data.substr(size)).data, "the second");
    EXPECT_EQ(statusOf([&] { stream->write("x", 1); }), ZuStatus::cannotWrite);
    ZuPtr<ZuCompressStream> const reader = LZMAExtractStream::create(file, ~0ULL);
    char byte;
    EXPECT_EQ(statusOf([&] { reader->read(&byte, 1); }), ZuStatus::cannotRead);
}

} // namespace
