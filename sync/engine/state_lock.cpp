#include "engine/state_lock.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace Daxel {

namespace {

// The host holds the first byte until it ends, and whoever works the second. The file needn't have them.
constexpr off_t hostByte = 0, workByte = 1;

struct flock bytes(short type, off_t first, off_t last)
{
    struct flock lock {};
    lock.l_type = type;
    lock.l_start = first;
    lock.l_len = last - first + 1;
    return lock;
}

bool setLock(int descriptor, struct flock const& lock)
{
    return fcntl(descriptor, F_SETLK, &lock) == 0;
}

bool isHost(int descriptor, pid_t process)
{
    struct flock lock = bytes(F_WRLCK, hostByte, hostByte);
    return process > 0 && fcntl(descriptor, F_GETLK, &lock) == 0 && lock.l_pid == process;
}

} // namespace

StateLock::Holder StateLock::take(boost::filesystem::path const& file)
{
    if (descriptor_ < 0 && !file.empty())
        descriptor_ = open(file.c_str(), O_WRONLY | O_CREAT | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC, 0600);
    // Where the disk takes no files, or knows no locks, the pair goes on without.
    if (descriptor_ < 0)
        return Holder::self;
    if (setLock(descriptor_, bytes(F_WRLCK, hostByte, workByte)))
        host_ = getpid();
    else if (errno == EAGAIN &&
             !(isHost(descriptor_, host_) && setLock(descriptor_, bytes(F_WRLCK, workByte, workByte))))
        return Holder::other;
    return isOutOfDate() ? Holder::selfAgain : Holder::self;
}

void StateLock::endTurn()
{
    if (descriptor_ >= 0)
        setLock(descriptor_, bytes(F_UNLCK, workByte, workByte));
}

void StateLock::release()
{
    if (descriptor_ >= 0)
        close(descriptor_);
    descriptor_ = -1;
    host_ = user_ = -1;
}

bool StateLock::isMyTurnTheLast() const
{
    struct stat status {};
    return descriptor_ < 0 || (user_ == getpid() && (fstat(descriptor_, &status) != 0 || status.st_size == turn_));
}

// Whoever takes over from another process makes the file longer by a byte, by which that one sees it later on.
bool StateLock::isOutOfDate()
{
    bool const isTakenOver = user_ > 0 && !isMyTurnTheLast();
    struct stat status {};
    if (fstat(descriptor_, &status) == 0)
        turn_ = status.st_size;
    if (isTakenOver && ftruncate(descriptor_, turn_ + 1) == 0)
        ++turn_;
    user_ = getpid();
    return isTakenOver;
}

} // namespace Daxel
