#include "support/private_folder.h"

#include "support/disk_items.h"

#include <boost/filesystem/operations.hpp>

#include <cerrno>
#include <fcntl.h>
#include <filesystem>
#include <string>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>

namespace Daxel {

namespace {

[[noreturn]] void fail(boost::filesystem::path const& folder, int error)
{
    throw boost::filesystem::filesystem_error("Could not make a private folder", folder,
                                              {error, boost::system::system_category()});
}

// Locked as long as its process lives. Only a folder that holds it is one of these: the temporary folder may be
// everybody's. The sync engine passes over the name, so no file that is copied here can bear it.
constexpr char lockName[] = ".daxel.private.akf";

bool isOwnFolder(boost::filesystem::path const& folder)
{
    struct stat status;
    return lstat(folder.c_str(), &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == geteuid();
}

// The folder is that of whoever holds its lock; nobody else may touch what lies in it. -1, and errno, when another one
// does, or when there is no lock and flags don't say to make it.
int takeLock(boost::filesystem::path const& folder, int flags = 0)
{
    std::string const path = (folder / lockName).native();
    int const lock = open(path.c_str(), O_WRONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC | flags, S_IRUSR | S_IWUSR);
    if (lock < 0)
        return lock;
    // Some disks know no locks. And by now its last owner may have removed the folder.
    struct stat taken;
    if ((flock(lock, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK) && fstat(lock, &taken) == 0 &&
        taken.st_nlink != 0)
        return lock;
    close(lock);
    errno = EBUSY;
    return -1;
}

// The lock goes last. Whoever is killed before that has left a folder that is known as abandoned.
void removeWithLock(boost::filesystem::path const& folder, int lock)
{
    try {
        FolderListing items(folder.native(), false);
        while (auto const item = items.next())
            if (item->name != lockName)
                std::filesystem::remove_all(std::filesystem::path(folder.native()) / item->name);
        unlink((folder / lockName).c_str());
    } catch (std::exception const&) {
        // The next use of the name meets what is left, and says so.
    }
    bool const isRemoved = rmdir(folder.c_str()) == 0;
    close(lock);
    if (!isRemoved) // network disks keep what is open
        rmdir(folder.c_str());
}

} // namespace

PrivateFolder::PrivateFolder(boost::filesystem::path folder) : folder_(std::move(folder))
{
    auto const make = [this] { return mkdir(folder_.c_str(), S_IRWXU) == 0; };
    bool isMade = make();
    if (!isMade && errno == ENOENT) {
        boost::filesystem::create_directories(folder_.parent_path());
        isMade = make();
    } else if (!isMade && errno == EEXIST && isOwnFolder(folder_)) {
        // Without a lock it was left by a process that was killed before it could make one.
        int const lock = takeLock(folder_, O_CREAT);
        if (lock < 0)
            fail(folder_, errno);
        removeWithLock(folder_, lock);
        isMade = make();
    }
    if (!isMade)
        fail(folder_, errno);
    lock_ = takeLock(folder_, O_CREAT);
    if (lock_ < 0) {
        int const error = errno;
        rmdir(folder_.c_str());
        fail(folder_, error);
    }
}

PrivateFolder::~PrivateFolder()
{
    // Mostly nothing but the lock is left: what was made here has moved to its place.
    for (boost::filesystem::path const& file : files_)
        unlink(file.c_str());
    unlink((folder_ / lockName).c_str());
    bool const isRemoved = rmdir(folder_.c_str()) == 0;
    close(lock_);
    if (isRemoved)
        return;
    // Network disks keep what is open. And from here on another process may use the name.
    if (int const lock = takeLock(folder_, O_CREAT); lock >= 0)
        removeWithLock(folder_, lock);
}

boost::filesystem::path PrivateFolder::file(boost::filesystem::path const& name)
{
    return files_.emplace_back(folder_ / name);
}

void PrivateFolder::clearAbandoned(boost::filesystem::path const& tempFolder)
{
    boost::system::error_code unreadable;
    boost::filesystem::directory_iterator folder(tempFolder, unreadable);
    for (; folder != boost::filesystem::directory_iterator(); folder.increment(unreadable))
        if (int const lock = isOwnFolder(*folder) ? takeLock(*folder) : -1; lock >= 0)
            removeWithLock(*folder, lock);
}

} // namespace Daxel
