/*
 * Reads and writes a MultiStream by way of SegmentsInMemory, which holds the bytes of each
 * segment. Reading runs on up to the known number of segments, past it with openEnd, and not at
 * all with oneSegment. Writing goes on to the next segment when one is full, and positions count
 * within the current segment.
 */
#include "helpers/segments_in_memory.h"
#include "helpers/stream_helpers.h"

#include <gtest/gtest.h>

namespace {

TEST(MultiStream, ReadsOnInTheNextSegment)
{
    struct {
        char const* what;
        unsigned short flags;
        unsigned int known;
        std::string result;
    } const cases[] = {
        {"all are known", 0, 3, "aaabbc"},
        {"stops at the last known one", 0, 1, "aaa"},
        {"there may be more", MultiStream::openEnd, 1, "aaabbc"},
        {"stays in one", MultiStream::oneSegment, 3, "aaa"},
    };
    for (auto const& c : cases) {
        auto const stream = makeObject<SegmentsInMemory>(std::vector<std::string>{"aaa", "bb", "c"}, c.flags);
        stream->setSegmentCount(c.known);
        std::string text(10, 0);
        text.resize(stream->read(text.data(), 10));
        EXPECT_EQ(text, c.result) << c.what;
    }
}

TEST(MultiStream, FillsOneSegmentAfterTheOther)
{
    auto const stream = makeObject<SegmentsInMemory>(std::vector<std::string>{"", "", ""}, MultiStream::writing, 64ULL);
    std::string const text = numberedText(100);
    // With segments of 64 bytes, 64 go into the first and 36 into the second.
    EXPECT_EQ(stream->write(text.data(), 100), 100);
    EXPECT_EQ(stream->getSegment(), 1);
    EXPECT_EQ(stream->segments[0]->data, text.substr(0, 64));
    EXPECT_EQ(stream->segments[1]->data, text.substr(64));
    EXPECT_EQ(stream->tell(), 36) << "counts from the start of its segment";

    // 36 bytes are in use, so 28 more make exactly 64. Only a second argument of 1 lets reserve go
    // on to the next segment.
    EXPECT_FALSE(stream->reserve(28, 0)) << "would fill the segment";
    EXPECT_TRUE(stream->reserve(28, 1));
    EXPECT_EQ(stream->getSegment(), 2);
    EXPECT_EQ(statusOf([&] { stream->reserve(65, 1); }), ZuStatus::invalidArgument);
    EXPECT_EQ(stream->write(text.data(), 100), 64) << "no further segment";

    EXPECT_EQ(stream->seek(2, ZU_SEEK_BEGIN, 1), 2);
    // Segment 1 begins at byte 64 of the text, so its position 2 is byte 66.
    EXPECT_EQ(readText(stream, 3), text.substr(66, 3));
    EXPECT_EQ(statusOf([&] { stream->seek(0, ZU_SEEK_BEGIN, 3); }), ZuStatus::missingSegment);
}

TEST(MultiStream, RemembersWhereSegmentsWereFound)
{
    auto const stream = makeObject<SegmentsInMemory>(std::vector<std::string>{"a", "b"}, 0);
    stream->seek(0, ZU_SEEK_BEGIN, 1);
    // The current segment is 1 because of the seek above; segment 0 stays without a name.
    stream->setSegmentName(zuCurrentSegment, L"second");
    EXPECT_EQ(ZuString(stream->getSegmentName(1)), L"second");
    EXPECT_EQ(stream->getSegmentName(0), nullptr);
    ZuStat stat;
    EXPECT_EQ(stream->getStat(&stat), 0x3A);
    EXPECT_FALSE(stat.knows(ZuStatField::size)) << "one segment's says nothing";
}

} // namespace
