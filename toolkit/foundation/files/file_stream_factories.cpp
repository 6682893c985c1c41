/*
 * Builds streams from a path, a stdio file or an open descriptor. The first two go straight to
 * FileStream; a descriptor is sorted by its flags into a BlockStream, a SelectStream or a
 * FileStream over stdio. The mode counts only for that last kind.
 */
#include "foundation/files/block_stream.h"
#include "foundation/files/descriptor.h"
#include "foundation/files/file_stream.h"

#include <cstring>
#include <fcntl.h>

ZuPtr<ZuStream> zuCreateFileStream(wchar_t const* path, unsigned int access, unsigned int share,
                                   unsigned int disposition, unsigned int* status, ZuStat const* stat,
                                   unsigned short flags)
{
    return FileStream::create(path, access, share, disposition, status, stat, flags);
}

ZuPtr<ZuStream> zuCreateFileStreamFromHandle(std::FILE* file, unsigned short flags)
{
    return FileStream::create(file, flags, nullptr);
}

ZuPtr<ZuStream> zuCreateFileStreamFromDescriptor(int descriptor, unsigned short flags, unsigned short blockSize,
                                                 unsigned short timeout, char const* mode)
{
    bool const borrowed = flags & ZuFileFlag::borrowed;
    // Tested before select, so block wins when both flags are set.
    if (flags & ZuFileFlag::block)
        return BlockStream::create(descriptor, blockSize, timeout, !borrowed);
    if (flags & ZuFileFlag::select)
        return SelectStream::create(descriptor, timeout, flags & ZuFileFlag::socket, flags & ZuFileFlag::lookAhead,
                                    !borrowed);
    if (!mode)
        throw ZuException(ZuStatus::invalidArgument);
    // A borrowed descriptor gets a second number: what stdio holds back must be written when the stream is closed.
    Descriptor own(borrowed ? ::fcntl(descriptor, F_DUPFD_CLOEXEC, 0) : descriptor);
    std::FILE* const file = own.releaseToStdio(mode);
    if (!file) {
        // After a failure the caller still has the descriptor it passed in, so own must let go of
        // it before the exception. A borrowed one was only duplicated, and the duplicate stays
        // with own.
        if (!borrowed)
            own.release();
        throw ZuException(ZuStatus::invalidArgument);
    }
    // Bytes read ahead would stand in the way of an answer.
    if (std::strchr(mode, '+'))
        std::setvbuf(file, nullptr, _IONBF, 0);
    return FileStream::create(file, ZuFileFlag::notRegular, nullptr);
}
