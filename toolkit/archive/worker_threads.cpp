/*
 * Runs work on threads that leave ordinary signals to the rest of the process, and waits for them.
 */
#include "archive/worker_threads.h"

#include <Brimcore/foundation/exception.h>

#include <csignal>
#include <system_error>

namespace {

void blockSignals()
{
    sigset_t signals;
    sigfillset(&signals);
    // Blocking a signal for a fault that the thread itself causes has undefined results.
    for (int const fault : {SIGILL, SIGTRAP, SIGABRT, SIGFPE, SIGBUS, SIGSEGV, SIGSYS, SIGPIPE})
        sigdelset(&signals, fault);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

} // namespace

void WorkerThreads::start(std::function<void()> work)
{
    constexpr unsigned int notStarted = 5;
    try {
        threads_.emplace_back([work = std::move(work)] {
            blockSignals();
            work();
        });
    } catch (std::system_error const&) {
        throw ZuException(notStarted);
    }
}

void WorkerThreads::join()
{
    for (std::thread& thread : threads_)
        thread.join();
    // A thread can't be joined twice; the destructor's call then finds none.
    threads_.clear();
}
