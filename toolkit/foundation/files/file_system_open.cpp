/*
 * Opens regular files, connects to sockets, and makes links, sockets, pipes and device nodes.
 * openFile picks the way from the file type in the stat's mode and from whether the disposition
 * expects an existing file. What is opened or connected ends up in a stdio file, what is made only
 * leaves an entry on the disk. The helpers hand errors on through errno, so nothing may disturb it
 * before it is turned into a status.
 */
#include "foundation/files/file_system.h"

#include "foundation/files/descriptor.h"
#include "foundation/files/make_in_place.h"
#include "foundation/files/system_error_status.h"

#include <Brimcore/foundation/text_conversion.h>

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <sys/un.h>

namespace {

// Whether the path names a file's resource fork, which no file has here.
bool isResourceFork(std::string_view path)
{
    return path.ends_with("/..namedfork/rsrc");
}

// The dispositions not named here may create the file: openRegular adds O_CREAT for them, and
// openFile makes pipes, devices and sockets instead of opening them.
bool expectsFile(unsigned int disposition)
{
    return disposition == ZuFileDisposition::openExisting || disposition == ZuFileDisposition::truncateExisting;
}

unsigned int openRegular(int& descriptor, std::string const& path, unsigned int access, unsigned int disposition,
                         unsigned int flags)
{
    constexpr unsigned int noFollow = 1;
    // However the file is opened now, its owner will want to read and change it later.
    constexpr mode_t newFileMode = 0600;
    int const direction = access == ZuFileAccess::write       ? O_WRONLY
                          : access == ZuFileAccess::readWrite ? O_RDWR
                                                              : O_RDONLY;
    int openFlags = direction | O_CLOEXEC;
    if (!expectsFile(disposition))
        openFlags |= O_CREAT;
    // With O_EXCL an existing entry makes the open fail, even a link that leads nowhere.
    if (disposition == ZuFileDisposition::createNew)
        openFlags |= O_EXCL;
    bool const empties =
        disposition == ZuFileDisposition::createAlways || disposition == ZuFileDisposition::truncateExisting;
    // Truncating through a read-only descriptor is undefined in POSIX, so createAlways with read
    // access leaves the contents as they are. With write access it gives O_WRONLY, O_CREAT and
    // O_TRUNC.
    if (empties && direction != O_RDONLY)
        openFlags |= O_TRUNC;
    if (flags & noFollow)
        openFlags |= O_NOFOLLOW;

    descriptor = ::open(path.c_str(), openFlags, newFileMode);
    if (descriptor >= 0)
        return 0;
    return errno == EINVAL ? ZuStatus::notSupported : statusOfSystemError(errno);
}

unsigned int openRegular(std::FILE** file, std::string const& path, unsigned int access, unsigned int disposition,
                         unsigned int flags)
{
    int number = -1;
    if (unsigned int const status = openRegular(number, path, access, disposition, flags))
        return status;
    Descriptor descriptor(number);
    *file = descriptor.releaseToStdio(FileSystem::stdioMode(access));
    // The status is worked out before descriptor is destroyed, so closing can't replace the errno
    // that it is read from.
    return *file ? 0 : statusOfSystemError(errno);
}

// Nothing when the path doesn't fit: a cut one would name another file.
bool setSocketPath(sockaddr_un& address, std::string const& path)
{
    address.sun_family = AF_UNIX;
    // Equal length is refused too, because the final null needs a place: with 108 bytes in
    // sun_path, 107 characters are the most that fit.
    if (path.size() >= sizeof address.sun_path)
        return false;
    std::strcpy(address.sun_path, path.c_str());
    return true;
}

unsigned int connectionStatus(int error)
{
    switch (error) {
    // This is how connect reports that the send timeout set in connectSocket ran out.
    case EAGAIN:
        return ZuStatus::timedOut;
    case ENOMEM:
    case ENOBUFS:
    case ENOSPC:
        return ZuStatus::outOfMemory;
    case EADDRNOTAVAIL:
        return ZuStatus::fileNotFound;
    default:
        return ZuStatus::noConnection;
    }
}

// Connects to a listening socket and hands it over as a stdio file. The send timeout of five
// seconds is meant for connecting alone. It is set back to unlimited afterwards, since it would
// otherwise also cut short later writes to a slow reader.
unsigned int connectSocket(std::FILE** file, std::string const& path, unsigned int access)
{
    Descriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (!socket)
        return ZuStatus::socketNotMade;
    sockaddr_un address;
    if (!setSocketPath(address, path))
        return ZuStatus::noConnection;
    // A server that accepts nobody fills its queue, and then this limit ends the call.
    timeval const patience{5, 0}, unlimited{0, 0};
    ::setsockopt(socket.number(), SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience);
    // A signal can interrupt the wait, and then connecting is tried again.
    while (::connect(socket.number(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) {
        if (errno != EINTR)
            return connectionStatus(errno);
    }
    ::setsockopt(socket.number(), SOL_SOCKET, SO_SNDTIMEO, &unlimited, sizeof unlimited);

    *file = socket.releaseToStdio(FileSystem::stdioMode(access));
    if (!*file)
        return ZuStatus::outOfMemory;
    // Bytes read ahead would stand in the way of an answer.
    std::setvbuf(*file, nullptr, _IONBF, 0);
    return 0;
}

// Binding is what creates the entry on the disk. Nobody listens on this socket, and the entry
// stays when the descriptor is closed. Answers 0, or -1 with errno set, like the system calls in
// makeNode.
int bindSocket(std::string const& path)
{
    Descriptor const socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_un address;
    if (!setSocketPath(address, path)) {
        // No system call has failed here, so errno must be set by hand for createNode to read.
        errno = ENAMETOOLONG;
        return -1;
    }
    return ::bind(socket.number(), reinterpret_cast<sockaddr*>(&address), sizeof address);
}

// Makes the entry that the mode's type asks for, and answers as the system calls do. Types without
// a case of their own, regular files among them, become hard links to the link name.
int makeNode(std::string const& path, ZuStat const& stat)
{
    std::string const linkName = nativeFromWide(stat.getLinkName().view());
    switch (stat.getMode() & S_IFMT) {
    case S_IFLNK:
        return ::symlink(linkName.c_str(), path.c_str());
    case S_IFSOCK:
        return bindSocket(path);
    case S_IFIFO:
    case S_IFCHR:
    case S_IFBLK:
        return ::mknod(path.c_str(), stat.getMode(), makedev(stat.getMajorDevice(), stat.getMinorDevice()));
    default:
        return ::link(linkName.c_str(), path.c_str());
    }
}

// For errors that have no status of their own.
unsigned int failedNodeStatus(unsigned int mode)
{
    switch (mode & S_IFMT) {
    case S_IFSOCK:
        return ZuStatus::socketNotMade;
    case S_IFIFO:
        return ZuStatus::pipeNotMade;
    case S_IFCHR:
    case S_IFBLK:
        return ZuStatus::openFailed;
    default:
        return ZuStatus::linkNotMade;
    }
}

bool moveOver(std::string const& path, char const* finished)
{
    if (::rename(finished, path.c_str()) != 0)
        return false;
    // When both names stand for one file already, renaming does nothing, and this one is left over.
    ::unlink(finished);
    return true;
}

// Links and special files aren't opened but made.
unsigned int createNode(std::string const& path, ZuStat const& stat, unsigned int disposition)
{
    bool const replaces = disposition == ZuFileDisposition::createAlways;
    // The path of a socket has a limit, which a longer name beside it might exceed.
    if (replaces && S_ISSOCK(stat.getMode()))
        ::unlink(path.c_str());
    auto const make = [&](char const* at) { return makeNode(at, stat); };
    auto const takePlace = [&](char const* finished) { return moveOver(path, finished); };
    // Making it directly comes first, and an existing entry is only replaced under createAlways.
    // Then make runs for another name and takePlace renames the result over the path, so the old
    // entry stays until the new one is finished. With other dispositions EEXIST simply becomes the
    // status.
    if (make(path.c_str()) == 0 || (replaces && errno == EEXIST && makeInPlaceOf(path, make, takePlace)))
        return 0;
    if (errno == ENOENT)
        return ZuStatus::folderNotFound;
    unsigned int const status = statusOfSystemError(errno);
    // The general fileError says little, so it gives way to a status that names the kind of node;
    // a more exact status is kept.
    return status == ZuStatus::fileError ? failedNodeStatus(stat.getMode()) : status;
}

} // namespace

unsigned int FileSystem::openRegularFile(int& descriptor, wchar_t const* path, unsigned int access,
                                         unsigned int disposition, unsigned int flags)
{
    std::string const name = nativePath(path);
    return isResourceFork(name) ? ZuStatus::fileNotFound : openRegular(descriptor, name, access, disposition, flags);
}

// On a file that is already open, "w" and "w+" don't truncate. Whether the contents go is decided
// by the flags in openRegular.
char const* FileSystem::stdioMode(unsigned int access)
{
    return access == ZuFileAccess::write ? "w" : access == ZuFileAccess::readWrite ? "w+" : "r";
}

unsigned int FileSystem::openFile(std::FILE** file, wchar_t const* path, unsigned int access, unsigned int,
                                  unsigned int disposition, unsigned int flags, ZuStat const* stat)
{
    std::string const name = nativePath(path);
    if (isResourceFork(name))
        return ZuStatus::fileNotFound;
    unsigned int const mode = stat ? stat->getMode() : 0;
    bool const create = !expectsFile(disposition);
    unsigned int status = 0;
    switch (mode & S_IFMT) {
    case S_IFCHR:
    case S_IFBLK:
        // Without a device number mknod would have nothing to make the node from. This is checked
        // even when an existing device is only to be opened.
        if (!stat->knows(ZuStatField::device))
            return ZuStatus::openFailed;
        [[fallthrough]];
    case S_IFIFO:
        // An existing pipe or device is opened like a regular file, and returning here leaves its
        // owner alone.
        if (!create)
            return openRegular(file, name, access, disposition, flags);
        status = createNode(name, *stat, disposition);
        break;
    case S_IFLNK:
        // Links are made whatever the disposition says, so the name they lead to must be known.
        if (!stat->knows(ZuStatField::linkName))
            return ZuStatus::linkNotMade;
        status = createNode(name, *stat, disposition);
        break;
    case S_IFSOCK:
        status = create ? createNode(name, *stat, disposition) : connectSocket(file, name, access);
        break;
    default: {
        // A file with a link count of 2 and a known link name becomes a hard link to that name,
        // and file stays untouched. With a count of 1, or no link name, it is opened as a regular
        // file.
        bool const hardLink = stat && stat->getLinkCount() >= 2 && stat->knows(ZuStatField::linkName);
        status = hardLink ? createNode(name, *stat, disposition) : openRegular(file, name, access, disposition, flags);
    }
    }
    // Goes by path because a made node has no descriptor; setOwner then doesn't follow a link, so
    // the link itself changes hands.
    if (status == 0 && stat)
        setOwner(-1, name, *stat);
    return status;
}

int FileSystem::closeFile(std::FILE* file)
{
    // Closing writes out what stdio still holds, so a result other than 0 can mean lost data. The
    // file must not be used again either way.
    return std::fclose(file);
}
