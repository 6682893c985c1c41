#include "foundation/files/file_system.h"

#include "foundation/files/open_folder.h"
#include "foundation/files/system_error_status.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

std::string withoutFinalSlash(std::string path)
{
    if (path.size() > 1 && path.ends_with('/'))
        path.pop_back();
    return path;
}

// Makes missing folders above it first. False for a plain name that can't be made.
bool makeFolder(std::string const& path)
{
    constexpr mode_t ownerOnly = 0700;
    if (::mkdir(path.c_str(), ownerOnly) == 0)
        return true;
    if (errno != EEXIST) {
        std::size_t const slash = path.rfind('/');
        if (slash == path.npos)
            return false;
        // Nothing else is cured by a folder above, and a path that is too long has thousands of them.
        if (errno == ENOENT || errno == ENOTDIR) {
            if (!makeFolder(withoutFinalSlash(path.substr(0, slash + 1))))
                return false;
            if (::mkdir(path.c_str(), ownerOnly) == 0)
                return true;
        }
    }
    int const error = errno;
    struct stat status;
    if (error == EEXIST && ::stat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode))
        return true;
    errno = error;
    throwSystemError(path);
}

bool emptyFolder(int parent, char const* name, std::string const& path);

void removeEntry(int parent, char const* name, std::string const& path)
{
    // Everything but a folder goes at once, a link to one included. Somebody else may have been faster.
    if (::unlinkat(parent, name, 0) == 0 || errno == ENOENT)
        return;
    if (errno != EISDIR)
        throwSystemError(path);
    emptyFolder(parent, name, path);
    if (::unlinkat(parent, name, AT_REMOVEDIR) != 0 && errno != ENOENT)
        throwSystemError(path);
}

// Answers whether the folder is empty then.
bool emptyFolder(int parent, char const* name, std::string const& path)
{
    OpenFolder const folder = openFolder(parent, name, O_NOFOLLOW);
    if (!folder)
        throwSystemError(path);
    while (dirent const* const entry = nextEntry(folder, path)) {
        if (!isDots(entry))
            removeEntry(::dirfd(folder.get()), entry->d_name, path + '/' + entry->d_name);
    }
    ::rewinddir(folder.get());
    while (dirent const* const entry = nextEntry(folder, path)) {
        if (!isDots(entry))
            return false;
    }
    return true;
}

} // namespace

bool FileSystem::isFolder(wchar_t const* path)
{
    unsigned int attributes = 0;
    return getFileAttributes(attributes, path) && (attributes & ZuAttribute::folder);
}

bool FileSystem::createFolder(wchar_t const* path, ZuStat const* stat)
{
    std::string const name = withoutFinalSlash(nativePath(path));
    if (!makeFolder(name))
        return false;
    if (stat)
        setOwner(-1, name, *stat);
    return true;
}

bool FileSystem::deleteFolder(wchar_t const* path, bool recursive)
{
    std::string const name = withoutFinalSlash(nativePath(path));
    if (recursive && !emptyFolder(AT_FDCWD, name.c_str(), name))
        return false;
    if (::rmdir(name.c_str()) == 0)
        return true;
    if (errno != ENOTEMPTY && errno != EEXIST)
        throwSystemError(name);
    return false;
}
