#include "engine/engine_log.h"
#include "engine/pair_parts.h"
#include "engine/sync_pair.h"
#include "support/clock.h"
#include "support/process_exit.h"

#include <boost/date_time/posix_time/posix_time_types.hpp>

namespace Daxel {

namespace {

constexpr int cycleEnded = 7;

// The longer nothing had to be written, the less often it pays to look.
constexpr struct {
    long quietSeconds;
    int pause;
} pauses[] = {{601, 50}, {301, 35}, {121, 25}};
constexpr int shortestPause = 10;
constexpr long youngPairSeconds = 300;

} // namespace

void SyncPair::defaultSleep(int& seconds) const
{
    SYNCPAIR_DEBUG("defaultSleep() phase=%d", parts_->phase);
    seconds = 0;
    if (parts_->phase != cycleEnded)
        return;
    seconds = shortestPause;
    boost::posix_time::ptime const now = localTime();
    if ((now - parts_->startTime).total_seconds() < youngPairSeconds)
        return;
    long const quiet = (now - parts_->lastStateWrite).total_seconds();
    for (auto const& [quietSeconds, pause] : pauses) {
        if (quiet >= quietSeconds) {
            seconds = pause;
            return;
        }
    }
}

void SyncPair::defaultSleep() const
{
    int seconds = 0;
    defaultSleep(seconds);
    sleepWithCheck(seconds, 1000);
}

void sleepWithCheck(int interval, long ms)
{
    SYNCPAIR_DEBUG("sleepWithCheck() interval=%d, ms=%ld", interval, ms);
    for (int i = 0; i < interval; ++i) {
        ProcessExit::interruptionPoint();
        Clock::sleep(std::chrono::milliseconds(ms));
    }
}

} // namespace Daxel
