// While it lives, the process can have only so many files open.

#pragma once

#include <sys/resource.h>

class OpenFileLimit {
public:
    explicit OpenFileLimit(rlim_t files)
    {
        ::getrlimit(RLIMIT_NOFILE, &before_);
        rlimit const few{files, before_.rlim_max};
        ::setrlimit(RLIMIT_NOFILE, &few);
    }
    ~OpenFileLimit() { ::setrlimit(RLIMIT_NOFILE, &before_); }
    OpenFileLimit(OpenFileLimit const&) = delete;
    OpenFileLimit& operator=(OpenFileLimit const&) = delete;

private:
    rlimit before_;
};
