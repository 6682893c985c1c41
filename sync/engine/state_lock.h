// Two processes at work on one pair take each other's steps for the user's: what he has just saved counts as deleted.

#pragma once

#include <boost/filesystem/path.hpp>

#include <sys/types.h>

namespace Daxel {

class StateLock {
public:
    StateLock() = default;
    ~StateLock() { release(); }
    StateLock(StateLock const&) = delete;
    StateLock& operator=(StateLock const&) = delete;

    // False while another process holds it, unless this one was forked from that, which has left it the pair. Pairs of
    // one process share it until one of them ends.
    bool take(boost::filesystem::path const& file);
    void release();

private:
    int descriptor_ = -1;
    pid_t holder_ = -1;
};

} // namespace Daxel
