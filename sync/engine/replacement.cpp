/*
 * New contents go to a sibling of the target with ".new" appended. The finish() step closes the
 * sibling and reports a failed open or write, then putInPlace() has it replace the target. Until
 * then the target keeps its old text, and the destructor removes a sibling that is given up.
 */
#include "engine/replacement.h"

#include "support/file_copies.h"

#include <Brimcore/foundation/replace_file.h>

#include <boost/filesystem/operations.hpp>

#include <cerrno>
#include <utility>

namespace Daxel {

namespace {

boost::filesystem::path besideOf(boost::filesystem::path target)
{
    return target += ".new";
}

} // namespace

// With the first sibling gone and the second still there, the first file was put in place and the
// second wasn't, so it follows now.
void Replacement::finishInterrupted(boost::filesystem::path const& first, boost::filesystem::path const& second)
{
    if (!boost::filesystem::exists(besideOf(first)) && boost::filesystem::is_regular_file(besideOf(second)))
        replaceFile(besideOf(second).native(), second.native());
}

Replacement::Replacement(boost::filesystem::path target) : target_(std::move(target)), beside_(besideOf(target_))
{
    stream_.open(beside_, std::ios::binary | std::ios::trunc);
    if (!stream_.is_open())
        openError_ = errno;
}

Replacement::~Replacement()
{
    boost::system::error_code gone;
    boost::filesystem::remove(beside_, gone);
}

void Replacement::finish()
{
    // After a good open this is EIO, which stands for an earlier failed write unless close() sets
    // something more exact.
    errno = openError_; // a stream only tells that it failed
    stream_.close();
    if (!stream_)
        fail({errno, std::system_category()});
}

bool Replacement::isNew() const
{
    return !haveEqualContents(beside_, target_);
}

void Replacement::putInPlace(bool isDue)
{
    if (std::error_code const error = replaceFile(beside_.native(), target_.native())) {
        // An empty path leaves the destructor nothing to remove, so the whole sibling survives.
        if (isDue)
            beside_.clear();
        fail(error);
    }
}

void Replacement::fail(std::error_code const& error) const
{
    throw boost::filesystem::filesystem_error("Could not write the state", target_,
                                              {error.value(), boost::system::system_category()});
}

} // namespace Daxel
