#include "foundation/files/file_system.h"

#include <sys/xattr.h>

// The attribute has the name under which file servers for macOS keep the same data.

namespace {

constexpr char attributeName[] = "user.com.apple.FinderInfo";
constexpr unsigned int attributeSize = 32;
constexpr unsigned int noFollow = 1;

void requireRoom(void const* data, unsigned int size)
{
    if (!data || size < attributeSize)
        throw ZuException(ZuStatus::invalidArgument);
}

} // namespace

bool FileSystem::getMacCmnFinderData(wchar_t const* path, unsigned char* data, unsigned int size, unsigned int options)
{
    std::string const name = nativePath(path);
    requireRoom(data, size);
    auto* const get = options & noFollow ? ::lgetxattr : ::getxattr;
    return get(name.c_str(), attributeName, data, attributeSize) == attributeSize;
}

bool FileSystem::getMacCmnFinderData(int descriptor, unsigned char* data, unsigned int size)
{
    requireRoom(data, size);
    return ::fgetxattr(descriptor, attributeName, data, attributeSize) == attributeSize;
}

bool FileSystem::setMacCmnFinderData(wchar_t const* path, unsigned char const* data, unsigned int size,
                                     unsigned int options)
{
    std::string const name = nativePath(path);
    requireRoom(data, size);
    auto* const set = options & noFollow ? ::lsetxattr : ::setxattr;
    return set(name.c_str(), attributeName, data, attributeSize, 0) == 0;
}
