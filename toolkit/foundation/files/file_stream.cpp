/*
 * Keeps one open file or pipe and a position of its own, so that regular files go through pread
 * and pwrite. A single block serves both ways: it holds bytes read ahead or, while isChanged_ is
 * set, bytes that wait to be written. Reading, flushing, cloning and closing therefore write it
 * out first. What can't seek is marked as special, read through stdio and written without a place.
 * A failed write stays in lossStatus_ and is thrown again by read, write and flush until the lost
 * part is cut off or the stream is closed.
 */
#include "foundation/files/file_stream.h"

#include "foundation/files/broken_pipe.h"
#include "foundation/files/file_system.h"
#include "foundation/files/system_error_status.h"
#include "foundation/files/write_failure.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <poll.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

constexpr std::size_t blockCapacity = 65536;
constexpr std::size_t leastReadAhead = 4096;

bool isSpecialMode(unsigned int mode)
{
    return S_ISFIFO(mode) || S_ISCHR(mode) || S_ISBLK(mode) || S_ISSOCK(mode);
}

// Whoever finds the file or a folder of its path missing may want the folders made. A resource fork has none.
bool createFolders(ZuString const& path)
{
    int const slash = ZuString::lastIndexOf(path, L'/');
    if (slash < 0 || path.endsWith(L"/..namedfork/rsrc"))
        return false;
    // For a/b/c.txt this makes a/b/; a bare name has no folder to make.
    ZuString folder;
    path.mid(folder, 0, slash + 1);
    return g_pFileSystem->createFolder(folder, nullptr);
}

// Whether it's worth trying again: after a signal that the host handles, and when a pipe that others have set not to
// wait has nothing to give or no room.
bool goesOnAfter(int error, int descriptor, short awaited)
{
    if (error == EAGAIN) {
        // Waits without a limit, so that the retry doesn't spin. The error came in by value, as
        // poll may overwrite errno.
        pollfd pipe{descriptor, awaited, 0};
        ::poll(&pipe, 1, -1);
    }
    return error == EAGAIN || error == EINTR;
}

// Answers what was written before an error. A pipe has no places, so there is no start.
std::size_t writeAll(int descriptor, char const* from, std::size_t size, std::optional<off_t> start)
{
    BrokenPipeAsError const guard(!start);
    std::size_t done = 0;
    while (done < size) {
        ssize_t const count = start ? ::pwrite(descriptor, from + done, size - done, *start + done)
                                    : ::write(descriptor, from + done, size - done);
        // A short write isn't an error, and a call cut off by a signal counts as 0 bytes; both go
        // round again. After a real error errno is still set for the caller, as the guard restores
        // it.
        if (count < 0 && !goesOnAfter(errno, descriptor, POLLOUT))
            break;
        done += std::max<ssize_t>(count, 0);
    }
    return done;
}

unsigned int writingStatus(int error)
{
    // Must not answer 0, since lossStatus_ takes the result and 0 there means that nothing was
    // lost.
    unsigned int const status = statusOfSystemError(error);
    return status == 0 || status == ZuStatus::fileError ? ZuStatus::writingFailed : status;
}

ZuExtraStat::Info infoOf(struct stat const& status)
{
    return {static_cast<long long>(status.st_dev), status.st_ino, status.st_nlink};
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
    // The constructor strips createFolders from what the stream keeps, so the flag is looked up in
    // the argument. The file is tried a second time at most.
    bool const missing = result == ZuStatus::fileNotFound || result == ZuStatus::folderNotFound;
    if (missing && (disposition & ZuFileDisposition::createFolders) && createFolders(stream->name_))
        result = stream->open(stat);
    if (status)
        *status = result;
    else if (result)
        throw ZuFileException(result, path, 0);
    return result ? nullptr : stream;
}

// When the name can be removed at once, the temporary flag is dropped with it: otherwise close
// would delete whatever file has taken the name since.
ZuPtr<FileStream> FileStream::createTemp(wchar_t const* folder, unsigned int* status, unsigned short flags)
{
    if (!folder || !*folder)
        throw ZuException(ZuStatus::invalidArgument);
    auto const stream = makeObject<FileStream>(ZuFileAccess::readWrite, 0U, ZuFileDisposition::createAlways, flags);
    unsigned int result = 0;
    try {
        result = g_pFileSystem->getTempFile(&stream->file_, stream->name_, folder, 0);
    } catch (ZuException const& failure) {
        result = failure.getStatus();
    }
    if (status)
        *status = result;
    else if (result)
        throw WriteFailure(result, folder);
    if (result)
        return {};
    stream->descriptor_ = ::fileno(stream->file_);
    // It may hold what somebody has encrypted elsewhere, and must not outlive a process that is killed. Where an open
    // file can't be removed, it goes when it is closed.
    if ((flags & ZuFileFlag::temporary) && g_pFileSystem->deleteFile(stream->name_))
        stream->flags_ &= ~ZuFileFlag::temporary;
    return stream;
}

