// A real server, as one of the scripts in this folder runs it over a folder of files.

#pragma once

#include "zip/fetch/connection.h"

#include <cstdio>
#include <fcntl.h>
#include <filesystem>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>
#include <utility>

class PythonServer {
public:
    PythonServer(char const* name, std::string const& folder)
    {
        std::string const script = std::filesystem::path(TEST_DATA_FOLDER).parent_path() / "zip/fetch" / name;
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

    ~PythonServer()
    {
        getCommands();
        std::fclose(output_);
        ::waitpid(process_, nullptr, 0);
    }

    // What it was asked for, a line each. Ends the server.
    std::string getCommands()
    {
        if (input_ >= 0)
            ::close(std::exchange(input_, -1));
        std::string commands;
        for (std::string line = nextLine(); !line.empty(); line = nextLine())
            commands += line + '\n';
        return commands;
    }

    FetchUrl url(std::string const& scheme, std::string const& document, std::string const& login) const
    {
        return FetchUrl(fetchParseURL((scheme + "://" + login + "@127.0.0.1:" + port + document).c_str()));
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

// All that comes, with the failure in which it ended.
inline std::string contentOf(FILE* stream)
{
    std::string content;
    char piece[1000];
    while (std::size_t const count = stream ? std::fread(piece, 1, sizeof piece, stream) : 0)
        content.append(piece, count);
    if (stream && std::ferror(stream))
        content += ", then an error";
    if (!stream || std::fclose(stream) != 0)
        content += fetchLastErrString;
    return content;
}
