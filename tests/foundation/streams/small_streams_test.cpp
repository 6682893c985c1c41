/*
 * Checks the smaller streams, mostly over a block of memory: how they refuse a null buffer, keep
 * within their limits, and share or copy a parent. SubStream shows a stretch of its parent that
 * begins where the parent stands on creation, so the tests move the parent first. Positions are
 * then counted from that start, and several such streams can use one parent in turn.
 */
#include "foundation/streams/buffer_window_stream.h"
#include "foundation/streams/buffered_stream.h"
#include "foundation/streams/extract_item_stream.h"
#include "foundation/streams/hash_stream.h"
#include "foundation/streams/sub_stream.h"
#include "foundation/streams/temp_buffer_stream.h"
#include "foundation/text_streams/eol_translation_stream.h"

#include "helpers/stream_helpers.h"

#include <gtest/gtest.h>

namespace {

// A null buffer has to give status 104 from each stream in every direction that it supports; the
// two flags tell which directions are tried.
TEST(Streams, RefuseAMissingBuffer)
{
    std::string text(100, 'x');
    ZuPtr<ZuStream> const parent = streamOver(text);
    struct {
        char const* what;
        ZuPtr<ZuStream> stream;
        bool isRead, isWritten;
    } const cases[] = {
        {"buffered", BufferedStream::create(parent, 10), true, true},
        {"window", BufferWindowStream::create(parent, 10), true, false},
        {"temporary", TempBufferStream::create(L"/tmp", 10), true, true},
        {"translating", EOLTranslationStream::create(parent, ZU_EOL_LF, 0), true, true},
        {"hashing only", HashStream::create(nullptr, nullptr, ZU_HASH_CRC32), false, true},
    };
    for (auto const& [what, stream, isRead, isWritten] : cases) {
        // The second byte may take a shorter way.
        char byte = 'x';
        if (isWritten) {
            EXPECT_EQ(stream->write(&byte, 1), 1) << what;
            EXPECT_EQ(statusOf([&] { stream->write(nullptr, 1); }), 104) << what;
        }
        if (isRead) {
            // The number of bytes is not checked, since a stream that was just written may stand
            // at its end and have none to give.
            stream->read(&byte, 1);
            EXPECT_EQ(statusOf([&] { stream->read(nullptr, 1); }), 104) << what;
        }
    }
}

TEST(MemoryStream, StaysInsideItsBlock)
{
    std::string block(10, 'x');
    ZuPtr<ZuStream> const stream = streamOver(block);
    // A full block shows as a short count and then as 0, not as an exception.
    EXPECT_EQ(stream->write("0123456789ABCDE", 15), 10);
    EXPECT_EQ(stream->write("F", 1), 0);
    EXPECT_EQ(stream->getStat(nullptr), 0x25F);
    // Seeks outside the block stop at its nearest edge. The extreme offsets would overflow if they
    // were simply added to the position.
    EXPECT_EQ(stream->seek(-5, ZU_SEEK_BEGIN), 0);
    EXPECT_EQ(stream->seek(INT64_MAX, ZU_SEEK_END), 10);
    EXPECT_EQ(stream->seek(INT64_MIN, ZU_SEEK_CURRENT), 0);

    EXPECT_FALSE(stream->setSize(11));
    EXPECT_TRUE(stream->setSize(4));
    // Shrinking moves the position from 0 to the new end and clears the bytes behind it; growing
    // past the block is refused.
    EXPECT_EQ(stream->tell(), 4);
    EXPECT_EQ(block, "0123" + std::string(6, 0));
}

TEST(SubStream, ShowsOneStretchOfItsParent)
{
    std::string text = "..window...";
    ZuPtr<ZuStream> const parent = streamOver(text);
    // This position becomes the start of the window, so byte 0 of the sub stream is byte 2 of the
    // parent.
    parent->seek(2, ZU_SEEK_BEGIN);
    ZuPtr<ZuStream> const sub = SubStream::create(parent, 6);

    EXPECT_EQ(readText(sub, 100), "window");
    EXPECT_EQ(sub->seek(-2, ZU_SEEK_END), 4);
    EXPECT_EQ(readText(sub, 100), "ow");
    EXPECT_EQ(sub->seek(-5, ZU_SEEK_CURRENT), 1);
    EXPECT_EQ(readText(sub, 2), "in");
    EXPECT_EQ(sub->tell(), 3);
    // Going past the end is allowed and just leaves nothing to read, but a step to before the
    // start is refused: 20 - 21 is -1.
    EXPECT_EQ(sub->seek(20, ZU_SEEK_BEGIN), 20);
    EXPECT_EQ(readText(sub, 1), "");
    EXPECT_EQ(statusOf([&] { sub->seek(-21, ZU_SEEK_CURRENT); }), 206);
    ZuStat stat;
    sub->getStat(&stat);
    EXPECT_EQ(stat.getSize(), 6);

    sub->seek(3, ZU_SEEK_BEGIN);
    // Three bytes remain from position 3, so the N is not taken and the dots behind the window
    // stay as they are.
    EXPECT_EQ(sub->write("DOWN", 4), 3);
    EXPECT_FALSE(sub->setSize(1)) << "would cut off what follows in the parent";
    EXPECT_EQ(text, "..winDOW...");

    sub->close();
    EXPECT_EQ(statusOf([&] { sub->seek(0, ZU_SEEK_BEGIN); }), 201);
    // Closing ends the sub stream only; the parent may still serve others.
    EXPECT_TRUE(parent->isOpen());
}

TEST(SubStream, WithoutLimitReachesItsParentsEnd)
{
    std::string text = "..window";
    ZuPtr<ZuStream> const parent = streamOver(text);
    parent->seek(2, ZU_SEEK_BEGIN);
    ZuPtr<ZuStream> const sub = SubStream::create(parent, SubStream::noLimit);
    // The end is that of the parent: 8 bytes less the start at 2 make 6, and two back from there
    // is 4.
    EXPECT_EQ(sub->seek(-2, ZU_SEEK_END), 4);
    EXPECT_EQ(readText(sub, 100), "ow");
    // Seven back from the end would be byte 1 of the parent, which exists but lies before the
    // window.
    EXPECT_EQ(statusOf([&] { sub->seek(-7, ZU_SEEK_END); }), 206);
    EXPECT_EQ(sub->seek(1, ZU_SEEK_BEGIN), 1);
    EXPECT_EQ(readText(sub, 2), "in");
    ZuStat stat;
    sub->getStat(&stat);
    EXPECT_EQ(stat.getSize(), 6);
}

TEST(SubStream, SeveralAreReadInTurn)
{
    std::string text = "onetwo";
    ZuPtr<ZuStream> const parent = streamOver(text);
    ZuPtr<ZuStream> const first = SubStream::create(parent, 3);
    parent->seek(3, ZU_SEEK_BEGIN);
    ZuPtr<ZuStream> const second = SubStream::create(parent, 3);
    // Both streams move the same parent, so each must remember its own position and return to it
    // before reading. Otherwise second would go on from where first stopped.
    EXPECT_EQ(readText(first, 2), "on");
    EXPECT_EQ(readText(second, 2), "tw");
    EXPECT_EQ(first->seek(-1, ZU_SEEK_CURRENT), 1);
    // The seek on first must not show here: second is still at 2 and has one byte left.
    EXPECT_EQ(readText(second, 3), "o");
    EXPECT_EQ(readText(first, 3), "ne");
}

// A parent that gives copies of itself, as files do: at the same position.
class ClonedStream : public FilteredStream {
public:
    // The text is kept by reference because clones are built over it, so it must outlive this
    // stream and its clones.
    explicit ClonedStream(ZuStream* parent, std::string& text) : FilteredStream(parent), text_(text) {}
    unsigned int read(void* buffer, unsigned int size) override { return parent_->read(buffer, size); }
    unsigned int write(void const* buffer, unsigned int size) override { return parent_->write(buffer, size); }
    ZuPtr<ZuStream> clone() override
    {
        ZuPtr<ZuStream> const copy = streamOver(text_);
        // A new stream over the text would otherwise start at its beginning, and a cloned sub
        // stream would read from the wrong place.
        copy->seek(tell(), ZU_SEEK_BEGIN);
        return copy;
    }

private:
    std::string& text_;
};

TEST(SubStream, IsClonedWithItsWindowAndPosition)
{
    std::string text = "..window...";
    ZuPtr<ZuStream> const memory = streamOver(text);
    memory->seek(2, ZU_SEEK_BEGIN);
    ZuPtr<ZuStream> const sub = SubStream::create(makeObject<ClonedStream>(memory, text), 6);
    EXPECT_EQ(readText(sub, 3), "win");
    ZuPtr<ZuStream> const clone = sub->clone();
    // The clone goes on from position 3, yet can go back to the start of the window, so it has
    // taken over both.
    EXPECT_EQ(readText(clone, 100), "dow");
    clone->seek(0, ZU_SEEK_BEGIN);
    EXPECT_EQ(readText(clone, 100), "window");
    // Reading the clone to its end has not moved the original, which still has its last three
    // bytes to give.
    EXPECT_EQ(readText(sub, 100), "dow");
}

TEST(ExtractArchiveItemStream, AnswersForItsOwnExtractionOnly)
{
    struct Progress : ClonedStream {
        using ClonedStream::ClonedStream;
        void* getInterface(unsigned int id) override
        {
            // Answers with itself although it is no ProgressStream, which is enough here because
            // the pointers are only compared and never used as that type.
            return id == zuInterfaceNumber<ProgressStream> ? this : ClonedStream::getInterface(id);
        }
    };
    std::string text = "data";
    ZuPtr<Progress> const progress = makeObject<Progress>(streamOver(text), text);
    ZuPtr<ExtractArchiveItemStream> const item =
        ExtractArchiveItemStream::create(progress, nullptr, 7, nullptr, nullptr, nullptr);
    EXPECT_EQ(readText(item, 100), "data");
    // The progress of the parent belongs to another extraction, so this question is not passed on,
    // while the one for FilteredStream below is.
    EXPECT_EQ(item->getInterface(zuInterfaceNumber<ProgressStream>), nullptr);
    EXPECT_EQ(item->getInterface(zuInterfaceNumber<FilteredStream>), progress);

    // Here progress is given as the last argument, as the item's own, and so it is returned.
    // Without a parent the stream is not open and reading gives status 102.
    ZuPtr<ExtractArchiveItemStream> const empty =
        ExtractArchiveItemStream::create(nullptr, nullptr, 0, nullptr, nullptr, progress);
    EXPECT_EQ(empty->getInterface(zuInterfaceNumber<ProgressStream>), progress);
    EXPECT_FALSE(empty->isOpen());
    EXPECT_EQ(statusOf([&] { readText(empty, 1); }), 102);
}

} // namespace
