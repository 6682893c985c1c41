#include "foundation/files/open_folder.h"

#include "foundation/files/descriptor.h"
#include "foundation/files/system_error_status.h"

#include <cerrno>
#include <cstring>
#include <fcntl.h>

OpenFolder openFolder(int parent, char const* path, int flags)
{
    Descriptor descriptor(::openat(parent, path, O_RDONLY | O_DIRECTORY | O_CLOEXEC | flags));
    OpenFolder folder(descriptor ? ::fdopendir(descriptor.number()) : nullptr);
    if (folder)
        descriptor.release();
    return folder;
}

dirent* nextEntry(OpenFolder const& folder, std::string const& path)
{
    errno = 0;
    dirent* const entry = ::readdir(folder.get());
    if (!entry && errno != 0)
        throwSystemError(path);
    return entry;
}

bool isDots(dirent const* entry)
{
    return std::strcmp(entry->d_name, ".") == 0 || std::strcmp(entry->d_name, "..") == 0;
}
