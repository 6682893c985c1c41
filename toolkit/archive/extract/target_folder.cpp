#include "archive/extract/target_folder.h"

#include "foundation/files/current_umask.h"
#include "foundation/files/file_stream.h"
#include "foundation/files/file_system.h"

#include <Brimcore/foundation/file_names.h>
#include <Brimcore/foundation/replace_file.h>
#include <Brimcore/foundation/text_conversion.h>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

constexpr mode_t newFolderMode = 0700;
constexpr unsigned int umaskApplied = 1;

std::shared_ptr<int const> hold(int descriptor)
{
    return {new int(descriptor), [](int const* held) {
                ::close(*held);
                delete held;
            }};
}

[[noreturn]] void fail(unsigned int status, std::string_view path, int error)
{
    throw ZuFileException(status, wideFromNative(path).c_str(), error);
}

[[noreturn]] void fail(std::string_view path, int error)
{
    fail(g_pFileSystem->lookupError(error), path, error);
}

std::string_view withoutFinalSlash(std::string_view path)
{
    while (path.size() > 1 && path.ends_with('/'))
        path.remove_suffix(1);
    return path;
}

// Enters one folder, without following a link.
int enterFolder(int parent, std::string const& name, bool create, std::string_view path)
{
    constexpr int flags = O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC;
    int descriptor = ::openat(parent, name.c_str(), flags);
    if (descriptor < 0 && errno == ENOENT && create) {
        if (::mkdirat(parent, name.c_str(), newFolderMode) != 0 && errno != EEXIST)
            fail(path, errno);
        descriptor = ::openat(parent, name.c_str(), flags);
    }
    if (descriptor >= 0)
        return descriptor;
    int const error = errno;
    struct stat status;
    if ((error == ENOTDIR || error == ELOOP) && ::fstatat(parent, name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0)
        fail(S_ISLNK(status.st_mode) ? ZuStatus::accessDenied : ZuStatus::alreadyExists, path, error);
    fail(path, error);
}

} // namespace

TargetFolder::TargetFolder(wchar_t const* destination, bool restoresOwner)
    : destination_(withoutFinalSlash(nativeFromWide(destination ? destination : L""))), restoresOwner_(restoresOwner),
      umask_(currentUmask())
{
}

TargetFolder::~TargetFolder() = default;

ZuString TargetFolder::Place::widePath() const
{
    return ZuString(std::wstring_view(wideFromNative(path_)));
}

std::shared_ptr<int const> TargetFolder::openParent(std::string_view relative, bool create)
{
    if (lastFolder_ && relative == lastParent_)
        return lastFolder_;
    std::string const& top = destination_.empty() ? std::string(".") : destination_;
    if (create && !destination_.empty())
        g_pFileSystem->createFolder(wideFromNative(destination_).c_str(), nullptr);
    int descriptor = ::open(top.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC);
    if (descriptor < 0)
        fail(top, errno);
    std::shared_ptr<int const> folder = hold(descriptor);
    for (std::string_view rest = relative; !rest.empty();) {
        std::string const name(rest.substr(0, rest.find('/')));
        rest.remove_prefix(std::min(rest.size(), name.size() + 1));
        if (name == "." || name == "..")
            fail(ZuStatus::accessDenied, relative, 0);
        if (!name.empty())
            folder = hold(enterFolder(*folder, name, create, relative));
    }
    lastParent_ = relative;
    lastFolder_ = folder;
    return folder;
}

TargetFolder::Place TargetFolder::locate(wchar_t const* path, bool create)
{
    std::string const native(withoutFinalSlash(nativeFromWide(path)));
    std::string_view relative = native;
    Place place;
    if (trusted_.contains(path)) {
        place.path_ = native;
        return place;
    }
    if (!destination_.empty()) {
        if (!relative.starts_with(destination_))
            fail(ZuStatus::accessDenied, native, 0);
        relative.remove_prefix(destination_.size());
        if (relative.empty()) {
            place.path_ = destination_;
            return place;
        }
        if (!relative.starts_with('/') && destination_ != "/")
            fail(ZuStatus::accessDenied, native, 0);
    } else if (relative.starts_with('/')) {
        fail(ZuStatus::accessDenied, native, 0);
    }
    std::size_t const slash = relative.rfind('/');
    std::string_view const parent = slash == relative.npos ? "" : relative.substr(0, slash);
    std::string_view const name = slash == relative.npos ? relative : relative.substr(slash + 1);
    if (name.empty() || name == "." || name == "..")
        fail(ZuStatus::accessDenied, native, 0);
    place.folder_ = openParent(parent, create);
    place.path_ = "/proc/self/fd/" + std::to_string(*place.folder_) + "/" + std::string(name);
    return place;
}

