/*
 * Finds, creates and replaces files and folders below a destination without following links that
 * an archive may have laid. locate splits a path into a base, which is the application's choice,
 * and a rest that openParent enters one folder at a time; the Place it returns holds the last
 * folder open, and the calls that look up, create or replace work on it. way_ keeps descriptors
 * between calls, trusted_ the paths that may lie elsewhere. A TargetFile is filled through its
 * stream and then needs finish; without it the destructor removes what was written.
 */
#include "archive/extract/target_folder.h"

#include "foundation/files/current_umask.h"
#include "foundation/files/file_system.h"

#include <Brimcore/foundation/file_names.h>
#include <Brimcore/foundation/replace_file.h>
#include <Brimcore/foundation/text_conversion.h>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

// Closed to others until the metadata come; folders that no entry stands for keep the usual mode.
constexpr mode_t newFolderMode = 0700;
constexpr mode_t usualFolderMode = 0777;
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

// The result points into the argument, so a caller that passes a temporary has to copy it within
// the same expression. "a/b//" gives "a/b", while "/" stays.
std::string_view withoutFinalSlash(std::string_view path)
{
    while (path.size() > 1 && path.ends_with('/'))
        path.remove_suffix(1);
    return path;
}

// Empty for a name alone.
std::string_view folderOf(std::string_view path)
{
    // The folder of "/a" is "/", hence at least one character; "/" itself has none, which ends the
    // loop in baseOf.
    std::size_t const slash = path.rfind('/');
    return slash == path.npos || path == "/" ? "" : path.substr(0, std::max<std::size_t>(slash, 1));
}

bool isBelow(std::string_view path, std::string_view folder)
{
    if (folder.empty())
        return !path.starts_with('/');
    // A slash must follow the prefix: "/out2/a" isn't below "/out", but "/out" itself counts. The
    // folder "/" already ends in one.
    return path.starts_with(folder) && (path.size() == folder.size() || folder == "/" || path[folder.size()] == '/');
}

