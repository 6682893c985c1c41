#include "foundation/files/select_stream.h"

#include "foundation/files/broken_pipe.h"
#include "foundation/files/system_error_status.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

unsigned int chunkSizeOf(int descriptor)
{
    long const size = ::fpathconf(descriptor, _PC_PIPE_BUF);
    return size > 0 ? size : 1024;
}

} // namespace

unsigned int HeldBytes::take(unsigned char* to, unsigned int size)
{
    unsigned int const count = std::min(size, end_ - start_);
    std::memcpy(to, bytes_.get() + start_, count);
    start_ += count;
    return count;
}

ZuPtr<SelectStream> SelectStream::create(int descriptor, unsigned short timeout, bool socket, bool lookAhead, bool owns)
{
    return makeObject<SelectStream>(descriptor, timeout, socket, lookAhead, owns);
}

SelectStream::SelectStream(int descriptor, unsigned short timeout, bool socket, bool lookAhead, bool owns)
    : descriptor_(descriptor), timeout_(lookAhead ? 0 : timeout), socket_(socket), owns_(owns),
      chunkSize_(chunkSizeOf(descriptor)), ahead_(lookAhead ? std::make_unique<HeldBytes>(chunkSize_) : nullptr)
{
}

SelectStream::~SelectStream()
{
    try {
        SelectStream::close();
    } catch (...) {
        // Whoever needs to know has closed the stream.
    }
}

void* SelectStream::getInterface(unsigned int id)
{
    return partOf<ZuStream, SelectStream>(this, id);
}

void SelectStream::requireOpen() const
{
    if (descriptor_ == -1)
        throw ZuException(ZuStatus::notOpen);
}

void SelectStream::waitFor(short event) const
{
    pollfd awaited{descriptor_, event, 0};
    int const ready = ::poll(&awaited, 1, timeout_ ? timeout_ * 1000 : -1);
    // A signal is the application's way to end the wait.
    if (ready < 0)
        throw ZuException(ZuStatus::cancelled);
    if (ready == 0)
        throw ZuFileException(ZuStatus::timedOut, nullptr, ZuStatus::timedOut);
}

unsigned int SelectStream::receive(void* to, unsigned int size) const
{
    if (timeout_)
        waitFor(POLLIN);
    for (;;) {
        ssize_t const count = ::read(descriptor_, to, size);
        if (count >= 0)
            return count;
        // What the data came from is gone, so that was all.
        if (errno == ENOENT)
            return 0;
        if (errno == EAGAIN)
            waitFor(POLLIN);
        else if (errno != EINTR)
            throwSystemError(nullptr, errno);
    }
}

unsigned int SelectStream::send(void const* from, unsigned int size) const
{
    if (timeout_)
        waitFor(POLLOUT);
    for (;;) {
        ssize_t const count =
            socket_ ? ::send(descriptor_, from, size, MSG_NOSIGNAL) : ::write(descriptor_, from, size);
        if (count >= 0)
            return count;
        if (errno == EAGAIN)
            waitFor(POLLOUT);
        else if (errno == EMSGSIZE && size > 1)
            size /= 2;
        else if (errno != EINTR)
            throwSystemError(nullptr, errno);
    }
}

unsigned int SelectStream::read(void* buffer, unsigned int size)
{
    requireOpen();
    if (!buffer)
        throw ZuException(ZuStatus::invalidArgument);
    auto* const bytes = static_cast<unsigned char*>(buffer);
    unsigned int total = 0;
    while (total < size) {
        unsigned int const wanted = size - total;
        bool const fromAhead = ahead_ && (ahead_->size() > 0 || wanted < chunkSize_);
        if (fromAhead && ahead_->size() == 0)
            ahead_->refill([this](void* to, unsigned int room) { return receive(to, room); });
        unsigned int const count =
            fromAhead ? ahead_->take(bytes + total, wanted) : receive(bytes + total, std::min(wanted, chunkSize_));
        if (count == 0)
            break;
        total += count;
        position_ += count;
    }
    return total;
}

unsigned int SelectStream::write(void const* buffer, unsigned int size)
{
    requireOpen();
    if (size == 0)
        return 0;
    if (!buffer)
        throw ZuException(ZuStatus::invalidArgument);
    BrokenPipeAsError const guard(!socket_);
    for (unsigned int total = 0; total < size;) {
        unsigned int const count = send(static_cast<char const*>(buffer) + total, std::min(size - total, chunkSize_));
        total += count;
        position_ += count;
    }
    return size;
}

unsigned long long SelectStream::seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment)
{
    if (offset != 0 || origin != ZU_SEEK_CURRENT || segment != zuCurrentSegment)
        throw ZuException(ZuStatus::cannotSeek);
    return position_;
}

void SelectStream::close()
{
    int const descriptor = std::exchange(descriptor_, -1);
    position_ = 0;
    if (descriptor == -1 || !owns_)
        return;
    if (socket_)
        ::shutdown(descriptor, SHUT_RDWR);
    if (::close(descriptor) != 0 && errno != EINTR)
        throwSystemError(nullptr, errno);
}

bool SelectStream::setSize(unsigned long long)
{
    throw ZuException(ZuStatus::cannotResize);
}

bool SelectStream::reserve(unsigned int, unsigned int)
{
    throw ZuException(ZuStatus::cannotResize);
}

unsigned int SelectStream::getStat(ZuStat* stat)
{
    constexpr unsigned int regularFile = 0x81A4 << 16;
    if (stat) {
        stat->setUsageMask(0);
        stat->setAttributes(regularFile | ZuAttribute::normal);
    }
    return ZuStreamState::readable | ZuStreamState::writable;
}
