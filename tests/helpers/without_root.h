// Root may do everything, so tests about missing rights let go of it for a while.

#pragma once

#include <unistd.h>

class WithoutRoot {
public:
    WithoutRoot()
    {
        if (wasRoot_)
            changeTo(65534);
    }
    ~WithoutRoot()
    {
        if (wasRoot_)
            changeTo(0);
    }
    WithoutRoot(WithoutRoot const&) = delete;
    WithoutRoot& operator=(WithoutRoot const&) = delete;

private:
    static void changeTo(uid_t user) { [[maybe_unused]] int const result = ::seteuid(user); }

    bool const wasRoot_ = ::geteuid() == 0;
};
