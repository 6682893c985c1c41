#include "foundation/files/copy_file_range.h"

#include <algorithm>
#include <cerrno>
#include <unistd.h>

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
        // A failure doesn't say whether it is the one file that can't be read, or the other that can't be written.
        if (count <= 0)
            break;
        done += count;
    }
    from.seek(source, ZU_SEEK_BEGIN, 0);
    to.seek(target, ZU_SEEK_BEGIN, 0);
    return done;
}