ZuPtr<FileStream> FileStream::create(std::FILE* file, unsigned short flags, wchar_t const* name)
{
    // Stdio can also stand over memory, which has no file behind it.
    int const descriptor = file ? ::fileno(file) : -1;
    if (descriptor < 0)
        throw ZuException(ZuStatus::invalidArgument);
    auto const stream = makeObject<FileStream>(0U, 0U, 0U, flags);
    stream->name_ = name;
    stream->file_ = file;
    stream->descriptor_ = descriptor;
    int const mode = ::fcntl(descriptor, F_GETFL);
    stream->isReadOnly_ = (mode & O_ACCMODE) == O_RDONLY;
    // What stdio still holds comes before what is written here.
    std::fflush(file);
    if (!stream->isSpecial())
        stream->position_ = std::max<off_t>(0, ::ftello(file));
    // Such a file takes everything at its end: whoever went back to fill in a header would write it behind the data.
    if ((mode & O_APPEND) && !stream->isReadOnly_)
        stream->flags_ |= ZuFileFlag::notRegular;
    return stream;
}

// The stream closes the descriptor in the end, since borrowed isn't set. Setting isKindKnown_
// skips the probe in checkKind, and without a name clone answers nothing.
ZuPtr<FileStream> FileStream::create(int descriptor)
{
    auto const stream = makeObject<FileStream>(ZuFileAccess::readWrite, 0U, 0U, 0U);
    stream->descriptor_ = descriptor;
    stream->isKindKnown_ = true;
    return stream;
}

OpenedFile FileStream::openEntry(int folder, char const* name, wchar_t const* path, ZuStat& stat)
{
    // What has taken the file's place meanwhile, such as a pipe, may keep nobody waiting.
    int const descriptor = ::openat(folder, name, O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK);
    if (descriptor < 0)
        return {};
    auto const stream = makeObject<FileStream>(ZuFileAccess::read, 1U, ZuFileDisposition::openExisting, 0U);
    stream->descriptor_ = descriptor;
    stream->name_ = path;
    struct stat status;
    // Asked of the open descriptor, so the stat belongs to the file that will be read, even if the
    // name is replaced. On failure the stream's destructor closes it.
    if (!stream->readStatus(status) || !S_ISREG(status.st_mode))
        return {};
    stat = status;
    return {stream, infoOf(status)};
}

FileStream::FileStream(unsigned int access, unsigned int share, unsigned int disposition, unsigned short flags)
    : access_(access), share_(share), disposition_(disposition & ~ZuFileDisposition::createFolders), flags_(flags),
      isReadOnly_(access == ZuFileAccess::read)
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
    flags_ &= ~ZuFileFlag::borrowed;
    unsigned int const openFlags = flags_ & ZuFileFlag::noFollow ? 1 : 0;
    // Without a stat only a descriptor is opened, and file_ stays null until handToStdio is
    // needed. With one the file comes through stdio, and a special mode turns seeking off.
    if (!stat)
        return g_pFileSystem->openRegularFile(descriptor_, name_, access_, disposition_, openFlags);
    unsigned int const status = g_pFileSystem->openFile(&file_, name_, access_, share_, disposition_, openFlags, stat);
    if (status == 0 && isSpecialMode(stat->getMode()))
        flags_ |= ZuFileFlag::notRegular;
    if (file_)
        descriptor_ = ::fileno(file_);
    return status;
}

void FileStream::checkOpen() const
{
    if (descriptor_ < 0)
        throw ZuException(ZuStatus::notOpen);
}

void FileStream::checkLoss() const
{
    if (lossStatus_)
        throw WriteFailure(lossStatus_, name_);
}

void FileStream::failWriting(int error)
{
    lossStatus_ = writingStatus(error);
    // After a failed write, bytes before position_ are on the disk or still in the block, and
    // those from there on are lost. cutHere compares with the lowest such place.
    lossStart_ = std::min(lossStart_, position_);
    throw WriteFailure(lossStatus_, name_);
}

