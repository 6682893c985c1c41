#include "support/clock.h"

#include "support/process_exit.h"

#include <boost/date_time/c_local_time_adjustor.hpp>
#include <boost/date_time/posix_time/conversion.hpp>
#include <boost/date_time/posix_time/posix_time_types.hpp>
#include <boost/thread/thread.hpp>

namespace Daxel {

std::function<std::time_t()> Clock::now = [] { return std::time(nullptr); };

std::function<void(std::chrono::milliseconds)> Clock::sleep = [](std::chrono::milliseconds time) {
    {
        ProcessExit::Pause const pause;
        boost::this_thread::sleep_for(boost::chrono::milliseconds(time.count()));
    }
    ProcessExit::interruptionPoint();
};

boost::posix_time::ptime localTime()
{
    using boost::posix_time::ptime;
    return boost::date_time::c_local_adjustor<ptime>::utc_to_local(boost::posix_time::from_time_t(Clock::now()));
}

} // namespace Daxel
