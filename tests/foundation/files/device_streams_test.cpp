/*
 * Checks streams over bare descriptors: SelectStream on pipes and sockets, where data comes in
 * pieces and the other side may be slow or gone, and BlockStream, which moves data in blocks of a
 * fixed size. The last argument of both create functions decides whether the stream closes the
 * descriptor. Tests that send more than a pipe holds write from a second thread, since writer and
 * reader would otherwise wait for each other.
 */
#include "foundation/files/block_stream.h"

#include "helpers/stream_helpers.h"
#include "helpers/temporary_folder.h"

#include <gtest/gtest.h>

#include <fcntl.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

namespace {

// Doesn't close its ends. Each one either goes to a stream that owns it or is closed by the test.
struct Pipe {
    int reader, writer;
    Pipe()
    {
        int ends[2];
        if (::pipe(ends) != 0)
            throw std::runtime_error("No pipe");
        reader = ends[0];
        writer = ends[1];
    }
};

TEST(SelectStream, PassesOnWhatComesInPieces)
{
    std::string const text = numberedText(300'000);
    for (bool const lookAhead : {false, true}) {
        Pipe const pipe;
        ZuPtr<ZuStream> const reader = SelectStream::create(pipe.reader, 5, false, lookAhead, true);
        // The writer stream ends with this thread and closes its end of the pipe. That is what
        // lets the last read below see the end of the data instead of waiting.
        std::thread writing([&] {
            ZuPtr<ZuStream> const writer = SelectStream::create(pipe.writer, 5, false, false, true);
            for (std::size_t at = 0; at < text.size(); at += 9'999)
                writer->write(text.data() + at, std::min<std::size_t>(9'999, text.size() - at));
            EXPECT_EQ(writer->tell(), text.size());
        });
        std::string read;
        // The sizes go 1, 3, 9 and so on to 19'683, then 59'049 % 20'011 = 19'027. As 20'011 is no
        // multiple of 3, size never becomes 0, which would stop the loop from moving on.
        for (unsigned int size = 1; read.size() < text.size(); size = size * 3 % 20'011) {
            read += readText(reader, size);
            EXPECT_EQ(reader->tell(), read.size());
        }
        writing.join();
        EXPECT_EQ(read, text);
        EXPECT_EQ(readText(reader, 1), "");
    }
}

TEST(SelectStream, KeepsWhatWasReadAhead)
{
    Pipe const pipe;
    ZuPtr<ZuStream> const reader = SelectStream::create(pipe.reader, 0, false, true, true);
    ASSERT_EQ(::write(pipe.writer, numberedText(100).data(), 100), 100);
    EXPECT_EQ(readText(reader, 10), numberedText(10));
    ::close(pipe.writer);
    // The first read may have taken all 100 bytes from the pipe. The other 90 must still come,
    // even with the writer gone.
    EXPECT_EQ(readText(reader, 100), numberedText(100).substr(10));
}

TEST(SelectStream, GivesUpWhenTimeIsOver)
{
    Pipe const pipe;
    ZuPtr<ZuStream> const reader = SelectStream::create(pipe.reader, 1, false, false, true);
    EXPECT_EQ(statusOf([&] { readText(reader, 1); }), ZuStatus::timedOut);
    // A timeout doesn't spoil the stream: what arrives later can still be read.
    ASSERT_EQ(::write(pipe.writer, "x", 1), 1);
    EXPECT_EQ(readText(reader, 1), "x");
    ::close(pipe.writer);
}

TEST(SelectStream, WaitsForDescriptorsThatDoNotBlock)
{
    Pipe const pipe;
    ::fcntl(pipe.reader, F_SETFL, O_NONBLOCK);
    ::fcntl(pipe.writer, F_SETFL, O_NONBLOCK);
    // More than a pipe holds by default, so the writer meets a full pipe and the reader may meet
    // an empty one. Both have to wait where the system call says "try again".
    std::string const text = numberedText(200'000);
    std::thread writing(
        [&] { SelectStream::create(pipe.writer, 0, false, false, true)->write(text.data(), text.size()); });
    EXPECT_EQ(readText(SelectStream::create(pipe.reader, 0, false, false, true), text.size()), text);
    writing.join();
}

TEST(SelectStream, TheOtherSideGoingAwayIsAnError)
{
    for (bool const socket : {false, true}) {
        int ends[2];
        ASSERT_EQ(socket ? ::socketpair(AF_UNIX, SOCK_STREAM, 0, ends) : ::pipe(ends), 0);
        ZuPtr<ZuStream> const writer = SelectStream::create(ends[1], 0, socket, false, true);
        ::close(ends[0]);
        // By default such a write raises SIGPIPE, which ends the process. Here it has to come out
        // as a status.
        EXPECT_EQ(statusOf([&] { writer->write("x", 1); }), ZuStatus::notOpen);
        writer->close();
        // The descriptor must be closed even though the write before failed.
        EXPECT_EQ(::fcntl(ends[1], F_GETFD), -1) << "still open";
    }
}

TEST(SelectStream, CanOnlyTellItsPosition)
{
    Pipe const pipe;
    ZuPtr<ZuStream> const stream = SelectStream::create(pipe.reader, 0, false, false, false);
    EXPECT_EQ(stream->seek(0, ZU_SEEK_CURRENT), 0);
    // Naming a segment makes this a real seek, which is refused even though the place is the same.
    EXPECT_EQ(statusOf([&] { stream->seek(0, ZU_SEEK_CURRENT, 0); }), ZuStatus::cannotSeek);
    EXPECT_EQ(statusOf([&] { stream->setSize(0); }), ZuStatus::cannotResize);
    stream->close();
    EXPECT_EQ(statusOf([&] { readText(stream, 1); }), ZuStatus::notOpen);
    EXPECT_EQ(::close(pipe.reader), 0) << "the caller's";
    ::close(pipe.writer);
}

TEST(BlockStream, MovesWholeBlocks)
{
    TemporaryFolder const folder;
    std::string const text = numberedText(1800);
    int const file = ::open((folder / "device").c_str(), O_RDWR | O_CREAT, 0600);
    ZuPtr<ZuStream> const writer = BlockStream::create(file, 512, 0, false);
    // One block of 512 goes out and 188 bytes wait, but tell counts them. After the next 1100
    // bytes, 1800 are written: three blocks make 1536 on disk and 264 wait.
    writer->write(text.data(), 700);
    EXPECT_EQ(std::filesystem::file_size(folder / "device"), 512);
    EXPECT_EQ(writer->tell(), 700);
    writer->write(text.data() + 700, 1100);
    EXPECT_EQ(std::filesystem::file_size(folder / "device"), 1536);
    // Closing fills the last block with zeros: 2048 - 1800 = 248. The descriptor stays open, as it
    // is used again below.
    writer->close();
    EXPECT_EQ(readFile(folder / "device"), text + std::string(248, 0));

    // Cuts the padding off, so that the reader meets a last block of only 264 bytes.
    ASSERT_EQ(::ftruncate(file, 1800), 0);
    ::lseek(file, 0, SEEK_SET);
    ZuPtr<ZuStream> const reader = BlockStream::create(file, 512, 0, true);
    EXPECT_EQ(readText(reader, 100), text.substr(0, 100));
    EXPECT_EQ(reader->tell(), 100);
    // A read of 100 bytes takes a whole block from the device, while tell counts only what was
    // handed out.
    EXPECT_EQ(::lseek(file, 0, SEEK_CUR), 512);
    EXPECT_EQ(readText(reader, 1000), text.substr(100, 1000));
    EXPECT_EQ(readText(reader, 1000), text.substr(1100));
    EXPECT_EQ(readText(reader, 1), "");
}

TEST(BlockStream, AFullDeviceShowsInClose)
{
    ZuPtr<ZuStream> const stream = BlockStream::create(::open("/dev/full", O_WRONLY), 512, 0, true);
    // One byte doesn't fill a block, so nothing has reached the device yet and the write succeeds.
    // The failure comes when close writes the padded block, and the stream must count as closed
    // all the same.
    EXPECT_EQ(stream->write("x", 1), 1);
    EXPECT_EQ(statusOf([&] { stream->close(); }), ZuStatus::diskFull);
    EXPECT_FALSE(stream->isOpen());
}

} // namespace
