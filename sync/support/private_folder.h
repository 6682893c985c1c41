// A folder for plain copies on their way: nobody else may read them, and nothing of them stays.

#pragma once

#include <boost/filesystem/path.hpp>

#include <vector>

namespace Daxel {

// Its names can be computed, so somebody may have put a folder or a link there first. Throws a
// boost::filesystem::filesystem_error when what is there can't be removed or isn't ours, and with EBUSY while another
// process uses it: two that write under one name would take each other's unfinished files for whole ones.
class PrivateFolder {
public:
    explicit PrivateFolder(boost::filesystem::path folder);
    ~PrivateFolder();
    PrivateFolder(PrivateFolder const&) = delete;
    PrivateFolder& operator=(PrivateFolder const&) = delete;

    // Where a file of this name may be made. One that is still there at the end goes with the folder.
    boost::filesystem::path file(boost::filesystem::path const& name);

    // Removes those that killed processes have left in the temporary folder. Others may still use it, too.
    static void clearAbandoned(boost::filesystem::path const& tempFolder);

private:
    boost::filesystem::path const folder_;
    std::vector<boost::filesystem::path> files_;
    int lock_ = -1;
};

} // namespace Daxel
