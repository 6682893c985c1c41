#include "foundation/files/file_stream.h"

#include "foundation/files/broken_pipe.h"
#include "foundation/files/file_system.h"
#include "foundation/files/system_error_status.h"

#include <algorithm>
#include <cerrno>
#include <sys/stat.h>
#include <unistd.h>

namespace {

constexpr std::size_t bufferSize = 65536;

bool isSpecial(unsigned int mode)
{
    return S_ISFIFO(mode) || S_ISCHR(mode) || S_ISBLK(mode) || S_ISSOCK(mode);
}

// Whoever finds the file or a folder of its path missing may want the folders made. A resource fork has none.
bool createFolders(ZuString const& path)
{
    int const slash = ZuString::lastIndexOf(path, L'/');
    if (slash < 0 || path.endsWith(L"/..namedfork/rsrc"))
        return false;
    ZuString folder;
    path.mid(folder, 0, slash + 1);
    return g_pFileSystem->createFolder(folder, nullptr);
}

unsigned int writingStatus(int error)
{
    unsigned int const status = statusOfSystemError(error);
    return status == 0 || status == ZuStatus::fileError ? ZuStatus::writingFailed : status;
}

} // namespace

ZuPtr<FileStream> FileStream::create(wchar_t const* path, unsigned int access, unsigned int share,
                                     unsigned int disposition, unsigned int* status, ZuStat const* stat,
                                     unsigned short flags)
{
    if (!path || !*path)
        throw ZuException(ZuStatus::invalidArgument);
    auto const stream = makeObject<FileStream>(access, share, disposition, flags);
    stream->name_ = path;
    unsigned int result = stream->open(stat);
    bool const missing = result == ZuStatus::fileNotFound || result == ZuStatus::folderNotFound;
    if (missing && (disposition & ZuFileDisposition::createFolders) && createFolders(stream->name_))
        result = stream->open(stat);
    if (status)
        *status = result;
    else if (result)
        throw ZuFileException(result, path, 0);
    return result ? nullptr : stream;
}

ZuPtr<FileStream> FileStream::createTemp(wchar_t const* folder, unsigned int* status, unsigned short flags)
{
    if (!folder || !*folder)
        throw ZuException(ZuStatus::invalidArgument);
    auto const stream = makeObject<FileStream>(ZuFileAccess::readWrite, 0U, ZuFileDisposition::createAlways, flags);
    unsigned int const result = g_pFileSystem->getTempFile(&stream->file_, stream->name_, folder, 0);
    if (status)
        *status = result;
    else if (result)
        throw ZuFileException(result, stream->name_, 0);
    stream->ownFile();
    return result ? nullptr : stream;
}

ZuPtr<FileStream> FileStream::create(std::FILE* file, unsigned short flags, wchar_t const* name)
{
    if (!file)
        throw ZuException(ZuStatus::invalidArgument);
    auto const stream = makeObject<FileStream>(0U, 0U, 0U, flags);
    stream->name_ = name;
    stream->file_ = file;
    stream->position_ = std::max<off_t>(0, ::ftello(file));
    return stream;
}

FileStream::FileStream(unsigned int access, unsigned int share, unsigned int disposition, unsigned short flags)
    : access_(access), share_(share), disposition_(disposition & ~ZuFileDisposition::createFolders), flags_(flags)
{
}

FileStream::~FileStream()
{
    try {
        close();
    } catch (...) {
        // Whoever needs to know has closed the stream.
    }
}

void* FileStream::getInterface(unsigned int id)
{
    return partOf<ZuStream, ZuExtraStat, FileStream>(this, id);
}

unsigned int FileStream::open(ZuStat const* stat)
{
    close();
    unsigned int const openFlags = flags_ & ZuFileFlag::noFollow ? 1 : 0;
    unsigned int const status = g_pFileSystem->openFile(&file_, name_, access_, share_, disposition_, openFlags, stat);
    if (status == 0 && stat && isSpecial(stat->getMode()))
        flags_ |= ZuFileFlag::notRegular;
    ownFile();
    return status;
}

