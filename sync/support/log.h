// The engine's log: on the console until the host names a folder, then in a file there.

#pragma once

#include <boost/filesystem/path.hpp>
#include <log4cplus/logger.h>

#include <string>

namespace Daxel {

class Log {
public:
    static void init();
    // The file is "syncpair.log". A "log.properties" beside it may set levels and further loggers.
    static void init(boost::filesystem::path const& folder);

    // Cuts the text after 4,095 characters. Wide text has to be converted first: printf's own way depends on the locale
    // and gives up at names that it doesn't know.
    [[gnu::format(printf, 1, 2)]] static std::string Format(char const* format, ...);

    // Loggers may not be fetched while the library is still being loaded.
    static log4cplus::Logger logger(char const* name);
};

} // namespace Daxel
