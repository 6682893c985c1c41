// Two processes at work on one pair take each other's steps for the user's: what he has just saved counts as deleted.
//
// The host that has prepared a pair keeps all others off it until it ends. Only processes that it forks may take turns
// with it, a cycle each.

#pragma once

#include <boost/filesystem/path.hpp>

#include <sys/types.h>

namespace Daxel {

class StateLock {
public:
    enum class Holder {
        self,
        selfAgain, // what this process knows of the state is out of date, since another one has worked with it
        other,
    };

    StateLock() = default;
    ~StateLock() { release(); }
    StateLock(StateLock const&) = delete;
    StateLock& operator=(StateLock const&) = delete;

    // Before each cycle. Pairs of one process share the lock until one of them ends.
    Holder take(boost::filesystem::path const& file);
    void endTurn();
    // Else what this process knows of the state is out of date, and mustn't be written.
    bool isMyTurnTheLast() const;
    void release();

private:
    bool isOutOfDate();

    int descriptor_ = -1;
    pid_t host_ = -1;
    pid_t user_ = -1; // of this object, at the last turn
    off_t turn_ = 0;
};

} // namespace Daxel
