// Each call has its own name here, also those for large files.
#undef _FILE_OFFSET_BITS

#include "killed_process.h"

#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <sys/sendfile.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/syscall.h>
#include <sys/uio.h>
#include <unistd.h>

namespace Daxel::KilledProcess {

namespace {

// Counts down to the call at which the end comes. At 0 none is due: no end was set, or isOver
// already tells of it.
int callsLeft = 0;
int callsBeforeFailure = 0;
int failure = EIO;
bool isOver = false;
// A count and not a flag, so that bystanders may be nested.
int bystanders = 0;

} // namespace

void dieAt(int call)
{
    // Also brings a dead process back to life, for the next run in the same test program. What
    // failAt() has set stays as it is.
    callsLeft = call;
    isOver = false;
}

bool isDead()
{
    return isOver;
}

void failAt(int call, int error)
{
    callsBeforeFailure = call;
    failure = error;
}

std::optional<std::uint64_t> freeBlocks;

std::string undeletable;
// Functions that do nothing, since calling an empty std::function would throw. Whoever resets one
// must do so with such a function, not with nullptr.
std::function<void()> whenDiskIsSaved = [] {};
std::function<void()> afterWrite = [] {};

Bystander::Bystander()
{
    ++bystanders;
}

Bystander::~Bystander()
{
    --bystanders;
}

namespace {

// Decides for each counted call whether it goes through. After dieAt(3) two calls pass, and the
// third and all later ones fail with EIO until dieAt() is called again. After failAt(3, ENOSPC)
// only the third fails, with ENOSPC. Both counts go down together, while a bystander's calls pass
// without touching either.
bool mayChange()
{
    if (bystanders > 0)
        return true;
    if (callsLeft > 0 && --callsLeft == 0)
        isOver = true;
    bool const fails = callsBeforeFailure > 0 && --callsBeforeFailure == 0;
    if (isOver || fails)
        errno = fails ? failure : EIO;
    return !isOver && !fails;
}

// Makes the system call directly, because the C library's function of that name is replaced below
// and would lead back here. A refused call looks like one that the kernel turned down: -1, with
// errno set by mayChange().
template <class... Arguments>
long changing(long number, Arguments... arguments)
{
    return mayChange() ? syscall(number, arguments...) : -1;
}

// afterWrite runs as a bystander's. A write of its own therefore isn't counted and doesn't call
// afterWrite again, which could go on without end.
template <class... Arguments>
ssize_t writing(long number, Arguments... arguments)
{
    ssize_t const written = changing(number, arguments...);
    if (bystanders == 0) {
        Bystander const other;
        afterWrite();
    }
    return written;
}

// Only an open that may create or empty a file counts as a change. One that merely allows writing
// is let through, as the write itself will be counted.
int openFile(int folder, char const* path, int flags, mode_t mode)
{
    bool const isChange = (flags & (O_CREAT | O_TRUNC)) != 0;
    return static_cast<int>(isChange ? changing(SYS_openat, folder, path, flags, mode)
                                     : syscall(SYS_openat, folder, path, flags, mode));
}

} // namespace

} // namespace Daxel::KilledProcess

using namespace Daxel::KilledProcess;

// The engine's code calls these, and so do the libraries that it uses, instead of those of the C library. Hidden like
// all other names here, they would be out of the reach of those libraries.
#pragma GCC visibility push(default)
extern "C" {

#define OPEN_WITH_MODE(folder, path, flags)                                                                            \
    va_list arguments;                                                                                                 \
    va_start(arguments, flags);                                                                                        \
    mode_t const mode = (flags) & (O_CREAT | O_TMPFILE) ? va_arg(arguments, mode_t) : 0;                               \
    va_end(arguments);                                                                                                 \
    return openFile(folder, path, flags, mode)

int open(char const* path, int flags, ...)
{
    OPEN_WITH_MODE(AT_FDCWD, path, flags);
}

int open64(char const* path, int flags, ...)
{
    OPEN_WITH_MODE(AT_FDCWD, path, flags);
}

#undef OPEN_WITH_MODE

// With 64-bit file offsets set by the macro that is undefined above, std::fopen would be this very
// function and call itself. "r" and "rb" aren't counted, "r+" is.
FILE* fopen64(char const* path, char const* mode)
{
    return !std::strpbrk(mode, "wa+") || mayChange() ? std::fopen(path, mode) : nullptr;
}

ssize_t write(int file, void const* data, size_t size)
{
    return writing(SYS_write, file, data, size);
}

ssize_t writev(int file, iovec const* parts, int count)
{
    return changing(SYS_writev, file, parts, count);
}

ssize_t pwrite64(int file, void const* data, size_t size, off64_t offset)
{
    return writing(SYS_pwrite64, file, data, size, offset);
}

ssize_t sendfile(int to, int from, off_t* offset, size_t size) noexcept
{
    return changing(SYS_sendfile, to, from, offset, size);
}

int ftruncate64(int file, off64_t size) noexcept
{
    return static_cast<int>(changing(SYS_ftruncate, file, size));
}

int rename(char const* from, char const* to) noexcept
{
    return static_cast<int>(changing(SYS_rename, from, to));
}

int renameat2(int fromFolder, char const* from, int toFolder, char const* to, unsigned int flags) noexcept
{
    return static_cast<int>(changing(SYS_renameat2, fromFolder, from, toFolder, to, flags));
}

int unlink(char const* path) noexcept
{
    // Comes before the count, so a refused deletion uses up no call of dieAt() or failAt().
    if (undeletable == path) {
        errno = EACCES;
        return -1;
    }
    return static_cast<int>(changing(SYS_unlink, path));
}

int unlinkat(int folder, char const* path, int flags) noexcept
{
    return static_cast<int>(changing(SYS_unlinkat, folder, path, flags));
}

int rmdir(char const* path) noexcept
{
    return static_cast<int>(changing(SYS_rmdir, path));
}

int mkdir(char const* path, mode_t mode) noexcept
{
    return static_cast<int>(changing(SYS_mkdir, path, mode));
}

int chmod(char const* path, mode_t mode) noexcept
{
    return static_cast<int>(changing(SYS_chmod, path, mode));
}

int fchmod(int file, mode_t mode) noexcept
{
    return static_cast<int>(changing(SYS_fchmod, file, mode));
}

int utimensat(int folder, char const* path, timespec const times[2], int flags) noexcept
{
    return static_cast<int>(changing(SYS_utimensat, folder, path, times, flags));
}

int futimens(int file, timespec const times[2]) noexcept
{
    return static_cast<int>(changing(SYS_utimensat, file, nullptr, times, 0));
}

int statvfs64(char const* path, struct statvfs64* disk) noexcept
{
    int const item = static_cast<int>(syscall(SYS_openat, AT_FDCWD, path, O_PATH | O_CLOEXEC, 0));
    // The handle leads to fstatvfs64, which isn't replaced here; statvfs64 would call itself.
    int const result = fstatvfs64(item, disk);
    syscall(SYS_close, item);
    // Counted in blocks of the disk, not in bytes: 10 means 40,960 bytes where a block has 4096.
    if (freeBlocks)
        disk->f_bfree = disk->f_bavail = *freeBlocks;
    return result;
}

// No power cut comes in a test, and other programs may have written much.
int syncfs(int) noexcept
{
    whenDiskIsSaved();
    return 0;
}

} // extern "C"
#pragma GCC visibility pop