void FileStream::checkKind()
{
    // A pipe shows by refusing lseek. That is asked once, before a write or a seek, as pwrite
    // needs a place.
    if (!isKindKnown_ && !isSpecial() && ::lseek(descriptor_, 0, SEEK_CUR) < 0)
        handToStdio();
    isKindKnown_ = true;
}

unsigned int FileStream::read(void* buffer, unsigned int size)
{
    checkOpen();
    if (!buffer)
        throw ZuException(ZuStatus::invalidArgument);
    checkLoss();
    // The block is about to take bytes read ahead, and the disk must hold what was written before
    // it is read.
    if (!writeOut())
        failWriting(errno);
    if (!isSpecial()) {
        unsigned int const count = readBlocks(static_cast<char*>(buffer), size);
        // Nothing read, no end and a size above 0 mean that pread failed. An error after some
        // bytes isn't thrown here but left to the next read. ESPIPE gives away a pipe, which stdio
        // reads from now on.
        if (count > 0 || atEnd_ || size == 0)
            return count;
        if (errno != ESPIPE)
            throwSystemError(name_, errno);
        handToStdio();
    }
    return readSpecial(buffer, size);
}

unsigned int FileStream::readBlocks(char* to, unsigned int size)
{
    // Large reads go straight to the caller: nothing is gained by taking them through the block.
    bool const isLarge = size >= blockCapacity;
    unsigned int done = 0;
    while (done < size && !atEnd_) {
        // Beyond all sizes when the position lies before the block.
        unsigned long long const offset = position_ - blockStart_;
        if (offset < blockSize_) {
            unsigned int const count = std::min<unsigned long long>(size - done, blockSize_ - offset);
            std::memcpy(to + done, block_.data() + offset, count);
            done += count;
            position_ += count;
            continue;
        }
        // Whoever jumps about wants a header here and there, whoever goes on wants the rest.
        bool const goesOn = offset <= 2 * blockCapacity;
        // Going on doubles the amount, from 4096 up to 65536. A place more than 131072 behind the
        // block's start, or anywhere before it, begins again with 4096.
        readAhead_ = goesOn ? std::clamp(2 * readAhead_, leastReadAhead, blockCapacity) : leastReadAhead;
        blockStart_ = position_;
        // Emptied before the read, so that a failure can't leave old bytes standing for the new
        // place.
        blockSize_ = 0;
        if (!isLarge && block_.size() < readAhead_)
            block_.resize(readAhead_);
        ssize_t const count = isLarge ? ::pread(descriptor_, to + done, size - done, position_)
                                      : ::pread(descriptor_, block_.data(), readAhead_, position_);
        if (count < 0 && errno == EINTR)
            continue;
        if (count < 0)
            break;
        // An end before the known size is checked with the system: a file cut short meanwhile
        // throws missingData instead of passing for a complete one.
        if (count == 0 && endsAtKnownSize_ && position_ < knownSize_ && hasShrunk())
            throw ZuFileException(ZuStatus::missingData, name_, 0);
        atEnd_ = count == 0;
        if (isLarge) {
            done += count;
            position_ += count;
            atEnd_ |= endsAtKnownSize_ && position_ == knownSize_;
        } else {
            blockSize_ = count;
        }
    }
    return done;
}

// Files of the system may hold less than they say, and say the same afterwards.
bool FileStream::hasShrunk() const
{
    struct stat status;
    return ::fstat(descriptor_, &status) == 0 && static_cast<unsigned long long>(status.st_size) < knownSize_;
}

void FileStream::handToStdio()
{
    // fdopen takes the descriptor over: from now on close goes through file_, which closes both.
    if (!file_)
        file_ = ::fdopen(descriptor_, FileSystem::stdioMode(access_));
    if (!file_)
        throw ZuException(ZuStatus::outOfMemory);
    flags_ |= ZuFileFlag::notRegular;
}

unsigned int FileStream::readSpecial(void* buffer, unsigned int size)
{
    std::size_t done = 0;
    for (;;) {
        std::size_t const count = ::fread_unlocked(static_cast<char*>(buffer) + done, 1, size - done, file_);
        done += count;
        position_ += count;
        // Fewer bytes without an error mean the end. After an error done is kept, so a retry goes
        // on behind what has arrived; the flag is cleared because ferror would report it again.
        if (done == size || !::ferror_unlocked(file_))
            return done;
        int const error = errno;
        std::clearerr(file_);
        if (!goesOnAfter(error, descriptor_, POLLIN))
            throwSystemError(name_, error);
    }
}

