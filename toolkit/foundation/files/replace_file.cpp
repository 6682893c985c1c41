#include <Brimcore/foundation/replace_file.h>

#include "foundation/files/descriptor.h"

#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <memory>
#include <random>
#include <sys/stat.h>

namespace {

namespace fs = std::filesystem;

std::error_code lastError()
{
    return {errno, std::generic_category()};
}

fs::path folderOf(fs::path const& file)
{
    return file.has_parent_path() ? file.parent_path() : ".";
}

// Draws names until make finds one that is free.
int makeBeside(fs::path const& target, fs::path& name, auto const& make)
{
    static constexpr char letters[] = "abcdefghijklmnopqrstuvwxyz0123456789";
    std::random_device random;
    std::uniform_int_distribution<std::size_t> letter(0, sizeof letters - 2);
    for (;;) {
        std::string text = ".daxel.";
        for (int i = 0; i < 12; ++i)
            text += letters[letter(random)];
        name = folderOf(target) / (text + ".akf");
        int const result = make();
        if (result >= 0 || errno != EEXIST)
            return result;
    }
}

int openBeside(fs::path const& target, fs::path& name, mode_t mode)
{
    return makeBeside(target, name,
                      [&] { return ::open(name.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode); });
}

// File systems without modes refuse, and then every file has the same one anyway.
std::error_code setMode(Descriptor const& file, mode_t mode)
{
    if (::fchmod(file.number(), mode & 07777) == 0 || errno == EPERM || errno == ENOTSUP)
        return {};
    return lastError();
}

// Network disks may refuse this for folders, or for files that aren't open for writing; all refuse it for a pipe. What
// was written there has arrived when its writer closed it.
bool saveToDisk(Descriptor const& file)
{
    return ::fsync(file.number()) == 0 || errno == EINVAL || errno == EACCES;
}

std::error_code copyContent(Descriptor const& from, Descriptor const& to)
{
    constexpr std::size_t blockSize = 1 << 20;
    auto const block = std::make_unique_for_overwrite<char[]>(blockSize);
    while (ssize_t const size = ::read(from.number(), block.get(), blockSize)) {
        if (size < 0) {
            if (errno == EINTR)
                continue;
            return lastError();
        }
        for (ssize_t written = 0; written < size;) {
            ssize_t const more = ::write(to.number(), block.get() + written, size - written);
            if (more < 0 && errno != EINTR)
                return lastError();
            written += more > 0 ? more : 0;
        }
    }
    return {};
}

std::error_code copyFinished(Descriptor const& from, struct stat const& status, Descriptor const& to)
{
    if (std::error_code const error = copyContent(from, to))
        return error;
    if (std::error_code const error = setMode(to, status.st_mode))
        return error;
    timespec const times[] = {status.st_atim, status.st_mtim};
    if (::futimens(to.number(), times) != 0 || ::fsync(to.number()) != 0)
        return lastError();
    return {};
}

bool giveName(Descriptor const& file, fs::path const& target, fs::path& name)
{
    std::string const unnamed = "/proc/self/fd/" + std::to_string(file.number());
    auto const link = [&] { return ::linkat(AT_FDCWD, unnamed.c_str(), AT_FDCWD, name.c_str(), AT_SYMLINK_FOLLOW); };
    return makeBeside(target, name, link) == 0;
}

std::error_code copyBeside(Descriptor const& from, struct stat const& status, fs::path const& target, fs::path& copy)
{
    // Without a name until it's whole: nothing is left of it when the process is killed, and no cloud client sends the
    // half of it away. Not all file systems can do that, nor may all programs.
    if (Descriptor const unnamed{::open(folderOf(target).c_str(), O_WRONLY | O_TMPFILE | O_CLOEXEC, 0600)}) {
        if (std::error_code const error = copyFinished(from, status, unnamed))
            return error;
        // Not every file system keeps what was saved before there was a name.
        if (giveName(unnamed, target, copy))
            return ::fsync(unnamed.number()) == 0 ? std::error_code() : lastError();
        ::lseek(from.number(), 0, SEEK_SET);
    }
    Descriptor const beside(openBeside(target, copy, 0600));
    return beside ? copyFinished(from, status, beside) : lastError();
}

std::error_code renameWithoutReplacing(fs::path const& from, fs::path const& to)
{
    if (::renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0)
        return {};
    if (errno != EINVAL)
        return lastError();
    // Some FUSE file systems don't know the flag.
    struct stat status;
    if (::lstat(to.c_str(), &status) == 0)
        return std::make_error_code(std::errc::file_exists);
    return ::rename(from.c_str(), to.c_str()) == 0 ? std::error_code() : lastError();
}

std::error_code moveIntoPlace(fs::path const& finished, fs::path const& target, bool replace,
                              std::function<bool()> const& mayReplace)
{
    if (mayReplace && !mayReplace())
        return std::make_error_code(std::errc::operation_canceled);
    if (!replace)
        return renameWithoutReplacing(finished, target);
    return ::rename(finished.c_str(), target.c_str()) == 0 ? std::error_code() : lastError();
}

bool isUnchanged(fs::path const& file, struct stat const& before)
{
    struct stat now;
    return ::lstat(file.c_str(), &now) == 0 && now.st_ino == before.st_ino && now.st_size == before.st_size &&
           now.st_mtim.tv_sec == before.st_mtim.tv_sec && now.st_mtim.tv_nsec == before.st_mtim.tv_nsec;
}

// The source may hold the only other copy of the data, so it goes when the new name is safe on the disk. That can take
// a while, and what somebody saves in it meanwhile is nowhere else.
void removeMoved(fs::path const& source, struct stat const& copied, fs::path const& target)
{
    Descriptor const folder(::open(folderOf(target).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (folder && saveToDisk(folder) && isUnchanged(source, copied))
        ::unlink(source.c_str());
}

} // namespace

std::error_code replaceFile(fs::path const& source, fs::path const& target, ReplaceFileOptions options,
                            std::function<bool()> const& mayReplace)
{
    Descriptor const finished(::open(source.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    struct stat status, folderStatus, replaced;
    if (!finished || ::fstat(finished.number(), &status) != 0 || ::stat(folderOf(target).c_str(), &folderStatus) != 0)
        return lastError();

    if (options.keepMode && ::lstat(target.c_str(), &replaced) == 0 && S_ISREG(replaced.st_mode)) {
        if (std::error_code const error = setMode(finished, replaced.st_mode))
            return error;
        status.st_mode = replaced.st_mode;
    }

    if (status.st_dev == folderStatus.st_dev) {
        // Without this a power cut can leave the new name with none of the data.
        if (!saveToDisk(finished))
            return lastError();
        std::error_code const error = moveIntoPlace(source, target, options.replace, mayReplace);
        if (error != std::errc::cross_device_link) // two mounts of one file system
            return error;
    }
    if (!S_ISREG(status.st_mode))
        return std::make_error_code(std::errc::cross_device_link);

    fs::path copy;
    // Renamed or not, this name isn't needed after the call.
    std::unique_ptr<fs::path, void (*)(fs::path*)> const cleanUp(&copy,
                                                                 [](fs::path* name) { ::unlink(name->c_str()); });
    std::error_code error = copyBeside(finished, status, target, copy);
    if (!error)
        error = moveIntoPlace(copy, target, options.replace, mayReplace);
    if (!error)
        removeMoved(source, status, target);
    return error;
}

fs::path createBeside(fs::path const& target, std::error_code& error, unsigned int mode)
{
    fs::path name;
    Descriptor const file(openBeside(target, name, mode));
    error = file ? std::error_code() : lastError();
    return file ? name : fs::path();
}
