/*
 * Checks file streams against what the system and a plain string say should happen: reading,
 * writing, seeking and resizing, opening and creating, temporary files, pipes and handles from
 * elsewhere. Since stdio buffers writes, a failure may show only later, so many tests accept it in
 * write or in close but insist that it isn't lost. Full disks are imitated with /dev/full, which
 * takes nothing, and with a small tmpfs, which takes a part and needs root. Descriptors and
 * handles belong to the stream unless they are passed as borrowed.
 */
#include "foundation/files/file_stream.h"

#include "foundation/files/copy_file_range.h"
#include "foundation/files/file_system.h"
#include "foundation/streams/buffered_stream.h"

#include "helpers/stream_helpers.h"
#include "helpers/temporary_folder.h"
#include "helpers/wide_path.h"

#include <gtest/gtest.h>

#include <atomic>
#include <csignal>
#include <fcntl.h>
#include <random>
#include <sys/mount.h>
#include <thread>
#include <unistd.h>

namespace {

namespace fs = std::filesystem;

// With no place for a status, a failure throws instead of returning null.
ZuPtr<FileStream> openStream(fs::path const& path, unsigned int access, unsigned int disposition)
{
    return FileStream::create(WidePath(path), access, 0, disposition, nullptr, nullptr, 0);
}

// The same random steps on a string. Pieces are smaller and larger than the buffer of stdio.
TEST(FileStream, ReadsWritesAndResizesInAnyOrder)
{
    TemporaryFolder const folder;
    // The fixed seed repeats the same steps in each run, so the step number in a failure message
    // leads back to the same state.
    std::mt19937 random(1);
    auto const upTo = [&](unsigned int max) { return std::uniform_int_distribution<unsigned int>(0, max)(random); };
    ZuPtr<FileStream> const stream = openStream(folder / "file", ZuFileAccess::readWrite, ZuFileDisposition::createNew);
    std::string expected;
    std::size_t position = 0;
    for (int step = 0; step < 20'000; ++step) {
        SCOPED_TRACE(step);
        // 20 times out of 21 the piece is at most 300 bytes, so that many steps meet the same
        // buffer. The rest go up to 100'000 and pass it by.
        unsigned int const size = upTo(20) ? upTo(300) : upTo(100'000);
        switch (upTo(4)) {
        case 0: {
            std::string read(size, 0);
            read.resize(stream->read(read.data(), size));
            // A position past the end is allowed and reads nothing. substr would throw there,
            // hence the comparison first.
            ASSERT_EQ(read, position < expected.size() ? expected.substr(position, size) : "");
            position += read.size();
            break;
        }
        case 1: {
            std::string const data(size, static_cast<char>('a' + step % 26));
            ASSERT_EQ(stream->write(data.data(), size), size);
            // Only a write that has bytes makes the file longer. With 10 bytes in the file and the
            // position at 15, writing 3 gives 18, and the gap from 10 to 14 reads as zeros, which
            // resize fills in here.
            if (size > 0)
                expected.resize(std::max(expected.size(), position + size));
            // After an empty write past the end the position is still larger than the string, and
            // replace would throw without the min.
            expected.replace(std::min(position, expected.size()), size, data);
            position += size;
            break;
        }
        case 2:
            position = upTo(expected.size() + 100);
            ASSERT_EQ(stream->seek(position, ZU_SEEK_BEGIN, 0), position);
            break;
        case 3: {
            long long const offset = -static_cast<long long>(upTo(100));
            // The place would lie before the start of the file, which is an error and has its own
            // test.
            if (static_cast<long long>(expected.size()) + offset < 0)
                break;
            position = expected.size() + offset;
            ASSERT_EQ(stream->seek(offset, ZU_SEEK_END, zuCurrentSegment), position);
            break;
        }
        case 4:
            if (upTo(9) == 0) {
                // Resizing also moves the position to the new end, whether the file grows or
                // shrinks.
                position = upTo(200'000);
                ASSERT_TRUE(stream->setSize(position));
                expected.resize(position);
            }
        }
        ASSERT_EQ(stream->tell(), position);
        // The size has to count bytes that were written but may still be in the buffer.
        if (upTo(50) == 0) {
            ZuStat stat;
            stream->getStat(&stat);
            ASSERT_EQ(stat.getSize(), expected.size());
        }
    }
    stream->close();
    EXPECT_EQ(readFile(folder / "file"), expected);
}

TEST(FileStream, RefusesPlacesBeforeTheFile)
{
    TemporaryFolder const folder;
    writeFile(folder / "file", "0123456789");
    ZuPtr<FileStream> const stream =
        openStream(folder / "file", ZuFileAccess::readWrite, ZuFileDisposition::openExisting);
    EXPECT_EQ(stream->getStat(nullptr), 0x25E);
    EXPECT_EQ(readText(stream, 2), "01");
    EXPECT_EQ(statusOf([&] { stream->seek(-1, ZU_SEEK_BEGIN, 0); }), ZuStatus::cannotSeek);
    // The file has 10 bytes, so 11 back from the end would be -1.
    EXPECT_EQ(statusOf([&] { stream->seek(-11, ZU_SEEK_END, 0); }), ZuStatus::cannotSeek);
    // From position 2 this sum overflows a signed 64-bit number. It must be refused and not wrap
    // round to a negative place.
    EXPECT_EQ(statusOf([&] { stream->seek(INT64_MAX, ZU_SEEK_CURRENT, 0); }), ZuStatus::cannotSeek);
    EXPECT_EQ(statusOf([&] { stream->seek(0, ZU_SEEK_BEGIN, 1); }), ZuStatus::cannotSeek);
    // An unknown direction is no error: the call just returns the position, which the failed seeks
    // above have left at 2.
    EXPECT_EQ(stream->seek(3, static_cast<ZU_SEEK_DIR>(3), 0), 2) << "no known direction";
    EXPECT_EQ(readText(stream, 2), "23") << "stays where it was";

    EXPECT_EQ(stream->seek(0, ZU_SEEK_END, 0), 10);
    // Reserving 100 bytes at position 10 makes the file 110 long and moves to its new end.
    EXPECT_TRUE(stream->reserve(100, 0));
    EXPECT_EQ(stream->tell(), 110);
    EXPECT_EQ(fs::file_size(folder / "file"), 110);
    stream->close();
    EXPECT_EQ(statusOf([&] {
                  stream->tell();
                  stream->read(nullptr, 1);
              }),
              ZuStatus::notOpen);
}

TEST(FileStream, SaysNoWhereItMayNotWrite)
{
    TemporaryFolder const folder;
    writeFile(folder / "file", "0123456789");
    fs::create_symlink("file", folder / "link");
    ZuPtr<ZuStream> const reader = openStream(folder / "file", ZuFileAccess::read, ZuFileDisposition::openExisting);
    EXPECT_FALSE(reader->setSize(1));
    EXPECT_FALSE(reader->reserve(1, 0));
    EXPECT_NE(statusOf([&] { reader->write("x", 1); }), 0);
    // The refused calls have moved the position from 0 to 2, and reading goes on from there.
    EXPECT_EQ(readText(reader, 3), "234") << "still good for reading";
    unsigned int status = 0;
    // The flag forbids opening a link as the last part of the path. The target must not have been
    // truncated before that shows.
    zuCreateFileStream(WidePath(folder / "link"), ZuFileAccess::write, 0, ZuFileDisposition::truncateExisting, &status,
                       nullptr, ZuFileFlag::noFollow);
    EXPECT_EQ(status, ZuStatus::tooManyLinks);
    EXPECT_EQ(readFile(folder / "file"), "0123456789");
}

TEST(FileStream, MakesTheFoldersOfItsPathWhenAsked)
{
    TemporaryFolder const folder;
    WidePath const path(folder / "a/b/file");
    unsigned int status = 0;
    // With a status to fill in, the failure gives a null stream and doesn't throw.
    EXPECT_FALSE(
        FileStream::create(path, ZuFileAccess::readWrite, 0, ZuFileDisposition::createNew, &status, nullptr, 0));
    EXPECT_EQ(status, ZuStatus::fileNotFound);
    constexpr unsigned int withFolders = ZuFileDisposition::createNew | ZuFileDisposition::createFolders;
    EXPECT_TRUE(FileStream::create(path, ZuFileAccess::readWrite, 0, withFolders, &status, nullptr, 0));
    try {
        // The file exists by now, and createNew insists on making it. Without a status the
        // exception carries the code and the path.
        FileStream::create(path, ZuFileAccess::readWrite, 0, withFolders, nullptr, nullptr, 0);
        ADD_FAILURE() << "made twice";
    } catch (ZuFileException const& e) {
        EXPECT_EQ(e.getStatus(), ZuStatus::alreadyExists);
        EXPECT_EQ(e.getFileName(), path);
    }
    // The path goes on below a/b/file, which is a file. Even with createFolders it can't become a
    // folder.
    FileStream::create(WidePath(folder / "a/b/file/..namedfork/rsrc"), ZuFileAccess::readWrite, 0, withFolders, &status,
                       nullptr, 0);
    EXPECT_EQ(status, ZuStatus::fileNotFound);
}

TEST(FileStream, WhoMakesAFileMayReadAndChangeItLater)
{
    TemporaryFolder const folder;
    // The access asked for now must not limit the permissions on disk: a file made only for
    // writing still has to be readable for its owner later.
    for (unsigned int const access : {ZuFileAccess::read, ZuFileAccess::write, ZuFileAccess::readWrite}) {
        fs::path const file = folder / std::to_string(access);
        openStream(file, access, ZuFileDisposition::openAlways);
        EXPECT_EQ(fs::status(file).permissions(), fs::perms::owner_read | fs::perms::owner_write) << access;
    }
}

TEST(FileStream, ATemporaryFileIsLeftByNobody)
{
    TemporaryFolder const folder;
    ZuPtr<FileStream> stream = FileStream::createTemp(WidePath(folder.path()), nullptr, ZuFileFlag::temporary);
    // The file has no name in the folder even while it is open, so nothing is left behind however
    // the process ends.
    EXPECT_TRUE(fs::is_empty(folder.path())) << "a killed process would leave it";
    EXPECT_EQ(stream->write("0123456789", 10), 10);
    stream->seek(4, ZU_SEEK_BEGIN, 0);
    stream->write("x", 1);

    // With no name to open again, the clone has to get at the same file in another way. It starts
    // where the stream is, at 5, and from then on each has its own position.
    ZuPtr<ZuStream> copy = stream->clone();
    EXPECT_EQ(copy->tell(), 5);
    EXPECT_EQ(readText(copy, 3), "567");
    copy->seek(4, ZU_SEEK_BEGIN);
    // The x was written just before cloning, so the clone has to see bytes that may have been in
    // the buffer.
    EXPECT_EQ(readText(copy, 1), "x");
    EXPECT_EQ(stream->tell(), 5);
    copy = nullptr;
    // Releasing the clone must not close the file for the original.
    EXPECT_EQ(readText(stream, 3), "567");
}

TEST(FileStream, AFullDiskShowsAtTheLatestInClose)
{
    // The sizes reach from what waits in a buffer to what is far too large for one, so the error
    // may come from any of the three calls below.
    for (std::size_t const size : {10, 5'000, 100'000}) {
        for (bool const buffered : {false, true}) {
            ZuPtr<ZuStream> stream = openStream("/dev/full", ZuFileAccess::write, ZuFileDisposition::openExisting);
            // Keeps the file stream itself within reach, as stream may be replaced by the buffer
            // in front of it. It is closed last, in case the buffer's close didn't report the
            // failure.
            ZuPtr<ZuStream> const file = stream;
            if (buffered)
                stream = BufferedStream::create(stream, 1000);
            std::string const data(size, 'x');
            EXPECT_EQ(statusOf([&] {
                          stream->write(data.data(), data.size());
                          stream->close();
                          file->close();
                      }),
                      ZuStatus::diskFull)
                << size << buffered;
        }
    }
}

// Taken away even if the test ends early.
struct SmallDisk : TemporaryFolder {
    // Set after the base class has made the folder to mount on. The destructor runs before the
    // base's, so the disk is gone before the folder is removed, and MNT_DETACH allows that even
    // while a file on it is open.
    bool const isThere = ::mount("tmpfs", path().c_str(), "tmpfs", 0, "size=65536") == 0;
    ~SmallDisk() { ::umount2(path().c_str(), MNT_DETACH); }
};

TEST(FileStream, AFullFileSystemKeepsWhatFits)
{
    SmallDisk const folder;
    if (!folder.isThere)
        GTEST_SKIP() << "Only root can make a small disk";
    ZuPtr<FileStream> const stream = openStream(folder / "file", ZuFileAccess::write, ZuFileDisposition::createNew);
    // Two of these make 100'000 bytes for a disk of 65'536, so 15'536 of the second still fit.
    std::string const data(50'000, 'x');
    EXPECT_EQ(stream->write(data.data(), data.size()), data.size());
    EXPECT_EQ(statusOf([&] {
                  stream->write(data.data(), data.size());
                  stream->close();
              }),
              ZuStatus::diskFull);
    // If the write failed, the close after it was skipped and happens here. The failure has been
    // reported once and must not come again.
    stream->close();
    // The part of the second write that fitted has to be there, and nothing may be lost from the
    // first.
    EXPECT_EQ(readFile(folder / "file"), std::string(65536, 'x'));
}

TEST(FileStream, WhatAFilterCouldNotReportShowsInClose)
{
    SmallDisk const folder;
    if (!folder.isThere)
        GTEST_SKIP() << "Only root can make a small disk";
    ZuPtr<FileStream> const stream = openStream(folder / "file", ZuFileAccess::write, ZuFileDisposition::createNew);
    std::string const data(100'000, 'x');
    // The buffer holds all the data until it is released at the end of this statement. A
    // destructor can't throw, so the file stream has to remember that the disk was full until
    // someone closes it.
    BufferedStream::create(stream, data.size())->write(data.data(), data.size());
    EXPECT_EQ(statusOf([&] { stream->close(); }), ZuStatus::diskFull);
}

// An archive writer cuts off the item that didn't fit.
TEST(FileStream, GoesOnAfterAFailureWhenItsBytesAreCutOff)
{
    SmallDisk const folder;
    if (!folder.isThere)
        GTEST_SKIP() << "Only root can make a small disk";
    std::string const tooMuch(100'000, 'x');
    // Once "first" is already on the disk, and once it may still be in the buffer when the disk
    // fills up. It must survive in both cases.
    for (bool const isOnDisk : {true, false}) {
        ZuPtr<FileStream> const stream =
            openStream(folder / "file", ZuFileAccess::readWrite, ZuFileDisposition::createAlways);
        stream->write("first", 5);
        if (isOnDisk)
            stream->flush();
        // Takes up what is left of the disk. The temporary closes the file at the end of the line.
        std::ofstream(folder / "other") << tooMuch;
        EXPECT_EQ(statusOf([&] { stream->write(tooMuch.data(), tooMuch.size()); }), ZuStatus::diskFull);
        fs::remove(folder / "other");
        // There is room again, but bytes are missing from the failed write, and anything put
        // behind them would stand in the wrong place. The stream therefore keeps refusing.
        EXPECT_EQ(statusOf([&] { stream->write("second", 6); }), ZuStatus::diskFull);
        // Cuts back to the part that is known to be good. This clears the failure and puts the
        // position at 5, where "second" belongs.
        stream->setSize(5);
        stream->write("second", 6);
        stream->close();
        EXPECT_EQ(readFile(folder / "file"), "firstsecond");
    }
}

TEST(FileStream, AReadErrorIsNotTheEndOfTheFile)
{
    TemporaryFolder const folder;
    // Opening a folder for reading succeeds on Linux, and only the read fails.
    ZuPtr<ZuStream> const asFile = openStream(folder.path(), ZuFileAccess::read, ZuFileDisposition::openExisting);
    EXPECT_EQ(statusOf([&] { readText(asFile, 10); }), ZuStatus::pathIsFolder);
    // No process has memory at 0.
    ZuPtr<ZuStream> const unreadable =
        openStream("/proc/self/mem", ZuFileAccess::read, ZuFileDisposition::openExisting);
    // Asks twice, because the second try must not pass for the end of the file either.
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(statusOf([&] { readText(unreadable, 10); }), ZuStatus::fileError);
}

TEST(FileStream, APipeCanOnlyGoOn)
{
    int ends[2];
    ASSERT_EQ(::pipe(ends), 0);
    ZuPtr<ZuStream> const writer = zuCreateFileStreamFromDescriptor(ends[1], ZuFileFlag::borrowed, 0, 0, "w");
    EXPECT_EQ(writer->write("0123456789", 10), 10);
    // Asking for the position counts the bytes written, though a pipe has none of its own.
    EXPECT_EQ(writer->seek(0, ZU_SEEK_CURRENT), 10);
    EXPECT_EQ(statusOf([&] { writer->seek(0, ZU_SEEK_BEGIN); }), ZuStatus::cannotSeek);
    EXPECT_EQ(writer->getStat(nullptr) & (ZuStreamState::canSeek | ZuStreamState::canRewind), 0);
    writer->close();
    ASSERT_EQ(::write(ends[1], "abc", 3), 3) << "still the caller's";
    ::close(ends[1]);

    ZuPtr<ZuStream> const reader = zuCreateFileStreamFromDescriptor(ends[0], 0, 0, 0, "r");
    // Asks for 100 bytes and gets 13. The read ends there because both the stream and the caller
    // have finished with the writing end, which was closed just before.
    EXPECT_EQ(readText(reader, 100), "0123456789abc");
    reader->close();
    // The descriptor wasn't borrowed this time, so the stream has closed it already.
    EXPECT_EQ(::close(ends[0]), -1);
}

// Also where whoever shares the pipe has set it not to wait.
TEST(FileStream, APipeGoesOnAfterASignal)
{
    for (int const pipeFlags : {0, O_NONBLOCK}) {
        SCOPED_TRACE(pipeFlags);
        struct sigaction handled = {}, before;
        // The handler does nothing, but without SA_RESTART in the flags it interrupts a waiting
        // read or write, which then fails with EINTR.
        handled.sa_handler = [](int) {};
        ASSERT_EQ(::sigaction(SIGUSR1, &handled, &before), 0);
        std::string const sent = numberedText(1'000'000);
        int ends[2];
        ASSERT_EQ(::pipe2(ends, pipeFlags), 0);
        std::string received;
        std::atomic<bool> isReading = true;
        std::thread reading([&] {
            ZuPtr<ZuStream> const reader = zuCreateFileStreamFromDescriptor(ends[0], 0, 0, 0, "r");
            // One byte more than was sent, so that the read has to go on to the end of the pipe
            // and bytes that came twice would show.
            received = readText(reader, sent.size() + 1);
            isReading = false;
        });
        std::thread writing([&] {
            ZuPtr<ZuStream> const writer = zuCreateFileStreamFromDescriptor(ends[1], 0, 0, 0, "w");
            for (std::size_t at = 0; at < sent.size(); at += 1000) {
                writer->write(sent.data() + at, 1000);
                // Ten pauses, one for each 100'000 bytes, let the reader empty the pipe, so that
                // signals also reach it while it waits.
                if (at % 100'000 == 0)
                    std::this_thread::sleep_for(std::chrono::milliseconds(5));
            }
            writer->close();
        });
        // Signals go out until the reader is done. The writer may have ended before, but its
        // handle stays valid because both threads are joined only after this loop.
        while (isReading) {
            ::pthread_kill(reading.native_handle(), SIGUSR1);
            ::pthread_kill(writing.native_handle(), SIGUSR1);
            std::this_thread::sleep_for(std::chrono::microseconds(100));
        }
        // The old handler comes back only after both threads are gone, as SIGUSR1 would end the
        // process by default.
        writing.join();
        reading.join();
        ::sigaction(SIGUSR1, &before, nullptr);
        EXPECT_TRUE(received == sent);
    }
}

TEST(FileStream, AClosedPipeIsAnError)
{
    int ends[2];
    ASSERT_EQ(::pipe(ends), 0);
    ::close(ends[0]);
    ZuPtr<ZuStream> const writer = zuCreateFileStreamFromDescriptor(ends[1], 0, 0, 0, "w");
    // Ten bytes stay in the buffer, so this succeeds even though nobody can read them. The broken
    // pipe shows when close sends them.
    writer->write("0123456789", 10);
    EXPECT_EQ(statusOf([&] { writer->close(); }), ZuStatus::notOpen);
}

TEST(FileStream, DoesNotPromiseToGoBackWhereAllIsAppended)
{
    TemporaryFolder const folder;
    writeFile(folder / "file", "before");
    // In append mode the system puts each write at the end, wherever the position is. The stream
    // must not offer to go back, and it starts at 6, the length of "before".
    ZuPtr<ZuStream> const stream = zuCreateFileStreamFromHandle(std::fopen((folder / "file").c_str(), "a"), 0);
    EXPECT_EQ(stream->getStat(nullptr) & (ZuStreamState::canSeek | ZuStreamState::canRewind), 0);
    EXPECT_EQ(stream->tell(), 6);
    stream->write(", after", 7);
    EXPECT_EQ(statusOf([&] { stream->seek(6, ZU_SEEK_BEGIN); }), ZuStatus::cannotSeek);
    stream->close();
    EXPECT_EQ(readFile(folder / "file"), "before, after");
}

TEST(FileStream, IsNotCopiedInsideTheSystemToAnOutputThatCanOnlyGoOn)
{
    TemporaryFolder const folder;
    writeFile(folder / "from", "0123456789");
    ZuPtr<FileStream> const from = openStream(folder / "from", ZuFileAccess::read, ZuFileDisposition::openExisting);
    int const file = ::open((folder / "to").c_str(), O_WRONLY | O_CREAT, 0600);
    // Written without the stream's knowledge. The copy below has to land behind these 8 bytes and
    // not on top of them.
    ASSERT_EQ(::write(file, "before, ", 8), 8);
    ZuPtr<ZuStream> const to = zuCreateFileStreamFromDescriptor(file, 0, 0, 0, "w");
    // 0 means that nothing was copied this way, and copyTo still has to bring over all 10 bytes.
    EXPECT_EQ(copyFileRange(*from, *interfaceOf<FileStream>(&*to), 10), 0);
    from->copyTo(to, zuCopyAll, nullptr, nullptr);
    to->close();
    EXPECT_EQ(readFile(folder / "to"), "before, 0123456789");
}

TEST(FileStream, RefusesStdioOverMemory)
{
    char memory[10];
    std::FILE* const handle = ::fmemopen(memory, sizeof memory, "w");
    // Such a handle has no descriptor behind it. Being refused, it still belongs to the caller,
    // who closes it below.
    EXPECT_EQ(statusOf([&] { zuCreateFileStreamFromHandle(handle, 0); }), ZuStatus::invalidArgument);
    std::fclose(handle);
}

TEST(FileStream, TheSameFileHasTheSameNumbers)
{
    TemporaryFolder const folder;
    writeFile(folder / "file", "x");
    fs::create_hard_link(folder / "file", folder / "link");
    ZuExtraStat::Info file, link;
    ZuStat stat;
    openStream(folder / "file", ZuFileAccess::read, ZuFileDisposition::openExisting)->getExtraStat(&stat, &file);
    // Either result may be left out by passing null.
    openStream(folder / "link", ZuFileAccess::read, ZuFileDisposition::openExisting)->getExtraStat(nullptr, &link);
    EXPECT_EQ(file.device, link.device);
    EXPECT_EQ(file.serialNumber, link.serialNumber);
    EXPECT_EQ(file.linkCount, 2);
    // The stream reports the path with links resolved, so the expected one has to be resolved too,
    // in case the temporary folder is reached through a link.
    EXPECT_EQ(stat.getName(), WidePath(fs::canonical(folder / "file")));

    std::FILE* const handle = std::fopen((folder / "file").c_str(), "r");
    zuCreateFileStreamFromHandle(handle, 0)->getStat(&stat);
    EXPECT_EQ(stat.getAttributes(), 0x81A40080);
    // A stream made from a bare handle fills in the attributes and nothing else, as the mask says.
    EXPECT_EQ(stat.getUsageMask(), ZuStatField::attributes);
}

} // namespace
