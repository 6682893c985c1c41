#include "engine/state_lock.h"

#include <cerrno>
#include <fcntl.h>
#include <unistd.h>

namespace Daxel {

bool StateLock::take(boost::filesystem::path const& file)
{
    if (descriptor_ < 0 && !file.empty())
        descriptor_ = open(file.c_str(), O_WRONLY | O_CREAT | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC, 0600);
    // Where the disk takes no files, or knows no locks, the pair goes on without.
    struct flock whole {};
    whole.l_type = F_WRLCK;
    if (descriptor_ < 0)
        return true;
    if (fcntl(descriptor_, F_SETLK, &whole) == 0) {
        holder_ = getpid();
        return true;
    }
    if (errno != EAGAIN)
        return true;
    return holder_ > 0 && fcntl(descriptor_, F_GETLK, &whole) == 0 && whole.l_pid == holder_;
}

void StateLock::release()
{
    if (descriptor_ >= 0)
        close(descriptor_);
    descriptor_ = -1;
    holder_ = -1;
}

} // namespace Daxel
