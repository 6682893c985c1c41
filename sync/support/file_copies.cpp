#include "support/file_copies.h"

#include "support/path_relations.h"

#include <Brimcore/foundation/replace_file.h>

#include <boost/filesystem/fstream.hpp>
#include <boost/filesystem/operations.hpp>

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <memory>
#include <sys/stat.h>

namespace Daxel {

namespace {

[[noreturn]] void fail(char const* what, boost::filesystem::path const& from, boost::filesystem::path const& to,
                       std::error_code const& error)
{
    throw boost::filesystem::filesystem_error(what, from, to, {error.value(), boost::system::system_category()});
}

// What a user has put into the wrong tree may still be growing. Moved to another disk, it would lose all that comes
// after the copy.
bool isStill(boost::filesystem::path const& source, ItemVersion const& before)
{
    return ItemVersion::at(source.native()) == before;
}

} // namespace

bool haveEqualContents(boost::filesystem::path const& a, boost::filesystem::path const& b)
{
    constexpr std::streamsize blockSize = 1 << 20;
    boost::filesystem::ifstream streamA(a, std::ios::binary), streamB(b, std::ios::binary);
    auto const blockA = std::make_unique_for_overwrite<char[]>(blockSize);
    auto const blockB = std::make_unique_for_overwrite<char[]>(blockSize);
    while (streamA && streamB) {
        streamA.read(blockA.get(), blockSize);
        streamB.read(blockB.get(), blockSize);
        if (!std::equal(blockA.get(), blockA.get() + streamA.gcount(), blockB.get(), blockB.get() + streamB.gcount()))
            return false;
    }
    return streamA.eof() && streamB.eof();
}

std::wstring conflictPath(std::wstring const& path, std::time_t now)
{
    return conflictStem(path).append(L".").append(std::to_wstring(now)).append(conflictExtension);
}

bool deliverCopy(boost::filesystem::path const& finished, ItemVersion const& sourceBefore,
                 boost::filesystem::path const& target, ItemVersion const& targetBefore,
                 std::function<bool()> const& mayReplace)
{
    timespec const times[] = {{0, UTIME_OMIT}, sourceBefore.time};
    if (utimensat(AT_FDCWD, finished.c_str(), times, AT_SYMLINK_NOFOLLOW) != 0)
        fail("Could not set the time", finished, target, {errno, std::generic_category()});
    bool isUnchanged = true;
    std::error_code const error = replaceFile(
        finished.native(), target.native(), {.replace = bool(targetBefore), .keepMode = bool(targetBefore)}, [&] {
            isUnchanged = (!mayReplace || mayReplace()) && ItemVersion::at(target.native()) == targetBefore;
            return isUnchanged;
        });
    if (error && isUnchanged && error != std::errc::file_exists)
        fail("Could not replace", finished, target, error);
    return !error;
}

void moveWithoutReplacing(boost::filesystem::path const& from, boost::filesystem::path const& to)
{
    boost::filesystem::create_directories(to.parent_path());
    ItemVersion const before = ItemVersion::at(from.native());
    if (std::error_code const error =
            replaceFile(from.native(), to.native(), {.replace = false}, [&] { return isStill(from, before); }))
        fail("Could not move", from, to, error);
}

} // namespace Daxel
