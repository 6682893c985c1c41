#include "helpers/temporary_folder.h"
#include "zip/fetch/ftp.h"

#include <gtest/gtest.h>

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>

namespace {

// ftp_server.py over a folder.
class FtpServer {
public:
    explicit FtpServer(std::string const& folder)
    {
        std::string const script = std::filesystem::path(TEST_DATA_FOLDER).parent_path() / "zip/fetch/ftp_server.py";
        char const* const arguments[] = {"/usr/bin/python3", script.c_str(), folder.c_str(), nullptr};
        int input[2], output[2];
        if (::pipe2(input, O_CLOEXEC) != 0 || ::pipe2(output, O_CLOEXEC) != 0)
            return;
        posix_spawn_file_actions_t actions;
        ::posix_spawn_file_actions_init(&actions);
        ::posix_spawn_file_actions_adddup2(&actions, input[0], STDIN_FILENO);
        ::posix_spawn_file_actions_adddup2(&actions, output[1], STDOUT_FILENO);
        ::posix_spawn(&process_, arguments[0], &actions, nullptr, const_cast<char**>(arguments), environ);
        ::posix_spawn_file_actions_destroy(&actions);
        ::close(input[0]);
        ::close(output[1]);
        input_ = input[1];
        output_ = ::fdopen(output[0], "r");
        port = nextLine();
    }

    ~FtpServer()
    {
        getCommands();
        std::fclose(output_);
        ::waitpid(process_, nullptr, 0);
    }

    // Ends the server.
    std::string getCommands()
    {
        if (input_ >= 0)
            ::close(std::exchange(input_, -1));
        std::string commands;
        for (std::string line = nextLine(); !line.empty(); line = nextLine())
            commands += line + '\n';
        return commands;
    }

    FetchUrl url(std::string const& document, std::string const& login = "anna:word") const
    {
        return FetchUrl(fetchParseURL(("ftp://" + login + "@127.0.0.1:" + port + document).c_str()));
    }

    std::string port;

private:
    std::string nextLine()
    {
        char line[1000];
        if (!std::fgets(line, sizeof line, output_))
            return {};
        return std::string(line).substr(0, std::string_view(line).find('\n'));
    }

    pid_t process_ = -1;
    int input_ = -1;
    std::FILE* output_ = nullptr;
};

std::string contentOf(FILE* stream)
{
    std::string content;
    char piece[1000];
    while (std::size_t const count = stream ? std::fread(piece, 1, sizeof piece, stream) : 0)
        content.append(piece, count);
    if (!stream || std::fclose(stream) != 0)
        content += fetchLastErrString;
    return content;
}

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
