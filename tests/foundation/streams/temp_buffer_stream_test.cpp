/*
 * Checks a stream that holds its data in memory up to a given size and then moves to a file in a
 * given folder. Random writes are mirrored in a string and compared after reading back, over
 * several rounds on one stream. The other tests make sure that the folder stays empty and that
 * seeks stay within the data.
 */
#include "foundation/streams/temp_buffer_stream.h"

#include "helpers/stream_helpers.h"
#include "helpers/temporary_folder.h"

#include <Brimcore/foundation/text_conversion.h>

#include <gtest/gtest.h>

#include <random>

namespace {

TEST(TempBufferStream, KeepsAllDataInMemoryOrInAFile)
{
    TemporaryFolder const folder;
    ZuPtr<ZuStream> const stream = TempBufferStream::create(wideFromNative(folder.path().native()).c_str(), 100);
    std::mt19937 random(1);
    // Emptied, it begins in memory again, and may use its file a second time.
    for (std::size_t const size : {50, 1000, 100, 300}) {
        SCOPED_TRACE(size);
        std::string expected;
        while (expected.size() < size) {
            std::string const piece(random() % 40 + 1, static_cast<char>('a' + random() % 26));
            // Writers go back to fill in what they know only then.
            std::size_t const position = expected.size() - std::min<std::size_t>(expected.size(), random() % 10);
            ASSERT_EQ(stream->seek(position, ZU_SEEK_BEGIN), position);
            ASSERT_EQ(stream->write(piece.data(), piece.size()), piece.size());
            // Overwrites and extends as the stream does: 8 bytes at position 15 of 20 replace the
            // last 5 and make the length 23.
            expected.replace(position, piece.size(), piece);
        }
        EXPECT_EQ(stream->seek(0, ZU_SEEK_END), expected.size());
        EXPECT_EQ(stream->seek(0, ZU_SEEK_BEGIN), 0);
        EXPECT_EQ(readText(stream, 2000), expected);
        stream->close();
        // Closing empties the stream but leaves it usable: a read finds no data instead of
        // failing, and the next round writes again.
        EXPECT_EQ(readText(stream, 1), "");
    }
}

TEST(TempBufferStream, LeavesNoFileEvenWhenItIsNeverClosed)
{
    TemporaryFolder const folder;
    // A limit of 0 sends even the first bytes to a file.
    auto const stream = TempBufferStream::create(wideFromNative(folder.path().native()).c_str(), 0);
    EXPECT_EQ(stream->write("data", 4), 4);
    EXPECT_NE(stream->getInterface(zuInterfaceNumber<FileStream>), nullptr);
    // The file is in use, as the line before shows, and yet has no entry in the folder, so nothing
    // is left to delete later.
    EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
    EXPECT_EQ(statusOf([] { TempBufferStream::create(nullptr, 8); }), 104);
}

TEST(TempBufferStream, StaysWithinItsDataInMemory)
{
    ZuPtr<ZuStream> const stream = TempBufferStream::create(L"/", 8);
    EXPECT_EQ(readText(stream, 1), "");
    stream->write("012345", 6);
    // From the beginning, a place past the end is cut back to 6. From the other origins the same
    // overshoot is refused, and a refused seek leaves the position alone.
    EXPECT_EQ(stream->seek(9, ZU_SEEK_BEGIN), 6);
    constexpr std::pair<long long, ZU_SEEK_DIR> outside[] = {
        {-7, ZU_SEEK_END}, {1, ZU_SEEK_END}, {1, ZU_SEEK_CURRENT}, {-1, ZU_SEEK_BEGIN}};
    for (auto const& [offset, origin] : outside)
        EXPECT_EQ(statusOf([&] { stream->seek(offset, origin); }), 206) << offset;
    EXPECT_EQ(stream->tell(), 6);
}

} // namespace
