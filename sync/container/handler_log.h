// The copy handler's log lines, nearly all of them details. Their text is only built when the level is on, and never
// holds a key or a password.

#pragma once

#include "support/log.h"

#include <Brimcore/foundation/text_conversion.h>

#include <log4cplus/loggingmacros.h>

namespace Daxel {

log4cplus::Logger const& copyHandlerLogger();

} // namespace Daxel

#define COPYHANDLER_ERROR(...) LOG4CPLUS_ERROR(Daxel::copyHandlerLogger(), Daxel::Log::Format(__VA_ARGS__))
#define COPYHANDLER_DEBUG(...) LOG4CPLUS_DEBUG(Daxel::copyHandlerLogger(), Daxel::Log::Format(__VA_ARGS__))
