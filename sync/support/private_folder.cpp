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

bool isAbandoned(boost::filesystem::path const& folder)
{
    int const lock = open((folder / lockName).c_str(), O_WRONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
    if (lock < 0)
        return false;
    bool const isFree = flock(lock, LOCK_EX | LOCK_NB) == 0;
    close(lock);
    return isFree;
}

// The lock goes last. Whoever is killed before that has left a folder that is known as abandoned.
void removeWithLock(boost::filesystem::path const& folder)
{
    try {
        FolderListing items(folder.native(), false);
        while (auto const item = items.next())
            if (item->name != lockName)
                unlinkat(items.descriptor(), std::string(item->name).c_str(), 0);
    } catch (boost::filesystem::filesystem_error const&) {
        return; // the next use of the name meets what is left, and says so
    }
    std::error_code ignored;
    std::filesystem::remove_all(folder.native(), ignored);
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
        removeWithLock(folder_);
        isMade = make();
    }
    if (!isMade)
        fail(folder_, errno);
    lock_ = open((folder_ / lockName).c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, S_IRUSR | S_IWUSR);
    if (lock_ < 0) {
        int const error = errno;
        rmdir(folder_.c_str());
        fail(folder_, error);
    }
    flock(lock_, LOCK_EX | LOCK_NB);
}

PrivateFolder::~PrivateFolder()
{
    // Network disks keep what is open.
    close(lock_);
    removeWithLock(folder_);
}

void PrivateFolder::clearAbandoned(boost::filesystem::path const& tempFolder)
{
    boost::system::error_code unreadable;
    boost::filesystem::directory_iterator folder(tempFolder, unreadable);
    for (; folder != boost::filesystem::directory_iterator(); folder.increment(unreadable))
        if (isOwnFolder(*folder) && isAbandoned(*folder))
            removeWithLock(*folder);
}

} // namespace Daxel