unsigned int FileStream::write(void const* buffer, unsigned int size)
{
    checkOpen();
    if (size == 0)
        return 0;
    if (!buffer)
        throw ZuException(ZuStatus::invalidArgument);
    checkLoss();
    if (isReadOnly_)
        throw WriteFailure(writingStatus(EBADF), name_);
    checkKind();
    if (!writeBlocks(static_cast<char const*>(buffer), size))
        failWriting(errno);
    return size;
}

bool FileStream::writeBlocks(char const* from, unsigned int size)
{
    atEnd_ = false;
    while (size > 0) {
        // What lies between two places isn't known: the block only grows at its end.
        unsigned long long offset = position_ - blockStart_;
        // A new block begins when nothing waits, when position_ lies before the block (the
        // difference wraps to a huge number) or beyond its end, or when it is full. With bytes 0
        // to 99 waiting, a write at 50 or at 100 joins them, one at 150 sends them out first.
        if (!isChanged_ || offset > blockSize_ || offset == blockCapacity) {
            if (!writeOut())
                return false;
            // Also drops bytes read ahead, which the write may make stale. What would fill a block
            // goes straight out.
            blockSize_ = 0;
            if (size >= blockCapacity) {
                std::size_t const count = writeAll(descriptor_, from, size, placeOf(position_));
                position_ += count;
                return count == size;
            }
            blockStart_ = position_;
            isChanged_ = true;
            offset = 0;
        }
        unsigned int const count = std::min<unsigned long long>(size, blockCapacity - offset);
        // Most files are small.
        if (block_.size() < offset + count)
            block_.resize(std::min(blockCapacity, std::max<std::size_t>(offset + count, 4 * block_.size())));
        std::memcpy(block_.data() + offset, from, count);
        blockSize_ = std::max<std::size_t>(blockSize_, offset + count);
        position_ += count;
        from += count;
        size -= count;
    }
    return true;
}

bool FileStream::writeOut()
{
    if (!isChanged_)
        return true;
    std::size_t const count = writeAll(descriptor_, block_.data(), blockSize_, placeOf(blockStart_));
    // What couldn't be written stays for another try: of 1000 bytes from place 0 with 400 written,
    // 600 remain, moved to the front, and blockStart_ is 400.
    blockStart_ += count;
    blockSize_ -= count;
    isChanged_ = blockSize_ > 0;
    if (isChanged_)
        std::memmove(block_.data(), block_.data() + count, blockSize_);
    return !isChanged_;
}

void FileStream::flush()
{
    if (!isOpen())
        return;
    checkLoss();
    if (!writeOut())
        failWriting(errno);
    // Whoever flushes may let somebody else at the file.
    blockSize_ = 0;
    if ((flags_ & ZuFileFlag::syncOnFlush) && ::fdatasync(descriptor_) != 0)
        failWriting(errno);
}

unsigned long long FileStream::seek(long long offset, ZU_SEEK_DIR origin, unsigned int segment)
{
    checkOpen();
    bool const isSegment = segment == 0 || segment == ~0U || segment == zuCurrentSegment;
    if (isSegment && offset == 0 && origin == ZU_SEEK_CURRENT)
        return position_;
    checkKind();
    long long target = origin == ZU_SEEK_BEGIN ? 0 : position_;
    // No other direction leads anywhere.
    if (origin > ZU_SEEK_END)
        offset = 0;
    if (isSegment && !isSpecial() && origin == ZU_SEEK_END)
        target = findEnd();
    // Checked before position_ changes, so a failed seek leaves the stream where it was. A place
    // beyond the end is allowed, and nothing is written here: the waiting block keeps its own
    // start.
    if (!isSegment || isSpecial() || __builtin_add_overflow(target, offset, &target) || target < 0)
        throw ZuException(ZuStatus::cannotSeek);
    position_ = target;
    atEnd_ = false;
    return position_;
}

unsigned long long FileStream::findEnd()
{
    off_t const end = ::lseek(descriptor_, 0, SEEK_END);
    if (end < 0)
        throwSystemError(name_, errno);
    // With 1000 bytes on the disk and 200 waiting from place 900, the end is 1100.
    return std::max<unsigned long long>(end, isChanged_ ? blockStart_ + blockSize_ : 0);
}

