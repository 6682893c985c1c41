#include "foundation/files/file_system.h"

#include "foundation/files/descriptor.h"
#include "foundation/files/system_error_status.h"

#include <Brimcore/foundation/text_conversion.h>

#include <cerrno>
#include <cstdlib>
#include <fcntl.h>
#include <vector>

namespace {

std::string usualFolder()
{
    char const* const folder = std::getenv("TMPDIR");
    return folder && *folder ? folder : "/tmp";
}

// Where the wanted folder can't be written, the usual one has to do.
std::vector<std::string> templatesFor(wchar_t const* folder)
{
    constexpr char name[] = "/ZuXXXXXX";
    std::vector<std::string> templates;
    if (folder)
        templates.push_back(nativeFromWide(folder) + name);
    templates.push_back(usualFolder() + name);
    return templates;
}

Descriptor createUniqueFile(std::string& path, wchar_t const* folder)
{
    for (std::string& name : templatesFor(folder)) {
        int const descriptor = ::mkostemp(name.data(), O_CLOEXEC);
        if (descriptor >= 0) {
            path = name;
            return Descriptor(descriptor);
        }
    }
    throwSystemError(folder, errno);
}

} // namespace

ZuString& FileSystem::getTempPath(ZuString& out)
{
    getFullPath(out, ZuString(usualFolder().c_str(), -1, zuCodePageNative));
    return out;
}

ZuString& FileSystem::getTempName(ZuString& out, wchar_t const* folder)
{
    if (!folder || !*folder)
        throw ZuException(ZuStatus::invalidArgument);
    std::string path;
    createUniqueFile(path, folder);
    ::unlink(path.c_str());
    return out = path.c_str();
}

unsigned int FileSystem::getTempFile(std::FILE** file, ZuString& name, wchar_t const* folder, unsigned int flags)
{
    if (flags || !file)
        throw ZuException(ZuStatus::invalidArgument);
    *file = nullptr;
    name.truncate(0);
    std::string path;
    Descriptor descriptor = createUniqueFile(path, folder);
    *file = descriptor.releaseToStdio("w+");
    if (!*file) {
        constexpr unsigned int noStream = 3;
        ::unlink(path.c_str());
        return noStream;
    }
    name = path.c_str();
    return 0;
}

ZuString& FileSystem::createTempFolder(ZuString& out, wchar_t const* folder)
{
    if (folder && !*folder)
        throw ZuException(ZuStatus::invalidArgument);
    for (std::string& name : templatesFor(folder)) {
        if (::mkdtemp(name.data()))
            return out = name.c_str();
    }
    throwSystemError(folder, errno);
}
