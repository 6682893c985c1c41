/*
 * Checks two streams that keep data between the caller and a parent: BufferedStream, which gathers
 * reads and writes, and BufferWindowStream, which remembers the last bytes read so that a caller
 * can step back. Random steps with fixed seeds compare them with a plain stream or with positions
 * worked out by the test. The other tests cover parents that cannot seek or are full, and what
 * reaches the parent only on close.
 */
#include "foundation/streams/buffer_window_stream.h"
#include "foundation/streams/buffered_stream.h"

#include "helpers/stream_helpers.h"

#include <gtest/gtest.h>

#include <random>

namespace {

using namespace std::string_literals;

// The same random steps on a buffered stream and on the plain one must do the same.
TEST(BufferedStream, BehavesAsItsParentAlone)
{
    // The sizes run from one byte, where almost every piece is larger than the buffer, to 5000,
    // which holds the whole text of 2000. Each seeds its own repeatable sequence.
    for (unsigned int const bufferSize : {1, 4, 100, 5000}) {
        std::mt19937 random(bufferSize);
        auto const upTo = [&](unsigned int max) { return std::uniform_int_distribution<unsigned int>(0, max)(random); };
        std::string plainText = numberedText(2000), bufferedText = plainText;
        ZuPtr<ZuStream> const plain = streamOver(plainText);
        ZuPtr<ZuStream> const buffered = BufferedStream::create(streamOver(bufferedText), bufferSize);
        // Set by a read and cleared by a seek. Writes are skipped while it is set, so the test
        // never goes from reading to writing without a seek between them.
        bool reading = false;
        for (int step = 0; step < 5000; ++step) {
            SCOPED_TRACE("buffer " + std::to_string(bufferSize) + ", step " + std::to_string(step));
            // About half of the pieces are single bytes; the others have 1 to 151, so pieces fall
            // on both sides of the middle buffer sizes.
            unsigned int const size = upTo(1) ? 1 : upTo(150) + 1;
            switch (upTo(3)) {
            case 0: {
                std::string a(size, 0), b(size, 0);
                ASSERT_EQ(buffered->read(a.data(), size), plain->read(b.data(), size));
                ASSERT_EQ(a, b);
                reading = true;
                break;
            }
            case 1: {
                if (reading)
                    break;
                std::string const data = numberedText(size);
                // The buffered stream would notice later that its parent is full.
                if (plain->tell() + size > plainText.size())
                    break;
                buffered->write(data.data(), size);
                plain->write(data.data(), size);
                break;
            }
            case 2: {
                // Gives -150 to 150. Steps to before the start are left out below, but steps past
                // the end are kept, and both streams must then report the same place.
                auto const offset = static_cast<long long>(upTo(300)) - 150;
                if (static_cast<long long>(plain->tell()) + offset < 0 || offset == 0)
                    break;
                ASSERT_EQ(buffered->seek(offset, ZU_SEEK_CURRENT), plain->seek(offset, ZU_SEEK_CURRENT));
                reading = false;
                break;
            }
            case 3: {
                unsigned int const offset = upTo(1900);
                ASSERT_EQ(buffered->seek(offset, ZU_SEEK_BEGIN), plain->seek(offset, ZU_SEEK_BEGIN));
                reading = false;
            }
            }
            ASSERT_EQ(buffered->tell(), plain->tell());
            // Compared only when the last move was a read, so that no write can have come after
            // it.
            if (reading) {
                ASSERT_EQ(buffered->getStat(nullptr), plain->getStat(nullptr));
            }
        }
        // Bytes may still wait in the buffer, so the texts can be compared only after closing.
        buffered->close();
        EXPECT_EQ(bufferedText, plainText);
    }
}

TEST(BufferedStream, ReadsOnWhenItsParentCannotSeek)
{
    std::string text = numberedText(100);
    // Refuses every place that its window doesn't hold, as a pipe would.
    ZuPtr<ZuStream> const stream = BufferedStream::create(BufferWindowStream::create(streamOver(text), 10), 50);
    EXPECT_EQ(readText(stream, 20), text.substr(0, 20));
    EXPECT_EQ(statusOf([&] { stream->seek(0, ZU_SEEK_BEGIN); }), ZuStatus::cannotSeek);
    // The refused seek must neither move the stream nor lose bytes already fetched: reading goes
    // on at 20 and gives the remaining 80.
    EXPECT_EQ(readText(stream, 200), text.substr(20));
}

TEST(BufferedStream, ReportsWhatItsParentDoesNotTake)
{
    std::string disk(10, '.');
    ZuPtr<ZuStream> const parent = streamOver(disk);
    ZuPtr<ZuStream> const stream = BufferedStream::create(parent, 8);
    // All 12 bytes count as written although the disk has room for 10. The shortage shows only on
    // close, when the parent no longer takes the last two.
    EXPECT_EQ(stream->write("0123456789AB", 12), 12);
    EXPECT_EQ(statusOf([&] { stream->close(); }), 202);
    EXPECT_EQ(disk, "0123456789");

    // What was taken is not written again once there is room.
    parent->seek(0, ZU_SEEK_BEGIN);
    // Just A and B are still pending after the failed close. The parent was moved to its start, so
    // they replace 0 and 1, and now the close succeeds.
    stream->close();
    EXPECT_EQ(disk, "AB23456789");
    EXPECT_EQ(statusOf([&] { stream->write("x", 1); }), 201);
}

TEST(BufferedStream, ChangesTheSizeBehindPendingBytes)
{
    std::string block(10, '.');
    ZuPtr<ZuStream> const stream = BufferedStream::create(streamOver(block), 8);
    stream->write("0123", 4);
    EXPECT_TRUE(stream->reserve(2, 0));
    stream->write("67", 2);
    stream->close();
    // The pending 0123 comes first, reserve steps over two bytes that keep their dots, and 67
    // follows. The zeros at the end fit a memory stream that clears what lies behind a new size.
    EXPECT_EQ(block, "0123..67"s + std::string(2, 0));
}

TEST(BufferWindowStream, StepsBackOverWhatItHolds)
{
    std::string text = numberedText(10000);
    std::mt19937 random(1);
    ZuPtr<ZuStream> const stream = BufferWindowStream::create(streamOver(text), 64);
    // Refused seeks must not move it, and the last 64 bytes read from the parent are always there.
    std::size_t position = 0, furthest = 0;
    while (position < text.size()) {
        // Pieces of 1 to 100 bytes are sometimes larger than the window of 64, so one read can
        // replace all that it holds.
        std::string piece(random() % 100 + 1, 0);
        piece.resize(stream->read(piece.data(), piece.size()));
        ASSERT_EQ(piece, text.substr(position, piece.size()));
        position += piece.size();
        furthest = std::max(furthest, position);
        // Counts the bytes before the position that the window still has. With 200 bytes read and
        // the position at 180, that is 64 - 20 = 44, so a step back by 45 is refused.
        std::size_t const held = std::min<std::size_t>(furthest, 64) - (furthest - position);
        EXPECT_EQ(statusOf([&] { stream->seek(-1 - static_cast<long long>(held), ZU_SEEK_CURRENT); }), 206);
        // Steps back by at most half of what is held, so the loop gets ahead on the whole, and not
        // at all at the end, so that it can finish.
        std::size_t const back = position == text.size() ? 0 : random() % (held / 2 + 1);
        position -= back;
        ASSERT_EQ(stream->seek(-static_cast<long long>(back), ZU_SEEK_CURRENT), position);
    }
    EXPECT_EQ(statusOf([&] { stream->seek(0, ZU_SEEK_BEGIN); }), 206);
}

TEST(BufferWindowStream, FindsTheEndOfTheData)
{
    std::string text = numberedText(1000);
    ZuPtr<ZuStream> const stream = BufferWindowStream::create(streamOver(text), 64);
    // The parent is read through to its end to find it, and the window then still holds the last
    // four bytes.
    EXPECT_EQ(stream->seek(-4, ZU_SEEK_END), 996);
    char last[4];
    EXPECT_EQ(stream->read(last, 4), 4);
    EXPECT_EQ(std::string(last, 4), text.substr(996));
    EXPECT_EQ(stream->getStat(nullptr), 0x212);
}

} // namespace
