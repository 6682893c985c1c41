// The engine's log lines. Their text is only built when the level is on.

#pragma once

#include "support/log.h"

#include <Brimcore/foundation/text_conversion.h>

#include <log4cplus/loggingmacros.h>

namespace Daxel {

log4cplus::Logger const& syncPairLogger();

} // namespace Daxel

#define SYNCPAIR_DEBUG(...) LOG4CPLUS_DEBUG(Daxel::syncPairLogger(), Daxel::Log::Format(__VA_ARGS__))
#define SYNCPAIR_INFO(...) LOG4CPLUS_INFO(Daxel::syncPairLogger(), Daxel::Log::Format(__VA_ARGS__))
#define SYNCPAIR_ERROR(...) LOG4CPLUS_ERROR(Daxel::syncPairLogger(), Daxel::Log::Format(__VA_ARGS__))
