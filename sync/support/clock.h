// The engine's only ways to the time, so that a test can play through days in milliseconds.

#pragma once

#include <boost/date_time/posix_time/ptime.hpp>

#include <chrono>
#include <ctime>
#include <functional>

namespace Daxel {

namespace Clock {

// Seconds since 1970.
extern std::function<std::time_t()> now;

// A Boost thread can be interrupted here, and exit() ends any thread's work.
extern std::function<void(std::chrono::milliseconds)> sleep;

} // namespace Clock

// What now() is on the user's wall clock.
boost::posix_time::ptime localTime();

} // namespace Daxel