bool TargetFolder::getStat(struct stat& out, wchar_t const* path)
try {
    return ::lstat(locate(path, false).path(), &out) == 0;
} catch (ZuFileException const& missing) {
    // No folder, no file; but a way that leads outside isn't "nothing there".
    if (missing.getStatus() == ZuStatus::accessDenied)
        throw;
    return false;
}

bool TargetFolder::getStat(ZuStat& out, wchar_t const* path)
{
    struct stat status;
    if (!getStat(status, path))
        return false;
    out = ZuStat(status);
    out.setName(zuFileNameFindName(path));
    return true;
}

void TargetFolder::createFolder(wchar_t const* path)
{
    Place const place = locate(path, true);
    if (::mkdir(place.path(), newFolderMode) == 0)
        return;
    int const error = errno;
    struct stat status;
    if (error != EEXIST)
        fail(nativeFromWide(path), error);
    // The destination itself may be a link to a folder, anything below it not.
    bool const own = !place.folder_;
    if ((own ? ::stat(place.path(), &status) : ::lstat(place.path(), &status)) != 0 || !S_ISDIR(status.st_mode))
        fail(ZuStatus::alreadyExists, nativeFromWide(path), error);
}

bool TargetFolder::deleteFile(wchar_t const* path)
{
    return ::unlink(locate(path, false).path()) == 0;
}

ZuStat TargetFolder::applicable(ZuStat const& stat) const
{
    constexpr unsigned int setIdAndSticky = 07000u << 16;
    constexpr unsigned int usualFile = 0100666u << 16, usualFolder = 0040777u << 16;

    ZuStat allowed = stat;
    unsigned int attributes = stat.getAttributes();
    if (attributes <= 0xFFFF)
        attributes |= stat.isFolder() ? usualFolder : usualFile;
    else if (!restoresOwner_)
        attributes &= ~setIdAndSticky;
    allowed.setAttributes(attributes & ~(umask_ << 16));
    return allowed;
}

void TargetFolder::applyStat(wchar_t const* path, ZuStat const& stat)
{
    g_pFileSystem->setFileStat(locate(path, false).widePath(), applicable(stat), umaskApplied);
}

TargetFile::TargetFile(TargetFolder& folder, wchar_t const* path, bool keepOld)
    : folder_(folder), path_(path), place_(folder.locate(path, true))
{
    constexpr unsigned int ownerOnly = 0600;

    struct stat status;
    replaces_ = ::lstat(place_.path(), &status) == 0;
    if (replaces_ && keepOld)
        fail(ZuStatus::alreadyExists, nativeFromWide(path), EEXIST);
    if (replaces_ && S_ISDIR(status.st_mode))
        fail(ZuStatus::pathIsFolder, nativeFromWide(path), EISDIR);
    writtenPath_ = place_.path();
    int flags = O_NOFOLLOW | O_CLOEXEC | O_RDWR;
    if (replaces_) {
        std::error_code error;
        writtenPath_ = createBeside(place_.path(), error, ownerOnly).native();
        if (error)
            fail(nativeFromWide(path), error.value());
    } else {
        flags |= O_CREAT | O_EXCL;
    }
    int const descriptor = ::open(writtenPath_.c_str(), flags, ownerOnly);
    if (descriptor < 0)
        fail(nativeFromWide(path), errno);
    std::FILE* const file = ::fdopen(descriptor, "w+");
    if (!file) {
        ::close(descriptor);
        ::unlink(writtenPath_.c_str());
        throw ZuException(ZuStatus::outOfMemory);
    }
    stream_ = FileStream::create(file, 0, nullptr);
}

TargetFile::~TargetFile()
{
    abandon(false);
}

void TargetFile::finish(ZuStat const& stat)
{
    stream_->close();
    stream_ = nullptr;
    g_pFileSystem->setFileStat(wideFromNative(writtenPath_).c_str(), folder_.applicable(stat), umaskApplied);
    if (replaces_) {
        if (std::error_code const error = replaceFile(writtenPath_, place_.path()))
            fail(nativeFromWide(path_.view()), error.value());
    }
    writtenPath_.clear();
}

void TargetFile::abandon(bool keepPartial) noexcept
try {
    if (stream_)
        stream_->close();
    stream_ = nullptr;
    if (!writtenPath_.empty() && (replaces_ || !keepPartial))
        ::unlink(writtenPath_.c_str());
    writtenPath_.clear();
} catch (...) {
    // Closing flushes, which may fail once more; the file goes anyway.
    ::unlink(writtenPath_.c_str());
}
