/*
 * Checks where log lines end up: in syncpair.log of a given folder, on the console or, when the
 * console is closed, nowhere. Log::init() sets up log4cplus's root logger, which is shared by the
 * whole process. The tests call it, log through a named logger and read what arrived, and the
 * fixture puts the root logger back after each of its tests.
 */
#include "support/log.h"

#include "helpers/temporary_folder.h"

#include <gmock/gmock.h>
#include <log4cplus/helpers/loglog.h>
#include <log4cplus/loggingmacros.h>

#include <cstdio>
#include <fcntl.h>
#include <unistd.h>

namespace Daxel {
namespace {

using testing::HasSubstr;
using testing::Not;

class LogFile : public testing::Test {
protected:
    // Runs before the temporary folder is removed, as members go after the destructor's body, so
    // the appenders have let go of their files by then.
    ~LogFile() override
    {
        log4cplus::Logger::getRoot().removeAllAppenders();
        log4cplus::Logger::getRoot().setLogLevel(log4cplus::INFO_LOG_LEVEL);
    }

    std::string linesOf(std::filesystem::path const& logFolder)
    {
        Log::init(boost::filesystem::path(logFolder.native()));
        log4cplus::Logger const logger = Log::logger("COPYHANDLER");
        LOG4CPLUS_DEBUG(logger, Log::Format("detail %d", 7));
        LOG4CPLUS_INFO(logger, Log::Format("news %s", "today"));
        return readFile(logFolder / "syncpair.log");
    }

    TemporaryFolder const folder;
};

TEST_F(LogFile, HoldsNewsButNoDetails)
{
    Log::init();
    testing::internal::CaptureStdout();
    std::string const lines = linesOf(folder.path());
    EXPECT_THAT(lines, testing::MatchesRegex(
                           "COPYHANDLER  INFO  [A-Z][a-z]+ [0-9/]+ [0-9:]+ \\[log_tests.cpp:[0-9]+\\] news today\n"));
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "");
}

TEST_F(LogFile, TakesLevelsFromThePropertiesButNotTheirAppender)
{
    writeFile(folder / "log.properties", "log4cplus.rootLogger=DEBUG, OWN\n"
                                         "log4cplus.appender.OWN=log4cplus::FileAppender\n"
                                         "log4cplus.appender.OWN.File=" +
                                             (folder / "own.log").native() + "\n");
    EXPECT_THAT(linesOf(folder.path()), HasSubstr("detail 7"));
    EXPECT_THAT(readFile(folder / "own.log"), Not(HasSubstr("detail 7")));
}

TEST_F(LogFile, NeedsNoThreadsForFurtherLoggers)
{
    writeFile(folder / "log.properties", "log4cplus.logger.MORE=INFO, OWN\n"
                                         "log4cplus.appender.OWN=log4cplus::FileAppender\n"
                                         "log4cplus.appender.OWN.AsyncAppend=true\n"
                                         "log4cplus.appender.OWN.File=" +
                                             (folder / "own.log").native() + "\n");
    Log::init(boost::filesystem::path(folder.path().native()));
    log4cplus::Logger more = Log::logger("MORE");
    LOG4CPLUS_INFO(more, "news");
    // Closes own.log, so that it can be read in full, and tidies up a logger that the fixture
    // leaves alone: it sees to the root logger only.
    more.removeAllAppenders();
    EXPECT_EQ(readFile(folder / "own.log"), "INFO - news\n");
}

TEST_F(LogFile, FollowsAConsoleThatManyPairsShare)
{
    log4cplus::Logger::getRoot().removeAllAppenders();
    for (int pair = 0; pair < 3; ++pair)
        Log::init();
    testing::internal::CaptureStdout();
    LOG4CPLUS_INFO(Log::logger("COPYHANDLER"), "news");
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "INFO - news\n");
}

// As a service that has closed its standard handles.
TEST_F(LogFile, StaysOutOfWhatGetsTheNumberOfAClosedConsole)
{
    std::filesystem::create_directory(folder / "syncpair.log"); // which can't be written
    for (int const handle : {STDOUT_FILENO, STDERR_FILENO}) {
        log4cplus::Logger::getRoot().removeAllAppenders();
        // Text still in the buffer belongs to the console; later it would end up in the file.
        std::fflush(stdout);
        int const console = ::dup(handle);
        ::close(handle);
        Log::init();
        // open() takes the lowest free number, which is the one just closed. A log still bound to
        // that number would write into this file.
        int const file = ::open((folder / "file").c_str(), O_WRONLY | O_CREAT, 0600);
        LOG4CPLUS_INFO(Log::logger("COPYHANDLER"), "news");
        Log::init(boost::filesystem::path(folder.path().native()));
        // Done while the number still stands for the file, so that buffered text shows up there
        // and not on the console.
        std::fflush(stdout);
        ::dup2(console, handle);
        ::close(console);
        EXPECT_EQ(file, handle);
        EXPECT_EQ(readFile(folder / "file"), "");
    }
    // Quiet mode belongs to the whole process and would silence log4cplus's own reports in later
    // tests.
    log4cplus::helpers::getLogLog().setQuietMode(false);
}

TEST(LogFormat, CutsLongTexts)
{
    EXPECT_EQ(Log::Format("%s", std::string(5000, 'x').c_str()), std::string(4095, 'x'));
}

} // namespace
} // namespace Daxel
