// Copies that keep the promise of the copy handlers: a file is in its place whole, or not at all.

#pragma once

#include "support/clock.h"
#include "support/disk_items.h"

#include <boost/filesystem/path.hpp>

#include <ctime>
#include <functional>
#include <string>

namespace Daxel {

// False when one of them can't be read.
bool haveEqualContents(boost::filesystem::path const& a, boost::filesystem::path const& b);

// The path for a file whose own one is taken by something that has to stay as well.
std::wstring conflictPath(std::wstring const& path, std::time_t now = Clock::now());

// The last step of every copyFile. Gives the finished file the time that its source had when the copy began, and moves
// it to the target. False when the target isn't any more what it was then: somebody has saved there, and that is newer.
// The same goes when mayReplace says no, which is asked right before. Throws a boost::filesystem::filesystem_error when
// the file system fails; the target is untouched then.
bool deliverCopy(boost::filesystem::path const& finished, ItemVersion const& sourceBefore,
                 boost::filesystem::path const& target, ItemVersion const& targetBefore,
                 std::function<bool()> const& mayReplace = {});

// Makes missing parents. What stands at the target stays, and then this throws like deliverCopy. A folder can't leave
// its file system.
void moveWithoutReplacing(boost::filesystem::path const& from, boost::filesystem::path const& to);

} // namespace Daxel
