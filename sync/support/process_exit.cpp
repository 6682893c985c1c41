#include "support/process_exit.h"

#include "support/log.h"

#include <boost/thread/thread.hpp>
#include <openssl/crypto.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <thread>
#include <unistd.h>
#include <utility>

namespace Daxel::ProcessExit {

namespace {

std::atomic<int> threadsAtWork = 0;
std::atomic<bool> isExiting = false;
std::atomic<pid_t> process = 0;

thread_local bool isAtWork = false;

void waitForWork()
{
    using namespace std::chrono_literals;
    // A forked child has none of the other threads.
    if (getpid() != process)
        return;
    isExiting = true;
    // This thread may be one of them, where a host calls exit() in a signal's handler.
    int const own = isAtWork;
    // A slow disk can keep a thread for long. That does no harm: the process has gone before it's back.
    for (int looks = 0; threadsAtWork > own && looks < 300; ++looks)
        std::this_thread::sleep_for(10ms);
}

// exit() goes backwards: what is there before this call stays until the work has ended.
bool watchExit()
{
    Log::logger("SYNCPAIR");
    OPENSSL_init_crypto(OPENSSL_INIT_LOAD_CONFIG, nullptr);
    return std::atexit(waitForWork) == 0;
}

} // namespace

Work::Work()
{
    [[maybe_unused]] static bool const isWatched = watchExit();
    process = getpid();
    isAtWork = true;
    ++threadsAtWork;
}

Work::~Work()
{
    isAtWork = false;
    --threadsAtWork;
}

Pause::Pause() : wasAtWork_(std::exchange(isAtWork, false))
{
    threadsAtWork -= wasAtWork_;
}

Pause::~Pause()
{
    threadsAtWork += wasAtWork_;
    isAtWork = wasAtWork_;
}

bool hasBegun()
{
    return isExiting;
}

bool endsWork()
{
    return isExiting && isAtWork;
}

void interruptionPoint()
{
    if (endsWork())
        throw boost::thread_interrupted();
    boost::this_thread::interruption_point();
}

} // namespace Daxel::ProcessExit
