// Copies that keep the promise of the copy handlers: a file is in its place whole, or not at all.

#pragma once

#include <boost/filesystem/path.hpp>

#include <cstdint>
#include <ctime>

namespace Daxel {

// What lay at a path at one moment. Two equal ones mean that nobody saved there in between.
struct FileVersion {
    bool exists = false;
    timespec time{};
    std::uintmax_t size = 0;

    // Doesn't follow a link at the end of the path.
    static FileVersion at(boost::filesystem::path const& path);

    friend bool operator==(FileVersion const& a, FileVersion const& b);
};

// The last step of every copyFile. Gives the finished file the time that its source had when the copy began, and moves
// it to the target. False when the target isn't any more what it was then: somebody has saved there, and that is newer.
// Throws a boost::filesystem::filesystem_error when the file system fails; the target is untouched then.
bool deliverCopy(boost::filesystem::path const& finished, FileVersion const& source,
                 boost::filesystem::path const& target, FileVersion const& targetBefore);

// With missing parents, mode and time; replaces a file that is there. Throws like deliverCopy.
void copyFileSimple(boost::filesystem::path from, boost::filesystem::path to);

} // namespace Daxel
