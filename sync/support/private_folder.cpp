#include "support/private_folder.h"

#include <boost/filesystem/operations.hpp>

#include <cerrno>
#include <filesystem>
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

} // namespace

PrivateFolder::PrivateFolder(boost::filesystem::path folder) : folder_(std::move(folder))
{
    boost::filesystem::create_directories(folder_.parent_path());
    struct stat status;
    if (lstat(folder_.c_str(), &status) == 0) {
        if (!S_ISDIR(status.st_mode) || status.st_uid != geteuid())
            fail(folder_, EEXIST);
        std::error_code error;
        std::filesystem::remove_all(folder_.native(), error);
    }
    if (mkdir(folder_.c_str(), S_IRWXU) != 0)
        fail(folder_, errno);
}

PrivateFolder::~PrivateFolder()
{
    std::error_code ignored; // the next use of the name meets what is left, and says so
    std::filesystem::remove_all(folder_.native(), ignored);
}

} // namespace Daxel