ZuPtr<ZuStream> FileStream::clone()
{
    if (name_.empty())
        return {};
    checkOpen();
    // The clone reads from the disk, and would miss what is still in the block.
    flush();
    // The same file, whatever has taken its name since.
    std::wstring const path = L"/proc/self/fd/" + std::to_wstring(descriptor_);
    // Opening through /proc gives a descriptor of its own. The flags are 0, so closing the clone
    // doesn't remove a temporary file; name_ then gets the real name back, which errors show.
    ZuPtr<FileStream> const copy =
        create(path.c_str(), access_, share_, ZuFileDisposition::openExisting, nullptr, nullptr, 0);
    copy->name_ = name_;
    copy->seek(position_, ZU_SEEK_BEGIN, 0);
    return copy;
}

void FileStream::close()
{
    if (!isOpen())
        return;
    // An error here must not keep the file open: status remembers it, everything is closed and
    // reset, and only then is it thrown.
    bool const isWritten = writeOut();
    unsigned int status = std::exchange(lossStatus_, 0);
    if (!isWritten)
        status = writingStatus(errno);
    int const descriptor = std::exchange(descriptor_, -1);
    std::FILE* const file = std::exchange(file_, nullptr);
    if (!(flags_ & ZuFileFlag::borrowed)) {
        BrokenPipeAsError const guard(isSpecial());
        if ((file ? g_pFileSystem->closeFile(file) : ::close(descriptor)) != 0)
            status = writingStatus(errno);
        if ((flags_ & ZuFileFlag::temporary) && !name_.empty())
            g_pFileSystem->deleteFile(name_);
    } else if (!isSpecial()) {
        // Its owner goes on from here.
        ::fseeko(file, position_, SEEK_SET);
    }
    block_ = {};
    blockSize_ = position_ = 0;
    lossStart_ = ~0ULL;
    isChanged_ = isKindKnown_ = atEnd_ = false;
    if (status)
        throw WriteFailure(status, name_);
}

bool FileStream::setSize(unsigned long long size)
{
    // Pads with zeros or cuts, and leaves the position at the new end; what can't seek throws
    // before that.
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
    if (::ftruncate(descriptor_, position_) != 0)
        return false;
    // Waiting bytes behind the new end must not come back with the next writeOut: with a block of
    // 500 from place 1000, cutting at 1200 keeps 200, cutting at 1000 none.
    blockSize_ = position_ <= blockStart_ ? 0 : std::min<unsigned long long>(blockSize_, position_ - blockStart_);
    isChanged_ = isChanged_ && blockSize_ > 0;
    // The lost bytes lay behind the new end, so nothing is missing any more and writing may go on.
    if (position_ <= lossStart_) {
        lossStatus_ = 0;
        lossStart_ = ~0ULL;
    }
    return true;
}

bool FileStream::readStatus(struct stat& status)
{
    if (::fstat(descriptor_, &status) != 0)
        return false;
    // Renewed with each status, as readBlocks measures the end of the file against it.
    knownSize_ = status.st_size;
    isKindKnown_ |= S_ISREG(status.st_mode);
    return true;
}

bool FileStream::isRegularFile()
{
    struct stat status;
    return readStatus(status) && S_ISREG(status.st_mode);
}

unsigned int FileStream::getExtraStat(ZuStat* stat, Info* info)
{
    checkOpen();
    if (stat) {
        stat->setUsageMask(0);
        if (name_.empty()) {
            // A stream without a name passes for a regular file with mode 0644, and the usage mask
            // stays empty.
            stat->setAttributes((S_IFREG | 0644U) << 16 | ZuAttribute::normal);
        } else {
            g_pFileSystem->getFullPath(stat->getName(), name_);
            stat->setUsageMask(ZuStatField::name);
        }
    }
    struct stat status;
    if (!name_.empty() && (stat || info) && readStatus(status)) {
        // Bytes that still wait to be written count, too.
        if (isChanged_ && !isSpecial())
            status.st_size = std::max<unsigned long long>(status.st_size, blockStart_ + blockSize_);
        if (stat)
            *stat = status;
        if (info)
            *info = infoOf(status);
    }

    using namespace ZuStreamState;
    // A pipe opened by its name must not promise to go back.
    if (isOpen())
        checkKind();
    // What can't seek promises neither going back nor resizing.
    unsigned int const moving = flags_ & ZuFileFlag::notRegular ? 0 : canRewind | canSeek;
    unsigned int state = moving;
    if (access_ & ZuFileAccess::read)
        state |= readable | readAccess;
    if (access_ & ZuFileAccess::write)
        state |= writable | (moving ? resizable : 0);
    if (share_ & 3)
        state |= shared;
    if (atEnd_ || (file_ && ::feof_unlocked(file_)))
        state |= atEnd;
    return state;
}
