/*
 * Opens pipes, devices and sockets as streams without waiting for ever at a pipe. Sockets are
 * connected through the file system and skip the waiting. The rest is opened in non-blocking mode,
 * again and again while a pipe to be written has no reader, and a pipe to be read then waits for a
 * writer. Patience limits both waits together; after them blocking mode is restored and the
 * descriptor goes to the stream.
 */
#include "archive/disk/special_file.h"

#include "foundation/files/descriptor.h"
#include "foundation/files/file_system.h"

#include <Brimcore/foundation/text_conversion.h>

#include <fcntl.h>
#include <poll.h>
#include <sys/stat.h>

#include <cerrno>
#include <chrono>

namespace {

constexpr int waitingStep = 50; // milliseconds

class Patience {
public:
    explicit Patience(std::function<bool()> const& isCancelled) : isCancelled_(isCancelled) {}

    // Cancelling is asked first, so it wins when the time is up as well. The 5 seconds count from
    // construction, not from each call.
    void check() const
    {
        if (isCancelled_())
            throw ZuException(ZuStatus::cancelled);
        if (std::chrono::steady_clock::now() > end_)
            throw ZuException(ZuStatus::openFailed);
    }

private:
    std::function<bool()> const& isCancelled_;
    std::chrono::steady_clock::time_point const end_ = std::chrono::steady_clock::now() + std::chrono::seconds(5);
};

// Whether somebody has opened the pipe to write, even if nothing has come yet.
bool hasWriter(int pipe)
{
    pollfd awaited{pipe, POLLIN, 0};
    if (::poll(&awaited, 1, waitingStep) > 0)
        return true;
    int ends[2];
    if (::pipe2(ends, O_CLOEXEC) != 0)
        return false;
    Descriptor const out(ends[0]), in(ends[1]);
    // On an empty pipe tee gives 0 when there is no writer, and -1 when there is one that hasn't
    // written yet. It copies without consuming, so a byte that has just come is still there for
    // the reader.
    return ::tee(pipe, in.number(), 1, SPLICE_F_NONBLOCK) != 0;
}

// -1 while nobody reads from the pipe.
int openWithoutWaiting(char const* path, bool isPipe, int access)
{
    int const file = ::open(path, access | O_NONBLOCK | O_NOCTTY | O_CLOEXEC);
    // ENXIO is what a pipe opened to write gives while it has no reader; from a device it is a
    // real failure.
    if (file < 0 && !(isPipe && errno == ENXIO))
        throw ZuException(g_pFileSystem->lookupError(errno));
    // Only a pause, so that the caller's loop doesn't spin.
    if (file < 0)
        ::poll(nullptr, 0, waitingStep);
    return file;
}

int connectSocket(wchar_t const* path, unsigned int mode, unsigned int access)
{
    ZuStat node(nullptr, 0);
    node.setAttributes(mode << 16);
    std::FILE* file = nullptr;
    if (unsigned int const status =
            g_pFileSystem->openFile(&file, path, access, 0, ZuFileDisposition::openExisting, 0, &node))
        throw ZuException(status);
    // A duplicate, because closing the file takes its own descriptor with it.
    int const descriptor = ::fcntl(::fileno(file), F_DUPFD_CLOEXEC, 0);
    g_pFileSystem->closeFile(file);
    return descriptor;
}

} // namespace

bool isSpecialFile(unsigned int mode)
{
    return S_ISFIFO(mode) || S_ISCHR(mode) || S_ISBLK(mode) || S_ISSOCK(mode);
}

ZuPtr<ZuStream> openSpecialFile(wchar_t const* path, unsigned int mode, unsigned int access,
                                std::function<bool()> const& isCancelled)
{
    constexpr unsigned short blockSize = 512, timeout = 5;

    if (S_ISSOCK(mode))
        return zuCreateFileStreamFromDescriptor(connectSocket(path, mode, access),
                                                ZuFileFlag::select | ZuFileFlag::socket, blockSize, timeout, nullptr);
    std::string const name = nativeFromWide(path);
    bool const isPipe = S_ISFIFO(mode), reads = access == ZuFileAccess::read;
    int const direction = reads ? O_RDONLY : O_WRONLY;
    Patience patience(isCancelled);
    int opened = -1;
    while ((opened = openWithoutWaiting(name.c_str(), isPipe, direction)) < 0)
        patience.check();
    Descriptor file(opened);
    // A non-blocking open to read succeeds even without a writer, and a read would then meet the
    // end of the data at once.
    while (isPipe && reads && !hasWriter(file.number()))
        patience.check();
    ::fcntl(file.number(), F_SETFL, direction);
    unsigned short const kind = S_ISBLK(mode)    ? +ZuFileFlag::block
                                : S_ISFIFO(mode) ? ZuFileFlag::select | ZuFileFlag::lookAhead
                                                 : +ZuFileFlag::select;
    return zuCreateFileStreamFromDescriptor(file.release(), kind, blockSize, timeout, nullptr);
}
