/*
 * Reads and changes the attributes, owners, modes and dates of files. The setFileStat that takes a
 * wide path passes descriptor -1 to the other one, and the helpers take a negative descriptor to
 * mean that the path counts. Reading fills a ZuStat from the system and then adds the name found
 * in the path.
 */
#include "foundation/files/file_system.h"

#include "foundation/files/current_umask.h"
#include "foundation/files/entry_stat.h"
#include "foundation/files/system_error_status.h"

#include <Brimcore/foundation/file_names.h>

#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>

namespace {

void changeMode(int descriptor, std::string const& path, unsigned int mode, unsigned int options)
{
    constexpr unsigned int ignoreUmask = 1;
    // Drops the file type bits, so 0100666 becomes 0666; with a umask of 022 the next step leaves
    // 0644.
    mode &= 07777;
    if (!(options & ignoreUmask))
        mode &= ~currentUmask();
    if ((descriptor < 0 ? ::chmod(path.c_str(), mode) : ::fchmod(descriptor, mode)) != 0)
        throwSystemError(path);
}

void changeDates(int descriptor, std::string const& path, ZuStat const& stat)
{
    // The two dates can only be set together: one that isn't known follows the other.
    ZuDate access = stat.getModifyDate(), modify = stat.getAccessDate();
    // Each date starts as the other one and is replaced only if it is known. With just a modify
    // date of 1000, access keeps 1000 and modify becomes 1000.
    stat.getDate(access, ZU_DATE_ACCESS);
    stat.getDate(modify, ZU_DATE_MODIFY);
    timespec const dates[] = {{access.getStdTime64(), 0}, {modify.getStdTime64(), 0}};
    if ((descriptor < 0 ? ::utimensat(AT_FDCWD, path.c_str(), dates, 0) : ::futimens(descriptor, dates)) != 0)
        throwSystemError(path);
}

} // namespace

bool FileSystem::getFileAttributes(unsigned int& out, wchar_t const* path)
{
    struct stat status;
    if (::lstat(nativePath(path).c_str(), &status) != 0)
        return false;
    ZuStat stat(status);
    setEntryName(stat, zuFileNameFindName(path));
    out = stat.getAttributes();
    return true;
}

void FileSystem::setFileAttributes(wchar_t const* path, unsigned int mode, unsigned int options)
{
    std::string const name = nativePath(path);
    // chmod follows links, so a link's mode would land on its target.
    if (!S_ISLNK(mode))
        changeMode(-1, name, mode, options);
}

bool FileSystem::getFileStat(ZuStat& out, wchar_t const* path, ZuStat* linkStat)
{
    bool const found = readEntryStat(AT_FDCWD, nativePath(path).c_str(), out, linkStat);
    wchar_t const* const name = zuFileNameFindName(path);
    if (linkStat && linkStat->getUsageMask())
        setEntryName(*linkStat, name);
    // The name goes into out even when nothing was found.
    if (found)
        setEntryName(out, name);
    else
        out.setName(name);
    return found;
}

void FileSystem::setFileStat(wchar_t const* path, ZuStat const& stat, unsigned int options)
{
    setFileStat(-1, nativePath(path), stat, options);
}

void FileSystem::setFileStat(int descriptor, std::string const& path, ZuStat const& stat, unsigned int options)
{
    // First, because a new owner takes away the set-user-ID bit.
    setOwner(descriptor, path, stat);
    // A link gets no more than its owner: by path, the calls below would follow it and change its
    // target.
    if (S_ISLNK(stat.getMode()))
        return;
    // A mode of 0 counts as unknown and changes nothing, while 0100000 is a regular file without
    // permissions and is applied.
    if (stat.getMode())
        changeMode(descriptor, path, stat.getMode(), options);
    if (stat.knows(ZuStatField::accessDate | ZuStatField::modifyDate))
        changeDates(descriptor, path, stat);
}
