#include "python/interpreter.h"

#include "daxel_exception.h"
#include "request.h"

#include <boost/python.hpp>
#include <pthread.h>

#include <atomic>
#include <chrono>
#include <mutex>
#include <new>
#include <thread>

namespace DaxelMeta {

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// A busy interpreter must not slow down transfers, and a user who wants to stop one must not wait.
constexpr auto signalInterval = 100ms;

// The one that ends the process, from before the libraries behind transfers are cleared up.
std::atomic<std::thread::id> endingThread;

bool isProcessEnding()
{
    return endingThread.load() != std::thread::id();
}

bool isEndingThread()
{
    return endingThread.load() == std::this_thread::get_id();
}

[[noreturn]] void waitForEndOfProcess()
{
    while (true)
        std::this_thread::sleep_for(1h);
}

void comeBackTo(PyThreadState* state)
{
    try {
        PyEval_RestoreThread(state);
    } catch (...) {
        // At its end the interpreter stops threads that come back to it by unwinding their stacks. The process would
        // abort where that meets a function that catches everything.
        waitForEndOfProcess();
    }
    // A host may also end the process and leave the interpreter as it is. All that this thread uses is destroyed then.
    if (isProcessEnding() && !isEndingThread()) {
        // Or it ends the interpreter only now, which first waits until each thread has given up its state.
        PyThreadState_Clear(state);
        PyThreadState_DeleteCurrent();
        waitForEndOfProcess();
    }
}

class Interpreter : public TransferObserver {
public:
    void begin() override
    {
        static LastTransfer const last; // younger than the libraries behind transfers, so it goes before them
        state_ = PyEval_SaveThread();
        transfer_.lock();
        if (isProcessEnding() && !isEndingThread())
            end(); // for good
    }

    void end() override
    {
        transfer_.unlock();
        comeBackTo(state_);
    }

    bool isInterrupted() override
    {
        if (isProcessEnding())
            return true;
        if (Clock::now() < nextLook_)
            return false;
        end();
        bool const isRaised = PyErr_CheckSignals() != 0;
        if (isRaised)
            PyErr_Fetch(&type_, &value_, &traceback_);
        begin();
        nextLook_ = Clock::now() + signalInterval;
        return isRaised;
    }

    void raiseAgain()
    {
        PyErr_Restore(std::exchange(type_, nullptr), std::exchange(value_, nullptr),
                      std::exchange(traceback_, nullptr));
    }

    void startAnew() { new (&transfer_) std::timed_mutex; }

private:
    // The crypto library clears up while the process ends, and a transfer of another thread would crash in it.
    struct LastTransfer {
        ~LastTransfer();
    };

    std::timed_mutex transfer_;
    PyThreadState* state_ = nullptr;
    PyObject *type_ = nullptr, *value_ = nullptr, *traceback_ = nullptr;
    Clock::time_point nextLook_;
};

Interpreter interpreter;

Interpreter::LastTransfer::~LastTransfer()
{
    endingThread = std::this_thread::get_id();
    // libcurl asks at least once a second whether to go on, and before it uses a connection.
    if (interpreter.transfer_.try_lock_for(2s))
        interpreter.transfer_.unlock();
}

std::timed_mutex sessionMutex;
std::thread::id sessionUser; // guarded by the interpreter's lock

// Of the parent's threads a forked child has only the one that forked. What the others held would stay locked for ever.
void unlockInForkedChild()
{
    interpreter.startAnew();
    if (sessionUser != std::this_thread::get_id()) {
        new (&sessionMutex) std::timed_mutex;
        sessionUser = {};
    }
}

} // namespace

void shareInterpreterDuringRequests()
{
    pthread_atfork(nullptr, nullptr, unlockInForkedChild);
    transferObserver = &interpreter;
    boost::python::register_exception_translator<Interruption>([](Interruption const&) { interpreter.raiseAgain(); });
}

SessionLock::SessionLock()
{
    if (sessionUser == std::this_thread::get_id())
        throw DaxelException("Internal Error", "Unable to use the session during a request of the same thread.");
    while (!sessionMutex.try_lock()) {
        if (_Py_IsFinalizing() || isEndingThread()) // the other thread is never to come back
            throw DaxelException("Internal Error", "Unable to use the session after the end of the interpreter.");
        PyThreadState* const state = PyEval_SaveThread();
        bool const isFree = sessionMutex.try_lock_for(signalInterval);
        comeBackTo(state);
        if (isFree)
            break;
        if (PyErr_CheckSignals() != 0)
            throw boost::python::error_already_set();
    }
    sessionUser = std::this_thread::get_id();
}

SessionLock::~SessionLock()
{
    sessionUser = {};
    sessionMutex.unlock();
}

} // namespace DaxelMeta