// Enters one folder, without following a link. isNew tells whether it was created.
int enterFolder(int parent, std::string const& name, bool create, std::string_view path, bool& isNew)
{
    constexpr int flags = O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC;
    int descriptor = ::openat(parent, name.c_str(), flags);
    if (descriptor < 0 && errno == ENOENT && create) {
        isNew = ::mkdirat(parent, name.c_str(), usualFolderMode) == 0;
        // EEXIST means that somebody else made the entry in between; opening it again shows
        // whether it is a folder.
        if (!isNew && errno != EEXIST)
            fail(path, errno);
        descriptor = ::openat(parent, name.c_str(), flags);
    }
    if (descriptor >= 0)
        return descriptor;
    // fstatat may overwrite errno. With O_DIRECTORY and O_NOFOLLOW a link can give the same
    // ENOTDIR as a file, so the entry itself is looked at to tell them apart.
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

int TargetFolder::Place::folder() const
{
    return folder_ ? *folder_ : AT_FDCWD;
}

void TargetFolder::trust(wchar_t const* path)
{
    std::string const native(withoutFinalSlash(nativeFromWide(path)));
    // The slashes around the path make ".." match only as a whole name. With the destination
    // "/out", "/tmp/x" and "/out/../x" are added, but "/out/a" and "/out/a..b" aren't.
    if (!isBelow(native, destination_) || ("/" + native + "/").find("/../") != native.npos)
        trusted_.insert(native);
}

std::string_view TargetFolder::baseOf(std::string_view path) const
{
    // The application chose this path up to its last name, so all that comes before is the base
    // and may contain links.
    if (trusted_.contains(path))
        return folderOf(path);
    // A folder that got another place took its contents along.
    for (std::string_view folder = trusted_.empty() ? "" : folderOf(path); !folder.empty(); folder = folderOf(folder)) {
        if (trusted_.contains(folder))
            return folder;
    }
    if (!isBelow(path, destination_))
        fail(ZuStatus::accessDenied, path, 0);
    return path.substr(0, destination_.size());
}

std::shared_ptr<int const> TargetFolder::openParent(std::string_view base, std::string_view relative, bool create)
{
    // The way up from a deep folder is as long as the way down: one in so many stays open.
    constexpr unsigned int keptOpen = 32;

    std::string const top(base.empty() ? "." : base);
    // The double slash marks where the base ends. For "/out/a/b.txt" below "/out" this is
    // "/out///a/", and way_ ends up with "/out//" at depth 0 and "/out///a/" at depth 2; the empty
    // name between them takes depth 1 and the same descriptor.
    std::string const parent = top + "//" + std::string(relative);
    // Steps end in a slash, so a common beginning means whole folders in common; those that remain
    // needn't be opened again.
    while (!way_.empty() && !parent.starts_with(way_.back().path))
        way_.pop_back();
    if (way_.empty()) {
        if (create)
            g_pFileSystem->createFolder(wideFromNative(top).c_str(), nullptr);
        // O_NOFOLLOW is left out on purpose: the base may lie behind links.
        int const descriptor = ::open(top.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC);
        if (descriptor < 0)
            fail(top, errno);
        way_.push_back({top + "//", 0, hold(descriptor)});
    }
    while (way_.back().path.size() < parent.size()) {
        Step const last = way_.back();
        std::size_t const end = parent.find('/', last.path.size());
        std::string const name = parent.substr(last.path.size(), end - last.path.size());
        if (name == "." || name == "..")
            fail(ZuStatus::accessDenied, relative, 0);
        bool isNew = false;
        std::shared_ptr<int const> const folder =
            name.empty() ? last.folder : hold(enterFolder(*last.folder, name, create, relative, isNew));
        if (isNew)
            noteWritten(std::string(base) + parent.substr(top.size() + 2, end - top.size() - 2), *last.folder,
                        name.c_str(), {});
        // Steps at depths 0, 32, 64 and so on stay when a deeper one follows, the others make way:
        // at depth 70, way_ holds four.
        if (last.depth % keptOpen != 0)
            way_.pop_back();
        way_.push_back({parent.substr(0, end + 1), last.depth + 1, folder});
    }
    return way_.back().folder;
}

TargetFolder::Place TargetFolder::locate(wchar_t const* path, bool create)
{
    std::string const native(withoutFinalSlash(nativeFromWide(path)));
    std::string_view const base = baseOf(native);
    std::string_view const relative = std::string_view(native).substr(base.size());
    Place place;
    if (relative.empty()) {
        place.path_ = native;
        return place;
    }
    std::size_t const nameStart = relative.rfind('/') + 1;
    std::string_view const name = relative.substr(nameStart);
    if (name.empty() || name == "." || name == "..")
        fail(ZuStatus::accessDenied, native, 0);
    place.folder_ = openParent(base, relative.substr(0, nameStart), create);
    // Calls that take a plain path reach the open folder through /proc; the number is valid while
    // folder_ keeps the descriptor open.
    place.path_ = "/proc/self/fd/" + std::to_string(*place.folder_) + "/";
    place.nameStart_ = place.path_.size();
    place.path_ += name;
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

bool TargetFolder::createFolder(wchar_t const* path)
{
    Place const place = locate(path, true);
    // The destination itself may be a link to a folder, anything below it not.
    if (!place.folder_ && g_pFileSystem->createFolder(path, nullptr))
        return false;
    if (::mkdir(place.path(), newFolderMode) == 0) {
        noteWritten(path, place);
        return true;
    }
    int const error = errno;
    struct stat status;
    if (error != EEXIST)
        fail(nativeFromWide(path), error);
    if (::lstat(place.path(), &status) != 0 || !S_ISDIR(status.st_mode))
        fail(ZuStatus::alreadyExists, nativeFromWide(path), error);
    return false;
}

bool TargetFolder::replaceByFolder(wchar_t const* path)
{
    Place const place = locate(path, false);
    std::error_code error;
    // createBeside leaves an empty file under a free name, which the renaming then overwrites. If
    // mkdir fails, the old file goes back.
    std::string const aside = createBeside(place.path(), error, 0600).native();
    if (error)
        return false;
    bool const moved = ::rename(place.path(), aside.c_str()) == 0;
    if (moved && ::mkdir(place.path(), usualFolderMode) != 0) {
        ::rename(aside.c_str(), place.path());
        return false;
    }
    // A trial needs the old file under its other name to bring it back. Otherwise that file goes,
    // or the empty one if the renaming failed.
    if (moved && trial_)
        noteWritten(path, place, std::string_view(aside).substr(aside.rfind('/') + 1));
    else
        ::unlink(aside.c_str());
    return moved;
}

unsigned int TargetFolder::applicableAttributes(ZuStat const& stat) const
{
    constexpr unsigned int setIdAndSticky = 07000u << 16;
    constexpr unsigned int usualFile = 0100666u << 16, usualFolder = 0040777u << 16;

    // The upper 16 bits hold the Unix mode. Without one a file gets 0666 and a folder 0777, which
    // a umask of 022 turns into 0644 and 0755. A given 04755 becomes 0755 unless restoresOwner_ is
    // set.
    unsigned int attributes = stat.getAttributes();
    if (attributes <= 0xFFFF)
        attributes |= stat.isFolder() ? usualFolder : usualFile;
    else if (!restoresOwner_)
        attributes &= ~setIdAndSticky;
    return attributes & ~(umask_ << 16);
}

void TargetFolder::applyStat(wchar_t const* path, ZuStat const& stat)
{
    ZuStat applicable = stat;
    applicable.setAttributes(applicableAttributes(stat));
    g_pFileSystem->setFileStat(-1, locate(path, false).path(), applicable, umaskApplied);
}

TargetFile::TargetFile(TargetFolder& folder, wchar_t const* path, bool keepOld)
    : folder_(folder), path_(path), place_(folder.locate(path, true)), writtenPath_(place_.path())
{
    constexpr unsigned int ownerOnly = 0600;

    // O_EXCL makes looking and creating one step, so whatever has appeared there meanwhile, even a
    // link, gives EEXIST.
    int descriptor =
        ::openat(place_.folder(), place_.name(), O_RDWR | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, ownerOnly);
    if (descriptor < 0 && errno == EEXIST && !keepOld)
        descriptor = openReplacement(ownerOnly);
    if (descriptor < 0)
        fail(nativeFromWide(path), errno);
    stream_ = FileStream::create(descriptor);
}

// Answers -1 with errno set, as open does.
int TargetFile::openReplacement(unsigned int mode)
{
    struct stat status;
    if (::lstat(place_.path(), &status) != 0)
        return -1;
    if (S_ISDIR(status.st_mode)) {
        errno = EISDIR;
        return -1;
    }
    std::error_code error;
    std::string const beside = createBeside(place_.path(), error, mode).native();
    if (!error) {
        writtenPath_ = beside;
        replaces_ = true;
        int const descriptor = ::open(beside.c_str(), O_RDWR | O_NOFOLLOW | O_CLOEXEC);
        if (descriptor < 0) {
            // The constructor throws on -1, and then no destructor runs, so the file is removed
            // here. unlink may change errno, which the constructor still reports.
            int const reason = errno;
            ::unlink(beside.c_str());
            errno = reason;
        }
        return descriptor;
    }
    errno = error.value();
    // The folder may take no new file, and the old one new content all the same.
    if (errno != EACCES || !S_ISREG(status.st_mode))
        return -1;
    // The data go to a temporary file first, but the old file is opened now: a refusal shows
    // before anything is unpacked.
    ZuString temporary;
    waiting_ = FileStream::createTemp(g_pFileSystem->getTempPath(temporary), nullptr, ZuFileFlag::temporary);
    return ::open(place_.path(), O_RDWR | O_NOFOLLOW | O_CLOEXEC);
}

void TargetFile::overwrite()
{
    unsigned long long size = 0;
    waiting_->seek(0, ZU_SEEK_BEGIN, zuCurrentSegment);
    waiting_->copyTo(stream_, zuCopyAll, nullptr, &size);
    // The old file may be longer: 300 new bytes over 500 old ones would leave 200 behind.
    stream_->setSize(size);
}

TargetFile::~TargetFile()
{
    abandon(false);
}

void TargetFile::finish(ZuStat& stat)
{
    if (waiting_)
        overwrite();
    // What is written later would change the date.
    stream_->flush();
    std::exception_ptr refused;
    try {
        stat.setAttributes(folder_.applicableAttributes(stat));
        g_pFileSystem->setFileStat(stream_->getDescriptor(), writtenPath_, stat, umaskApplied);
    } catch (ZuException const&) {
        refused = std::current_exception();
    }
    stream_->close();
    stream_ = nullptr;
    // Nobody waits for the disk here: thousands of files would take as many minutes.
    if (!replaces_)
        folder_.noteWritten(path_, place_);
    else if (!folder_.replace(path_, place_, writtenPath_.c_str()))
        fail(nativeFromWide(path_.view()), errno);
    // With no name and no stream left, the destructor has nothing to remove. The kept exception
    // must come after this, or the finished file would be deleted.
    writtenPath_.clear();
    if (refused)
        std::rethrow_exception(refused);
}

void TargetFile::abandon(bool keepPartial) noexcept
try {
    // The old file is still what it was.
    if (waiting_)
        writtenPath_.clear();
    if (stream_)
        stream_->close();
    stream_ = nullptr;
    // A file written beside an older one bears a name that nobody asked for, so it goes even with
    // keepPartial.
    if (!writtenPath_.empty() && (replaces_ || !keepPartial))
        ::unlink(writtenPath_.c_str());
    writtenPath_.clear();
} catch (...) {
    // Closing flushes, which may fail once more; the file goes anyway.
    ::unlink(writtenPath_.c_str());
}
