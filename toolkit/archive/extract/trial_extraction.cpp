// Some archives show only at their end that somebody has changed them. Then all that was extracted has to go again, and
// what it replaced comes back: until the end that waits beside the new file, under the name which this one had first.

#include "archive/extract/target_folder.h"

#include <Brimcore/foundation/replace_file.h>
#include <Brimcore/foundation/text_conversion.h>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

// Puts a in place of b, and b in place of a. False with errno set; a folder stays, as with any other renaming.
bool exchangeFiles(char const* a, char const* b)
{
    struct stat status;
    if (::lstat(b, &status) == 0 && S_ISDIR(status.st_mode)) {
        errno = EISDIR;
        return false;
    }
    if (::renameat2(AT_FDCWD, a, AT_FDCWD, b, RENAME_EXCHANGE) == 0)
        return true;
    // Nothing stands there any more.
    if (errno == ENOENT)
        return ::rename(a, b) == 0;
    if (errno != EINVAL)
        return false;
    // Some FUSE file systems don't know the flag.
    std::error_code error;
    std::string const aside = createBeside(b, error, 0600).native();
    auto const failAfter = [](auto const& undo) {
        int const reason = errno;
        undo();
        errno = reason;
        return false;
    };
    if (error)
        return false;
    if (::rename(b, aside.c_str()) != 0)
        return failAfter([&] { ::unlink(aside.c_str()); });
    if (::rename(a, b) != 0)
        return failAfter([&] { ::rename(aside.c_str(), b); });
    return ::rename(aside.c_str(), a) == 0;
}

} // namespace

void TargetFolder::beginTrial()
{
    trial_.emplace();
}

void TargetFolder::noteWritten(wchar_t const* path, Place const& place, std::string_view older)
{
    if (trial_)
        noteWritten(nativeFromWide(path), place.folder(), place.name(), older);
}

void TargetFolder::noteWritten(std::string path, int folder, char const* name, std::string_view older)
{
    struct stat status;
    if (trial_ && ::fstatat(folder, name, &status, AT_SYMLINK_NOFOLLOW) == 0)
        trial_->push_back({std::move(path), status.st_dev, status.st_ino, std::string(older)});
}

bool TargetFolder::replace(wchar_t const* path, Place const& place, char const* finished)
{
    if (trial_) {
        if (!exchangeFiles(finished, place.path()))
            return false;
        std::string_view const name(finished);
        noteWritten(path, place, name.substr(name.rfind('/') + 1));
        return true;
    }
    if (::rename(finished, place.path()) != 0)
        return false;
    // When both names stand for one file already, renaming does nothing, and this one is left over.
    ::unlink(finished);
    return true;
}

void TargetFolder::keepWritten()
{
    for (Written const& written : *trial_) {
        if (written.older.empty())
            continue;
        try {
            ::unlinkat(locate(wideFromNative(written.path).c_str(), false).folder(), written.older.c_str(), 0);
        } catch (ZuException const&) {
            // Somebody has moved the folder away.
        }
    }
    trial_.reset();
}

void TargetFolder::takeBackWritten()
{
    for (; !trial_->empty(); trial_->pop_back()) {
        Written const& written = trial_->back();
        try {
            Place const place = locate(wideFromNative(written.path).c_str(), false);
            struct stat found;
            bool const isThere = ::fstatat(place.folder(), place.name(), &found, AT_SYMLINK_NOFOLLOW) == 0;
            // By now somebody else may have put his own file there.
            bool const isOurs = isThere && found.st_dev == written.device && found.st_ino == written.serialNumber;
            if (isOurs)
                ::unlinkat(place.folder(), place.name(), S_ISDIR(found.st_mode) ? AT_REMOVEDIR : 0);
            if (written.older.empty())
                continue;
            if (isOurs || !isThere)
                ::renameat(place.folder(), written.older.c_str(), place.folder(), place.name());
            else
                ::unlinkat(place.folder(), written.older.c_str(), 0);
        } catch (ZuException const&) {
            // Somebody has moved the folder away.
        }
    }
    trial_.reset();
}
