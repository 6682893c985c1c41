// Threads that work for one call, or for one archive.

#pragma once

#include <functional>
#include <thread>
#include <vector>

class WorkerThreads {
public:
    WorkerThreads() = default;
    ~WorkerThreads() { join(); }
    WorkerThreads(WorkerThreads const&) = delete;
    WorkerThreads& operator=(WorkerThreads const&) = delete;

    // work must not throw. Signals go to the other threads of the process, except those for a fault of the thread
    // itself. When a thread can't be started the status is 5.
    void start(std::function<void()> work);
    // The work has to be told its end before.
    void join();

private:
    std::vector<std::thread> threads_;
};
