// Starts the metadata service for a test and steers it.

#pragma once

#include <curl/curl.h>
#include <json/json.h>

#include <fcntl.h>
#include <filesystem>
#include <memory>
#include <spawn.h>
#include <stdexcept>
#include <string>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

// The constructor starts the script with pipes on its standard input and output and returns once
// one line of JSON settings has arrived. control() then talks to it over HTTP, and the destructor
// ends it by closing its input.
class ServiceProcess {
public:
    // Options as metadata_service.py takes them, "--plain" for one. The client reads a CA file only once in its
    // process, so tests that need several services in one program take plain ones.
    explicit ServiceProcess(std::vector<std::string> options = {})
    {
        std::filesystem::path const tests = std::filesystem::path(TEST_DATA_FOLDER).parent_path();
        options.insert(options.begin(), {"/usr/bin/python3", tests / "metadata_service/metadata_service.py"});
        // These pointers lead into the strings of options, which must stay unchanged until
        // posix_spawn has returned. The list ends with a null pointer.
        std::vector<char*> arguments;
        for (std::string& option : options)
            arguments.push_back(option.data());
        arguments.push_back(nullptr);

        int input[2], output[2];
        // Close-on-exec leaves the child just the two copies made by dup2, which lose the flag. If
        // it also inherited input[1], it would hold its own input open and see no end of it.
        if (pipe2(input, O_CLOEXEC) != 0 || pipe2(output, O_CLOEXEC) != 0)
            throw std::runtime_error("No pipes for the metadata service");
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_adddup2(&actions, input[0], STDIN_FILENO);
        posix_spawn_file_actions_adddup2(&actions, output[1], STDOUT_FILENO);
        bool const started = posix_spawn(&process_, arguments[0], &actions, nullptr, arguments.data(), environ) == 0;
        posix_spawn_file_actions_destroy(&actions);
        // The parent gives up the child's ends. While it held output[1] itself, the read below
        // would not end if the child died without writing a line.
        close(input[0]);
        close(output[1]);
        input_ = input[1];

        std::string line;
        // If the spawn fails, the line stays empty and parse() throws.
        for (char character; started && read(output[0], &character, 1) == 1 && character != '\n';)
            line += character;
        close(output[0]);
        Json::Value const settings = parse(line);
        prefix = settings["prefix"].asString();
        caFile = settings["ca_file"].asString();
        controlAddress_ = settings["control"].asString();
    }

    ~ServiceProcess()
    {
        // The end of its input is what tells the service to stop, so this comes before the wait,
        // which would otherwise block.
        close(input_);
        waitpid(process_, nullptr, 0);
    }

    // A copy would close the same pipe and wait for the same process again.
    ServiceProcess(ServiceProcess const&) = delete;
    ServiceProcess& operator=(ServiceProcess const&) = delete;

    // One of the operations of Control in metadata_service.py.
    Json::Value control(std::string const& name, Json::Value const& arguments = Json::objectValue) const
    {
        std::string const body = arguments.toStyledString();
        std::string answer;
        std::unique_ptr<CURL, void (*)(CURL*)> const transfer(curl_easy_init(), curl_easy_cleanup);
        curl_easy_setopt(transfer.get(), CURLOPT_URL, (controlAddress_ + "/" + name).c_str());
        // This makes the request a POST. libcurl keeps the pointer and doesn't copy the text, so
        // body has to live until the transfer is done.
        curl_easy_setopt(transfer.get(), CURLOPT_POSTFIELDS, body.c_str());
        curl_easy_setopt(transfer.get(), CURLOPT_WRITEDATA, &answer);
        // The plus makes a plain function pointer of the lambda, which a variadic function needs.
        // Returning another number than the bytes received would abort the transfer.
        curl_easy_setopt(
            transfer.get(), CURLOPT_WRITEFUNCTION,
            +[](char const* data, std::size_t size, std::size_t count, std::string* out) {
                out->append(data, size * count);
                return size * count;
            });
        // An HTTP error status still counts as CURLE_OK here; its body goes to parse().
        if (curl_easy_perform(transfer.get()) != CURLE_OK)
            throw std::runtime_error("The metadata service does not answer to " + name);
        return parse(answer);
    }

    // "GET etag/1/" and so on: what came in since the last call.
    std::vector<std::string> requests() const
    {
        std::vector<std::string> lines;
        for (Json::Value const& request : control("requests"))
            lines.push_back(request["method"].asString() + " " + request["path"].asString());
        return lines;
    }

    std::string prefix, caFile;

private:
    static Json::Value parse(std::string const& text)
    {
        Json::Value value;
        std::string errors;
        std::unique_ptr<Json::CharReader> const reader(Json::CharReaderBuilder().newCharReader());
        if (!reader->parse(text.data(), text.data() + text.size(), &value, &errors))
            throw std::runtime_error("Not the metadata service's JSON: " + text);
        return value;
    }

    pid_t process_ = -1;
    int input_ = -1;
    std::string controlAddress_;
};
