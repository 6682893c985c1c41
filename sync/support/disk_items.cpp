#include "support/disk_items.h"

#include <Brimcore/foundation/text_conversion.h>

#include <boost/filesystem/exception.hpp>

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>

namespace Daxel {

namespace {

ItemVersion versionFrom(struct stat const& status)
{
    ItemKind const kind = S_ISREG(status.st_mode)   ? ItemKind::file
                          : S_ISDIR(status.st_mode) ? ItemKind::folder
                          : S_ISLNK(status.st_mode) ? ItemKind::link
                                                    : ItemKind::other;
    return {kind,          status.st_mtim, static_cast<std::uintmax_t>(status.st_size),
            status.st_ino, status.st_ctim, status.st_mode & 07777};
}

bool isSame(timespec const& a, timespec const& b)
{
    return a.tv_sec == b.tv_sec && a.tv_nsec == b.tv_nsec;
}

[[noreturn]] void fail(char const* what, std::string const& path, int error)
{
    throw boost::filesystem::filesystem_error(what, path, {error, boost::system::system_category()});
}

// A name that is too long can't be there either.
bool saysMissing(int error)
{
    return error == ENOENT || error == ENOTDIR || error == ENAMETOOLONG;
}

DIR* openFolder(int parent, std::string const& name, int flags)
{
    int const descriptor = openat(parent, name.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC | flags);
    return descriptor < 0 ? nullptr : fdopendir(descriptor);
}

timespec birthBelow(int folder, char const* path, int flags)
{
    struct statx status;
    if (statx(folder, path, flags, STATX_BTIME, &status) != 0 || !(status.stx_mask & STATX_BTIME))
        return {};
    return {status.stx_btime.tv_sec, status.stx_btime.tv_nsec};
}

// Only the disk knows the case of letters beyond ASCII, so any two of those will do.
bool mayDifferInCaseOnly(std::string_view a, std::string_view b)
{
    return std::ranges::equal(
        a, b, [](unsigned char x, unsigned char y) { return (x >= 0x80 && y >= 0x80) || (x | 0x20) == (y | 0x20); });
}

// Sure only of a yes. Beyond ASCII, some disks that tell the case of letters take them composed or not.
bool isOnlySpelling(std::string path)
{
    for (std::size_t at = path.rfind('/') + 1; at < path.size(); ++at) {
        unsigned char const letter = path[at] | 0x20;
        if (letter >= 0x80)
            return false;
        if (letter >= 'a' && letter <= 'z')
            path[at] ^= 0x20;
    }
    struct stat status;
    return lstat(path.c_str(), &status) != 0 && errno == ENOENT;
}

} // namespace

ItemVersion ItemVersion::at(std::string const& path)
{
    struct stat status;
    if (lstat(path.c_str(), &status) == 0)
        return versionFrom(status);
    if (!saysMissing(errno))
        fail("Could not examine", path, errno);
    return {};
}

ItemVersion ItemVersion::at(std::wstring_view path)
{
    return at(nativeFromWide(path));
}

bool operator==(ItemVersion const& a, ItemVersion const& b)
{
    return a.kind == b.kind && isSame(a.time, b.time) && a.size == b.size;
}

bool isUntouched(ItemVersion const& a, ItemVersion const& b)
{
    bool const isOther = a.inode != b.inode && a.inode != 0 && b.inode != 0;
    return a == b && !isOther && isSame(a.statusTime, b.statusTime);
}

timespec birthOf(std::string const& path)
{
    return birthBelow(AT_FDCWD, path.c_str(), AT_SYMLINK_NOFOLLOW);
}

timespec birthOf(int descriptor)
{
    return birthBelow(descriptor, "", AT_EMPTY_PATH);
}

FolderListing::FolderListing(std::string const& folder, bool mayBeLink)
    : folder_(folder), handle_(openFolder(AT_FDCWD, folder, mayBeLink ? 0 : O_NOFOLLOW))
{
    if (!handle_)
        fail("Could not list", folder, errno);
}

FolderListing::FolderListing(FolderListing const& parent, std::string const& name)
    : folder_(parent.folder_ + '/' + name), handle_(openFolder(parent.descriptor(), name, O_NOFOLLOW))
{
    if (!handle_)
        fail("Could not list", folder_, errno);
}

bool isSpelledOtherwise(std::string const& path)
{
    // Thousands of files can come back to one folder at once, and to list it for each would take hours.
    if (isOnlySpelling(path))
        return false;
    std::size_t const slash = path.rfind('/');
    struct stat status;
    std::unique_ptr<DIR, int (*)(DIR*)> const handle(opendir(path.substr(0, slash + 1).c_str()), closedir);
    if (!handle || lstat(path.c_str(), &status) != 0)
        return false;
    // Disks that are mounted by a program of their own, as exFAT often is, may not tell the numbers of what they list.
    // Such a list can also be an old one that lacks the file, and then no other name will do.
    constexpr ino_t untold = 0xffffffff;
    std::string_view const name = std::string_view(path).substr(slash + 1);
    bool hasOtherName = false;
    while (dirent const* const entry = readdir(handle.get())) {
        if (name == entry->d_name)
            return false;
        hasOtherName |=
            entry->d_ino == status.st_ino || (entry->d_ino == untold && mayDifferInCaseOnly(name, entry->d_name));
    }
    return hasOtherName;
}

std::unordered_set<std::string> quickListing(std::string const& folder)
{
    std::unordered_set<std::string> names;
    if (std::unique_ptr<DIR, int (*)(DIR*)> const handle(opendir(folder.c_str()), closedir); handle) {
        while (dirent const* const entry = readdir(handle.get())) {
            unsigned char type = entry->d_type;
            struct stat status;
            if (type == DT_UNKNOWN && fstatat(dirfd(handle.get()), entry->d_name, &status, AT_SYMLINK_NOFOLLOW) == 0)
                type = IFTODT(status.st_mode);
            if (type == DT_REG || type == DT_DIR)
                names.insert(std::string(entry->d_name) + (type == DT_DIR ? "/" : ""));
        }
    }
    return names;
}

std::optional<FolderListing::Entry> FolderListing::next()
{
    for (;;) {
        errno = 0;
        dirent const* const entry = readdir(handle_.get());
        if (!entry && errno != 0)
            fail("Could not list", folder_, errno);
        if (!entry)
            return std::nullopt;
        std::string_view const name = entry->d_name;
        if (name == "." || name == "..")
            continue;
        struct stat status;
        if (fstatat(descriptor(), entry->d_name, &status, AT_SYMLINK_NOFOLLOW) == 0)
            return Entry{name, versionFrom(status)};
        if (!saysMissing(errno)) // it may have gone since the folder was read
            fail("Could not examine", folder_ + '/' + entry->d_name, errno);
    }
}

} // namespace Daxel
