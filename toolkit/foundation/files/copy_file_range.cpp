#include "foundation/files/copy_file_range.h"

#include "foundation/files/system_error_status.h"

#include <algorithm>
#include <cerrno>
#include <unistd.h>

namespace {

// Other file systems, special files, or one and the same file.
bool cannotCopy(int error)
{
    return error == EXDEV || error == EINVAL || error == ENOSYS || error == EOPNOTSUPP || error == EBADF ||
           error == EPERM || error == ETXTBSY;
}

} // namespace

unsigned long long copyFileRange(FileStream& from, FileStream& to, unsigned long long size)
{
    // What can only go on, as the output of a program, may lie in a file all the same, but begins anywhere in it.
    if (!(from.getStat(nullptr) & to.getStat(nullptr) & ZuStreamState::canSeek))
        return 0;
    to.flush();
    off64_t source = from.tell(), target = to.tell();
    unsigned long long done = 0;
    while (done < size) {
        ssize_t const count = ::copy_file_range(from.getDescriptor(), &source, to.getDescriptor(), &target,
                                                std::min<unsigned long long>(size - done, 1 << 30), 0);
        if (count < 0 && errno == EINTR)
            continue;
        if (count < 0 && done == 0 && cannotCopy(errno))
            return 0;
        if (count < 0)
            throwSystemError(to.getPath(), errno);
        if (count == 0)
            break;
        done += count;
    }
    from.seek(source, ZU_SEEK_BEGIN, 0);
    to.seek(target, ZU_SEEK_BEGIN, 0);
    return done;
}
