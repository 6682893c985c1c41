// While this lives, writing to a pipe that nobody reads any more fails like any other write. Otherwise the signal for
// it would end the process, and what an application does with its signals is its own business.

#pragma once

#include <cerrno>
#include <csignal>

class BrokenPipeAsError {
public:
    // Costs calls to the system, so that files do without.
    explicit BrokenPipeAsError(bool isPipe) : isPipe_(isPipe)
    {
        if (!isPipe)
            return;
        ::sigemptyset(&signal_);
        ::sigaddset(&signal_, SIGPIPE);
        sigset_t pending;
        ::sigpending(&pending);
        wasPending_ = ::sigismember(&pending, SIGPIPE);
        ::pthread_sigmask(SIG_BLOCK, &signal_, &before_);
    }
    ~BrokenPipeAsError()
    {
        if (!isPipe_)
            return;
        int const error = errno;
        timespec const now{};
        while (!wasPending_ && ::sigtimedwait(&signal_, nullptr, &now) < 0 && errno == EINTR)
            ;
        ::pthread_sigmask(SIG_SETMASK, &before_, nullptr);
        errno = error;
    }
    BrokenPipeAsError(BrokenPipeAsError const&) = delete;
    BrokenPipeAsError& operator=(BrokenPipeAsError const&) = delete;

private:
    bool const isPipe_;
    sigset_t signal_;
    sigset_t before_;
    bool wasPending_;
};