// A file that was opened here can have a larger buffer, and nobody else closes it. stdio's own buffer is one page,
// which makes a call to the system for every few small fields.
void FileStream::ownFile()
{
    flags_ &= ~ZuFileFlag::borrowed;
    if (!file_ || (flags_ & ZuFileFlag::notRegular))
        return;
    buffer_ = std::make_unique_for_overwrite<char[]>(bufferSize);
    std::setvbuf(file_, buffer_.get(), _IOFBF, bufferSize);
}

std::FILE* FileStream::openedFile() const
{
    if (!file_)
        throw ZuException(ZuStatus::notOpen);
    return file_;
}

int FileStream::getDescriptor() const
{
    return file_ ? ::fileno(file_) : -1;
}

void FileStream::turnTo(Direction direction)
{
    if (lossStatus_)
        throwLoss();
    if (direction_ != direction && direction_ != Direction::none) {
        if (flags_ & ZuFileFlag::notRegular)
            flush();
        else
            moveTo(position_, SEEK_SET);
    }
    direction_ = direction;
}

void FileStream::moveTo(long long offset, int origin)
{
    // Seeking would do this too, but not tell what failed.
    if (direction_ == Direction::writing && std::fflush(file_) != 0)
        failWriting(errno);
    if (::fseeko(file_, offset, origin) != 0) {
        int const error = errno;
        position_ = ~0ULL;
        throwSystemError(name_, error);
    }
    position_ = origin == SEEK_SET ? offset : ::ftello(file_);
    direction_ = Direction::none;
}

void FileStream::failWriting(int error)
{
    std::clearerr(file_);
    lossStatus_ = writingStatus(error);
    // As far as the system has got.
    off_t const reached = ::lseek(::fileno(file_), 0, SEEK_CUR);
    lossStart_ = std::min<unsigned long long>(lossStart_, std::max<off_t>(0, reached));
    throwLoss();
}

void FileStream::throwLoss() const
{
    throw ZuFileException(lossStatus_, name_, ZuStatus::fileError);
}

unsigned int FileStream::read(void* buffer, unsigned int size)
{
    std::FILE* const file = openedFile();
    if (!buffer)
        throw ZuException(ZuStatus::invalidArgument);
    turnTo(Direction::reading);
    std::size_t const count = ::fread_unlocked(buffer, 1, size, file);
    position_ += count;
    if (count < size && ::ferror_unlocked(file)) {
        int const error = errno;
        std::clearerr(file);
        throwSystemError(name_, error);
    }
    return count;
}

unsigned int FileStream::write(void const* buffer, unsigned int size)
{
    std::FILE* const file = openedFile();
    if (size == 0)
        return 0;
    if (!buffer)
        throw ZuException(ZuStatus::invalidArgument);
    turnTo(Direction::writing);
    BrokenPipeAsError const guard(flags_ & ZuFileFlag::notRegular);
    std::size_t const count = ::fwrite_unlocked(buffer, 1, size, file);
    position_ += count;
    if (count < size || ::ferror_unlocked(file))
        failWriting(errno);
    return size;
}

void FileStream::flush()
{
    if (!file_)
        return;
    if (lossStatus_)
        throwLoss();
    BrokenPipeAsError const guard(flags_ & ZuFileFlag::notRegular);
    if (direction_ == Direction::writing && std::fflush(file_) != 0)
        failWriting(errno);
    if ((flags_ & ZuFileFlag::syncOnFlush) && ::fdatasync(::fileno(file_)) != 0)
        failWriting(errno);
}

