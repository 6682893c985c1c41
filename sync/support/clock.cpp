#include "support/clock.h"

#include <boost/thread/thread.hpp>

namespace Daxel::Clock {

std::function<std::time_t()> now = [] { return std::time(nullptr); };

std::function<void(std::chrono::milliseconds)> sleep = [](std::chrono::milliseconds time) {
    boost::this_thread::sleep_for(boost::chrono::milliseconds(time.count()));
};

} // namespace Daxel::Clock
