#include "python_server.h"
#include "scripted_server.h"
#include "setting.h"

#include "helpers/temporary_folder.h"
#include "zip/fetch/ftp.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

class FtpServer : public PythonServer {
public:
    explicit FtpServer(std::string const& folder) : PythonServer("ftp_server.py", folder) {}

    FetchUrl url(std::string const& document, std::string const& login = "anna:word") const
    {
        return PythonServer::url("ftp", document, login);
    }
};

TEST(FtpFetch, GetsEachFileFromItsOwnFolder)
{
    TemporaryFolder const folder;
    for (char const* const name : {"a", "b"}) {
        std::filesystem::create_directory(folder.path() / name);
        std::ofstream(folder.path() / name / "file") << "of " << name;
    }
    FtpServer server(folder.path());
    EXPECT_EQ(contentOf(fetchGetFTP(server.url("/a/file").get(), "dp")), "of a");
    fetch_url_stat stat;
    EXPECT_EQ(contentOf(fetchXGetFTP(server.url("/b/file").get(), &stat, "d")), "of b");
    EXPECT_EQ(stat.size, 4u);
    EXPECT_NE(stat.mtime, 0u);
    FetchUrl const rest = server.url("/b/file");
    rest->offset = 3;
    EXPECT_EQ(contentOf(fetchGetFTP(rest.get(), "dp")), "b");
    // One login, and no folder entered twice.
    std::string const commands = server.getCommands();
    EXPECT_EQ(commands.find("USER"), commands.rfind("USER")) << commands;
    EXPECT_EQ(commands.find("CWD /b"), commands.rfind("CWD /b")) << commands;
}

TEST(FtpFetch, MakesFoldersForUploadsOnly)
{
    TemporaryFolder const folder;
    FtpServer const server(folder.path());
    EXPECT_EQ(fetchGetFTP(server.url("/new/folder/file").get(), "dp"), nullptr);
    EXPECT_EQ(fetchLastErrCode, fetchErrorUnavailable);
    EXPECT_EQ(fetchStatFTP(server.url("/new/folder/file").get(), nullptr, "d"), -1);
    EXPECT_FALSE(std::filesystem::exists(folder.path() / "new"));

    for (char const* const flags : {"dp", "dpa"}) {
        FILE* const stream = fetchPutFTP(server.url("/new/folder/file").get(), flags);
        ASSERT_NE(stream, nullptr) << fetchLastErrString;
        std::fputs("line\n", stream);
        EXPECT_EQ(std::fclose(stream), 0);
    }
    EXPECT_EQ(std::filesystem::file_size(folder.path() / "new/folder/file"), 10u);
}

TEST(FtpFetch, FindsOnlyWhatIsThere)
{
    TemporaryFolder const folder;
    std::filesystem::create_directory(folder.path() / "folder");
    std::ofstream(folder.path() / "folder/file") << "content";
    FtpServer const server(folder.path());
    for (auto const& [document, result] : {std::pair("/folder/file", 0), std::pair("/folder/none", -1),
                                           std::pair("/folder", 0), std::pair("/none", -1)}) {
        fetch_url_stat stat;
        for (fetch_url_stat* const wanted : {&stat, static_cast<fetch_url_stat*>(nullptr)})
            EXPECT_EQ(fetchStatFTP(server.url(document).get(), wanted, "d"), result) << document;
        if (result != 0) {
            EXPECT_EQ(fetchLastErrCode, fetchErrorUnavailable) << document;
        }
    }
}

// Whoever runs a web server could collect them otherwise.
TEST(FtpFetch, GivesTheUsersSettingsOnlyToServersThatTheCallerNames)
{
    TemporaryFolder const folder;
    std::ofstream(folder.path() / "file") << "content";
    FtpServer server(folder.path());
    std::string const address = "ftp://127.0.0.1:" + server.port + "/file";
    Setting const user("FTP_LOGIN", "anna"), password("FTP_PASSWORD", "word");
    FetchUrl const named(fetchParseURL(address.c_str()));
    EXPECT_EQ(contentOf(fetchGetHTTP(named.get(), nullptr, "dp", nullptr, 0, nullptr)), "content");

    ScriptedServer const web({"HTTP/1.1 302 x\r\nLocation: " + address + "\r\n\r\n"});
    FetchUrl const other(fetchParseURL(("http://127.0.0.1:" + web.port + "/").c_str()));
    EXPECT_EQ(fetchGetHTTP(other.get(), nullptr, "dp", nullptr, 0, nullptr), nullptr);
    EXPECT_EQ(fetchLastErrCode, fetchErrorAuthentication);
    EXPECT_THAT(server.getCommands(), testing::HasSubstr("USER anonymous"));
}

std::string shownCommands;

TEST(FtpFetch, ShowsNoPassword)
{
    TemporaryFolder const folder;
    FtpServer const server(folder.path());
    _ftp_print_cmd = [](char const* command) { shownCommands += std::string(command) + '\n'; };
    EXPECT_EQ(fetchGetFTP(server.url("/file", "anna:wrong").get(), "dp"), nullptr);
    _ftp_print_cmd = nullptr;
    EXPECT_EQ(fetchLastErrCode, fetchErrorAuthentication);
    EXPECT_EQ(shownCommands.substr(shownCommands.find("USER")), "USER anna\nPASS ***\n");
}

} // namespace
