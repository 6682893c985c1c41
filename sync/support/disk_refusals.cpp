#include "support/disk_refusals.h"

#include <Brimcore/foundation/exception.h>

#include <boost/filesystem/operations.hpp>

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <limits>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/vfs.h>
#include <unistd.h>

namespace Daxel {

namespace {

constexpr int refusals[] = {ENOSPC, EDQUOT, EROFS, EACCES, EPERM, EFBIG};

[[noreturn]] void refuse(boost::filesystem::path const& file, int error)
{
    throw boost::filesystem::filesystem_error("The disk refuses a copy", file,
                                              {error, boost::system::system_category()});
}

bool hasNoRoom(boost::filesystem::path const& folder, std::uintmax_t size)
{
    struct statvfs disk;
    // Some disks don't tell how much room they have.
    if (statvfs(folder.c_str(), &disk) != 0 || disk.f_blocks == 0)
        return false;
    // Many small files can use up all places for files before the room.
    if (disk.f_files != 0 && disk.f_ffree == 0)
        return true;
    // The last blocks are for the administrator.
    std::uintmax_t const free = geteuid() == 0 ? disk.f_bfree : disk.f_bavail;
    return size / std::max(disk.f_frsize, 1UL) + 1 > free;
}

// Most memory sticks and cards take no file of 4 GiB, whatever their room.
bool isTooLarge(boost::filesystem::path const& folder, std::uintmax_t size)
{
    struct statfs disk;
    return size > std::numeric_limits<std::uint32_t>::max() && statfs(folder.c_str(), &disk) == 0 &&
           static_cast<unsigned int>(disk.f_type) == MSDOS_SUPER_MAGIC;
}

// A quota only shows when the space is taken. Not all disks can do that without writing.
bool isQuotaUsedUp(boost::filesystem::path const& folder, std::uintmax_t size)
{
    int const unnamed = open(folder.c_str(), O_WRONLY | O_TMPFILE | O_CLOEXEC, S_IRUSR | S_IWUSR);
    bool const isRefused = (unnamed < 0 || fallocate(unnamed, 0, 0, static_cast<off_t>(size)) != 0) && errno == EDQUOT;
    if (unnamed >= 0)
        close(unnamed);
    return isRefused;
}

int refusalOf(boost::filesystem::path const& folder, std::uintmax_t size)
{
    if (faccessat(AT_FDCWD, folder.c_str(), W_OK | X_OK, AT_EACCESS) != 0)
        return errno;
    if (isTooLarge(folder, size))
        return EFBIG;
    return hasNoRoom(folder, size) ? ENOSPC : isQuotaUsedUp(folder, size) ? EDQUOT : 0;
}

} // namespace

void throwRefusal(int status, boost::filesystem::path const& file)
{
    for (int const error : refusals)
        if (static_cast<int>(statusOfSystemError(error)) == status)
            refuse(file, error);
}

void DiskRefusals::foresee(Copy const& copy) const
{
    std::uintmax_t size = copy.leastSize;
    // Smaller ones are made as fast as the disk answers.
    constexpr std::uintmax_t largeSize = 1 << 20;
    auto const refusal = refusals_.find(copy.source.native());
    if (refusal != refusals_.end() && refusal->second.version == copy.version)
        size = std::max(size, refusal->second.size);
    else if (size < largeSize)
        return;
    for (boost::filesystem::path const& file : {copy.unfinished, copy.target})
        if (int const error = refusalOf(file.parent_path(), size))
            refuse(copy.target, error);
}

void DiskRefusals::note(Copy const& copy, boost::system::system_error const& error)
{
    if (std::ranges::find(refusals, error.code().value()) == std::end(refusals))
        return;
    boost::system::error_code notMade;
    std::uintmax_t const size = file_size(copy.unfinished, notMade);
    // Nobody knows how much was still to come. A few blocks that get free meanwhile aren't worth the next attempt, but
    // room for all of it always is.
    refusals_[copy.source.native()] = {copy.version, notMade ? 1 : std::min(size + size / 16 + 1, copy.mostSize)};
}

} // namespace Daxel
