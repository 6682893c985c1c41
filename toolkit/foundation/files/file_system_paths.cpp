#include "foundation/files/file_system.h"

#include "foundation/files/system_error_status.h"

#include <Brimcore/foundation/file_names.h>

#include <cstdlib>
#include <cstring>
#include <memory>
#include <pwd.h>
#include <unistd.h>
#include <vector>

namespace {

struct Free {
    void operator()(char* text) const { std::free(text); }
};
using SystemText = std::unique_ptr<char, Free>;

// Empty with errno set.
std::string resolve(std::string const& path)
{
    SystemText const resolved(::realpath(path.c_str(), nullptr));
    return resolved ? resolved.get() : "";
}

// The folder resolved, with a last component that may be missing.
std::string resolveParent(std::string path)
{
    while (path.size() > 1 && path.ends_with('/'))
        path.pop_back();
    std::size_t const slash = path.rfind('/');
    std::string folder = resolve(slash == path.npos ? "." : slash == 0 ? "/" : path.substr(0, slash));
    if (folder.empty())
        return folder;
    if (!folder.ends_with('/'))
        folder += '/';
    return folder + path.substr(slash + 1);
}

std::string findHome()
{
    std::vector<char> texts(65536);
    passwd entry, *found = nullptr;
    ::getpwuid_r(::getuid(), &entry, texts.data(), texts.size(), &found);
    if (found && found->pw_dir && *found->pw_dir)
        return found->pw_dir;
    char const* const home = std::getenv("HOME");
    return home ? home : "";
}

void requireApart(ZuString const& out, wchar_t const* path)
{
    if (!path || path == out.str())
        throw ZuException(ZuStatus::invalidArgument);
}

} // namespace

void FileSystem::convertName(ZuString& out, wchar_t const* name, unsigned int length)
{
    out.append(name, length);
}

void FileSystem::getShortPath(ZuString& out, wchar_t const* path)
{
    getLongPath(out, path);
}

void FileSystem::getLongPath(ZuString& out, wchar_t const* path)
{
    if (!path)
        throw ZuException(ZuStatus::invalidArgument);
    out = path;
}

void FileSystem::getFullPath(ZuString& out, wchar_t const* path)
{
    requireApart(out, path);
    std::string const name = *path ? nativePath(path) : ".";
    std::string full = resolve(name);
    if (full.empty() && errno == ENOENT)
        full = resolveParent(name);
    if (full.empty())
        throwSystemError(path, errno);
    out = full.c_str();
}

void FileSystem::getFullPathNoResolveLinks(ZuString& out, wchar_t const* path)
{
    requireApart(out, path);
    ZuString full;
    if (*path != L'/') {
        getCurrentFolder(full);
        full.append(L"/");
    }
    full.append(path);
    zuFileNameTrimName(out, full, ZU_OS_UNIX, 0);
}

ZuString& FileSystem::getCurrentFolder(ZuString& out)
{
    SystemText const folder(::getcwd(nullptr, 0));
    if (!folder)
        throwSystemError(nullptr, errno);
    return out = folder.get();
}

std::string const& FileSystem::homeFolder(unsigned int flags)
{
    if (flags)
        throw ZuException(ZuStatus::invalidArgument);
    std::call_once(homeFound_, [this] { home_ = findHome(); });
    return home_;
}

bool FileSystem::getUserDirectory(ZuString& out, unsigned int flags)
{
    out = homeFolder(flags).c_str();
    return !out.empty();
}

bool FileSystem::getUserDirectoryA(ZuBuffer& out, unsigned int flags)
{
    std::string const& home = homeFolder(flags);
    out.assign(home.c_str(), home.size() + 1);
    return !home.empty();
}
