#include "support/log.h"

#include <boost/filesystem/operations.hpp>
#include <log4cplus/configurator.h>
#include <log4cplus/consoleappender.h>
#include <log4cplus/fileappender.h>
#include <log4cplus/helpers/loglog.h>
#include <log4cplus/helpers/property.h>
#include <log4cplus/initializer.h>
#include <log4cplus/layout.h>
#include <log4cplus/nullappender.h>

#include <cstdarg>
#include <cstdio>
#include <exception>
#include <fcntl.h>
#include <memory>
#include <unistd.h>

namespace Daxel {

namespace {

constexpr long maxFileSize = 104'857'600;
constexpr char linePattern[] = "%-12c %-5p %D{%a %m/%d/%y %H:%M:%S} [%b:%L] %m%n";

// Loaded, log4cplus starts threads for asynchronous appenders, and exit() waits for them: in a forked child, which has
// none of them, for ever. A host that logs with it already may need them.
[[maybe_unused]] bool const hasNoThreads = [] {
    bool const isUnused =
        log4cplus::Logger::getCurrentLoggers().empty() && log4cplus::Logger::getRoot().getAllAppenders().empty();
    if (isUnused)
        log4cplus::deinitialize();
    return isUnused;
}();

// Without those threads, an asynchronous appender would crash.
log4cplus::helpers::Properties synchronousProperties(boost::filesystem::path const& file)
{
    log4cplus::helpers::Properties properties(file.native());
    for (log4cplus::tstring const& name : properties.propertyNames())
        if (name.ends_with(".AsyncAppend"))
            properties.removeProperty(name);
    return properties;
}

// The number of a closed console goes to the next file that anybody opens, and the log would go into that.
bool isOpen(int console)
{
    return fcntl(console, F_GETFD) >= 0;
}

log4cplus::Logger rootLogger()
{
    static log4cplus::Initializer const initializer;
    return log4cplus::Logger::getRoot();
}

} // namespace

void Log::init()
{
    log4cplus::Logger root = rootLogger();
    // Each pair comes here, and a host may start a new one every minute while a disk is missing.
    if (root.getAllAppenders().empty())
        root.addAppender(isOpen(STDOUT_FILENO) ? log4cplus::SharedAppenderPtr(new log4cplus::ConsoleAppender)
                                               : log4cplus::SharedAppenderPtr(new log4cplus::NullAppender));
    if (!isOpen(STDERR_FILENO)) // where log4cplus tells that it can't write a log file
        log4cplus::helpers::getLogLog().setQuietMode(true);
    root.setLogLevel(log4cplus::INFO_LOG_LEVEL);
}

void Log::init(boost::filesystem::path const& folder)
{
    log4cplus::Logger root = rootLogger();
    boost::filesystem::path const properties = folder / "log.properties";
    try {
        if (exists(properties))
            log4cplus::PropertyConfigurator(synchronousProperties(properties)).configure();
    } catch (std::exception const&) {
        std::fputs("Log::init() Exception on Properties\n", stderr);
    }
    try {
        log4cplus::SharedAppenderPtr const file(
            new log4cplus::RollingFileAppender((folder / "syncpair.log").native(), maxFileSize));
        file->setLayout(std::make_unique<log4cplus::PatternLayout>(linePattern));
        root.removeAllAppenders();
        root.addAppender(file);
    } catch (std::exception const&) {
        std::fputs("Log::init() Exception on set appender.\n", stderr);
    }
}

std::string Log::Format(char const* format, ...)
{
    char text[4096];
    std::va_list arguments;
    va_start(arguments, format);
    int const length = std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    if (length >= 0)
        return text;
    std::fputs("Format log failed\n", stderr);
    return "! UNPRINTABLE LOG ENTRY !";
}

log4cplus::Logger Log::logger(char const* name)
{
    rootLogger();
    return log4cplus::Logger::getInstance(name);
}

} // namespace Daxel
