// exit() takes away what a cycle works with, from the log to OpenSSL, while the other threads go on. So it waits until
// those that work on a pair have left, as if somebody had interrupted them.

#pragma once

namespace Daxel::ProcessExit {

// While one exists, its thread works on a pair.
class Work {
public:
    Work();
    ~Work();
    Work(Work const&) = delete;
    Work& operator=(Work const&) = delete;
};

// A pause in this thread's work, in which it needs nothing that could be taken away: it sleeps, or the host has the
// word and may call again. Nobody waits for its end.
class Pause {
public:
    Pause();
    ~Pause();
    Pause(Pause const&) = delete;
    Pause& operator=(Pause const&) = delete;

private:
    bool const wasAtWork_;
};

bool hasBegun();

// Whether this thread has work that it must leave.
bool endsWork();

// Throws boost::thread_interrupted when this thread has work that it must leave, or when somebody has interrupted a
// Boost thread.
void interruptionPoint();

} // namespace Daxel::ProcessExit
