// As long as it lives, no file of this process can grow beyond a size: what a full disk does, without one.

#pragma once

#include <csignal>
#include <sys/resource.h>

class SmallFilesOnly {
public:
    explicit SmallFilesOnly(rlim_t size) : signal_(std::signal(SIGXFSZ, SIG_IGN))
    {
        ::getrlimit(RLIMIT_FSIZE, &before_);
        rlimit const limit{size, before_.rlim_max};
        ::setrlimit(RLIMIT_FSIZE, &limit);
    }
    ~SmallFilesOnly()
    {
        ::setrlimit(RLIMIT_FSIZE, &before_);
        std::signal(SIGXFSZ, signal_);
    }
    SmallFilesOnly(SmallFilesOnly const&) = delete;
    SmallFilesOnly& operator=(SmallFilesOnly const&) = delete;

private:
    void (*signal_)(int);
    rlimit before_{};
};
