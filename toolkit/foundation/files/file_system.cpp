/*
 * Implements the file system calls that need little more than one system call, and holds the
 * object that the toolkit shares. Wide paths bound for the system pass through nativePath, which
 * throws for null. Failures come back differently by method: some throw the system's error, others
 * answer false or a neutral value.
 */
#include "foundation/files/file_system.h"

#include "foundation/files/system_error_status.h"

#include <Brimcore/foundation/text_conversion.h>

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/sysmacros.h>
#include <unistd.h>

// The pointer is never destroyed, because streams may still be closed while the process ends.
ZuPtr<FileSystem>& g_pFileSystem = *new ZuPtr<FileSystem>(FileSystem::create());

ZuPtr<ZuFileSystem2> zuCreateFileSystem()
{
    return FileSystem::create();
}

void* FileSystem::getInterface(unsigned int id)
{
    return partOf<ZuFileSystem, ZuFileSystem2, FileSystem>(this, id);
}

std::string FileSystem::nativePath(wchar_t const* path)
{
    if (!path)
        throw ZuException(ZuStatus::invalidArgument);
    return nativeFromWide(path);
}

void FileSystem::setOwner(int descriptor, std::string const& path, ZuStat const& stat)
{
    // As an ID, -1 tells chown to leave that one alone: with only a group of 100 known, the call
    // gets (-1, 100) and the user stays.
    constexpr unsigned int unchanged = -1;
    if (!stat.knows(ZuStatField::userId | ZuStatField::groupId) || ::geteuid() != 0)
        return;
    unsigned int const user = stat.knows(ZuStatField::userId) ? stat.getUserID() : unchanged;
    unsigned int const group = stat.knows(ZuStatField::groupId) ? stat.getGroupID() : unchanged;
    // Not every file system knows owners, and then there is nothing to restore.
    [[maybe_unused]] int const result =
        descriptor < 0 ? ::lchown(path.c_str(), user, group) : ::fchown(descriptor, user, group);
}

unsigned int FileSystem::lookupError(unsigned int systemError)
{
    return statusOfSystemError(systemError);
}

bool FileSystem::deleteFile(wchar_t const* path)
{
    return ::unlink(nativePath(path).c_str()) == 0;
}

bool FileSystem::moveFile(wchar_t const* from, wchar_t const* to)
{
    if (::rename(nativePath(from).c_str(), nativePath(to).c_str()) == 0)
        return true;
    // A rename can't cross file systems. That one case answers false, which leaves the caller free
    // to copy instead; other errors throw.
    if (int const error = errno; error != EXDEV)
        throwSystemError(from, error);
    return false;
}

bool FileSystem::getFreeSpace(wchar_t const* path, unsigned long long& out)
{
    out = 0;
    struct statvfs space;
    if (::statvfs(nativePath(path).c_str(), &space) != 0)
        throwSystemError(path, errno);
    // The 1ULL keeps the product from being computed in a narrower type: units of 4096 bytes with
    // 1000 available give 4096000. f_bavail leaves out what is reserved for the superuser.
    out = 1ULL * space.f_frsize * space.f_bavail;
    return (space.f_frsize == 0) == (space.f_bavail == 0);
}

unsigned int FileSystem::getDriveType(wchar_t const* path)
{
    constexpr unsigned int removable = 2, other = 0;
    constexpr unsigned int floppyDisk = 2;
    struct stat status;
    // Only the path of a block device itself can count as removable; a folder on such a disk, or a
    // failed stat, gives other.
    if (::stat(nativePath(path).c_str(), &status) != 0 || !S_ISBLK(status.st_mode))
        return other;
    return major(status.st_rdev) == floppyDisk ? removable : other;
}

void FileSystem::getVolumeLabel(ZuString&, wchar_t const* path)
{
    throw ZuException(path ? ZuStatus::notSupported : ZuStatus::invalidArgument);
}

void FileSystem::setVolumeLabel(wchar_t const* path, wchar_t const*)
{
    throw ZuException(path ? ZuStatus::notSupported : ZuStatus::invalidArgument);
}