unsigned long long FileStream::seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment)
{
    openedFile();
    bool const staysHere = offset == 0 && origin == ZU_SEEK_CURRENT;
    bool const isSegment = segment == 0 || segment == ~0U || segment == zuCurrentSegment;
    if (!isSegment || (!staysHere && (flags_ & ZuFileFlag::notRegular)))
        throw ZuException(ZuStatus::cannotSeek);
    if (staysHere)
        return position_;

    unsigned long long const before = position_;
    if (origin == ZU_SEEK_END)
        moveTo(0, SEEK_END);
    long long target = origin == ZU_SEEK_BEGIN ? 0 : position_;
    if (__builtin_add_overflow(target, offset, &target) || target < 0) {
        moveTo(before, SEEK_SET);
        throw ZuException(ZuStatus::cannotSeek);
    }
    moveTo(target, SEEK_SET);
    return position_;
}

ZuPtr<ZuStream> FileStream::clone()
{
    if (name_.empty())
        return {};
    // The other one reads from the disk.
    flush();
    // The same file, whatever has taken its name since.
    std::wstring const path = L"/proc/self/fd/" + std::to_wstring(::fileno(openedFile()));
    ZuPtr<FileStream> const copy =
        create(path.c_str(), access_, share_, ZuFileDisposition::openExisting, nullptr, nullptr, 0);
    copy->name_ = name_;
    copy->seek(position_, ZU_SEEK_BEGIN, 0);
    return copy;
}

void FileStream::close()
{
    if (!file_)
        return;
    std::FILE* const file = std::exchange(file_, nullptr);
    position_ = 0;
    direction_ = Direction::none;
    // Whoever was told of a loss may be a filter that could not pass it on.
    unsigned int status = std::exchange(lossStatus_, 0);
    lossStart_ = ~0ULL;
    if (!(flags_ & ZuFileFlag::borrowed)) {
        BrokenPipeAsError const guard(flags_ & ZuFileFlag::notRegular);
        if (g_pFileSystem->closeFile(file) != 0)
            status = writingStatus(errno);
        buffer_ = nullptr;
        if ((flags_ & ZuFileFlag::temporary) && !name_.empty())
            g_pFileSystem->deleteFile(name_);
    }
    if (status)
        throw ZuFileException(status, name_, ZuStatus::fileError);
}

bool FileStream::setSize(unsigned long long size)
{
    seek(size, ZU_SEEK_BEGIN, 0);
    return cutHere();
}

bool FileStream::reserve(unsigned int size, unsigned int)
{
    seek(size, ZU_SEEK_CURRENT, 0);
    return cutHere();
}

// Makes the position the end of the file.
bool FileStream::cutHere()
{
    // Also drops what was read ahead.
    if (std::fflush(file_) != 0)
        failWriting(errno);
    if (::ftruncate(::fileno(file_), position_) != 0)
        return false;
    if (position_ <= lossStart_) {
        lossStatus_ = 0;
        lossStart_ = ~0ULL;
    }
    return true;
}

unsigned int FileStream::getExtraStat(ZuStat* stat, Info* info)
{
    std::FILE* const file = openedFile();
    if (stat) {
        stat->setUsageMask(0);
        if (name_.empty()) {
            stat->setAttributes((S_IFREG | 0644U) << 16 | ZuAttribute::normal);
        } else {
            g_pFileSystem->getFullPath(stat->getName(), name_);
            stat->setUsageMask(ZuStatField::name);
        }
    }
    struct stat status;
    if (!name_.empty() && (stat || info) && ::fstat(::fileno(file), &status) == 0) {
        // Bytes that still wait to be written count, too.
        if (direction_ == Direction::writing && S_ISREG(status.st_mode))
            status.st_size = std::max<unsigned long long>(status.st_size, position_);
        if (stat)
            *stat = status;
        if (info)
            *info = {static_cast<long long>(status.st_dev), status.st_ino, status.st_nlink};
    }

    using namespace ZuStreamState;
    unsigned int const moving = flags_ & ZuFileFlag::notRegular ? 0 : canRewind | canSeek;
    unsigned int state = moving;
    if (access_ & ZuFileAccess::read)
        state |= readable | readAccess;
    if (access_ & ZuFileAccess::write)
        state |= writable | (moving ? resizable : 0);
    if (share_ & 3)
        state |= shared;
    if (::feof_unlocked(file))
        state |= atEnd;
    return state;
}
